/** How remote control of a conversation stands; null while it is off. */
export interface RemoteState {
  /** "connecting" until the first connection, "reconnecting" whenever one is lost. */
  status: 'connecting' | 'connected' | 'reconnecting';
  /** Opens the conversation on the dashboard; empty until the service has given it out. */
  link: string;
}
