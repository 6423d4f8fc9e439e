/** What failures of the system mean, and what helps. */
const sentenceByCode: Record<string, (path: string) => string> = {
  ENOSPC: () => 'The disk is full. Free some space and try again.',
  EDQUOT: () => 'Your share of the disk is full. Free some space and try again.',
  EACCES: path => `You have no permission for ${path}. Change its permissions and try again.`,
  EPERM: path => `The system doesn't allow this for ${path}. Check its permissions and try again.`,
  EROFS: path => `Nothing can be changed in ${path}: its disk is read-only.`,
  ENOENT: path => `Could not find ${path}. It may have been moved or deleted.`,
  ENOTDIR: path => `There is no folder at ${path}. It may have been moved or deleted.`,
  EISDIR: path => `A file was expected, but ${path} is a folder.`,
  ELOOP: path => `The link at ${path} leads in a circle. Remove it and try again.`,
  EEXIST: path => `There is something at ${path} already. Choose another name.`,
  ENOTEMPTY: path => `The folder ${path} isn't empty.`,
  EBUSY: path => `Another program is using ${path}. Close it and try again.`,
  EMFILE: () => 'Too many files are open. Close other programs and try again.',
  ENFILE: () => 'Too many files are open. Close other programs and try again.',
  ENOMEM: () => 'The computer is short of memory. Close other programs and try again.',
  EIO: () => 'The disk reports an error. Check it, and try again.',
  ENAMETOOLONG: () => 'The name is too long. Choose a shorter one.',
  ECONNREFUSED: () => 'Nothing answers there. Check your connection and try again.',
  ECONNRESET: () => 'The connection was interrupted. Try again in a moment.',
  ETIMEDOUT: () => 'There was no answer in time. Try again in a moment.',
  ENOTFOUND: () => 'Could not find the server. Check its address and your connection, and try again.',
  EAI_AGAIN: () => 'Could not find the server. Check its address and your connection, and try again.',
};

/** A path may hold the sign that stands around it. */
const systemError = /^(?:\w*Error: )?(E[A-Z]{2,}\w*): [^'\n]*(?:'(.+?)'(?: -> '.*')?(?=\n|$)|'([^']+)')?/;
/** So it says it of the network. */
const failedCall = /^(?:\w*Error: )?(?:fetch failed: )?(?:connect|getaddrinfo|read) (E[A-Z_]+)\b/;
/** All that the platform says of a connection that broke off. */
const lostConnection = /^(?:\w*Error: )?(?:fetch failed|terminated|other side closed)$/;
/** What the language itself says about a fault of the application, or about a damaged file. */
const programError =
  /^(?:Syntax|Type|Range|Reference)Error\b|^Unexpected (?:token|end of|non-whitespace)|^Cannot (?:read|set) propert|^\S+ is not (?:a function|iterable|defined|a constructor)|^Maximum call stack|^Invalid (?:string|array) length/;

/** What a failure of the system means for people; empty for any other message. */
export function systemErrorText(message: string): string {
  if (lostConnection.test(message.trim())) return sentenceByCode.ECONNRESET('');
  const [, code = '', path, start] = systemError.exec(message.trim()) ?? failedCall.exec(message) ?? [];
  return sentenceByCode[code]?.(path ?? start ?? 'it') ?? '';
}

/** The same for people: an error of the system or of the language says nothing to them. */
export function plainErrorText(message: string): string {
  const text = systemErrorText(message);
  if (text) return text;
  if (!programError.test(message)) return message;
  // Whoever looks for the fault finds it there.
  console.error(message);
  return 'Something went wrong in Orvanteel. Try again, and restart it if this comes back.';
}
