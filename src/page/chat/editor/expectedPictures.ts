import type { InlineImage } from '../../../protocol/conversation/messages.ts';

/** A picture that somebody has asked for elsewhere in the window, and that takes a moment. */
interface ExpectedPicture {
  sessionId: string;
  /** Null when there won't be any. */
  image: Promise<InlineImage | null>;
}

const expected = new Set<ExpectedPicture>();

export function expectPicture(picture: ExpectedPicture) {
  expected.add(picture);
  void picture.image.then(() => expected.delete(picture));
}

/** For a message that is sent meanwhile in this conversation, and has to wait for them. */
export function takeExpectedPictures(sessionId: string | null) {
  const taken = [...expected].filter(picture => picture.sessionId === sessionId);
  for (const picture of taken) expected.delete(picture);
  return taken.map(({ image }) => image);
}
