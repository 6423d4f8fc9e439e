// What may stand behind "/plugins" in the composer: a search, or commands pasted from a plugin's own instructions.

/** What the plugins page is to begin with. */
export type PluginPageRequest =
  | { search: string }
  | {
      /** A marketplace, as the user has written it. */
      add?: string;
      /** A plugin's name, with "@" and its marketplace's name where given. */
      install?: string;
      /** The lines that are no commands; they go back into the composer. */
      rest?: string;
    };

const ADD = /^\/plugins? market(?:place)? add (\S+)(?: --.*)?$/i;
const INSTALL = /^\/plugins? i(?:nstall)? (\S+)(?: --.*)?$/i;
const RELOAD = /^\/reload-plugins$/i;
const PREFIX = /^\s*(?:\/plugins?(?:\s+|$))+/i;
const BEFORE_COMMAND = /(?=\/plugins?\s+(?:market(?:place)?\s+add|i(?:nstall)?)\s)/i;

export function startsWithPluginCommand(text: string): boolean {
  return isCommand(splitPluginCommands(text)[0]);
}

export function parsePluginCommand(text: string): PluginPageRequest {
  if (!startsWithPluginCommand(text)) return { search: normalized(text.replace(PREFIX, '')) };
  const request: { add?: string; install?: string; rest?: string } = {};
  const others: string[] = [];
  for (const line of splitPluginCommands(text)) {
    const add = ADD.exec(normalized(line))?.[1];
    const install = INSTALL.exec(normalized(line))?.[1];
    if (add && !request.add) request.add = add;
    else if (install && !request.install) request.install = install;
    else if (!RELOAD.test(normalized(line))) others.push(line);
  }
  const rest = others
    .join('\n')
    .replace(/^(?:[^\S\n]*\n)+/, '')
    .trimEnd();
  if (rest) request.rest = rest;
  return request;
}

/** The lines of the text; several commands on one line become lines of their own. */
function splitPluginCommands(text: string) {
  return `/plugin ${text.replace(PREFIX, '')}`.split(/\r?\n/).flatMap(line => {
    const pieces = line.split(BEFORE_COMMAND).filter(piece => piece.trim());
    return pieces.length > 0 && pieces.every(isCommand) ? pieces : [line];
  });
}

const isCommand = (line: string) => ADD.test(normalized(line)) || INSTALL.test(normalized(line));
const normalized = (line: string) => line.replace(/\s+/g, ' ').trim();
