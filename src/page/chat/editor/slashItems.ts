import type { MessageReference } from '../../../protocol/conversation/messages.ts';
import { normalizeCommandSlug } from '../../../protocol/conversation/referenceMarkers.ts';
import type { SlashCatalog } from '../../../protocol/settings/settingsRequests.ts';
import type { SlashAction } from '../../state/data/slashActions.ts';
import type { ActionReference } from './chips.ts';

export type SlashItem = {
  key: string;
  name: string;
  description: string;
  /** Where it comes from. */
  meta?: string;
} & ({ type: 'action'; action: SlashAction } | { type: 'command' | 'skill'; reference: MessageReference });

export interface SlashGroup {
  id: 'actions' | 'commands' | 'skills';
  label: string;
  items: SlashItem[];
}

/** Where a slash menu belongs in the text. */
export interface SlashTrigger {
  /** The slash begins the message, so that it may name an action. */
  mode: 'start' | 'inline';
  /** The place of the slash. */
  anchor: number;
  query: string;
}

const SCOPE_LABELS: Record<string, string> = { project: 'Project', user: 'User' };
const SOURCE_LABELS: Record<string, string> = {
  agents: 'Agents',
  cursor: 'Cursor',
  codex: 'Codex',
  claude: 'Claude',
  plugin: 'Plugin',
};

/** What fits the query, without empty groups. */
export function buildSlashMenuGroups({
  query,
  includeActions,
  actions,
  commands,
  skills,
}: SlashCatalog & { query: string; includeActions: boolean; actions: SlashAction[] }): SlashGroup[] {
  const wanted = query.trim().toLowerCase();
  const fits = (first: string, ...others: string[]) =>
    first.toLowerCase().startsWith(wanted) || others.some(text => text.toLowerCase().includes(wanted));
  const skillItems = skills
    .map(skill => ({ ...skill, slug: skill.slug || normalizeCommandSlug(skill.name) }))
    .filter(({ id, slug, name }) => id && fits(slug, name))
    .map(skillItem);
  disambiguateSkillMeta(skillItems, skills);
  const groups: SlashGroup[] = [
    {
      id: 'actions',
      label: 'Actions',
      items: actions
        .filter(({ id, label, command }) => includeActions && fits(id, label, command))
        .map(action => ({
          key: `action:${action.id}`,
          type: 'action',
          name: action.label,
          description: action.description ?? '',
          action,
        })),
    },
    {
      id: 'commands',
      label: 'Commands',
      items: commands.filter(({ slug, name }) => slug && fits(slug, name)).map(commandItem),
    },
    { id: 'skills', label: 'Skills', items: skillItems },
  ];
  for (const { items } of groups) {
    const exact = items.findIndex(item => namesOf(item).includes(wanted));
    if (exact > 0) items.unshift(...items.splice(exact, 1));
  }
  return groups.filter(({ items }) => items.length > 0);
}

/** In the order in which they are shown. */
export function flattenSlashItems(groups: SlashGroup[]): SlashItem[] {
  return groups.flatMap(({ items }) => items);
}

/** The item whose name is what was typed, otherwise the first that begins like it; -1 when there is none. */
export function findTypedItem(items: SlashItem[], query: string): number {
  const wanted = query.trim().toLowerCase();
  const names = items.map(namesOf);
  const exact = names.findIndex(each => each.includes(wanted));
  return exact >= 0 ? exact : names.findIndex(each => each.some(name => name.startsWith(wanted)));
}

/** What can be typed for it after the slash, in small letters. */
function namesOf(item: SlashItem): string[] {
  const slug = item.type === 'action' ? item.action.command : item.reference.slug;
  return [item.name, slug].map(name => name.toLowerCase().replace(/^\//, ''));
}

/** Skills that look alike get as much of their folder's path as it takes to tell them apart. */
function disambiguateSkillMeta(items: SlashItem[], skills: SlashCatalog['skills']) {
  const directoryByKey = new Map(skills.map(({ id, directory }) => [`skill:${id}`, directory]));
  const alikeByLook = new Map<string, SlashItem[]>();
  for (const item of items) {
    const look = JSON.stringify([item.name, item.meta]);
    alikeByLook.set(look, [...(alikeByLook.get(look) ?? []), item]);
  }
  for (const alike of alikeByLook.values()) {
    if (alike.length < 2) continue;
    const paths = alike.map(({ key }) => (directoryByKey.get(key) ?? '').split(/[/\\]/).filter(Boolean));
    const longest = Math.max(...paths.map(path => path.length));
    for (let count = 1; count <= longest; count++) {
      const endings = paths.map(path => path.slice(-count).join('/'));
      if (count < longest && new Set(endings).size < endings.length) continue;
      for (const [index, item] of alike.entries()) {
        item.meta = [item.meta, endings[index]].filter(Boolean).join(' · ');
      }
      break;
    }
  }
}

function commandItem({ name, slug, scope, description }: SlashCatalog['commands'][number]): SlashItem {
  return {
    key: `command:${slug}`,
    type: 'command',
    name: `/${slug}`,
    description: description || (name !== slug ? name : ''),
    meta: SCOPE_LABELS[scope] ?? '',
    reference: { kind: 'command', slug, label: slug },
  };
}

function skillItem({
  id,
  name,
  slug,
  description,
  source,
  scope,
}: SlashCatalog['skills'][number]): SlashItem {
  return {
    key: `skill:${id}`,
    type: 'skill',
    name,
    description: description ?? '',
    meta: SOURCE_LABELS[source] ?? SCOPE_LABELS[scope] ?? '',
    reference: { kind: 'skill', id, slug: slug || 'skill', label: name },
  };
}

/** A slash at the very start of a message that is nothing but one word. */
export function findStartSlashTrigger(text: string): SlashTrigger | null {
  return /^\/\S*$/.test(text) ? { mode: 'start', anchor: 0, query: text.slice(1) } : null;
}

/**
 * A word with a slash that is being typed.
 * @param before the text in front of the caret
 * @param typed its end that belongs to no chip
 */
export function findInlineSlashTrigger(before: string, typed: string): SlashTrigger | null {
  const [, word] = /(?<!\S)(\/[\p{L}\p{M}\p{N}-]*)$/u.exec(before) ?? [];
  if (!word || !typed.endsWith(word)) return null;
  const anchor = before.length - word.length;
  if (isInsideCode(before.slice(0, anchor))) return null;
  return { mode: 'inline', anchor, query: word.slice(1).toLowerCase() };
}

/** Whether what follows the text still belongs to code that began in it. */
function isInsideCode(text: string): boolean {
  if ((text.match(/```/g) ?? []).length % 2 === 1) return true;
  const lastLine = text.slice(text.lastIndexOf('\n') + 1).replaceAll('```', '');
  return (lastLine.match(/`/g) ?? []).length % 2 === 1;
}

/** What an action leaves in the text when it is chosen: those that open a page wait for what else is written. */
export function actionChipReference({ opensPage, command, label }: SlashAction): ActionReference | undefined {
  return opensPage ? { kind: 'action', slug: command.slice(1), label } : undefined;
}

/**
 * The action that a message is, with the text that it is given; null for an ordinary message.
 * @param commandSlugs the user's commands, which go before actions of the same name
 */
export function parseSlashAction(
  message: string,
  actions: SlashAction[],
  commandSlugs: string[] = [],
): { action: SlashAction; text: string } | null {
  const [, word, rest = ''] = /^\/(\S+)([^]*)$/.exec(message.trim()) ?? [];
  if (!word) return null;
  const name = word.toLowerCase();
  const hasLines = /[\r\n]/.test(rest);
  const text = hasLines ? rest.trim() : rest.replace(/\s+/g, ' ').trim();
  const action = actions.find(({ command, aliases }) => [command, ...(aliases ?? [])].includes(`/${name}`));
  if (!action) return null;
  if (action.opensPage ? commandSlugs.includes(name) : text !== '') return null;
  if (hasLines && !action.takesLines?.(text)) return null;
  return { action, text };
}
