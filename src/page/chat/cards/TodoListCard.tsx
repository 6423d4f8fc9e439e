/*
 * Draws a task list as a card that starts open and can be folded. Each item's status is looked up
 * in a table of icons and names, with a fallback for statuses the table lacks, and its text is
 * split at backticks so that code stands apart from prose. The fold is the card's only state;
 * items and error come in as props and are hidden together when it is closed.
 */
import { useState } from 'react';
import {
  ChevronDown,
  ChevronRight,
  Circle,
  CircleCheck,
  CircleDashed,
  CircleDot,
  CircleSlash,
  ListTodo,
  type LucideIcon,
} from 'lucide-react';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { LongText } from '../markdown/LongText.tsx';
import type { TodoItem } from '../../rows/types.ts';
import './Card.css';
import './TodoListCard.css';

const marks: Record<string, { icon: LucideIcon; name: string; sign?: string }> = {
  pending: { icon: Circle, name: 'Pending' },
  in_progress: { icon: CircleDot, name: 'In progress' },
  completed: { icon: CircleCheck, name: 'Completed', sign: '☑' },
  cancelled: { icon: CircleSlash, name: 'Cancelled', sign: '☒' },
};
const otherMark = { icon: CircleDashed, name: 'Unknown state' };

export function TodoListCard({ todos = [], error }: { todos?: TodoItem[]; error?: string }) {
  const [open, setOpen] = useState(true);
  return (
    <div className="chat-card">
      <div className="chat-card-head">
        <Icon of={ListTodo} />
        <span className="chat-card-title">Todo list</span>
        <IconButton
          name={open ? 'Collapse' : 'Expand'}
          aria-description="Todo list"
          aria-expanded={open}
          onClick={() => setOpen(!open)}
        >
          <Icon of={open ? ChevronDown : ChevronRight} />
        </IconButton>
      </div>
      {open && (
        <div className="chat-card-body">
          {todos.length === 0 && <p className="quiet">No todos provided.</p>}
          <ul className="todos">
            {todos.map(({ id, content, status = '' }, index) => {
              // A missing status becomes '' and, like others the table lacks, takes otherMark.
              // Marks without a sign of their own, such as pending, get ☐.
              const { icon, name, sign = '☐' } = marks[status] ?? otherMark;
              // The index keeps the keys distinct when ids are missing or repeated.
              return (
                <li key={`${id ?? ''} ${index}`} data-state={status} data-sign={sign}>
                  <span role="img" aria-label={name}>
                    <Icon of={icon} />
                  </span>
                  <span className="todo-text">{withCode(content)}</span>
                </li>
              );
            })}
          </ul>
          {error && (
            <p className="chat-card-error">
              <LongText text={error} />
            </p>
          )}
        </div>
      )}
    </div>
  );
}

/** The model marks code in a task as it does in its replies. */
function withCode(content = '') {
  // The capture group makes split keep what stands between the backticks, so odd indexes are code:
  // 'run `npm test` now' gives 'run ', 'npm test' and ' now'. A lone backtick matches nothing and
  // stays in the text.
  return String(content)
    .split(/`([^`]+)`/)
    .map((part, index) =>
      index % 2 ? <code key={index}>{part}</code> : <LongText key={index} text={part} />,
    );
}
