import type { InlineImage } from '../../../protocol/messages.ts';
import { maxImages, takesImages } from '../../state/selectors.ts';
import { useAppStore } from '../../state/useApp.ts';
import type { BrowserTab } from '../../state/workbenchTabs.ts';
import { BrowserErrorBoundary } from './BrowserErrorBoundary.tsx';
import { BrowserPanel } from './BrowserPanel.tsx';

export interface BrowserTabSurfaceProps {
  tab: BrowserTab;
  /** Empty without a conversation. */
  sessionId: string;
  /** The user sees it. */
  active: boolean;
}

/** A web page in a tab. */
export function BrowserTabSurface({ tab, sessionId, active }: BrowserTabSurfaceProps) {
  const app = useAppStore();
  const { id, isolatedSession } = tab;
  const attachScreenshot = (image: InlineImage) => {
    if (app.references.attachScreenshotIfCurrent(image, sessionId)) return;
    throw new Error(
      takesImages(app.get())
        ? `The composer already has ${maxImages(app.get())} image attachments.`
        : 'The selected model does not support images.',
    );
  };
  return (
    <BrowserErrorBoundary>
      <BrowserPanel
        tabId={id}
        sessionId={sessionId}
        active={active}
        initialTitle={tab.title}
        initialUrl={tab.url}
        takesFocus={tab.isNew}
        isolatedSession={isolatedSession}
        emulatedViewport={tab.viewport}
        onGuestReady={guestId => app.browserTabs.note(id, { guestId })}
        onTitleChange={title => app.browserTabs.note(id, { title })}
        onUrlChange={url => app.browserTabs.note(id, { url })}
        onFaviconChange={favicon => app.browserTabs.note(id, { favicon: favicon || undefined })}
        onOpenNewTab={url => app.browserTabs.open({ url, isIsolated: isolatedSession })}
        onSendToComposer={
          sessionId ? sent => app.references.attachBrowserElement({ ...sent, sessionId }) : undefined
        }
        onSendScreenshotToComposer={sessionId ? attachScreenshot : undefined}
      />
    </BrowserErrorBoundary>
  );
}
