import type { ComponentProps } from 'react';
import { IconButton } from './Button.tsx';
import { leaveFocus } from '../../keyboard/leaveFocus.ts';

/** Shows or hides a pane. Whoever presses it with the mouse writes on where they were. */
export const PaneButton = (props: ComponentProps<typeof IconButton>) => (
  <IconButton {...props} data-pane-button onMouseDown={leaveFocus} />
);
