/*
 * Draws the parts of a list to choose from: the listbox, its options and an alert for a choice
 * that failed. None of them keeps any state: the owner says what is selected, hears of a press
 * through `onClick` and passes in the error's text.
 */
import type { ReactNode } from 'react';
import { Check, type LucideIcon } from 'lucide-react';
import { RevealedName } from '../text/RevealedName.tsx';
import { Icon } from './Icon.tsx';
import './WorkspaceOption.css';

interface WorkspaceOptionProps {
  icon: LucideIcon;
  name: string;
  detail?: string;
  title?: string;
  selected: boolean;
  disabled?: boolean;
  onClick(): void;
}

/** A branch or a worktree that can be chosen. */
export function WorkspaceOption({
  icon,
  name,
  detail,
  title,
  selected,
  disabled,
  onClick,
}: WorkspaceOptionProps) {
  // The check mark is for the eye only, as `Icon` is hidden from assistive technology;
  // `aria-selected` tells it the same.
  return (
    <button
      type="button"
      role="option"
      aria-selected={selected}
      className="menu-item"
      title={title}
      disabled={disabled}
      onClick={onClick}
    >
      <Icon of={icon} />
      <span className="workspace-option-text">
        <span>
          <RevealedName name={name} />
        </span>
        {detail && (
          <small>
            <RevealedName name={detail} />
          </small>
        )}
      </span>
      {selected && <Icon of={Check} />}
    </button>
  );
}

export function OptionList({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div role="listbox" aria-label={label}>
      {children}
    </div>
  );
}

/** What went wrong with the last choice. */
export function MenuError({ text }: { text: string }) {
  // An empty text draws nothing, so the owner can leave this in place while there is no error.
  return (
    text && (
      <p role="alert" className="workspace-menu-error">
        {text}
      </p>
    )
  );
}
