/** To a file, in a reply of this conversation. */
export interface ClickedLink {
  /** As the reply has it. */
  path: string;
  sessionId: string;
}
