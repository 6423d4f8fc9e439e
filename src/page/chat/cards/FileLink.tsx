import type { ReactNode } from 'react';

/** Opens a file that a card is about, wherever it lies. */
export function FileLink({ path, children = path }: { path: string; children?: ReactNode }) {
  return (
    <span className="prose">
      <a href={fileHref(path)} title={path}>
        {children}
      </a>
    </span>
  );
}

/** Such links are followed, and let a file outside the project be read, as those in replies are. */
export function fileHref(path: string): string {
  return path.split('/').map(encodeURIComponent).join('/');
}
