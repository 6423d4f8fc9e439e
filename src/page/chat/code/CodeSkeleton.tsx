import './CodeBlock.css';

const BAR_WIDTHS = ['85%', '70%', '55%'];

/** Stands for code whose reply is still being written, with the room that the code will take. */
export function CodeSkeleton({ text, language }: { text: string; language: string }) {
  const lines = text.replace(/\n$/, '').split('\n').length;
  const shown = Math.min(lines, 12);
  return (
    <div className="code-block" data-long={lines > shown || undefined} style={{ '--lines': shown }} aria-busy>
      <div className="code-head">
        <span className="code-language">{language}</span>
      </div>
      <div className="code-skeleton" aria-hidden>
        {Array.from({ length: Math.max(shown, 2) }, (_, index) => (
          <span key={index} style={{ width: BAR_WIDTHS[index % BAR_WIDTHS.length] }} />
        ))}
      </div>
    </div>
  );
}
