/*
 * Shows the account at hand with a menu, a settings button and, once an update is ready, a button
 * to restart with it. The sign-in state and the user come in as props and may arrive at different
 * times, so the box works out a state to show that stays neutral while a name is awaited. Menu
 * entries close the menu and then call back to the parent; only logging out first goes through a
 * confirmation kept here. The update button follows its own state, apart from the account.
 */
import { useState } from 'react';
import { BookOpen, CreditCard, LogIn, LogOut, Settings, Sparkles, UserRound } from 'lucide-react';
import type { BackendUser } from '../../../protocol/settings/backend.ts';
import { Button, IconButton } from '../../kit/controls/Button.tsx';
import { ConfirmDialog } from '../../kit/overlays/ConfirmDialog.tsx';
import { ForeignPicture } from '../../kit/controls/ForeignPicture.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { MenuItem, MenuSeparator, PopupMenu } from '../../kit/overlays/PopupMenu.tsx';
import { useContextMenu } from '../../kit/overlays/useContextMenu.ts';
import { useIsLate } from '../../kit/react/useIsLate.ts';
import { accountIdentity } from './accountIdentity.ts';
import { useUpdateState } from './useUpdateState.ts';
import './AccountBox.css';

/** Hardly any service takes so long to tell a name. */
const LATE_MS = 3000;

interface AccountBoxProps {
  /** Null until it is known. */
  signedIn: boolean | null;
  /** The browser has the turn. */
  signingIn?: boolean;
  /**
   * May still be missing when `signedIn` is true already; the box then waits a while for the name.
   */
  user?: BackendUser;
  /**
   * The results of these callbacks are ignored, so a handler that returns a promise has to deal
   * with its failure itself.
   */
  onOpenSettings(): unknown;
  onOpenBilling(): unknown;
  /** Missing where there is no such page. */
  onOpenDocumentation?: () => unknown;
  /**
   * When it is missing, the entry stays in the menu but is disabled.
   */
  onOpenWhatsNew?: () => unknown;
  onSignIn(): unknown;
  onSignOut(): unknown;
}

/** Who is signed in, with the way to the settings and to a downloaded update. */
export function AccountBox(props: AccountBoxProps) {
  const { signedIn, signingIn, user } = props;
  const { displayName, initials, avatarUrl } = accountIdentity(user);
  // Held here and not in the menu, as the menu is closed before the dialog opens.
  const [confirmsSignOut, setConfirmsSignOut] = useState(false);
  // It may happen elsewhere too.
  if (!signedIn && confirmsSignOut) setConfirmsSignOut(false);
  // Compares with true, so that the unknown state, null, doesn't count as signed in without a
  // name.
  const isUnnamed = signedIn === true && !user;
  // Once the name is late, the box stops waiting and shows what accountIdentity gives for a
  // missing user.
  const isNameLate = useIsLate(isUnnamed, LATE_MS);
  /** Null as long as nobody can say who it is. */
  const shown = isUnnamed && !isNameLate ? null : signedIn;
  const menu = useContextMenu();
  // The menu closes first, so that whatever the action opens, such as the dialog for logging out,
  // doesn't share the screen with it.
  const closing = (action: () => unknown) => () => {
    menu.close();
    action();
  };

  // The button is disabled by `signedIn` but drawn by `shown`. Signed in with the name still on
  // its way, `shown` is null: the avatar is empty and the label is 'Account', yet the menu opens
  // and offers Log out. With `signedIn` false the text is 'Sign in', or 'Finish in your browser'
  // during a sign-in.
  return (
    <div className="account-box">
      <button
        type="button"
        className="account-button"
        disabled={signedIn === null}
        aria-label={shown === null ? 'Account' : undefined}
        aria-haspopup="menu"
        aria-expanded={menu.state !== null}
        onClick={event => menu.open(event, undefined, 'element')}
      >
        <span className="avatar" data-signed-in={shown || undefined} aria-hidden>
          {shown === null ? null : !shown ? (
            <Icon of={UserRound} size={14} />
          ) : avatarUrl ? (
            <ForeignPicture src={avatarUrl} alt="" referrerPolicy="no-referrer" instead={initials} />
          ) : (
            initials
          )}
        </span>
        <span className="account-name">
          {shown ? displayName : signingIn ? 'Finish in your browser' : shown === false && 'Sign in'}
        </span>
      </button>
      <UpdateButton />
      <IconButton name="Settings" onClick={() => props.onOpenSettings()}>
        <Icon of={Settings} />
      </IconButton>

      {menu.state && (
        <PopupMenu {...menu.state} label="Account" placement="above" width={200} onDismiss={menu.close}>
          <MenuItem icon={<Icon of={Settings} />} label="Settings" onClick={closing(props.onOpenSettings)} />
          {signedIn && (
            <MenuItem
              icon={<Icon of={CreditCard} />}
              label="Usage & billing"
              onClick={closing(props.onOpenBilling)}
            />
          )}
          <MenuItem
            icon={<Icon of={BookOpen} />}
            label="Documentation"
            disabled={!props.onOpenDocumentation}
            onClick={closing(() => props.onOpenDocumentation?.())}
          />
          <MenuItem
            icon={<Icon of={Sparkles} />}
            label="What's new"
            disabled={!props.onOpenWhatsNew}
            onClick={closing(() => props.onOpenWhatsNew?.())}
          />
          <MenuSeparator />
          {signedIn ? (
            <MenuItem
              icon={<Icon of={LogOut} />}
              label="Log out"
              onClick={closing(() => setConfirmsSignOut(true))}
            />
          ) : (
            <MenuItem icon={<Icon of={LogIn} />} label="Sign in" onClick={closing(props.onSignIn)} />
          )}
        </PopupMenu>
      )}
      {confirmsSignOut && (
        <ConfirmDialog
          danger
          title="Log out of Orvanteel?"
          description="Your conversations stay on this computer. You'll need to sign in again to continue them."
          confirmLabel="Log out"
          onCancel={() => setConfirmsSignOut(false)}
          onConfirm={() => {
            // Closes the dialog without waiting for the sign-out, which may take a while or fail.
            setConfirmsSignOut(false);
            props.onSignOut();
          }}
        />
      )}
    </div>
  );
}

/** There once an update has been downloaded. */
function UpdateButton() {
  // Both hooks must run before the early return, as React needs the same hooks in the same order
  // at every render.
  const update = useUpdateState();
  const [installing, setInstalling] = useState(false);
  if (update.status !== 'ready') return null;
  // The button is disabled from the click until the call has ended, so a second click can't ask
  // for another restart meanwhile.
  const restart = async () => {
    setInstalling(true);
    try {
      await orvanteelDesktop.installUpdate();
    } catch (error) {
      // A failure is only logged; the button stays, and the user can try again.
      console.error('Could not restart for update:', error);
    }
    // Reached after a failure and also when the call ends without a restart, as
    // DesktopUpdater.install does when the user declines. The button must then be usable again.
    setInstalling(false);
  };
  return (
    <Button
      primary
      className="update-button"
      aria-label="Restart to update"
      title={`Restart to update to ${update.version}`}
      disabled={installing}
      onClick={() => void restart()}
    >
      Update
    </Button>
  );
}
