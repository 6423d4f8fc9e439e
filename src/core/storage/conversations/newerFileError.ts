/** The conversation's file is in order, but only a newer version of the application knows how to read and write it. */
export class NewerFileError extends Error {
  constructor() {
    super('This conversation was saved by a newer version of Orvanteel. Update Orvanteel to open it.');
    this.name = new.target.name;
  }
}
