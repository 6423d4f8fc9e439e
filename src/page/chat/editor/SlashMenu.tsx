import { Box, SquareSlash, Zap } from 'lucide-react';
import { Icon } from '../../kit/controls/Icon.tsx';
import { EditorMenu } from './EditorMenu.tsx';
import type { SlashMenuState } from './useSlashMenu.ts';

const ICONS = { action: Zap, command: SquareSlash, skill: Box };

/** What can be put in place of the slash at the caret. Nothing while there is none. */
export function SlashMenu({ menu, className }: { menu: SlashMenuState; className?: string }) {
  if (!menu.isOpen) return null;
  return (
    <EditorMenu
      id={menu.id}
      label="Commands and skills"
      groups={menu.groups}
      activeKey={menu.activeKey}
      iconOf={({ type }) => <Icon of={ICONS[type]} />}
      onMove={menu.moveTo}
      onPick={menu.pick}
      onDismiss={menu.close}
      className={className}
    />
  );
}
