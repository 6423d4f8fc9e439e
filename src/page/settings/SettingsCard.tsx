/*
 * Gives the settings tabs their common frame: a card with an optional header, rows with text on
 * one side and controls on the other, and notes. All of it is plain drawing without state, so what
 * a row's controls do is up to the caller.
 */
import type { ReactNode } from 'react';
import { RevealedName } from '../kit/text/RevealedName.tsx';
import './SettingsCard.css';

interface SettingsCardProps {
  title?: string;
  /** What assistive technology calls a card without a title. */
  label?: string;
  /**
   * Part of the header, as `actions` is, so neither shows on a card without a title.
   */
  note?: ReactNode;
  /** Buttons beside the title. */
  actions?: ReactNode;
  children: ReactNode;
}

/** Settings that belong together. */
export function SettingsCard({ title, label = title, note, actions, children }: SettingsCardProps) {
  return (
    <section className="settings-card" aria-label={label}>
      {title && (
        <header>
          <div>
            <h3>{title}</h3>
            {note && <p>{note}</p>}
          </div>
          {actions && <div className="settings-card-actions">{actions}</div>}
        </header>
      )}
      {children}
    </section>
  );
}

interface SettingsRowProps {
  title: ReactNode;
  subtitle?: ReactNode;
  /** It recommends something. */
  highlighted?: boolean;
  /** The controls, at the end. */
  children?: ReactNode;
}

export function SettingsRow({ title, subtitle, highlighted, children }: SettingsRowProps) {
  // `undefined` leaves the attribute out, whereas `false` would be written as "false" and still
  // match a style that asks only whether it is there. A title that isn't a plain string is drawn
  // as it comes, so the caller wraps the name itself.
  return (
    <div className="settings-row" data-highlighted={highlighted || undefined}>
      <div className="settings-row-text">
        <strong>{typeof title === 'string' ? <RevealedName name={title} /> : title}</strong>
        {subtitle && <div>{subtitle}</div>}
      </div>
      {children && <div className="settings-row-controls">{children}</div>}
    </div>
  );
}

interface SettingsNoteProps {
  kind?: 'information' | 'warning' | 'error';
  children: ReactNode;
}

/** One sentence about how things stand. */
export function SettingsNote({ kind = 'information', children }: SettingsNoteProps) {
  // An alert is read out at once, while a status waits until the screen reader has finished
  // speaking.
  return (
    <div className="settings-note" data-kind={kind} role={kind === 'error' ? 'alert' : 'status'}>
      {children}
    </div>
  );
}
