import type { ReactNode } from 'react';
import { FileTypeIcon } from '../../kit/controls/FileTypeIcon.tsx';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import { fileHref } from '../cards/FileLink.tsx';
import { carryOut } from '../../kit/requests/pageActions.ts';

interface FileHeaderProps {
  /** A press opens the file; without one there is nothing to press. */
  path: string;
  /** Shown when there is no path. */
  placeholder?: string;
  /** Stands behind the name. */
  children?: ReactNode;
}

/** The top of a card that is about one file. */
export function FileHeader({ path, placeholder = '', children }: FileHeaderProps) {
  const name = path.replaceAll('\\', '/').split('/').at(-1) || path;
  // One outside the project must not look like one of its own.
  const isOutside = /^(\/|~\/|\.\.\/|[a-z]:[\\/])/i.test(path);
  const content = (
    <>
      <FileTypeIcon name={name} />
      <span className="chat-card-title">
        {name ? <RevealedName name={name} /> : placeholder}
        {isOutside && (
          <span className="quiet">
            {' '}
            <RevealedName name={path.slice(0, -name.length)} />
          </span>
        )}
      </span>
      {children}
    </>
  );
  if (!path) return <div className="chat-card-head">{content}</div>;
  if (isOutside) {
    return (
      <a className="chat-card-head" title={`Open ${path}`} href={fileHref(path)}>
        {content}
      </a>
    );
  }
  return (
    <button
      type="button"
      className="chat-card-head"
      title={`Open ${path}`}
      onClick={() => carryOut({ type: 'openFile', path })}
    >
      {content}
    </button>
  );
}
