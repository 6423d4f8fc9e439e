/** Given by the main process to the guest script, around which it is wrapped. */
declare const guestStart: {
  /** Null in the page's own world. Else the name of the global function that sends a text to the main process. */
  readonly binding: string | null;
  /** Known to nobody else; lets the main process pass a warning of the browser's. */
  readonly secret: string;
  /** The keys that belong to the application, by their names, see guestKeys.ts. */
  readonly takenKeys: readonly (readonly [
    name: string,
    use: import('../../protocol/browser/guestPage.ts').TakenKey,
  ])[];
};
