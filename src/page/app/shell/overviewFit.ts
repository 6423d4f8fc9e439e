/** The centre pane's width from which the overview stands beside the chat. */
const OVERVIEW_FIT_WIDTH = 1080;
/** Below this width it no longer does. The distance between the two keeps it from flickering. */
const OVERVIEW_KEEP_WIDTH = 1056;

export function overviewFits(paneWidth: number, didFit: boolean): boolean {
  return paneWidth >= (didFit ? OVERVIEW_KEEP_WIDTH : OVERVIEW_FIT_WIDTH);
}
