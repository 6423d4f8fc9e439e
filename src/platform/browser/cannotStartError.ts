/** Something that the user has to put right before the application can start. The message says what. */
export class CannotStartError extends Error {
  override name = 'CannotStartError';
}
