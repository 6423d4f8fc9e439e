import { expect, test } from 'vitest';
import { diffBrowserSnapshots, formatBrowserSnapshot, type AccessibilityNode } from './snapshot.ts';

type Tree = {
  role: string;
  name?: string;
  ignored?: true;
  states?: Record<string, unknown>;
  inside?: Tree[];
};

/** As the protocol lists them; every node has its place in the list as its number, but those without a name. */
function nodesOf(tree: Tree): AccessibilityNode[] {
  const nodes: AccessibilityNode[] = [];
  const add = ({ role, name, ignored, states = {}, inside = [] }: Tree) => {
    const node: AccessibilityNode = {
      nodeId: `${nodes.length}`,
      ignored,
      role: { value: role },
      name: name === undefined ? undefined : { value: name },
      properties: Object.entries(states).map(([name, value]) => ({ name, value: { value } })),
      backendDOMNodeId: name === undefined ? undefined : nodes.length,
    };
    nodes.push(node);
    node.childIds = inside.map(add);
    return node.nodeId;
  };
  add(tree);
  return nodes;
}

const page: Tree = {
  role: 'RootWebArea',
  name: 'Shop',
  inside: [
    {
      role: 'none',
      ignored: true,
      inside: [
        { role: 'button', name: 'Say "hi"', states: { disabled: true, focusable: true, pressed: 'mixed' } },
      ],
    },
    { role: 'list', inside: [{ role: 'link', name: 'Basket' }] },
  ],
};

test('a line for each node, with its reference and states; ignored nodes leave no trace', () => {
  const { snapshot, references, truncated } = formatBrowserSnapshot(nodesOf(page), 'id');
  expect(snapshot.split('\n')).toEqual([
    'RootWebArea "Shop" [ref=id:0]',
    '  button "Say \\"hi\\"" [ref=id:2] disabled=true pressed="mixed"',
    '  list ""',
    '    link "Basket" [ref=id:4]',
  ]);
  expect(references.get('id:2')).toEqual({ nodeId: 2, role: 'button', name: 'Say "hi"' });
  expect([references.size, truncated]).toEqual([3, false]);
});

test.each([
  ['LINK bas', false, '    link "Basket" [ref=id:4]'],
  ['linkbas', false, ''],
  [
    '',
    true,
    '  button "Say \\"hi\\"" [ref=id:2] disabled=true pressed="mixed"\n    link "Basket" [ref=id:4]',
  ],
])('filter "%s", only what can be acted on: %s', (filter, interactiveOnly, snapshot) => {
  expect(formatBrowserSnapshot(nodesOf(page), 'id', 20, filter, interactiveOnly).snapshot).toBe(snapshot);
});

test('ends at its limits, and gets through pages of any depth', () => {
  const rows = Array.from({ length: 1300 }, () => ({ role: 'row', name: 'x' }));
  const long = formatBrowserSnapshot(nodesOf({ role: 'table', inside: rows }), 'id');
  expect([long.snapshot.split('\n').length, long.truncated]).toEqual([1200, true]);

  const nested = Array.from({ length: 100_000 }, (_, n) => ({
    nodeId: `${n}`,
    ignored: n > 0 && n < 99_999,
    role: { value: 'generic' },
    childIds: [`${n + 1}`],
  }));
  expect(formatBrowserSnapshot(nested, 'id')).toMatchObject({
    snapshot: 'generic ""\n  generic ""',
    truncated: false,
  });
  expect(formatBrowserSnapshot(nodesOf(page), 'id', 1)).toMatchObject({
    truncated: true,
    references: { size: 2 },
  });
});

test('a diff shows the lines that differ, with references that hold now', () => {
  const before = {
    snapshotId: 'a',
    snapshot: 'main "" [ref=a:1]\n  button "Old" [ref=a:2]\n  link "" [ref=a:3]',
  };
  const after = { snapshotId: 'b', snapshot: 'main "" [ref=b:1]\n  button "New" [ref=b:2]' };
  expect(diffBrowserSnapshots(before, after)).toEqual({
    truncated: false,
    snapshot: '- 2:   button "Old" [node=2]\n+ 2:   button "New" [ref=b:2]\n- 3:   link "" [node=3]',
  });
  const same = { snapshotId: 'b', snapshot: before.snapshot.replaceAll('ref=a', 'ref=b') };
  expect(diffBrowserSnapshots(before, same).snapshot).toMatch(/^No changes in the bounded snapshot\./);
  const long = { snapshotId: 'c', snapshot: 'x\n'.repeat(20_000) };
  expect(diffBrowserSnapshots(before, long)).toMatchObject({
    truncated: true,
    snapshot: expect.stringMatching(
      /\nDiff output truncated\. Request a filtered full snapshot for more detail\.$/,
    ),
  });
});
