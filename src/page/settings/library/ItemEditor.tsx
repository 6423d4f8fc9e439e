/*
 * Shows the form for one library item and holds none of its text itself. Each keystroke goes to
 * the owner through `onChange` and comes back as `name` and `content`. While saving, the fields
 * are read-only, so the text cannot drift from what is being saved.
 */
import { useEffect, useRef, type ReactNode, type RefObject } from 'react';
import type { LibraryKind } from '../../../protocol/settings/settingsRequests.ts';
import { Button } from '../../kit/controls/Button.tsx';
import { LabelledField } from '../../kit/controls/LabelledField.tsx';
import { SettingsNote } from '../SettingsCard.tsx';
import { kindTexts } from './itemKinds.ts';
import { checkSkillFrontmatter } from './skillFrontMatter.ts';
import './ItemEditor.css';

interface ItemEditorProps {
  kind: LibraryKind;
  label: string;
  /** Its text is still to be written. */
  isNew?: boolean;
  /** None where the name follows from elsewhere. */
  name?: { value: string; label: string };
  note?: ReactNode;
  content: string;
  isSaving: boolean;
  formRef?: RefObject<HTMLFormElement | null>;
  /**
   * Carries just the field that was changed; the owner merges it into the rest.
   */
  onChange: (change: { name?: string; content?: string }) => void;
  onSave: () => void;
  onCancel: () => void;
}

/** The text of one rule, skill or command, in its place in the list. */
export function ItemEditor(props: ItemEditorProps) {
  const { kind, label, isNew, name, note, content, isSaving, onChange, onSave, onCancel } = props;
  const ownRef = useRef<HTMLFormElement>(null);
  // A form with the caller's ref is also marked with `data-gives-focus-back`; with its own ref it
  // has no such attribute.
  const { formRef = ownRef } = props;
  const textRef = useRef<HTMLTextAreaElement>(null);
  // It is higher than the row that was clicked.
  useEffect(() => void formRef.current?.scrollIntoView({ block: 'nearest' }), [formRef]);
  const texts = kindTexts[kind];
  // It only warns; the text can be saved all the same.
  const warning = kind === 'skills' ? checkSkillFrontmatter(content) : '';
  return (
    <form
      ref={formRef}
      className="item-editor"
      data-gives-focus-back={props.formRef && ''}
      aria-label={label}
      onSubmit={event => {
        // Otherwise the browser would send the form and load the page again.
        event.preventDefault();
        onSave();
      }}
    >
      {name && (
        <LabelledField
          {...name}
          placeholder={texts.namePlaceholder}
          autoFocus
          readOnly={isSaving}
          onKeyDown={event => {
            // In a new item plain Enter leads on from the name to the text. In an existing one it
            // is left to the browser, which submits the form.
            if (!isNew || event.key !== 'Enter' || event.ctrlKey || event.metaKey) return;
            // Without this, Enter would save a new item before its text is written.
            event.preventDefault();
            goToText(textRef.current!, texts.placeholder);
          }}
          onChange={event => onChange({ name: event.target.value })}
        />
      )}
      {note && <p>{note}</p>}
      <textarea
        ref={textRef}
        aria-label="Content"
        placeholder={texts.contentPlaceholder}
        rows={texts.contentRows}
        value={content}
        autoFocus={!name}
        readOnly={isSaving}
        spellCheck={false}
        onChange={event => onChange({ content: event.target.value })}
      />
      {warning && <SettingsNote kind="warning">{warning}</SettingsNote>}
      <div className="item-editor-actions">
        <Button type="submit" primary pending={isSaving}>
          Save
        </Button>
        <Button disabled={isSaving} onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </form>
  );
}

function goToText(text: HTMLTextAreaElement, placeholder: string) {
  text.focus();
  // -1 when the user has already replaced the placeholder; then the text just gets the focus.
  const start = text.value.indexOf(placeholder);
  // Selected, the placeholder is overwritten by the first key. The check for an empty one is
  // needed because `indexOf('')` gives 0 and would move the cursor to the start.
  if (placeholder && start >= 0) text.setSelectionRange(start, start + placeholder.length);
}
