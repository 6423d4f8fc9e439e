export interface ResponseFileLink {
  path: string;
  /** From 1. */
  line?: number;
}

/** Reads the link to a file that the agent has put into a reply; undefined when it leads anywhere else. */
export function parseResponseFileLink(href: string): ResponseFileLink | undefined {
  if (/^(?:[a-z][a-z\d+.-]*:|\/\/|#)/i.test(href)) return undefined;
  const [suffix, digits] = /#L([1-9]\d*)$/.exec(href) ?? [''];
  const encodedPath = href.slice(0, href.length - suffix.length);
  if (encodedPath.includes('#')) return undefined;
  const path = decodeOrNothing(encodedPath);
  if (!path || /[\0-\x1f]/.test(path)) return undefined;
  if (!digits) return { path };
  const line = Number(digits);
  return Number.isSafeInteger(line) ? { path, line } : undefined;
}

function decodeOrNothing(text: string) {
  try {
    return decodeURIComponent(text);
  } catch {
    return '';
  }
}

/** Reads "src/a.js:102", the form in which programs name a line; undefined for any other. A file may have such a name, too. */
export function parseNamedLine(path: string): Required<ResponseFileLink> | undefined {
  const [, file, digits] = /^(.+?):([1-9]\d*)(?::\d+)?$/.exec(path) ?? [];
  const line = Number(digits);
  return file && Number.isSafeInteger(line) ? { path: file, line } : undefined;
}
