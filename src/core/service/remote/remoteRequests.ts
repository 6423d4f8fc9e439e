import type { RemoteState } from '../../../protocol/bridge/remote.ts';
import type { DesktopRemote } from './desktopRemote.ts';

/** Carries out what the window asks of a conversation's remote control, and answers how it stands then. */
export async function handleRemoteControl(
  remote: DesktopRemote,
  copyText: (text: string) => void | Promise<void>,
  sessionId: unknown,
  action: unknown,
  planId?: unknown,
): Promise<RemoteState | null> {
  if (typeof sessionId !== 'string' || !/^desktop-session-[a-zA-Z0-9-]+$/.test(sessionId)) {
    throw new Error('Choose a saved conversation first.');
  }
  if (action === 'enable') await remote.enable(sessionId);
  else if (action === 'off') remote.disable(sessionId);
  else if (action === 'plan-revised') remote.planRevised(sessionId, String(planId ?? ''));
  else if (action === 'copy') {
    const link = remote.state(sessionId)?.link;
    if (!link) throw new Error('Remote link is no longer available.');
    await copyText(link);
  } else if (action !== 'state') throw new Error('Unknown remote action.');
  return remote.state(sessionId);
}
