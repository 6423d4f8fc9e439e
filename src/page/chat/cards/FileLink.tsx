import type { ReactNode } from 'react';

/** Opens a file that a card is about, wherever it lies. */
export function FileLink({ path, children = path }: { path: string; children?: ReactNode }) {
  // Such links are followed, and let the file be read, as those in replies are.
  const href = path.split('/').map(encodeURIComponent).join('/');
  return (
    <span className="prose">
      <a href={href} title={path}>
        {children}
      </a>
    </span>
  );
}
