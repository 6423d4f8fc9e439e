import type { ReactNode } from 'react';
import './TextInTurn.css';

// The browser knows no font for most letters of the world. It asks another process for one, letter by letter, and draws
// nothing meanwhile: for a view full of letters of all scripts, that takes a second. So such a text is first laid out in a
// font that has one blank sign for all letters, and gets its own a little in each frame, where it can be seen.

/** A font (WOFF2) of two blank signs; a character map of format 13 gives one of them to every letter there is. It is a little
 *  narrower than most letters, so that the end of a conversation moves up rather than down when they appear. */
const BLANK_FONT =
  'd09GMgABAAAAAADIAAoAAAAAAfgAAACAAAEAAAAAAAAAAAAAAAAAAAAAAAAAAAAABmAAKAoQMAE2AiQDBgsGAAQgBQYHIBtdAfif' +
  'BXZj9UYRw2S9wcaB+w/j+erE93cvgUwyyXjhyAoAJSzombf5xgPZ/wD1OBuB6usXbMBxRANIBDrSdAaAwAWNula2GUrA28LEqxlE' +
  'O3C6wCsg4AEBBQaCoAADkAQQhO8+3Z3uP/w03wHQCoSeRi1qIQCA1AJBiYBCZ9cAAAA=';

/** They take less than a tenth of a second. */
const LETTERS_OF_FRAME = 300;

/** The parts in view that are still blank. */
const waiting = new Set<HTMLElement>();
let observer: IntersectionObserver | undefined;

if (typeof FontFace === 'function') {
  const font = Uint8Array.from(atob(BLANK_FONT), byte => byte.charCodeAt(0));
  // Unlike one of a stylesheet, it is there at once.
  document.fonts.add(new FontFace('letters to come', font));
}

/** A part of a text that needs many fonts. */
export function TextInTurn({ children }: { children?: ReactNode }) {
  return (
    <span ref={drawInTurn} className="in-turn">
      {children}
    </span>
  );
}

/** The same for an element of the class "in-turn" that React has not made. Answers how to forget it. */
export function drawInTurn(element: HTMLElement) {
  observer ??= new IntersectionObserver(onSeen, { scrollMargin: '25%' });
  observer.observe(element);
  return () => forget(element);
}

function forget(element: HTMLElement) {
  observer!.unobserve(element);
  waiting.delete(element);
}

function onSeen(entries: IntersectionObserverEntry[]) {
  if (waiting.size === 0) requestAnimationFrame(drawNext);
  for (const { target, isIntersecting } of entries) {
    if (isIntersecting) waiting.add(target as HTMLElement);
    else waiting.delete(target as HTMLElement);
  }
}

function drawNext() {
  let letters = 0;
  for (const element of waiting) {
    const isFirst = letters === 0;
    letters += element.textContent.length;
    if (letters > LETTERS_OF_FRAME && !isFirst) break;
    forget(element);
    element.dataset.drawn = '';
  }
  if (waiting.size > 0) requestAnimationFrame(drawNext);
}
