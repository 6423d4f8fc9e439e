/** For what is asked again and again: only the answer to the latest request counts. */
export class LatestRequest {
  #latest: object | null = null;

  /** Answers whether this request is still the latest. */
  begin(): () => boolean {
    const request = {};
    this.#latest = request;
    return () => this.#latest === request;
  }

  /** No answer is wanted any more. */
  cancel() {
    this.#latest = null;
  }
}
