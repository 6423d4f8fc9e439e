import { isWebAddress } from '../../kit/requests/openExternal.ts';
import { BLANK_PAGE } from '../../state/workbench/browserTabs.ts';

const LOCAL_ADDRESS = /^(localhost|127\.0\.0\.1|0\.0\.0\.0)(:\d+)?([/?#].*)?$/i;
const ADDRESS_WITH_PORT = /^[\w.-]+:\d+([/?#].*)?$/;

/** The address that is meant by what somebody typed; empty when that is nothing. Servers on a port of their own seldom
 *  speak https. */
export function normalizeAddressInput(typed: string): string {
  const text = typed.trim();
  if (!text) return '';
  if (text.toLowerCase() === BLANK_PAGE) return BLANK_PAGE;
  if (isWebAddress(text)) return text;
  const isPlain = LOCAL_ADDRESS.test(text) || ADDRESS_WITH_PORT.test(text);
  return `${isPlain ? 'http' : 'https'}://${text}`;
}

/** Empty when it has none. */
export const originOf = (url: string) => (isWebAddress(url) && URL.canParse(url) ? new URL(url).origin : '');

export interface LoadError {
  /** 0 when the browser gave none. */
  code: number;
  /** Holds the browser's name for it, such as "ERR_TIMED_OUT". */
  description: string;
  url: string;
  /** The browser warns of the page, and its user may go on all the same. */
  isPassable?: boolean;
  /** The server has answered with it, and without a page. */
  status?: number;
}

/** The browser went back to what a form was answered, and would have to send that again. */
const isFormAnswer = ({ description }: LoadError) => description.includes('CACHE_MISS');
const isHttpError = ({ description }: LoadError) => description.includes('HTTP_RESPONSE_CODE_FAILURE');

export function loadErrorTitle(error: LoadError): string {
  if (isFormAnswer(error)) return 'This page wasn’t kept';
  if (!isHttpError(error)) return 'Can’t connect to this site';
  return error.status ? `HTTP error ${error.status}` : 'HTTP error';
}

export function describeLoadError(error: LoadError): string {
  const { description, url } = error;
  const host = (URL.canParse(url) && new URL(url).host) || 'this address';
  if (isFormAnswer(error)) return 'It answered a form. Reload it to send the form again.';
  if (isHttpError(error)) return `${host} answered without a page.`;
  if (description.includes('NAME_NOT_RESOLVED')) return `We couldn’t find ${host}. Check the address.`;
  if (description.includes('CONNECTION_REFUSED')) {
    return `${host} refused the connection. Make sure the server is running.`;
  }
  if (description.includes('INTERNET_DISCONNECTED')) return 'Check your internet connection.';
  if (description.includes('TIMED_OUT')) return `${host} took too long to respond.`;
  return `We couldn’t load ${host}. ${description}`;
}
