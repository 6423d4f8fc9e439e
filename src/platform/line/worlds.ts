/** Events on the window by which the page's world tells the other one. The page could send them too, and gains
 *  nothing by it. */
export const WINDOW_ASKED = 'orvanteel-window-asked';
export const CLOSE_ASKED = 'orvanteel-close-asked';
/** Sent by the main process with the secret of the page. */
export const WARNING_PASSED = 'orvanteel-warning-passed';
export const KEY_CANCELLED = 'orvanteel-key-cancelled';
/** With true when the browser begins to ask for a security key or an account, and with false when that is over. */
export const CREDENTIAL_ASKED = 'orvanteel-credential-asked';
/** The other way round: its user wants no more of that. */
export const CREDENTIAL_DECLINED = 'orvanteel-credential-declined';
