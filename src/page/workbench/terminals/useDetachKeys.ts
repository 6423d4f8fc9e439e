import { useEffect, useRef, useState, type KeyboardEvent } from 'react';

const Q = 81;

/**
 * Ctrl+P, Ctrl+Q leaves a container and lets it run. For a dialog that the first of them has opened: the answered function
 * gives both keys to the program in the terminal that its user comes from. The second one would quit the application, with all
 * that runs in its terminals.
 */
export function useDetachKeys(close: () => void) {
  const [id] = useState(
    () => document.activeElement?.closest<HTMLElement>('[data-terminal-id]')?.dataset.terminalId,
  );
  const isAtShell = useRef(false);
  useEffect(() => {
    if (!id) return;
    void orvanteelWindow
      .writeToTerminalProgram({ id, data: '' })
      .then(hasProgram => (isAtShell.current = !hasProgram));
  }, [id]);
  return (event: KeyboardEvent) => {
    const { keyCode, ctrlKey, shiftKey, altKey, metaKey } = event;
    if (!id || isAtShell.current || keyCode !== Q || !ctrlKey || shiftKey || altKey || metaKey) return;
    event.preventDefault();
    close();
    void orvanteelWindow.writeToTerminalProgram({ id, data: '\x10\x11' });
  };
}
