/*
 * Shows the gateways from the screen's state in one card: the id `codex` gets a component with a
 * list of accounts, any other id a general one with connect and disconnect buttons. Nothing is
 * kept here. A click calls the screen, which puts `gatewayActivity` into its state while the
 * request runs and then gives the outcome as `gatewayStatuses` and `gatewayFeedback`, and the
 * components are drawn again from those. There is one activity for all gateways, so each component
 * compares its `gatewayId` with its own id before it shows anything as busy.
 */
import type { GatewayDescriptor } from '../../protocol/settings/settingsRequests.ts';
import { CODEX_HELP_URL } from '../../protocol/settings/publisherAddresses.ts';
import { Button } from '../kit/controls/Button.tsx';
import { LinkButton } from '../kit/controls/LinkButton.tsx';
import { Spinner } from '../kit/controls/Spinner.tsx';
import { CodexAccountList } from './codex/CodexAccountList.tsx';
import { NothingReceived } from './NothingReceived.tsx';
import { SettingsCard, SettingsNote, SettingsRow } from './SettingsCard.tsx';
import { useSettings, type SettingsScreen, type SettingsTabProps } from './SettingsScreen.ts';
import './IntegrationsSettings.css';

interface GatewayProps {
  screen: SettingsScreen;
  gateway: GatewayDescriptor;
}

/** The accounts that models can be used with, beside the service's own. */
export function IntegrationsSettings({ screen }: SettingsTabProps) {
  const gateways = useSettings(screen, state => state.gateways);
  // One text for all gateways, shown below the list. The screen empties it when a connect or
  // disconnect begins, and an empty text draws no note.
  const feedback = useSettings(screen, state => state.gatewayFeedback);
  return (
    <SettingsCard title="Integrations" note="Connect external accounts and services to Orvanteel.">
      {gateways.map(gateway =>
        gateway.id === 'codex' ? (
          <CodexGateway key={gateway.id} screen={screen} gateway={gateway} />
        ) : (
          <OtherGateway key={gateway.id} screen={screen} gateway={gateway} />
        ),
      )}
      {gateways.length === 0 && (
        <NothingReceived screen={screen}>No integrations are available right now.</NothingReceived>
      )}
      {feedback && <SettingsNote>{feedback}</SettingsNote>}
    </SettingsCard>
  );
}

/**
 * Takes its connected state from the account list instead of showing it itself:
 * `onConnectedChange` writes it into the screen's `gatewayStatuses`, from which the models tab
 * tells which models use a local sign-in.
 */
function CodexGateway({ screen, gateway: { id, label } }: GatewayProps) {
  const activity = useSettings(screen, state => state.gatewayActivity);
  return (
    <div className="gateway">
      <SettingsRow
        title={label}
        subtitle={
          <>
            Use your ChatGPT plan on this device.{' '}
            <LinkButton onClick={() => void screen.openExternal(CODEX_HELP_URL)}>Learn more</LinkButton>
          </>
        }
      />
      <CodexAccountList
        adding={activity?.gatewayId === id}
        onAdd={() => void screen.connectGateway(id)}
        onConnectedChange={connected => screen.takeGatewayStatus({ gatewayId: id, connected })}
      />
      <SignInStatus screen={screen} gatewayId={id} />
    </div>
  );
}

function OtherGateway({ screen, gateway: { id, label } }: GatewayProps) {
  const activity = useSettings(screen, state => state.gatewayActivity);
  // Undefined until a status with this id has come, which counts as not connected.
  const status = useSettings(screen, state =>
    state.gatewayStatuses.find(({ gatewayId }) => gatewayId === id),
  );
  // Holds for a disconnect as well as a connect. `signIn` is filled only while connecting, so the
  // button says "Connecting…" from then on and is merely pending before that or during a
  // disconnect.
  const isBusy = activity?.gatewayId === id;
  // The comparison with `true` also narrows `status`, so `status.accountLabel` can be read below
  // without another check.
  const isConnected = status?.connected === true;
  const connectLabel = isConnected ? 'Reconnect account' : 'Connect account';
  return (
    <div className="gateway">
      <SettingsRow
        title={label}
        subtitle={
          <>
            {isConnected ? status.accountLabel || 'Connected locally on this machine.' : 'Not connected yet.'}
            <p>
              Connect your OpenAI account to use Codex access included with your ChatGPT plan. No manual API
              key is required. The resulting session is stored locally on this machine, not in your project
              files and not on Orvanteel servers.
            </p>
          </>
        }
      />
      <div className="gateway-actions">
        <Button
          primary
          pending={isBusy && (activity.signIn ? 'Connecting…' : true)}
          onClick={() => void screen.connectGateway(id)}
        >
          {connectLabel}
        </Button>
        <Button disabled={isBusy || !isConnected} onClick={() => void screen.disconnectGateway(id)}>
          Disconnect
        </Button>
        <Button disabled={isBusy} onClick={() => void screen.openExternal(CODEX_HELP_URL)}>
          Learn more
        </Button>
      </div>
      <SignInStatus screen={screen} gatewayId={id} />
    </div>
  );
}

/** What there is to do while the browser has the turn. */
function SignInStatus({ screen, gatewayId }: { screen: SettingsScreen; gatewayId: string }) {
  const activity = useSettings(screen, state => state.gatewayActivity);
  // Null for another gateway's activity, for a disconnect, and for a connect until the main
  // process has sent its first sign-in status.
  const signIn = activity?.gatewayId === gatewayId ? activity.signIn : null;
  // The sentence below adds its own full stop, so one at the end of the reason is dropped: "No
  // browser found." gives "Couldn't open your browser: No browser found.", and an empty reason
  // gives "Couldn't open your browser."
  const reason = signIn?.browserError.replace(/\.$/, '');
  const notOpened = `Couldn't open your browser${reason ? `: ${reason}` : ''}.`;
  // The element stays in place while it is empty, because screen readers announce changes inside a
  // live region more dependably than a region that appears together with its text.
  return (
    <div role="status" className="gateway-status">
      {signIn && (
        <>
          {signIn.browserOpened && <Spinner />}
          <span>{signIn.browserOpened ? 'Finish signing in to OpenAI in your browser.' : notOpened}</span>
          <span className="gateway-actions">
            {!signIn.browserOpened && (
              <LinkButton onClick={() => void screen.reopenGatewaySignIn(gatewayId)}>
                Open sign-in page
              </LinkButton>
            )}
            {signIn.cancellable && (
              <LinkButton onClick={() => void screen.cancelGatewaySignIn(gatewayId)}>Cancel</LinkButton>
            )}
          </span>
        </>
      )}
    </div>
  );
}
