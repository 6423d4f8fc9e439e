import type { ComponentProps } from 'react';
import './LinkButton.css';

/** A button that stands among text, and looks like a link. */
export function LinkButton(props: ComponentProps<'button'>) {
  return <button type="button" {...props} className="link-button" />;
}
