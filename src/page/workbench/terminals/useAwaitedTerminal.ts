import { useLayoutEffect, useState, type RefObject } from 'react';
import { useAppStore } from '../../state/app/useApp.ts';
import type { WorkbenchTabs } from '../../state/data/workbenchTabs.ts';
import { AwaitedTerminal } from './AwaitedTerminal.ts';
import type { TerminalSurface } from './TerminalSurface.ts';

/** Whoever asks for a terminal in the panel beside the chat writes there from then on. The answered function is to be called
 *  with each terminal that can be written in. */
export function useAwaitedTerminal(
  { isCreatingTerminal = false, newTerminalId, tabs }: WorkbenchTabs,
  panelRef: RefObject<HTMLElement | null>,
) {
  const { takesFocus } = useAppStore().workbench;
  const [awaited] = useState(() => new AwaitedTerminal());
  useLayoutEffect(() => {
    if (isCreatingTerminal && takesFocus()) awaited.takeKeyboard(panelRef.current!);
  }, [isCreatingTerminal, takesFocus, awaited, panelRef]);
  const isComing =
    isCreatingTerminal || tabs.some(tab => tab.kind === 'terminal' && tab.terminal.id === newTerminalId);
  useLayoutEffect(() => {
    if (!isComing) awaited.fail();
  }, [isComing, awaited]);
  return (id: string, surface: TerminalSurface) => {
    if (id === newTerminalId) void awaited.handOver(surface);
  };
}
