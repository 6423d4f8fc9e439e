import { useEffect, useLayoutEffect, useRef } from 'react';
import { Hand } from 'lucide-react';
import { Button } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { isGuest } from '../../keyboard/textFields.ts';
import { swallowWords } from '../../keyboard/swallowWords.ts';
import { takeOverTooltip, useBrowserAutomation, type BrowserAutomation } from './useBrowserAutomation.ts';
import './BrowserTakeOver.css';

/** Beside the tabs, whichever of them is shown, while the agent uses the browser or the user has stopped it. */
export function BrowserTakeOverButton({ sessionId }: { sessionId: string }) {
  const automation = useBrowserAutomation(sessionId);
  const { state, takeOver } = automation;
  if (!state?.active && !state?.blocked) return null;
  return (
    <Button
      className="browser-take-over"
      disabled={state.blocked}
      title={takeOverTooltip(automation)}
      onClick={takeOver}
    >
      <Icon of={Hand} size={14} />
      {state.blocked ? 'Browser paused' : 'Take over'}
    </Button>
  );
}

/** Lies over a page that the agent works in, so that the user's hands don't get in its way. The page below must be inert:
 *  the browser gives it the mouse otherwise. */
export function BrowserTakeOverLayer({ automation }: { automation: BrowserAutomation }) {
  const layerRef = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const layer = layerRef.current!;
    if (isGuest(document.activeElement)) layer.focus();
    return () => {
      // Who was writing in the page may find their place in it changed.
      const panel = layer === document.activeElement && layer.closest<HTMLElement>('[role="tabpanel"]');
      if (panel) swallowWords(panel);
    };
  }, []);
  useEffect(() => {
    const layer = layerRef.current!;
    const swallow = (event: Event) => {
      event.preventDefault();
      event.stopPropagation();
    };
    layer.addEventListener('wheel', swallow, { passive: false });
    return () => layer.removeEventListener('wheel', swallow);
  }, []);
  return (
    <div
      ref={layerRef}
      className="browser-take-over-layer"
      role="region"
      aria-label="Agent is controlling this page"
      tabIndex={-1}
      onMouseDown={event => event.target === event.currentTarget && event.preventDefault()}
      onClick={event => event.stopPropagation()}
      onContextMenu={event => event.preventDefault()}
      onKeyDown={event => {
        if (event.target !== event.currentTarget || event.key === 'Tab') return;
        event.preventDefault();
        event.stopPropagation();
      }}
    >
      <div className="browser-take-over-card">
        <span>Agent is controlling this page</span>
        <Button title={takeOverTooltip(automation)} onClick={automation.takeOver}>
          Take over
        </Button>
      </div>
    </div>
  );
}
