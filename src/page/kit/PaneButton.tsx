import type { ComponentProps } from 'react';
import { IconButton } from './Button.tsx';
import { focusedWebPage } from './keepFocus.ts';

/** Shows or hides a pane. Whoever presses it with the mouse writes on where they were. */
export function PaneButton({ onClick, ...props }: ComponentProps<typeof IconButton>) {
  return (
    <IconButton
      {...props}
      data-pane-button
      // A web page loses the focus to the mouse in any case. It gets it back, unless the pane has taken it by then.
      onMouseDown={event => focusedWebPage() || event.preventDefault()}
      onClick={event => {
        onClick?.(event);
        const { currentTarget: button, detail: presses } = event;
        setTimeout(() => {
          if (presses > 0 && document.activeElement === button) focusedWebPage()?.focus();
        });
      }}
    />
  );
}
