/*
 * Draws one server of a plugin with its status in words, a button that fits the status and details
 * that unfold on demand. The connection lives in useServerConnection; ConnectionButton and
 * ServerDetails get its result, call run, openDialog or cancel on it, and are drawn again from the
 * state that follows. A server that needs values typed in opens a dialog, whose checked values go
 * to run as a connect. The plugin row supplies what doesn't change with the connection, such as
 * the URL and the credentials form.
 */
import { useId, useState, type ReactNode } from 'react';
import { ChevronDown, Plug } from 'lucide-react';
import type { PluginConnectForm, PluginListingRow } from '../../protocol/settings/plugins.ts';
import { Button, IconButton } from '../kit/controls/Button.tsx';
import { Icon } from '../kit/controls/Icon.tsx';
import { LinkButton } from '../kit/controls/LinkButton.tsx';
import { useFocusAfterAction } from '../keyboard/useFocusAfterAction.ts';
import { validateConnectValues } from './connectValues.ts';
import { CopyButton } from './CopyButton.tsx';
import { PluginConnectDialog } from './PluginConnectDialog.tsx';
import { serverSignInLabel, urlHost } from './pluginTexts.ts';
import { useServerConnection, type ShownConnection } from './useServerConnection.ts';
import './PluginServerCard.css';

interface PluginServerCardProps {
  plugin: PluginListingRow;
  /** The server's key in the plugin. */
  name: string;
}

type Connection = ReturnType<typeof useServerConnection>;

/** One server of a plugin: whether it is connected, and the button that changes that. */
export function PluginServerCard({ plugin, name }: PluginServerCardProps) {
  const connection = useServerConnection(plugin, name);
  const { state, message, isLive, dialog, signInProblem } = connection;
  const [showsDetails, setShowsDetails] = useState(false);
  const detailsId = useId();
  // An open dialog counts as part of the action, so for the hook it lasts from the click to the
  // dialog's end. The ref covers the whole head because the button that was clicked may be another
  // one, or none, by then.
  const headRef = useFocusAfterAction<HTMLDivElement>(connection.isRunning || dialog !== null);
  const url = urlOf(plugin, name);
  // The status text reads Connected for both of these states, but the mark is set only while
  // isLive holds as well.
  const isConnected = isLive && (state === 'signedIn' || state === 'connected');
  // The data attributes turn false into undefined because React would write false out as text, and
  // a selector for the bare attribute would still match. While the dialog's values are being
  // tried, its cancel button ends the attempt; at other times it just closes the dialog.
  return (
    <div className="plugin-server" role="group" aria-label={name}>
      <div ref={headRef} className="plugin-server-head">
        <Icon of={Plug} />
        <div className="plugin-server-name">
          <h4>{name}</h4>
          <p>{url === undefined ? 'On this computer' : urlHost(url)}</p>
        </div>
        <p
          className="plugin-server-status"
          role="status"
          data-connected={isConnected || undefined}
          data-sentence={message !== '' || signInProblem !== undefined || state === 'reconnect' || undefined}
        >
          {message || statusText(plugin, name, state)}
          {signInProblem && ` | ${signInProblem}`}
        </p>
        <ConnectionButton connection={connection} form={plugin.credentials?.[name]} />
        <IconButton
          name={showsDetails ? 'Hide details' : 'Show details'}
          className="plugin-server-toggle"
          aria-expanded={showsDetails}
          aria-controls={showsDetails ? detailsId : undefined}
          onClick={() => setShowsDetails(!showsDetails)}
        >
          <Icon of={ChevronDown} />
        </IconButton>
      </div>
      {showsDetails && (
        <dl id={detailsId}>
          <ServerDetails plugin={plugin} name={name} connection={connection} />
        </dl>
      )}
      {dialog && (
        <PluginConnectDialog
          plugin={plugin}
          form={dialog.form}
          pending={state === 'signing'}
          failure={dialog.failure}
          onCancel={state === 'signing' ? connection.cancel : connection.closeDialog}
          onSubmit={values =>
            void connection.run('connect', validateConnectValues(dialog.form.inputs, values))
          }
        />
      )}
    </div>
  );
}

/**
 * Looks up label and action in a table by state. A state without an entry, such as checking,
 * connected or disabled, gives undefined, and no button is drawn.
 */
function ConnectionButton({ connection, form }: { connection: Connection; form?: PluginConnectForm }) {
  const { state, canConnect, dialog, run, openDialog, cancel } = connection;
  if (!canConnect) return null;
  const signIn = () => void run('signIn');
  // These have a sign-in in the browser, once there is an app to sign in with.
  const hasBrowserSignIn = state === 'auth' && Boolean(form?.redirect || form?.google);
  // In auth, a form with neither redirect nor google opens the dialog, while a form with either,
  // or no form at all, goes straight to signing in. Cancel is left out while the dialog is open,
  // as the dialog has a cancel button of its own.
  const buttons: Partial<Record<ShownConnection, [label: string, onClick: () => void]>> = {
    saved: ['Connect', () => void run('connect')],
    reconnect: ['Connect', signIn],
    auth: ['Connect', form && !hasBrowserSignIn ? openDialog : signIn],
    register: ['Connect', form ? openDialog : signIn],
    signedIn: ['Disconnect', () => void run('signOut')],
    unavailable: ['Retry', () => void run('check')],
    ...(!dialog && { signing: ['Cancel', cancel] }),
  };
  const button = buttons[state];
  return button && <Button onClick={button[1]}>{button[0]}</Button>;
}

/**
 * A server without a credentials form gets neither the redirect nor the Google rows. The links
 * that change details open the same dialog as ConnectionButton and are disabled while an action
 * runs, so two can't overlap from here.
 */
function ServerDetails({ plugin, name, connection }: PluginServerCardProps & { connection: Connection }) {
  const { isRunning, isLive, openDialog } = connection;
  const form = plugin.credentials?.[name];
  const url = urlOf(plugin, name);
  const unavailable = plugin.unavailable?.[name];
  return (
    <>
      {url === undefined ? (
        <Detail label="Runs">As a local process started by Orvanteel</Detail>
      ) : (
        <Detail label="Server URL">
          <code>{url}</code>
          <CopyButton value={url} label="Copy server URL" />
        </Detail>
      )}
      <Detail label="Sign-in">{serverSignInLabel(plugin, name)}</Detail>
      {form?.redirect && (
        <Detail label="Redirect URL">
          <code>{form.redirect}</code>
          <CopyButton value={form.redirect} label="Copy redirect URL" />
        </Detail>
      )}
      {form?.redirect && isLive && (
        <Detail label="Client details">
          <LinkButton disabled={isRunning} onClick={openDialog}>
            Change client details
          </LinkButton>
        </Detail>
      )}
      {form?.google && <GoogleApp google={form.google} connection={connection} />}
      {unavailable && <Detail label="Status">{unavailable.help}</Detail>}
    </>
  );
}

interface GoogleAppProps {
  google: NonNullable<PluginConnectForm['google']>;
  connection: Connection;
}

/**
 * Tells whose Google app the sign-in goes through. With ownOnly in the register state the link is
 * left out, because the Connect button already opens the same dialog there.
 */
function GoogleApp({ google: { ownOnly }, connection }: GoogleAppProps) {
  const { state, isRunning, isLive, usesOwnGoogleApp, openDialog } = connection;
  const isOwn = ownOnly || usesOwnGoogleApp === true;
  // An unset usesOwnGoogleApp means that the answer isn't known yet. For a live server without
  // ownOnly, isOwn is then false and isUndecided true: no owner is named, but the link still reads
  // Use your own.
  const isUndecided = isLive && !ownOnly && usesOwnGoogleApp === undefined;
  return (
    <Detail label="Google app">
      {!isUndecided && <span>{isOwn ? 'Your own' : 'Orvanteel'}</span>}
      {isLive && !(ownOnly && state === 'register') && (
        <LinkButton disabled={isRunning} onClick={openDialog}>
          {isOwn ? 'Change' : 'Use your own'}
        </LinkButton>
      )}
    </Detail>
  );
}

/**
 * HTML allows a div around a term and its description inside a dl, which lets each pair be laid
 * out as one row.
 */
function Detail({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div>
      <dt>{label}</dt>
      <dd>{children}</dd>
    </div>
  );
}

/** Nothing for a server that runs on this computer. */
function urlOf({ servers }: PluginListingRow, name: string): string | undefined {
  // Without hasOwn, a server named constructor or toString would find what plain objects inherit
  // and give a function in place of a URL.
  return Object.hasOwn(servers, name) ? servers[name] : undefined;
}

/**
 * The first match wins, and the plugin's condition goes before the connection's. A plugin that is
 * neither installed nor enabled reads Not installed, though the second test fits it too. The card
 * shows this text only while the connection has no message of its own.
 */
function statusText(plugin: PluginListingRow, name: string, state: ShownConnection): string {
  if (!plugin.installed) return 'Not installed';
  if (!plugin.enabled) return 'Disabled';
  if (plugin.unavailable?.[name]) return 'Not available yet';
  // There is no default, so under strict null checks TypeScript reports a state that is added to
  // ShownConnection without a text here.
  switch (state) {
    case 'signedIn':
    case 'connected':
      return 'Connected';
    case 'checking':
      return 'Checking…';
    case 'signing':
      // Without a form the wait is for the user's sign-in. With one it may be the dialog's values
      // that are being tried, so the text stays general.
      return plugin.credentials?.[name] ? 'Connecting…' : 'Waiting for sign-in…';
    case 'signingOut':
      return 'Disconnecting…';
    case 'reconnect':
      return `Sign in again to reconnect ${plugin.name}.`;
    case 'saved':
    case 'auth':
    case 'register':
      return 'Not connected';
    case 'unavailable':
      return 'Could not connect';
    case 'disabled':
      return 'Disabled';
  }
}
