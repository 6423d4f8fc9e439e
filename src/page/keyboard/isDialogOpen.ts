/** One that holds the whole window. */
export function isDialogOpen(): boolean {
  return document.querySelector('dialog:modal') !== null;
}
