import { useMemo, useState } from 'react';
import type { ChipEditor } from '../editor/ChipEditor.ts';
import { pressInMenu, type EditorMenuItem } from '../editor/EditorMenu.tsx';
import { findMentionTrigger } from '../editor/mentionTrigger.ts';
import { useThrottledHostMessage } from '../editor/useThrottledHostMessage.ts';
import { findMentionCandidates, listMentionPaths, mentionLabel } from './mentionCandidates.ts';

interface MentionMenuOptions {
  editor: ChipEditor;
  /** The files of the workspace. */
  fileList: readonly string[];
  /** Mentions a file or folder, in place of this part of the text. */
  onPick(path: string, start: number, end: number): void;
}

export interface MentionMenuState {
  items: EditorMenuItem[];
  activeKey: string | undefined;
  /** To be called after every change of the editor. */
  update(): void;
  /** True when the key was for the menu. */
  onKeyDown(event: KeyboardEvent): boolean;
  /** Marks another item. */
  moveTo(index: number): void;
  pick(item: EditorMenuItem): void;
  close(): void;
}

/** The files and folders that fit what is typed after an "@". */
export function useMentionMenu({ editor, fileList, onPick }: MentionMenuOptions): MentionMenuState {
  const [trigger, setTrigger] = useState<{ anchor: number; query: string } | null>(null);
  const [index, setIndex] = useState(0);
  const refreshFileList = useThrottledHostMessage('refreshFileList');

  // There can be a hundred thousand, and most messages mention none.
  const isWanted = trigger !== null;
  const paths = useMemo(() => (isWanted ? listMentionPaths(fileList) : []), [fileList, isWanted]);
  const query = trigger?.query;
  const items = useMemo(
    () =>
      query === undefined
        ? []
        : findMentionCandidates(paths, query).map(path => ({
            key: path,
            name: mentionLabel(path).replace(/\/$/, ''),
            description: path,
          })),
    [paths, query],
  );
  const activeIndex = Math.min(index, items.length - 1);
  const close = () => setTrigger(null);
  const pick = ({ key: path }: EditorMenuItem) => {
    if (!trigger) return;
    close();
    onPick(path, trigger.anchor, trigger.anchor + 1 + trigger.query.length);
  };

  return {
    items,
    activeKey: items[activeIndex]?.key,
    update() {
      const next = findMentionTrigger(editor);
      setTrigger(next);
      setIndex(0);
      if (next) refreshFileList();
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
    close,
  };
}
