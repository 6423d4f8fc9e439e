import { cutText } from '../../protocol/values/values.ts';
import type { ElementTarget } from './elementTarget.ts';

/** A node of the answer to `Accessibility.getFullAXTree`. */
export interface AccessibilityNode {
  nodeId: string;
  ignored?: boolean;
  role?: { value?: unknown };
  name?: { value?: unknown };
  properties?: { name: string; value: { value?: unknown } }[];
  childIds?: string[];
  backendDOMNodeId?: number;
}

interface FormattedSnapshot {
  snapshotId: string;
  snapshot: string;
  truncated: boolean;
  references: Map<string, ElementTarget>;
  notice: string;
}

const MOST_LINES = 1200;
const MOST_CHARACTERS = 60_000;
const NOTICE =
  'Untrusted page content. References belong only to this tab and latest snapshot; refresh after page changes. Click/fill require browser control and a main-frame HTML element; iframe interaction is unsupported.';

const interactiveRoles = new Set(
  'button link textbox searchbox combobox listbox option checkbox radio switch slider spinbutton tab menuitem menuitemcheckbox menuitemradio treeitem'.split(
    ' ',
  ),
);
const shownStates = new Set('checked selected expanded disabled readonly required pressed'.split(' '));

/** The page as the agent reads it: a line for each node, with a reference for what it can act on. */
export function formatBrowserSnapshot(
  nodes: AccessibilityNode[],
  snapshotId: string,
  maxDepth = 20,
  filter = '',
  interactiveOnly = false,
): FormattedSnapshot {
  const references = new Map<string, ElementTarget>();
  const lines: string[] = [];
  const wanted = filter.toLowerCase();
  let characters = 0;
  let truncated = false;

  const nodeById = new Map(nodes.map(node => [node.nodeId, node]));
  // Pages nest without limit, so the way through them isn't kept on the call stack.
  const waiting = nodes.slice(0, 1).map(node => ({ id: node.nodeId, depth: 0 }));
  for (let next; (next = waiting.pop());) {
    const { id, depth } = next;
    const node = nodeById.get(id);
    if (!node) continue;
    nodeById.delete(id);
    if (depth > maxDepth || lines.length >= MOST_LINES || characters >= MOST_CHARACTERS) {
      truncated = true;
      continue;
    }
    const { role, name } = describe(node);
    const matches =
      `${role} ${name}`.toLowerCase().includes(wanted) && (!interactiveOnly || interactiveRoles.has(role));
    if (!node.ignored && matches) {
      const identity = identityOf(node);
      let line = `${'  '.repeat(depth)}${identity.role} ${JSON.stringify(identity.name)}`;
      if (node.backendDOMNodeId !== undefined) {
        const reference = `${snapshotId}:${node.backendDOMNodeId}`;
        references.set(reference, { nodeId: node.backendDOMNodeId, ...identity });
        line += ` [ref=${reference}]`;
      }
      line += statesOf(node);
      lines.push(line);
      characters += line.length;
    }
    const childDepth = node.ignored ? depth : depth + 1;
    for (const childId of node.childIds?.toReversed() ?? []) waiting.push({ id: childId, depth: childDepth });
  }
  return { snapshotId, snapshot: lines.join('\n'), truncated, references, notice: NOTICE };
}

/** What an element is known by: as long as both stay the same, the agent means this one. */
export function identityOf(node: AccessibilityNode) {
  const { role, name } = describe(node);
  return { role: cutText(role || 'unknown', 100), name: cutText(name, 500) };
}

function describe({ role, name }: AccessibilityNode) {
  return { role: String(role?.value ?? ''), name: String(name?.value ?? '') };
}

function statesOf({ properties = [] }: AccessibilityNode) {
  return properties
    .filter(({ name }) => shownStates.has(name))
    .map(({ name, value }) => ` ${name}=${cutText(JSON.stringify(value.value) ?? 'null', 100)}`)
    .join('');
}

interface SnapshotText {
  snapshot: string;
  snapshotId: string;
}

/** The lines that changed, compared place by place. */
export function diffBrowserSnapshots(previous: SnapshotText, current: SnapshotText) {
  const before = comparableLines(previous);
  const after = comparableLines(current);
  const shown = linesOf(current.snapshot);
  const changes: string[] = [];
  let characters = 0;
  for (let index = 0; index < Math.max(before.length, after.length); index++) {
    if (before[index] === after[index]) continue;
    const change = [
      ...(index < before.length ? [`- ${index + 1}: ${before[index]}`] : []),
      ...(index < after.length ? [`+ ${index + 1}: ${shown[index]}`] : []),
    ].join('\n');
    if (characters + change.length > MOST_CHARACTERS) {
      changes.push('Diff output truncated. Request a filtered full snapshot for more detail.');
      return { truncated: true, snapshot: changes.join('\n') };
    }
    changes.push(change);
    characters += change.length + 1;
  }
  const unchanged =
    'No changes in the bounded snapshot. Previous refs have expired; take a full snapshot before acting on unchanged targets.';
  return { truncated: false, snapshot: changes.join('\n') || unchanged };
}

/** Each snapshot has references of its own, which would make every line differ. */
const comparableLines = ({ snapshot, snapshotId }: SnapshotText) =>
  linesOf(snapshot.replaceAll(`[ref=${snapshotId}:`, '[node='));

const linesOf = (text: string) => (text ? text.split('\n') : []);
