import { LinkButton } from '../kit/controls/LinkButton.tsx';
import { SettingsNote } from './SettingsCard.tsx';
import type { SettingsTabProps } from './SettingsScreen.ts';

/** In place of a list that the service gives. It may have been out of reach when the settings were read. */
export function NothingReceived({ screen, children }: SettingsTabProps & { children: string }) {
  return (
    <SettingsNote>
      <span>{children}</span>
      <LinkButton onClick={() => void screen.load({ keepsContent: true })}>Retry</LinkButton>
    </SettingsNote>
  );
}
