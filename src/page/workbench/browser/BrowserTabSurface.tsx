import { Globe } from 'lucide-react';
import { Icon } from '../../kit/Icon.tsx';
import { NotYetHere } from '../../kit/NotYetHere.tsx';
import type { BrowserTab } from '../../state/workbenchTabs.ts';

export interface BrowserTabSurfaceProps {
  tab: BrowserTab;
  /** Empty without a conversation. */
  sessionId: string;
  /** The user sees it. */
  active: boolean;
}

/** A web page in a tab. What it tells of itself goes to `app.browserTabs.note`, the pages it opens to
 *  `app.browserTabs.open`. */
export function BrowserTabSurface(_props: BrowserTabSurfaceProps) {
  return <NotYetHere icon={<Icon of={Globe} size={24} />}>Web pages can't be shown here yet.</NotYetHere>;
}
