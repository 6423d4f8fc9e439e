import { useEffect, useMemo, useState } from 'react';
import { flushSync } from 'react-dom';
import type { ChipEditor } from '../editor/ChipEditor.ts';
import type { EditorMenuItem } from '../editor/EditorMenu.tsx';
import { findMentionTrigger } from '../editor/mentionTrigger.ts';
import { isPlainTab, useMenuKeys } from '../editor/useMenuKeys.ts';
import { mentionLabel } from '../../kit/text/mentionLabel.ts';
import { isTypedPath } from './isTypedPath.ts';
import { useMentionHits, type FindMentions } from './useMentionHits.ts';

interface MentionMenuOptions {
  editor: ChipEditor;
  /** Without it nothing can be mentioned. */
  findMentions: FindMentions | undefined;
  /** Mentions a file or folder, in place of this part of the text. */
  onPick(path: string, start: number, end: number): void;
}

export type MentionMenuState = ReturnType<typeof useMentionMenu>;

/** The files and folders that fit what is typed after an "@". */
export function useMentionMenu({ editor, findMentions, onPick }: MentionMenuOptions) {
  const [trigger, setTrigger] = useState<{ anchor: number; query: string } | null>(null);
  const query = trigger?.query ?? null;
  const { paths, isSearching } = useMentionHits(query, findMentions);
  const items = useMemo<EditorMenuItem[]>(
    () =>
      paths.map(path => {
        const name = mentionLabel(path);
        return { key: path, name: name.replace(/\/$/, ''), description: path.slice(0, -name.length) };
      }),
    [paths],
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
    query: query ?? '',
    typedIndex: items.findIndex(({ key }) => isTypedPath(key, query ?? '')),
    onPick: pick,
    onClose: close,
  });
  useEffect(() => {
    // Nothing can be drawn at once while this is being drawn.
    if (!isSearching) setTimeout(() => editor.goOn(flushSync));
  }, [editor, isSearching]);

  return {
    ...keys,
    items,
    onKeyDown(event: KeyboardEvent): boolean {
      const mayPick = event.key === 'Enter' ? !event.shiftKey : query && isPlainTab(event);
      if (!isSearching || !mayPick) return keys.onKeyDown(event);
      // Whether it takes a file or sends the message depends on what will be found.
      editor.putOff(event);
      return true;
    },
    /** To be called after every change of the editor. */
    update() {
      setTrigger(findMentionTrigger(editor));
      keys.startAnew();
    },
    pick,
    close,
  };
}
