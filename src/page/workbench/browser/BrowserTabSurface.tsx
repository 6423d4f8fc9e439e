/*
 * Connects a browser panel with the app's store. What the panel reports about its guest, title,
 * address and icon is noted on the tab, and what the user picks or captures in the page goes to
 * the composer of the conversation. A screenshot comes in two ways: as a promise, which decides
 * where the keyboard goes, and as the finished image, which is attached. Without a conversation
 * the two sending callbacks are undefined.
 */
import type { InlineImage } from '../../../protocol/conversation/messages.ts';
import { maxImages, takesImages } from '../../state/data/selectors.ts';
import { useAppStore } from '../../state/app/useApp.ts';
import type { BrowserTab } from '../../state/data/workbenchTabs.ts';
import { expectPicture } from '../../chat/editor/expectedPictures.ts';
import { expectStrayEnter } from '../../keyboard/strayEnter.ts';
import { swallowWords } from '../../keyboard/swallowWords.ts';
import { focusedText } from '../../keyboard/textFields.ts';
import { BrowserErrorBoundary } from './BrowserErrorBoundary.tsx';
import { BrowserPanel } from './BrowserPanel.tsx';
import type { SentElement } from './BrowserPage.ts';

interface BrowserTabSurfaceProps {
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
  // Turns a refused attachment into an error that tells the reason. The limit counts as 0 for a
  // model that takes no images, so with a limit of 5 the text speaks of 5 attachments, and with 0
  // it blames the model.
  const checkAttached = (isAttached: boolean) => {
    if (isAttached) return;
    const limit = takesImages(app.get()) ? maxImages(app.get()) : 0;
    const reason =
      limit > 0
        ? `The composer already has ${limit} image attachments.`
        : 'The selected model does not support images.';
    throw new Error(`Browser screenshot not attached. ${reason}`);
  };
  const sendElement = (sent: SentElement) => {
    const isAttached = app.references.attachBrowserElement({ ...sent, sessionId });
    // Whoever has gone on elsewhere meanwhile stays there.
    if (document.activeElement?.closest('.inspection-card')) goToMessage();
    // Comes last because it throws: any earlier, a refused element would also keep the keyboard
    // from going to the message.
    checkAttached(isAttached);
  };
  const goToMessage = () => {
    app.set({ rightMaximized: false });
    app.view.focusComposer();
    // Acts on the selection that focusing the composer has set, so it must come after that. The
    // caret ends up behind whatever is already written there.
    getSelection()!.modify('move', 'forward', 'documentboundary');
    expectStrayEnter();
  };
  /** The next words are about the picture, unless somebody writes elsewhere. */
  const followScreenshot = async (image: Promise<InlineImage | null>) => {
    // Stands before every return below, so the picture is expected even when the keyboard stays
    // where it is.
    expectPicture({ sessionId, image });
    if (focusedText()) return;
    if (app.get().rightMaximized || document.querySelector('.right-overlay')) {
      // Beside the message the page would have another size.
      const panel = document.querySelector<HTMLElement>(`[data-tab-panel="${CSS.escape(id)}"]`)!;
      // The panel holds the keyboard's place while the picture is taken. If it no longer has the
      // focus afterwards, the user has gone elsewhere and is left there.
      swallowWords(panel);
      await image;
      if (document.activeElement !== panel) return;
    }
    goToMessage();
  };
  return (
    <BrowserErrorBoundary>
      <BrowserPanel
        tabId={id}
        sessionId={sessionId}
        active={active}
        initialTitle={tab.title}
        initialUrl={tab.url}
        takesFocus={app.workbench.takesFocus}
        isOpened={tab.openerId !== undefined}
        isolatedSession={isolatedSession}
        emulatedViewport={tab.viewport}
        onGuestReady={guestId => app.browserTabs.note(id, { guestId })}
        onTitleChange={title => app.browserTabs.note(id, { title })}
        onUrlChange={url => app.browserTabs.note(id, { url })}
        onFaviconChange={favicon => app.browserTabs.note(id, { favicon: favicon || undefined })}
        onOpenNewTab={(url, isBehind) =>
          app.browserTabs.open({ url, isIsolated: isolatedSession, openerId: id, isBehind })
        }
        onNeedless={() => app.browserTabs.goBackFrom(id)}
        onSendToComposer={sessionId ? sendElement : undefined}
        onSendScreenshotToComposer={
          sessionId
            ? (image: InlineImage) =>
                checkAttached(
                  // Whoever has sent the message already may be in the next conversation.
                  !app.references.isCurrentConversationId(sessionId) ||
                    app.references.attachScreenshotIfCurrent(image, sessionId),
                )
            : undefined
        }
        onScreenshotAsked={image => void followScreenshot(image)}
      />
    </BrowserErrorBoundary>
  );
}
