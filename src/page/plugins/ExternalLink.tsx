import type { ReactNode } from 'react';
import { LinkButton } from '../kit/controls/LinkButton.tsx';
import { openExternal } from '../kit/requests/openExternal.ts';

/** Leads to a page in the user's own browser, and says beforehand to which. */
export function ExternalLink({ url, children }: { url: string; children: ReactNode }) {
  return (
    <LinkButton title={url} onClick={() => void openExternal(url)}>
      {children}
    </LinkButton>
  );
}
