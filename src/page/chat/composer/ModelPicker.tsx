/*
 * Names the active model on a button and opens a searchable list of models from it. The popup
 * shows either the list or, for one model, the editor of its options; which of them depends on an
 * id kept in ModelMenu. Profiles are turned into rows that carry the value to be chosen, and a
 * click passes that value to the parent, which holds the selection. Picking a model closes the
 * popup, while changing options leaves it open.
 */
import { memo, useMemo, useState, type KeyboardEvent } from 'react';
import { Brain, Check, Settings, SlidersHorizontal } from 'lucide-react';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { PickerButton } from '../../kit/controls/PickerButton.tsx';
import { PopupMenu } from '../../kit/overlays/PopupMenu.tsx';
import { carryOut } from '../../kit/requests/pageActions.ts';
import type { ModelEntry, ModelProfile, ModelValue } from '../../rows/types.ts';
import { ModelOptionsEditor } from './ModelOptionsEditor.tsx';
import { describeModelRow, modelSearchText, type ActiveModel, type ModelRow } from './modelProfiles.ts';
import './ModelPicker.css';

interface ModelPickerProps {
  value: ModelValue;
  active: ActiveModel;
  models: readonly ModelEntry[];
  /** Normalised. */
  profiles: readonly ModelProfile[];
  /** The value last chosen for each model. */
  lastByBase: Record<string, ModelValue>;
  onChange(value: ModelValue): void;
  /** A model was chosen, and the picker is about to close. */
  onChosen(): void;
}

/** The button that names the model, with the list that it opens. */
export const ModelPicker = memo(function ModelPicker(props: ModelPickerProps) {
  const { label, summary, thinking } = props.active;
  /** The button, while the list is open. */
  const [trigger, setTrigger] = useState<HTMLElement | null>(null);
  // Missing parts drop out along with their separators: a label without a summary but with
  // thinking gives "label · Thinking on".
  const name = [label, summary, thinking && 'Thinking on'].filter(Boolean).join(' · ');
  return (
    <>
      <PickerButton
        className="model-button"
        aria-label={name}
        title={name}
        aria-haspopup="dialog"
        aria-expanded={trigger !== null}
        onClick={event => setTrigger(trigger ? null : event.currentTarget)}
      >
        <span className="picker-label">{label}</span>
        {thinking && (
          <span className="model-thinking">
            <Icon of={Brain} size={14} />
          </span>
        )}
        {summary && <span className="model-summary">{summary}</span>}
      </PickerButton>
      {trigger && <ModelMenu {...props} trigger={trigger} onClose={() => setTrigger(null)} />}
    </>
  );
});

interface ModelMenuProps extends ModelPickerProps {
  trigger: HTMLElement;
  onClose(): void;
}

/**
 * Mounted only while the popup is open, so search and open options start afresh each time. Within
 * one opening the search survives a visit to the options, as it is kept here and not in the list.
 */
function ModelMenu(props: ModelMenuProps) {
  const { value, models, profiles, lastByBase, trigger, onChange, onChosen, onClose } = props;
  const [search, setSearch] = useState('');
  const [openId, setOpenId] = useState<string | null>(null);
  const { left, top } = trigger.getBoundingClientRect();
  // Looked up by id on each render, so the editor gets the present profile. If that profile is
  // gone or has no options left, the list shows again.
  const open = profiles.find(profile => profile.id === openId && profile.options.length > 0);

  // Escape goes back one step at a time: from the options to the list, then to an empty search,
  // and only then out of the popup.
  const onEscape = () => {
    if (open) setOpenId(null);
    else if (search) setSearch('');
    else onClose();
  };
  // The value goes out before the picker reports the choice and closes.
  const choose = (row: ModelRow) => {
    onChange(row.choice);
    onChosen();
    onClose();
  };
  // The model is selected first, because the editor works on the current value, which would
  // otherwise belong to another model. For the current model nothing is sent, so its value stays
  // as it is.
  const editOptions = (row: ModelRow) => {
    if (!row.isCurrent) onChange(row.choice);
    setOpenId(row.profile.id);
  };

  return (
    <PopupMenu
      role="dialog"
      label="Models"
      position={{ x: left, y: top }}
      width={320}
      placement="above"
      trigger={trigger}
      onDismiss={onClose}
      onEscape={onEscape}
    >
      {open ? (
        <ModelOptionsEditor
          profile={open}
          models={models}
          value={value}
          onChange={onChange}
          onBack={() => setOpenId(null)}
        />
      ) : (
        <div className="model-menu" onKeyDown={moveAmongRows}>
          <div className="model-menu-head">
            <input
              type="search"
              className="model-search"
              placeholder="Search models"
              aria-label="Search models"
              autoFocus
              spellCheck={false}
              value={search}
              onChange={event => setSearch(event.target.value)}
              onKeyDown={event => {
                // A blank search does nothing on Enter, so the first model isn't picked by
                // accident.
                if (event.key !== 'Enter' || !search.trim()) return;
                event.preventDefault();
                const menu = event.currentTarget.closest('.model-menu')!;
                // The first match in document order is the top row. Clicking its button takes the
                // same way as the mouse; with no match there is no button and nothing happens.
                menu.querySelector<HTMLElement>('.model-choice')?.click();
              }}
            />
            <IconButton
              name="Manage models"
              onClick={() => {
                // The picker closes before the settings are asked for, so it doesn't stay open
                // over them.
                onClose();
                carryOut({ type: 'openSettings', tab: 'models' });
              }}
            >
              <Icon of={Settings} />
            </IconButton>
          </div>
          <ModelList
            value={value}
            models={models}
            profiles={profiles}
            lastByBase={lastByBase}
            search={search}
            onChoose={choose}
            onEditOptions={editOptions}
          />
        </div>
      )}
    </PopupMenu>
  );
}

interface ModelListProps extends Pick<ModelPickerProps, 'value' | 'models' | 'profiles' | 'lastByBase'> {
  search: string;
  onChoose(row: ModelRow): void;
  onEditOptions(row: ModelRow): void;
}

function ModelList({ value, models, profiles, lastByBase, search, onChoose, onEditOptions }: ModelListProps) {
  // The search isn't among the dependencies: typing only filters the rows, and they are described
  // again only when the models, the profiles or the values change.
  const rows = useMemo(
    () =>
      profiles.map(profile => ({
        ...describeModelRow(profile, models, value, lastByBase),
        searchText: modelSearchText(profile, models),
      })),
    [profiles, models, value, lastByBase],
  );
  // Only the search is put into lower case here, so the match relies on searchText being so
  // already. An empty search is part of every text and keeps all rows.
  const wanted = search.trim().toLowerCase();
  const found = rows.filter(row => row.searchText.includes(wanted));
  if (found.length === 0) return <p className="model-none">No models match "{search}"</p>;
  return (
    <ul className="model-list">
      {found.map(row => (
        <ModelPickerRow
          key={row.profile.id}
          row={row}
          onChoose={() => onChoose(row)}
          onEditOptions={() => onEditOptions(row)}
        />
      ))}
    </ul>
  );
}

interface ModelPickerRowProps {
  row: ModelRow;
  onChoose(): void;
  onEditOptions(): void;
}

/**
 * The options button appears only for profiles that have options, matching the condition under
 * which ModelMenu opens the editor.
 */
function ModelPickerRow({ row, onChoose, onEditOptions }: ModelPickerRowProps) {
  const { profile, label, isCurrent, thinking, summary } = row;
  return (
    <li className="model-row" data-current={isCurrent || undefined}>
      <button
        ref={isCurrent ? scrollIntoView : undefined}
        type="button"
        className="model-choice"
        aria-current={isCurrent || undefined}
        onClick={onChoose}
      >
        <span className="model-name">{label}</span>
        {thinking && (
          <span className="model-thinking" role="img" aria-label="Thinking on" title="Thinking on">
            <Icon of={Brain} size={14} />
          </span>
        )}
        <span className="model-summary">{summary}</span>
        {isCurrent && <Icon of={Check} />}
      </button>
      {profile.options.length > 0 && (
        <IconButton name="Edit model options" aria-expanded={false} onClick={onEditOptions}>
          <Icon of={SlidersHorizontal} size={14} />
        </IconButton>
      )}
    </li>
  );
}

/**
 * Used as the ref of the current row. As it is the same function on each render, React calls it
 * when the row is mounted or becomes current, not at every keystroke. It gets null on removal.
 * With 'nearest' a row already in view doesn't scroll.
 */
function scrollIntoView(element: HTMLElement | null) {
  element?.scrollIntoView({ block: 'nearest' });
}

/** The arrow keys lead from the search through the models, past the buttons for their options. */
function moveAmongRows(event: KeyboardEvent<HTMLElement>) {
  const isTyping = event.target instanceof HTMLInputElement;
  // In the search field these keys move the text cursor, so handlers further out must not see
  // them.
  if (isTyping && (event.key === 'Home' || event.key === 'End')) event.stopPropagation();
  if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
  // Keeps the arrow from scrolling the list or moving the text cursor, and the next line keeps
  // outer handlers from acting on the same key.
  event.preventDefault();
  event.stopPropagation();
  const menu = event.currentTarget;
  const stops = [...menu.querySelectorAll<HTMLElement>('.model-search, .model-choice')];
  // From the options button of a row the way goes on as if from the model button of that row.
  const row = (event.target as Element).closest('.model-row')?.querySelector('.model-choice');
  const current = stops.indexOf((row ?? event.target) as HTMLElement);
  const next = current + (event.key === 'ArrowDown' ? 1 : -1);
  // Wraps at both ends. With 4 stops, Down from the last gives 4 % 4 = 0, the search; Up from the
  // search gives -1, which at() reads as the last model.
  stops.at(next % stops.length)?.focus();
}
