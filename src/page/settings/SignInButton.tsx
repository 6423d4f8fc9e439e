import { Button } from '../kit/controls/Button.tsx';
import { useSettings, type SettingsTabProps } from './SettingsScreen.ts';

/** To the service. The browser has the turn afterwards. */
export function SignInButton({ screen }: SettingsTabProps) {
  const isPending = useSettings(screen, state => state.changingAccount);
  return (
    <Button primary pending={isPending} onClick={() => void screen.signIn()}>
      Sign in
    </Button>
  );
}
