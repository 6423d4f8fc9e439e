import type { Message } from './contract.ts';

/** What the user typed, without the contents of the files they mentioned. */
export const typedText = (message: Message | undefined) =>
  (message?.displayText ?? message?.text ?? '').trim();

/** The same with the text of each command in the place of its "/name". */
export function askedText(message: Message | undefined) {
  const command =
    /^--- Command: .*?(?: \((\/\S+)\))? ---\n([^]*?)(?:\n\nUser input: [^]*?)?\n--- End Command ---$/gm;
  let asked = typedText(message);
  for (const [, name = /^\/\S+/, text] of message?.text?.matchAll(command) ?? []) {
    // A new command begins with its name as a heading.
    asked = asked.replace(name, () => text.replace(/^\s*#.*\n/, '').trim());
  }
  return asked;
}

/** A title from the first words of what the user wrote. */
export function titleOf(messages: { role: string; text: string }[]) {
  const text = messages.find(message => message.role === 'user')?.text ?? '';
  const words = text.replace(/[`*_#>]/g, '').match(/\S+/g) ?? [];
  const title = words
    .slice(0, 6)
    .join(' ')
    .replace(/[\p{P}\s]+$/u, '');
  return title ? title[0].toUpperCase() + title.slice(1) : 'New conversation';
}

export function summarise(messages: Message[]) {
  const asked = messages.filter(message => message.role === 'user' && typedText(message));
  const calls = messages.flatMap(message => message.toolCalls ?? []).map(call => call.function.name);
  const lastReply = messages.findLast(message => message.role === 'assistant' && message.text?.trim());
  return [
    'The user asked:',
    ...asked.map(message => `- ${shorten(typedText(message), 200)}`),
    ...(calls.length ? ['', `Tools used: ${[...new Set(calls)].join(', ')}.`] : []),
    ...(lastReply ? ['', 'The last reply was:', shorten(lastReply.text ?? '', 1_200)] : []),
  ].join('\n');
}

/** Cuts at a word, and says so with an ellipsis. */
export function shorten(text: string, length: number) {
  const trimmed = text.trim();
  if (trimmed.length <= length) return trimmed;
  return `${trimmed.slice(0, length).replace(/\s+\S*$/, '')} …`;
}

/** A code block; its fence is longer than any in the text. */
export function codeBlock(text: string, language = '') {
  const longest = Math.max(2, ...(text.match(/`+/g) ?? []).map(ticks => ticks.length));
  const fence = '`'.repeat(longest + 1);
  return `${fence}${language}\n${text.replace(/\s+$/, '')}\n${fence}`;
}

/** The file's text from what `read_file` answers: numbered lines. None when it answers a notice instead. */
export function textOfNumberedLines(content: unknown) {
  const lines = String(content).split('\n');
  if (!lines.every(line => /^ *\d+ \| /.test(line))) return undefined;
  return lines.map(line => line.slice(line.indexOf('| ') + 2)).join('\n');
}
