/*
 * Keeps at most one tooltip on screen. `TitleTooltips` reports through the state setter what to
 * show, and null takes the tooltip away; it lives as long as the layer and is disposed of with it.
 * Each new text or anchor makes `Tooltip` measure and place itself again.
 */
import { useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { cutText } from '../../../protocol/values/values.ts';
import { placeTooltip } from './placement.ts';
import { RevealedNames } from '../text/RevealedName.tsx';
import { TitleTooltips, type ShownTooltip } from './titleTooltips.ts';
import { windowSize } from './useWindowSize.ts';
import './TooltipLayer.css';

/** A tooltip with more would fill the window. */
const MOST_SHOWN = 2000;

/** Shows `title`s in the application's own manner. Mounted once, at the end of the page. */
export function TooltipLayer() {
  const [tooltip, setTooltip] = useState<ShownTooltip | null>(null);
  useLayoutEffect(() => {
    const tooltips = new TitleTooltips(setTooltip);
    return () => tooltips.dispose();
  }, []);
  return tooltip && createPortal(<Tooltip {...tooltip} />, document.body);
}

function Tooltip({ text, anchor }: ShownTooltip) {
  const ref = useRef<HTMLDivElement>(null);
  // The popover must be shown before it is measured, as a closed one has no box. Position and
  // visibility are set together before the browser paints, so it isn't seen in a wrong place.
  useLayoutEffect(() => {
    const element = ref.current!;
    // Above open dialogs too.
    element.showPopover();
    const { left, top } = placeTooltip(anchor, element.getBoundingClientRect(), windowSize());
    Object.assign(element.style, { left: `${left}px`, top: `${top}px`, visibility: 'visible' });
  }, [text, anchor]);
  return (
    <div ref={ref} role="tooltip" popover="manual" className="tooltip">
      <RevealedNames text={text.length > MOST_SHOWN ? `${cutText(text, MOST_SHOWN)}…` : text} />
    </div>
  );
}
