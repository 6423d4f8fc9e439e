import type { InlineImage } from '../../../protocol/conversation/messages.ts';
import { Store } from '../../state/store/store.ts';
import { prepareImageAttachment } from './imageAttachment.ts';

/** A picture that is on its way into a message. */
export interface PendingImage {
  id: string;
  status: 'processing' | 'ready';
  /** May be empty. */
  name: string;
  /** The conversation that it was added to. */
  context: string | null;
  attachment?: InlineImage;
}

interface DeferredSubmission<Submission> {
  submission: Submission;
  attached: InlineImage[];
  waitsFor: Set<string>;
  committed: InlineImage[];
  sendLater: (() => void) | undefined;
}

interface PendingImagesState {
  images: PendingImage[];
  isSubmitDeferred: boolean;
}

type Commit = (image: InlineImage, context: string | null) => void;

/**
 * Prepares pictures and hands them on in the order in which they were added, whichever is ready first. Holds back the
 * message that was sent meanwhile.
 */
export class PendingImages<Submission> extends Store<PendingImagesState> {
  commit: Commit = () => {};
  /** The host ignores a picture that is attached already. */
  dedupeByData = false;
  #deferred: DeferredSubmission<Submission> | null = null;
  #isLeft = false;
  /** Whatever began under an earlier number is too late. */
  #generation = 0;
  readonly #prepare: typeof prepareImageAttachment;

  constructor(prepare = prepareImageAttachment) {
    super({ images: [], isSubmitDeferred: false });
    this.#prepare = prepare;
  }

  /** Answers why some could not be added. */
  add(files: File[], context: string | null): Promise<{ errors: string[] }> {
    const pictures = files.map(file => ({ name: file.name ?? '', attachment: this.#prepare(file) }));
    return this.await(pictures, context);
  }

  /** The same for those that are being made already. */
  async await(
    pictures: { name: string; attachment: Promise<InlineImage> }[],
    context: string | null,
  ): Promise<{ errors: string[] }> {
    const generation = this.#generation;
    this.cancelDeferred();
    const slots = pictures.map(({ name }): PendingImage => {
      const id = `pending-${Date.now()}-${crypto.randomUUID().replaceAll('-', '').slice(0, 12)}`;
      return { id, status: 'processing', name, context };
    });
    this.set({ images: [...this.get().images, ...slots] });
    const errors: string[] = [];
    await Promise.all(
      slots.map(async ({ id }, index) => {
        try {
          const attachment = await pictures[index]!.attachment;
          if (generation === this.#generation) this.#finish(id, attachment);
        } catch (error) {
          const isWanted = this.get().images.some(image => image.id === id);
          if (generation !== this.#generation || !isWanted) return;
          this.remove(id);
          errors.push((error instanceof Error && error.message) || 'Failed to process image.');
        }
      }),
    );
    return { errors: generation === this.#generation ? errors : [] };
  }

  remove(id: string): void {
    if (this.#deferred?.waitsFor.has(id)) this.cancelDeferred();
    this.#commitReady(this.get().images.filter(image => image.id !== id));
  }

  reset(): void {
    this.#generation++;
    this.cancelDeferred();
    if (this.get().images.length > 0) this.set({ images: [] });
  }

  /** Whoever shows them has gone. They get ready all the same, and then the message that waits for them is sent. */
  leave(): void {
    this.#isLeft = true;
    this.#sendLater();
  }

  /** After `leave`, when it was only a moment. */
  comeBack(): void {
    this.#isLeft = false;
  }

  /** Keeps what is to be sent until all pictures are ready. False when a message waits already. `sendLater` sends it
   *  when nobody is there any more to take it. */
  defer(submission: Submission, attached: InlineImage[], sendLater?: () => void): boolean {
    if (this.#deferred) return false;
    const waitsFor = new Set(this.get().images.map(image => image.id));
    this.#deferred = { submission, attached, waitsFor, committed: [], sendLater };
    this.set({ isSubmitDeferred: true });
    return true;
  }

  /** Ends the waiting once all pictures are ready. Null while they are not, and when the message would not have the
   *  pictures that it had when it was sent. */
  takeDeferred(attached: InlineImage[]): Submission | null {
    if (!this.#deferred || this.get().images.length > 0) return null;
    const { submission, attached: before, committed } = this.#deferred;
    this.cancelDeferred();
    const expected = [...before];
    for (const image of committed) {
      if (!this.dedupeByData || !expected.some(({ data }) => data === image.data)) expected.push(image);
    }
    const isSame =
      attached.length === expected.length &&
      attached.every((image, index) => image === expected[index] || image.data === expected[index]!.data);
    return isSame ? submission : null;
  }

  cancelDeferred(): void {
    if (!this.#deferred) return;
    this.#deferred = null;
    this.set({ isSubmitDeferred: false });
  }

  #finish(id: string, attachment: InlineImage) {
    this.#commitReady(
      this.get().images.map(image => (image.id === id ? { ...image, status: 'ready', attachment } : image)),
    );
  }

  /** Hands on those at the head of the list; behind one that is still being prepared the others wait. */
  #commitReady(images: PendingImage[]) {
    const unready = images.findIndex(image => image.status === 'processing');
    const ready = unready === -1 ? images : images.slice(0, unready);
    // Whoever is told that none is pending finds them all attached.
    this.together(() => {
      this.set({ images: images.slice(ready.length) });
      for (const { id, attachment, context } of ready) {
        if (this.#deferred?.waitsFor.has(id)) this.#deferred.committed.push(attachment!);
        this.commit(attachment!, context);
      }
    });
    this.#sendLater();
  }

  #sendLater() {
    if (!this.#isLeft || !this.#deferred || this.get().images.length > 0) return;
    const { sendLater } = this.#deferred;
    this.cancelDeferred();
    sendLater?.();
  }
}
