// Code gets its colours from grammars that many people have made. Which of them the application may bring along, and
// what their makers ask to be told.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { grammars } from 'tm-grammars';

const root = join(import.meta.dirname, '..');

/** Of all grammars that name no licence of their own, those of TextMate are under this one. */
const textMateLicence = `Permission to copy, use, modify, sell and distribute this software is granted.
This software is provided "as is" without express or implied warranty, and with no claim as to its suitability for any
purpose.`;
const isTextMates = ({ license, source }) =>
  !license && /^https:\/\/github\.com\/textmate\//.test(source ?? '');

/** The GNU licences would hold for the whole application. What has no source is the collection's own. */
const mayShip = grammar =>
  grammar.license ? !/GPL|GNU/.test(grammar.license) : !grammar.source || isTextMates(grammar);
const withheld = new Set(grammars.filter(grammar => !mayShip(grammar)).map(({ name }) => name));

/** Code in these languages stays without colours. */
export function withholdGrammars() {
  return {
    name: 'withhold-grammars',
    load(id) {
      const name = /@shikijs\/langs\/dist\/([^/?]+)\.mjs/.exec(id)?.[1];
      return withheld.has(name) ? 'export default [];' : undefined;
    },
  };
}

/** What belongs to the grammars and themes that are built in, by the package that holds them. */
export async function noticesOf(packageName) {
  if (packageName === '@shikijs/langs') {
    const names = grammars.filter(isTextMates).map(({ name }) => name);
    const others = await sections('tm-grammars', file => !withheld.has(file));
    return [`${names.join(', ')}:\n\n${textMateLicence}`, ...others];
  }
  if (packageName === '@shikijs/themes') {
    const worker = await readFile(join(root, 'src/page/chat/code/highlightWorker.ts'), 'utf8');
    return sections('tm-themes', file => worker.includes(`shiki/themes/${file}.mjs`));
  }
  return [];
}

async function sections(collection, isShipped) {
  const notice = await readFile(join(root, 'node_modules', collection, 'NOTICE'), 'utf8');
  return notice
    .split(/^={80,}\n(?=Files:)/m)
    .slice(1)
    .filter(section =>
      /^Files: +(.*)/
        .exec(section)[1]
        .split(/, */)
        .some(file => isShipped(file.replace('.json', ''))),
    )
    .map(section => section.trim());
}
