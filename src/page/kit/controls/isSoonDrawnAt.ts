import { isSoonDrawn } from '../../../protocol/values/svgDrawing.ts';

/** Whether the page may show the picture at this address. Those of the web are judged when they are fetched. */
export function isSoonDrawnAt(address: string): boolean {
  // As the browser reads it, which passes over line ends, for one.
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (url?.protocol !== 'data:') return true;
  url.hash = '';
  const [, type, data] = /^data:([^,]*),([^]*)$/.exec(url.href) ?? [];
  if (!type || !/svg/i.test(type)) return true;
  try {
    const text = decodeURIComponent(data!.replace(/%(?![\da-f]{2})/gi, '%25'));
    return isSoonDrawn(/;\s*base64\s*$/i.test(type) ? textInBase64(text) : text);
  } catch {
    // A browser couldn't read it either, or only as something else.
    return false;
  }
}

function textInBase64(text: string) {
  const bytes = Uint8Array.from(atob(text), character => character.charCodeAt(0));
  return new TextDecoder().decode(bytes);
}
