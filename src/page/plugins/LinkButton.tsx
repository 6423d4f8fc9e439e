import type { ReactNode } from 'react';
import { openExternal } from '../kit/openExternal.ts';
import './LinkButton.css';

/** Leads to a page in the user's own browser, and says beforehand to which. */
export function LinkButton({ url, children }: { url: string; children: ReactNode }) {
  return (
    <button type="button" className="link-button" title={url} onClick={() => void openExternal(url)}>
      {children}
    </button>
  );
}
