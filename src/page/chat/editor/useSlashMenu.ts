import { useMemo, useState } from 'react';
import type { SlashCatalog } from '../../../protocol/settingsRequests.ts';
import type { ChipEditor } from './ChipEditor.ts';
import { pressInMenu } from './EditorMenu.tsx';
import {
  actionChipReference,
  buildSlashMenuGroups,
  findInlineSlashTrigger,
  findStartSlashTrigger,
  flattenSlashItems,
  type SlashGroup,
  type SlashItem,
  type SlashTrigger,
} from './slashItems.ts';
import type { SlashAction } from '../../state/slashActions.ts';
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

export interface SlashMenuState {
  /** There is something to choose. */
  isOpen: boolean;
  groups: SlashGroup[];
  activeKey: string | undefined;
  /** To be called after every change of the editor. False when no slash is being typed. */
  update(): boolean;
  /** To be called first with every key. True when the key was for the menu. */
  onKeyDown(event: KeyboardEvent): boolean;
  /** Marks another item. */
  moveTo(index: number): void;
  pick(item: SlashItem): void;
  /** What Enter would choose. */
  pickActive(): void;
  close(): void;
}

export function useSlashMenu({
  editor,
  commands,
  skills,
  actions,
  onAction,
}: SlashMenuOptions): SlashMenuState {
  const [trigger, setTrigger] = useState<SlashTrigger | null>(null);
  const [index, setIndex] = useState(0);
  const refreshCommands = useThrottledHostMessage('refreshCommands');

  const groups = useMemo(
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
  // The catalogue may have become shorter meanwhile.
  const activeIndex = Math.min(index, items.length - 1);
  const close = () => setTrigger(null);

  const pick = (item: SlashItem) => {
    if (!trigger) return;
    const reference = item.type === 'action' ? actionChipReference(item.action) : item.reference;
    const end = Math.max(trigger.anchor, editor.caret ?? trigger.anchor + 1 + trigger.query.length);
    close();
    if (reference) editor.insertReference(trigger.anchor, end, reference);
    else if (item.type === 'action') onAction?.(item.action);
  };

  return {
    isOpen: items.length > 0,
    groups,
    activeKey: items[activeIndex]?.key,
    update() {
      const next = actions || commands.length > 0 || skills.length > 0 ? findSlashTrigger(editor) : null;
      setTrigger(next);
      setIndex(0);
      if (next) refreshCommands();
      return next !== null;
    },
    onKeyDown: event =>
      pressInMenu(event, {
        count: items.length,
        activeIndex,
        onMove: setIndex,
        onPick: chosen => pick(items[chosen]!),
        onClose: close,
      }),
    moveTo: setIndex,
    pick,
    pickActive: () => pick(items[activeIndex]!),
    close,
  };
}

function findSlashTrigger(editor: ChipEditor): SlashTrigger | null {
  const { text, caret } = editor;
  const atStart = editor.hasReferenceChip ? null : findStartSlashTrigger(text);
  if (atStart) return atStart;
  return caret === null ? null : findInlineSlashTrigger(text.slice(0, caret), editor.typedBeforeCaret);
}
