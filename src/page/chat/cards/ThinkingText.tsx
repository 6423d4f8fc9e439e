import './ThinkingText.css';

/** Says that something is going on, with a light that runs over the words. */
export function ThinkingText({ text }: { text?: string }) {
  return <span className="loading-wave-text">{text?.trim() ? text : 'Thinking'}</span>;
}
