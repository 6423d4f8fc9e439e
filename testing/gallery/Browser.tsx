/*
 * Shows the browser panel with its take-over button, and lists what the panel tells its host. The
 * panel's callbacks turn their news into short lines of one list. What the panel sends to a
 * composer is also set whole on the global object as `sent`, where a later sending replaces an
 * earlier one.
 */
import { useEffect, useState } from 'react';
import { TooltipLayer } from '../../src/page/kit/overlays/TooltipLayer.tsx';
import { BrowserPanel } from '../../src/page/workbench/browser/BrowserPanel.tsx';
import { BrowserTakeOverButton } from '../../src/page/workbench/browser/BrowserTakeOver.tsx';
import './Browser.css';

/** A browser tab for the conversation whose name follows "browser/" in the address. An event "viewport" gives its page
 *  a size, as the agent does. */
export function Browser() {
  // "#browser/held" gives "held", the one name for which the panel starts at about:blank.
  const sessionId = location.hash.split('/')[1] ?? '';
  const [events, setEvents] = useState<string[]>([]);
  const [viewport, setViewport] = useState<{ width: number; height: number }>();
  // Newest first, and a sixth drops off the end. It builds on the known list, so two reports
  // before a render both stay.
  const report = (text: string) => setEvents(known => [text, ...known].slice(0, 5));
  useEffect(() => {
    // An event made without a detail has null there, which becomes undefined and takes the size
    // away again.
    const change = (event: Event) => setViewport((event as CustomEvent).detail ?? undefined);
    addEventListener('viewport', change);
    return () => removeEventListener('viewport', change);
  }, []);
  return (
    <div className="gallery-browser">
      <BrowserTakeOverButton sessionId={sessionId} />
      <BrowserPanel
        tabId="browser:gallery"
        sessionId={sessionId}
        initialUrl={sessionId === 'held' ? 'about:blank' : ''}
        emulatedViewport={viewport}
        onGuestReady={id => report(`Ready ${id}`)}
        onTitleChange={title => report(`Title ${title}`)}
        onUrlChange={url => report(`URL ${url}`)}
        onFaviconChange={favicon => report(`Icon ${favicon.slice(0, 30)}`)}
        onOpenNewTab={url => report(`New tab ${url}`)}
        onNeedless={() => report('Needless')}
        onSendToComposer={sent => {
          report(`Element ${JSON.stringify(sent).slice(0, 400)}`);
          Object.assign(globalThis, { sent });
        }}
        onSendScreenshotToComposer={image => {
          report(`Screenshot ${image.name}`);
          Object.assign(globalThis, { sent: image });
        }}
      />
      <output>
        {events.map((event, index) => (
          <p key={index}>{event}</p>
        ))}
      </output>
      <TooltipLayer />
    </div>
  );
}
