import { cutText, cutTextStart, parseJsonObject } from '../../protocol/values/values.ts';
import type { ServerConfig } from './serverConfig.ts';

const SHORTEST_SECRET = 8;
const LONGEST_OUTPUT = 4096;
/** Some servers refuse with a whole web page. An error may also end with the output above. */
const LONGEST_ERROR = 4 * LONGEST_OUTPUT;

/** Whether a variable of this name holds something secret. */
export const isSecretName = (name: string) => /key|token|secret|pass|auth/i.test(name);

/** Keeps what a server was given in confidence out of the texts that tell of its failures: those reach the model. */
export class HiddenSecrets {
  /** Longest first: one may be a part of another. */
  readonly #secrets: string[];

  constructor(config: ServerConfig, credential = '') {
    const given =
      'url' in config
        ? Object.values(config.headers ?? {}).flatMap(value => [
            value,
            value.replace(/^(Bearer|Basic|Token) +/i, ''),
          ])
        : Object.entries(config.env ?? {})
            .filter(([name]) => isSecretName(name))
            .map(([, value]) => value);
    // A credential may also hold several secrets, behind a line that names its kind.
    const grant = parseJsonObject(credential.slice(credential.indexOf('\n') + 1)) ?? {};
    this.#secrets = [...given, credential, grant.access, grant.refresh, grant.clientSecret]
      .filter(secret => typeof secret === 'string' && secret.length >= SHORTEST_SECRET)
      .sort((a, b) => b.length - a.length);
  }

  hide(text: string): string {
    return this.#secrets.reduce((hidden, secret) => hidden.replaceAll(secret, '[hidden]'), text);
  }

  /** The same error with a text that may be shown, and that says why a server couldn't be reached. */
  clean(error: unknown): Error {
    const cleaned = error instanceof Error ? error : new Error(String(error));
    const { message, stack, cause } = cleaned;
    const { message: reason, code } = (cause ?? {}) as NodeJS.ErrnoException;
    const isBare = message === 'fetch failed' && (reason || code);
    const visible = (given: string) => cutText(this.hide(given), LONGEST_ERROR);
    const text = visible(isBare ? `${message}: ${reason || code}` : message);
    // Some kinds of error only let it be read.
    const replace = (key: string, value: string) =>
      Object.defineProperty(cleaned, key, { value, configurable: true, writable: true });
    if (text !== message) replace('message', text);
    if (stack && visible(stack) !== stack) replace('stack', visible(stack));
    return cleaned;
  }

  /** Holds the end of an output that may never end. */
  collectOutput() {
    let collected = '';
    const longestSecret = this.#secrets[0]?.length ?? 0;
    return {
      /** What comes later may complete a secret, so its beginning must still be there then. */
      add: (text: string) => {
        collected = cutTextStart(this.hide(collected + text), LONGEST_OUTPUT + longestSecret);
      },
      end: () => cutTextStart(collected, LONGEST_OUTPUT).trim(),
    };
  }
}
