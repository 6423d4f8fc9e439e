/*
 * Shows the user's MCP servers, those that come with the project, and a form to add one. What is
 * shown is read from the settings state through useSettings; clicks go to screen.mcp, whose calls
 * change that state and so the rows. Running work is read from mcpActivities, so it is still shown
 * after leaving the page and coming back, while the refresh spinner is the page's own. Servers and
 * their statuses are separate lists joined by name and source, so a row can be there before its
 * status is.
 */
import { useEffect, useState } from 'react';
import { FileJson, RefreshCw } from 'lucide-react';
import type { McpServerConfig, McpServerStatus } from '../../../protocol/settings/settingsRequests.ts';
import { Button, IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { plainErrorText } from '../../kit/text/plainErrorText.ts';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import { ActionError } from '../ActionError.tsx';
import { SettingsCard, SettingsNote, SettingsRow } from '../SettingsCard.tsx';
import { useSettings, type SettingsTabProps } from '../SettingsScreen.ts';
import type { McpActivity } from '../settingsState.ts';
import { Switch } from '../../kit/controls/Switch.tsx';
import { AddServerForm } from './AddServerForm.tsx';
import './McpServersSettings.css';

/**
 * Serves Connect twice: as its tooltip, and after the server's name in the description for
 * assistive technology, where several such buttons would otherwise sound alike.
 */
const CONNECT_HINT = 'Sign in to this server in your browser';

/** The MCP servers of the user's own file. */
export function McpServersSettings({ screen }: SettingsTabProps) {
  const { mcp } = screen;
  const hasWorkspace = useSettings(screen, state => state.loadedWorkspaceRoot !== '');
  const servers = useSettings(screen, state => state.mcpServers);
  const projectServers = useSettings(screen, state => state.projectMcpServers);
  const statuses = useSettings(screen, state => state.mcpStatus);
  const fileProblem = useSettings(screen, state => state.mcpProblem);
  const serverEnabled = useSettings(screen, state => state.draft.mcp.serverEnabled);
  // Kept here because a refresh, unlike saving or signing in, is not entered in mcpActivities.
  const [isRefreshing, setRefreshing] = useState(false);
  const activities = useSettings(screen, state => state.mcpActivities);
  const failure = useSettings(screen, state => state.mcpFailure);
  // What fails while another page is looked at is told here afterwards.
  useEffect(() => () => mcp.tellFailure(''), [mcp]);

  // Without a name it asks about any server: while 'docs' connects, isRunning('connect') is true
  // for all rows, isRunning('connect', 'docs') just for its own.
  const isRunning = (action: McpActivity['action'], name?: string) =>
    activities.some(each => each.action === action && (name === undefined || each.name === name));
  const isSaving = isRunning('save');
  // Needs no finally: mcp.refresh catches a failed request itself and puts the message into the
  // screen's error, so the spinner ends either way.
  const refresh = async () => {
    setRefreshing(true);
    mcp.tellFailure('');
    await mcp.refresh();
    setRefreshing(false);
  };
  const entries = Object.entries(servers);

  return (
    <>
      <SettingsCard
        title="MCP Servers"
        note="Configure MCP servers and choose which ones are enabled for chat usage."
        actions={
          <>
            <IconButton
              name="Refresh status"
              disabled={!hasWorkspace}
              pending={isRefreshing}
              onClick={() => void refresh()}
            >
              <Icon of={RefreshCw} />
            </IconButton>
            <Button onClick={() => void mcp.openFile()}>
              <Icon of={FileJson} />
              Open mcp.json
            </Button>
          </>
        }
      >
        {!hasWorkspace && (
          <SettingsNote kind="warning">Open a workspace to check runtime MCP connection status.</SettingsNote>
        )}
        {fileProblem && <SettingsNote kind="error">{plainErrorText(fileProblem)}</SettingsNote>}
        {failure && <ActionError>{failure}</ActionError>}
        {isSaving && <SettingsNote>Saving server and checking status...</SettingsNote>}
        {entries.map(([name, server]) => {
          // A server without an entry is on; just an explicit false turns it off, so a newly added
          // one works without a switch being saved.
          const isEnabled = serverEnabled[name] !== false;
          // A server with a command alone gets '' here, but its row offers neither Connect nor
          // Disconnect, as both need server.url.
          const url = server.url ?? '';
          return (
            <ServerRow
              key={name}
              name={name}
              server={server}
              status={statuses.find(each => each.name === name && each.source !== 'project')}
              expectsStatus={hasWorkspace}
              isEnabled={isEnabled}
              isConnecting={isRunning('connect', name)}
              isDisconnecting={isRunning('disconnect', name)}
              isRemoving={isRunning('remove', name)}
              canConnect={!isRunning('connect')}
              canDisconnect={!isSaving && !isRunning('disconnect')}
              onConnect={() => void mcp.signIn(name, url)}
              onCancelConnect={() => void mcp.cancelSignIn()}
              onDisconnect={() => void mcp.signOut(name, url)}
              onRemove={() => void mcp.delete(name)}
              onSwitch={enabled => mcp.setEnabled(name, enabled)}
            />
          );
        })}
        {entries.length === 0 && !fileProblem && <p className="settings-empty">No MCP servers configured.</p>}
      </SettingsCard>
      {projectServers.length > 0 && (
        <SettingsCard
          title="Project MCP Servers"
          note="They come with this project. Each starts only once you allow it; a conversation asks for those that are off."
        >
          {projectServers.map(server => {
            const { id, name, summary } = server;
            // Both have to agree. An approved server whose name is switched off, as in { docs:
            // false }, shows as off; turning it on calls approve, which also sets that name to
            // true. Turning it off takes back the approval and leaves the entry by name alone.
            const isOn = server.approved && serverEnabled[name] !== false;
            // A server in the user's file may have the same name, so the source decides whose
            // status this is; the rows above leave out 'project' for the same reason.
            const status = statuses.find(each => each.name === name && each.source === 'project');
            return (
              <SettingsRow
                key={id}
                title={name}
                subtitle={
                  <>
                    <div className="mcp-address">
                      <RevealedName name={summary} />
                    </div>
                    <div className="mcp-status">{isOn && status && <StatusLine {...status} />}</div>
                  </>
                }
              >
                <Switch
                  label={`Allow project MCP server ${name}`}
                  checked={isOn}
                  onChange={approved => void mcp.approve(server, approved)}
                />
              </SettingsRow>
            );
          })}
        </SettingsCard>
      )}
      <SettingsCard title="Add MCP Server">
        <AddServerForm isSaving={isSaving} onProblem={mcp.tellFailure} onSave={mcp.save} />
      </SettingsCard>
    </>
  );
}

interface ServerRowProps {
  name: string;
  server: McpServerConfig;
  /**
   * Missing until an answer has brought one for this name.
   */
  status?: McpServerStatus;
  /** There will be one soon. */
  expectsStatus: boolean;
  isEnabled: boolean;
  isConnecting: boolean;
  isDisconnecting: boolean;
  isRemoving: boolean;
  /**
   * False while any server is connecting, so a second sign-in can't be started from here beside
   * the first.
   */
  canConnect: boolean;
  /**
   * False during a save or any disconnect. The row that is disconnecting itself isn't disabled by
   * this, but shows its button as pending.
   */
  canDisconnect: boolean;
  onConnect: () => void;
  onCancelConnect: () => void;
  onDisconnect: () => void;
  onRemove: () => void;
  onSwitch: (enabled: boolean) => void;
}

/**
 * Draws one server of the user's file and decides which buttons fit its state. Connecting goes
 * before everything else: it replaces the status and any sign-in problem, and puts Cancel in the
 * place of Connect. Disconnect depends on the session's sign-in and not on the switch, so a server
 * that is off can still be signed out.
 */
function ServerRow(props: ServerRowProps) {
  const { name, server, status, isEnabled, isConnecting, isDisconnecting, isRemoving } = props;
  // After the file was edited, what is known is about another server.
  const isSameServer = server.url !== undefined && server.url === status?.summary;
  // This alone changes the text to 'Not connected'. The Connect button needs canSignIn as well, so
  // a server can ask for authentication without offering it here.
  const needsSignIn = isEnabled && status?.needsAuthentication === true;
  // The address has to match, or the user would be offered a sign-in based on what was learned
  // about a different URL.
  const canSignIn = isEnabled && status?.canSignInForSession && isSameServer;
  return (
    <SettingsRow
      title={name}
      subtitle={
        <>
          <div className="mcp-address">
            <RevealedName name={server.url ? `URL: ${server.url}` : `Command: ${server.command || '-'}`} />
          </div>
          <div className="mcp-status" data-expected={props.expectsStatus || undefined}>
            {isConnecting ? (
              <>
                <Spinner /> Connecting…
              </>
            ) : needsSignIn ? (
              'Not connected'
            ) : (
              status && <StatusLine {...status} />
            )}
            {!isConnecting && status?.signInProblem && ` | ${status.signInProblem}`}
          </div>
        </>
      }
    >
      {status?.signedInForSession && isSameServer && (
        <Button
          aria-description={name}
          disabled={!props.canDisconnect && !isDisconnecting}
          pending={isDisconnecting && 'Disconnecting…'}
          onClick={props.onDisconnect}
        >
          Disconnect
        </Button>
      )}
      {isConnecting && (
        <Button title="Cancel connecting" aria-description={name} onClick={props.onCancelConnect}>
          Cancel
        </Button>
      )}
      {canSignIn && needsSignIn && !isConnecting && (
        <Button
          title={CONNECT_HINT}
          aria-description={`${name}. ${CONNECT_HINT}`}
          disabled={!props.canConnect}
          onClick={props.onConnect}
        >
          Connect
        </Button>
      )}
      <Switch label={`Toggle MCP server ${name}`} checked={isEnabled} onChange={props.onSwitch} />
      <Button
        danger
        className="mcp-remove"
        aria-description={name}
        disabled={isRemoving}
        onClick={props.onRemove}
      >
        {isRemoving ? 'Removing...' : 'Remove'}
      </Button>
    </SettingsRow>
  );
}

/**
 * Shows the state as a chip with the counts, where a missing count reads as 0. The tooltip keeps
 * the error as it came, while the line shows it in plainer words.
 */
function StatusLine({ status, canSignInForSession, toolCount, resourceCount, lastError }: McpServerStatus) {
  // A connected server that still offers a sign-in reads 'Reachable', as connecting worked without
  // one. The chip's data-status stays 'connected', so styles go by the real status and not by the
  // word. An empty status reads 'idle'.
  const word = canSignInForSession && status === 'connected' ? 'Reachable' : status || 'idle';
  return (
    <span title={lastError}>
      Status:{' '}
      <span className="mcp-chip" data-status={status}>
        {word}
      </span>{' '}
      Tools: {toolCount ?? 0} Resources: {resourceCount ?? 0}
      {lastError && ` | ${failureText(lastError)}`}
    </span>
  );
}

/**
 * Rewords the error that Node gives when a program to start isn't found: 'spawn npx ENOENT' names
 * npx and tells the user what to do. Other errors go through plainErrorText.
 */
function failureText(lastError: string) {
  // exec gives null when nothing matches; the empty array then leaves program undefined.
  const [, program] = /^spawn (.+) ENOENT$/.exec(lastError) ?? [];
  if (program) return `Could not find the program ${program}. Install it, or check the command.`;
  return plainErrorText(lastError);
}
