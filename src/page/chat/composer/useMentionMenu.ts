import { useEffect, useMemo, useState } from 'react';
import type { ChipEditor } from '../editor/ChipEditor.ts';
import type { EditorMenuItem } from '../editor/EditorMenu.tsx';
import { findMentionTrigger } from '../editor/mentionTrigger.ts';
import { useMenuKeys } from '../editor/useMenuKeys.ts';
import { useThrottledHostMessage } from '../editor/useThrottledHostMessage.ts';
import { mentionLabel } from '../../kit/mentionLabel.ts';
import { isTypedPath, MentionPaths } from './mentionCandidates.ts';

interface MentionMenuOptions {
  editor: ChipEditor;
  /** The files of the workspace. */
  fileList: readonly string[];
  /** Mentions a file or folder, in place of this part of the text. */
  onPick(path: string, start: number, end: number): void;
}

export type MentionMenuState = ReturnType<typeof useMentionMenu>;

/** The files and folders that fit what is typed after an "@". */
export function useMentionMenu({ editor, fileList, onPick }: MentionMenuOptions) {
  const [trigger, setTrigger] = useState<{ anchor: number; query: string } | null>(null);
  const refreshFileList = useThrottledHostMessage('refreshFileList');

  // There can be a hundred thousand, and most messages mention none.
  const isWanted = trigger !== null;
  const paths = useMemo(() => (isWanted ? new MentionPaths(fileList) : null), [fileList, isWanted]);
  useEffect(() => {
    if (!paths) return;
    const prepare = (deadline: IdleDeadline) => {
      if (paths.prepare(() => deadline.timeRemaining() > 1)) request = requestIdleCallback(prepare);
    };
    let request = requestIdleCallback(prepare);
    return () => cancelIdleCallback(request);
  }, [paths]);
  const query = trigger?.query;
  const items = useMemo<EditorMenuItem[]>(
    () =>
      query === undefined || !paths
        ? []
        : paths.find(query).map(path => ({
            key: path,
            name: mentionLabel(path).replace(/\/$/, ''),
            description: path,
          })),
    [paths, query],
  );
  const close = () => setTrigger(null);
  const pick = ({ key: path }: EditorMenuItem) => {
    if (!trigger) return;
    close();
    onPick(path, trigger.anchor, trigger.anchor + 1 + trigger.query.length);
  };

  const keys = useMenuKeys({
    editor,
    items,
    typedIndex: items.findIndex(({ key }) => isTypedPath(key, query ?? '')),
    onPick: pick,
    onClose: close,
  });

  return {
    ...keys,
    items,
    /** To be called after every change of the editor. */
    update() {
      const next = findMentionTrigger(editor);
      setTrigger(next);
      keys.startAnew();
      if (next) refreshFileList();
    },
    pick,
    close,
  };
}
