import { Box, SquareSlash, Zap } from 'lucide-react';
import { Icon } from '../../kit/Icon.tsx';
import { EditorMenu } from './EditorMenu.tsx';
import type { SlashMenuState } from './useSlashMenu.ts';
import type { SlashItem } from './slashItems.ts';

const ICONS = { action: Zap, command: SquareSlash, skill: Box };

function SlashItemIcon({ type }: { type: SlashItem['type'] }) {
  return <Icon of={ICONS[type]} />;
}

/** What can be put in place of the slash at the caret. Nothing while there is none. */
export function SlashMenu({ menu, className }: { menu: SlashMenuState; className?: string }) {
  if (!menu.isOpen) return null;
  return (
    <EditorMenu
      label="Commands and skills"
      groups={menu.groups}
      activeKey={menu.activeKey}
      iconOf={({ type }) => <SlashItemIcon type={type} />}
      onMove={menu.moveTo}
      onPick={menu.pick}
      onDismiss={menu.close}
      className={className}
    />
  );
}
