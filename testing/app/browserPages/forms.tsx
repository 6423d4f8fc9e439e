// A page as many are today: React holds what the fields contain.
import { useState } from 'react';
import { createRoot } from 'react-dom/client';

function Forms() {
  const [name, setName] = useState('');
  const [note, setNote] = useState('');
  const [colour, setColour] = useState('red');
  const [isDragging, setDragging] = useState(false);
  const [cards, setCards] = useState({ todo: ['Paint'], done: [] as string[] });
  const [signedIn, setSignedIn] = useState(false);
  return (
    <>
      <label>
        Name{' '}
        <input value={name} maxLength={12} onChange={event => setName(event.target.value.toUpperCase())} />
      </label>
      <label>
        Note <textarea value={note} onChange={event => setNote(event.target.value)} />
      </label>
      <label>
        Colour
        <select value={colour} onChange={event => setColour(event.target.value)}>
          <option value="red">Red</option>
          <option value="blue">Blue</option>
          <option value="grey" disabled>
            Grey
          </option>
        </select>
      </label>
      <form
        onSubmit={event => {
          event.preventDefault();
          setSignedIn(true);
        }}
      >
        <label>
          Password <input type="password" />
        </label>
        <button>Log in</button>
      </form>
      {Object.entries(cards).map(([column, names]) => (
        <section
          key={column}
          aria-label={column}
          style={{ height: 60 }}
          onDragOver={event => isDragging && event.preventDefault()}
          onDrop={event => {
            const card = event.dataTransfer.getData('text/plain');
            setCards({ todo: [], done: [], [column]: [card] });
          }}
        >
          {names.map(card => (
            <div
              key={card}
              role="group"
              aria-label={card}
              // As many lists do it.
              onPointerDown={({ currentTarget }) => (currentTarget.draggable = true)}
              onDragStart={event => {
                event.dataTransfer.setData('text/plain', card);
                setTimeout(() => setDragging(true));
              }}
            >
              {card}
            </div>
          ))}
        </section>
      ))}
      <output>{JSON.stringify({ name, note, colour, cards, signedIn })}</output>
    </>
  );
}

createRoot(document.getElementById('root')!).render(<Forms />);
