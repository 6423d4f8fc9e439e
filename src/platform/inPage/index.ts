// The very first script of the application's page. Everything lives in closures: the page can reach neither
// the line to the main process nor the bridge's inside.
import { Line } from '../line/line.ts';
import { askFocused } from './askFocused.ts';
import { pasteWherePressed } from './pasteWherePressed.ts';
import { bridgeContext } from './bridgeContext.ts';
import { installDrawn } from './drawn/index.ts';
import { installGuestElement } from './guestElement.ts';
import { markFocusByMouse } from './markFocusByMouse.ts';
import { createOutbox } from './outbox.ts';
import { reportDrawn } from './reportDrawn.ts';
import { reportWindow } from './reportWindow.ts';
import { stayOnPage } from './stayOnPage.ts';

const global = globalThis as unknown as Record<string, unknown>;
const send = global[layerStart.binding] as (text: string) => void;
delete global[layerStart.binding];

const { fetch } = globalThis;
const outbox = createOutbox(text => send(text));
const line = new Line(outbox.send);
layerStart.inbox = {
  ...outbox,
  receive: text => line.receive(text),
  fetch: async path => line.receive(await (await fetch(path)).text()),
};

stayOnPage(line);
pasteWherePressed(window);
markFocusByMouse(window);
reportWindow(line);
reportDrawn(line);
askFocused(line);
const isInGuest = installGuestElement(line);
installDrawn(line, isInGuest);
layerStart.runBridge(bridgeContext(line, layerStart.platform));
