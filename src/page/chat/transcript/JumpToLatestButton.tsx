import { ArrowDown } from 'lucide-react';
import { Icon } from '../../kit/controls/Icon.tsx';
import { returnToComposer } from '../../keyboard/returnToComposer.ts';
import './JumpToLatestButton.css';

interface JumpToLatestButtonProps {
  onClick: () => void;
  /** A reply is being written below. */
  working?: boolean;
}

/** Whoever has come by keyboard goes on below the end. After a click the keys still scroll. */
function returnByKeyboard(element: HTMLElement | null) {
  const leave = returnToComposer(element);
  return () => {
    if (element?.querySelector(':focus-visible')) leave?.();
  };
}

/** Floats at the lower edge of the transcript. */
export function JumpToLatestButton({ onClick, working }: JumpToLatestButtonProps) {
  return (
    <div ref={returnByKeyboard} className="jump-to-latest">
      <button
        type="button"
        aria-label="Jump to latest"
        title="Jump to latest"
        data-working={working || undefined}
        onClick={onClick}
      >
        <Icon of={ArrowDown} />
        {working && (
          <span className="jump-wave" aria-hidden>
            {[0, 150, 300].map(delay => (
              <span key={delay} className="jump-wave-dot" style={{ animationDelay: `${delay}ms` }} />
            ))}
          </span>
        )}
      </button>
    </div>
  );
}
