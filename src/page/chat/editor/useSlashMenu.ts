import { useMemo, useState } from 'react';
import type { SlashCatalog } from '../../../protocol/settings/settingsRequests.ts';
import type { ChipEditor } from './ChipEditor.ts';
import {
  actionChipReference,
  buildSlashMenuGroups,
  findInlineSlashTrigger,
  findStartSlashTrigger,
  findTypedItem,
  flattenSlashItems,
  type SlashGroup,
  type SlashItem,
  type SlashTrigger,
} from './slashItems.ts';
import type { SlashAction } from '../../state/data/slashActions.ts';
import { useMenuKeys } from './useMenuKeys.ts';
import { useThrottledHostMessage } from './useThrottledHostMessage.ts';

interface SlashMenuOptions {
  editor: ChipEditor;
  commands: SlashCatalog['commands'];
  skills: SlashCatalog['skills'];
  /** Offered where the slash begins the message. None where actions make no sense. */
  actions?: SlashAction[];
  /** Chosen was an action that opens no page. Its name still stands in the editor. */
  onAction?(action: SlashAction): void;
}

export type SlashMenuState = ReturnType<typeof useSlashMenu>;

/** The actions, commands and skills that fit what is typed after a slash. */
export function useSlashMenu({ editor, commands, skills, actions, onAction }: SlashMenuOptions) {
  const [trigger, setTrigger] = useState<SlashTrigger | null>(null);
  const refreshCommands = useThrottledHostMessage('refreshCommands');

  const groups = useMemo<SlashGroup[]>(
    () =>
      trigger
        ? buildSlashMenuGroups({
            query: trigger.query,
            includeActions: trigger.mode === 'start',
            actions: actions ?? [],
            commands,
            skills,
          })
        : [],
    [trigger, actions, commands, skills],
  );
  const items = flattenSlashItems(groups);
  const close = () => setTrigger(null);

  const pick = (item: SlashItem) => {
    if (!trigger) return;
    const reference = item.type === 'action' ? actionChipReference(item.action) : item.reference;
    const end = Math.max(trigger.anchor, editor.caret ?? trigger.anchor + 1 + trigger.query.length);
    close();
    if (reference) editor.insertReference(trigger.anchor, end, reference);
    else if (item.type === 'action') onAction?.(item.action);
  };

  const keys = useMenuKeys({
    editor,
    items,
    query: trigger?.query ?? '',
    typedIndex: trigger ? findTypedItem(items, trigger.query) : -1,
    onPick: pick,
    onClose: close,
  });

  return {
    ...keys,
    /** There is something to choose. */
    isOpen: items.length > 0,
    groups,
    /** To be called after every change of the editor. False when no slash is being typed. */
    update() {
      const next = actions || commands.length > 0 || skills.length > 0 ? findSlashTrigger(editor) : null;
      setTrigger(next);
      keys.startAnew();
      if (next) refreshCommands();
      return next !== null;
    },
    pick,
    close,
  };
}

function findSlashTrigger(editor: ChipEditor): SlashTrigger | null {
  const { text, caret } = editor;
  const atStart = editor.hasReferenceChip ? null : findStartSlashTrigger(text);
  if (atStart) return atStart;
  return caret === null ? null : findInlineSlashTrigger(text.slice(0, caret), editor.typedBeforeCaret);
}
