/** A picture that somebody has asked for, and that takes a moment. What is sent meanwhile in its conversation waits for it. */
interface ExpectedPicture {
  sessionId: string;
  /** False when there won't be any. */
  hasCome: Promise<boolean>;
}

let expected: ExpectedPicture | null = null;

export function expectPicture(picture: ExpectedPicture) {
  expected = picture;
  void picture.hasCome.then(() => {
    if (expected === picture) expected = null;
  });
}

/** Undefined while none is on its way into this conversation. */
export const expectedPicture = (sessionId: string | null) =>
  expected?.sessionId === sessionId ? expected?.hasCome : undefined;
