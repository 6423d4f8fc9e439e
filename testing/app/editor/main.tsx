// The message editor on a page of its own, with what tests need to look into it.
import '../../../src/page/theme.css';
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import type { OrvanteelHost } from '../../../src/protocol/bridge/desktopApi.ts';
import type { InlineImage } from '../../../src/protocol/conversation/messages.ts';
import type { SlashCatalog } from '../../../src/protocol/settings/settingsRequests.ts';
import { ChipEditor } from '../../../src/page/chat/editor/ChipEditor.ts';
import { ChipEditorField } from '../../../src/page/chat/editor/ChipEditorField.tsx';
import { ImagePreviewLightbox } from '../../../src/page/chat/editor/ImagePreviewLightbox.tsx';
import { ImageRow } from '../../../src/page/chat/editor/ImageRow.tsx';
import { prepareImageAttachment } from '../../../src/page/chat/editor/imageAttachment.ts';
import { BUILTIN_SLASH_ACTIONS, PLUGINS_SLASH_ACTION } from '../../../src/page/state/data/slashActions.ts';
import { SlashMenu } from '../../../src/page/chat/editor/SlashMenu.tsx';
import { usePendingImages } from '../../../src/page/chat/editor/usePendingImages.ts';
import { useSlashMenu } from '../../../src/page/chat/editor/useSlashMenu.ts';
import { holdBackKeys } from '../../../src/page/keyboard/holdBackKeys.ts';

const commands: SlashCatalog['commands'] = [
  { name: 'Fix', slug: 'fix', scope: 'project', description: 'Find the fault and mend it' },
];
const skills: SlashCatalog['skills'] = ['a', 'b'].map(folder => ({
  id: `skill-${folder}`,
  name: 'review',
  slug: 'review',
  source: 'agents',
  scope: 'user',
  directory: `/home/me/${folder}/x/review`,
  bytes: 1000,
}));
const actions = [...BUILTIN_SLASH_ACTIONS, PLUGINS_SLASH_ACTION];

const editor = new ChipEditor();
const seen = {
  editor,
  prepareImageAttachment,
  /** Texts after each change, keys that reached the owner, host messages and chosen actions. */
  changes: [] as string[],
  keys: [] as string[],
  posted: [] as unknown[],
  actions: [] as string[],
};
const orvanteelHost: Partial<OrvanteelHost> = { postMessage: message => void seen.posted.push(message) };
Object.assign(globalThis, { seen, orvanteelHost });

function Page() {
  const [images, setImages] = useState<InlineImage[]>([]);
  const [preview, setPreview] = useState<InlineImage>();
  const menu = useSlashMenu({
    editor,
    commands,
    skills,
    actions,
    onAction: action => void seen.actions.push(action.id),
  });
  const { pending, pendingImages } = usePendingImages(image => setImages(shown => [...shown, image]));

  return (
    <>
      <SlashMenu menu={menu} />
      <ImageRow
        images={images}
        pendingImages={pendingImages}
        onRemove={index => setImages(images.toSpliced(index, 1))}
        onRemovePending={id => pending.remove(id)}
        onPreview={setPreview}
      />
      <ChipEditorField
        editor={editor}
        placeholder="Message"
        onChange={() => {
          seen.changes.push(editor.text);
          menu.update();
        }}
        onKeyDown={event => {
          if (!menu.onKeyDown(event)) seen.keys.push(event.key);
        }}
        onImages={files => void pending.add(files, null)}
        onLeave={menu.close}
      />
      <ImagePreviewLightbox
        image={preview?.data}
        fileName={preview?.name}
        onClose={() => setPreview(undefined)}
      />
    </>
  );
}

holdBackKeys();
createRoot(document.getElementById('root')!).render(<Page />);
