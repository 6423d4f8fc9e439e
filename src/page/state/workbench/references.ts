/*
 * Turns a passage of the transcript or an element of a web page into a reference and puts it into
 * the composer of the current conversation. Each request names its conversation, and one for a
 * conversation that isn't current changes nothing. Quotes are checked for repeats and for their
 * limit before they go in. Pictures take a path of their own, shared by picked elements and single
 * screenshots, which checks the room against the composer's images.
 */
import { referencesOf } from '../../../protocol/conversation/messageReferences.ts';
import type { InlineImage } from '../../../protocol/conversation/messages.ts';
import {
  describeQuoteLimit,
  normalizeBrowserElementDetails,
  QUOTE_SLUG,
  quoteChipLabel,
  type BrowserElementReference,
  type QuoteReference,
} from '../../../protocol/conversation/quotesAndElements.ts';
import type { TranscriptQuote } from '../../kit/overlays/transcriptQuote.ts';
import type { PageState } from '../store/pageState.ts';
import type { ComposerDraft } from '../messages/composerDraft.ts';
import type { Runs } from '../runs/runs.ts';
import { imageLimitMessage } from '../data/modelValues.ts';
import { maxImages, takesImages } from '../data/selectors.ts';

/** What the user has picked in a page of the built-in browser. */
interface BrowserElementPick {
  sessionId: string;
  element: object;
  pageUrl: string;
  comment: string;
  screenshot?: InlineImage;
}

interface Page extends PageState {
  readonly composer: ComposerDraft;
  readonly runs: Runs;
}

/** What the user adds to their message from elsewhere in the window. */
export class References {
  readonly #app: Page;

  constructor(app: Page) {
    this.#app = app;
  }

  readonly isCurrentConversationId = (id: string) => id === this.#app.get().currentConversation?.id;

  readonly addQuoteToComposer = (selection: Omit<TranscriptQuote, 'rect'>, sessionId: string) => {
    const conversation = this.#app.get().currentConversation;
    if (conversation?.id !== sessionId) return;
    const { text, messageId, role } = selection;
    const reference: QuoteReference = {
      kind: 'quote',
      id: newReferenceId('quote'),
      slug: QUOTE_SLUG,
      label: quoteChipLabel(text),
      quote: { text, sessionId, ...(messageId && { messageId }), ...(role && { role }) },
    };
    const quotes = referencesOf(conversation.composerDraftReferences, 'quote');
    // A quote built above leaves out an empty messageId, so a missing one is compared as ''. The
    // same words from another message are a new quote.
    const isKnown = quotes.some(
      ({ quote }) =>
        quote.text === text && (quote.messageId ?? '') === messageId && (quote.sessionId ?? '') === sessionId,
    );
    if (isKnown) return;
    // The new quote is counted before it is inserted: with four there already, the list of five
    // yields the message and the draft stays as it is.
    const message = describeQuoteLimit([...quotes, reference]);
    if (message) this.#app.runs.setError(sessionId, { message, retryable: false });
    else this.#app.composer.insertReference(sessionId, reference);
  };

  /** False when there is no room for its picture. */
  readonly attachBrowserElement = ({
    sessionId,
    element,
    pageUrl,
    comment,
    screenshot,
  }: BrowserElementPick): boolean => {
    // True here as well, since false is kept for a picture without room.
    if (!this.isCurrentConversationId(sessionId)) return true;
    // The pageUrl comes last, so it wins over one inside the element.
    const details = normalizeBrowserElementDetails({ ...element, pageUrl });
    const label = details.tag ?? 'element';
    const reference: BrowserElementReference = {
      kind: 'element',
      id: newReferenceId('element'),
      slug: toSlug(label) || 'element',
      label,
      element: details,
    };
    // The reference goes in before its picture is tried, so it stays in the message even when the
    // answer is false.
    this.#app.composer.insertReference(sessionId, reference, comment);
    return !screenshot || this.#attachBrowserScreenshot(screenshot, sessionId);
  };

  /** False when there is no room for it, or the user has moved on. */
  readonly attachScreenshotIfCurrent = (image: InlineImage, sessionId: string): boolean =>
    this.isCurrentConversationId(sessionId) && this.#attachBrowserScreenshot(image, sessionId);

  readonly handleCopyAskMessage = async (text: string): Promise<boolean> => {
    if (!text) return false;
    try {
      await this.#app.window.copyText(text);
      return true;
    } catch {
      // Whoever asked for it tells the user.
      return false;
    }
  };

  #attachBrowserScreenshot(image: InlineImage, sessionId: string): boolean {
    const state = this.#app.get();
    const { composerImages } = state;
    // Counts the picture as if it were already added; any message from the check means refusal.
    if (imageLimitMessage(composerImages.length + 1, takesImages(state), maxImages(state))) return false;
    // A picture with the same data isn't added twice, yet still counts as attached.
    if (!composerImages.some(({ data }) => data === image.data)) {
      this.#app.composer.setImages(sessionId, [...composerImages, image]);
    }
    return true;
  }
}

function newReferenceId(kind: 'quote' | 'element') {
  // Drops the leading '0.' and fills up short fractions: 0.5 is '0.i' in base 36 and becomes
  // 'i00000'.
  const random = Math.random().toString(36).slice(2, 8).padEnd(6, '0');
  return `${kind}-${Date.now().toString(36)}-${random}`;
}

/**
 * Each run of other characters becomes one dash, so cutting one at either end is enough: 'Größe
 * 2!' gives 'gr-e-2'. Text without any a-z or digit gives '', which the caller must replace.
 */
function toSlug(text: string) {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
}
