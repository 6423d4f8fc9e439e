import { SettingsNote } from './SettingsCard.tsx';

/** Why something that the user has just done has failed. It comes into view, since it may stand far from there. */
export function ActionError({ children }: { children: string }) {
  return (
    <div key={children} ref={note => void note?.scrollIntoView({ block: 'nearest' })}>
      <SettingsNote kind="error">{children}</SettingsNote>
    </div>
  );
}
