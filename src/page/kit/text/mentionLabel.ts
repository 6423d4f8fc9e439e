/** A path's last part; a folder's keeps its "/". */
export function mentionLabel(path: string): string {
  return /[^/]*\/?$/.exec(path)![0];
}
