import { useEffect, useRef, useState } from 'react';
import type { PluginConnectionAction, PluginListingRow } from '../../protocol/settings/plugins.ts';
import type { PluginConnectionState } from '../../protocol/settings/settingsRequests.ts';
import { checkConnection } from './connectionChecks.ts';
import { ipcErrorText } from './ipcErrorText.ts';

export type ShownConnection = PluginConnectionState | 'checking' | 'signing' | 'signingOut';

/** The connection to one server of a plugin, and what the user does about it. The component belongs to one state of one
 *  plugin; when that changes, a new one takes its place. */
export function useServerConnection(plugin: PluginListingRow, server: string) {
  const { id, installed, enabled } = plugin;
  const form = plugin.credentials?.[server];
  const isLive = installed && enabled;
  const canConnect = isLive && !plugin.unavailable?.[server];
  const [state, setState] = useState<ShownConnection>('checking');
  /** Takes the place of what the state says. */
  const [message, setMessage] = useState('');
  const [isDialogOpen, setIsDialogOpen] = useState(false);
  const [failure, setFailure] = useState({ text: '' });
  const isGone = useRef(false);

  useEffect(() => {
    isGone.current = false;
    return () => void (isGone.current = true);
  }, []);

  useEffect(() => {
    if (!canConnect) return;
    let isOver = false;
    void stateAfterCheck(id, server).then(answer => {
      if (!isOver) setState(answer);
    });
    return () => void (isOver = true);
  }, [id, server, canConnect]);

  /** `values` are what the user has entered into the dialog. */
  const run = async (action: Exclude<PluginConnectionAction, 'cancel'>, values?: Record<string, string>) => {
    setMessage('');
    setFailure({ text: '' });
    setState(action === 'check' ? 'checking' : action === 'signOut' ? 'signingOut' : 'signing');
    try {
      let answer =
        action === 'check'
          ? await checkConnection(id, server)
          : await orvanteelDesktop.pluginConnection(id, server, action, values);
      // Cancelled: the sign-in from before may still hold.
      if (values && form?.google && answer === 'auth') answer = await stateAfterCheck(id, server);
      if (isGone.current) return;
      setState(answer);
      setIsDialogOpen(false);
      if (action === 'connect' && !values && answer === 'auth')
        setMessage('Could not start with the saved token.');
    } catch (error) {
      const text = ipcErrorText(error);
      const failed = action === 'signOut' ? 'Could not disconnect' : 'Could not connect';
      const reason = text && text !== `${failed}.` ? `${failed}: ${text}` : '';
      if (values) {
        const asksForClient = form?.inputs.some(({ stage }) => stage === 'register');
        const answer = form?.google ? await stateAfterCheck(id, server) : asksForClient ? 'register' : 'auth';
        if (isGone.current) return;
        setState(answer);
        setFailure({ text: reason || 'Could not connect. Check the values and try again.' });
      } else if (!isGone.current) {
        setState(action === 'signIn' || action === 'connect' ? 'auth' : 'unavailable');
        setMessage(reason || `${failed}.`);
      }
    }
  };

  return {
    state,
    message,
    isLive,
    canConnect,
    /** The main process refuses anything else until this has ended. */
    isRunning: isRunning(state),
    dialog: isDialogOpen && form ? { form, failure } : null,
    usesOwnGoogleApp: useServerFact(
      askForOwnGoogleApp,
      plugin,
      server,
      isLive && form?.google ? state : undefined,
    ),
    /** A sentence, when the saved sign-in can't be read or the present one is not saved. */
    signInProblem: useServerFact(askForSignInProblem, plugin, server, canConnect ? state : undefined),
    run,
    openDialog() {
      setFailure({ text: '' });
      setIsDialogOpen(true);
    },
    closeDialog: () => setIsDialogOpen(false),
    /** What runs ends by itself then. */
    cancel: () => void orvanteelDesktop.pluginConnection(id, server, 'cancel').catch(() => {}),
  };
}

const isRunning = (state: ShownConnection) => ['checking', 'signing', 'signingOut'].includes(state);

async function stateAfterCheck(pluginId: string, server: string): Promise<PluginConnectionState> {
  try {
    return await checkConnection(pluginId, server);
  } catch {
    return 'unavailable';
  }
}

const askForOwnGoogleApp = (id: string, server: string) =>
  orvanteelDesktop.pluginUsesOwnGoogleApp(id, server);
const askForSignInProblem = (id: string, server: string) => orvanteelDesktop.pluginSignInProblem(id, server);

/** Asked anew whenever another state is reached. Undefined while it isn't known; `state` is undefined where there is
 *  nothing to ask. */
function useServerFact<Fact>(
  ask: (pluginId: string, server: string) => Promise<Fact>,
  { id }: PluginListingRow,
  server: string,
  state?: ShownConnection,
): Fact | undefined {
  const isSettled = state !== undefined && !isRunning(state);
  const [answer, setAnswer] = useState<{ state: ShownConnection; fact: Fact }>();
  useEffect(() => {
    if (!isSettled) return;
    let isOver = false;
    ask(id, server).then(
      fact => {
        if (!isOver) setAnswer({ state, fact });
      },
      () => {},
    );
    return () => {
      isOver = true;
      setAnswer(undefined);
    };
  }, [ask, id, server, isSettled, state]);
  return answer?.state === state ? answer?.fact : undefined;
}
