/*
 * Answers the read-only DOM and CSS questions about a page by sending protocol commands through a
 * DebuggerHandle and cutting the answers down to fixed limits. The main function enables the
 * needed domains, turns the caller's node id into the protocol's number and picks a branch by
 * method. Node ids that go out pass through `debug.rememberNode`, and those that come in through
 * `debug.parseNodeId`, so the caller never handles the protocol's bare numbers. Long strings are
 * cut and long lists sliced, and flags or counts in the answers report much of what was left out.
 */
import { cutText } from '../../protocol/values/values.ts';
import { bound, LONGEST_ANSWER } from './bound.ts';
import type { BrowserCdpMethod } from './cdpArguments.ts';
import type { DebuggerHandle } from './debuggerHandle.ts';

const MOST_MATCHES = 50;
const MOST_COMPUTED = 400;
/**
 * Applies to one list at a time: the node's own matches, those of each inherited entry and those
 * of each pseudo-element are cut separately.
 */
const MOST_RULES = 30;
const MOST_INHERITED = 8;
const MOST_PSEUDO_ELEMENTS = 5;
const MOST_DECLARATIONS = 40;
/**
 * Counts over the whole described tree, while MOST_CHILDREN limits the children of a single node.
 */
const MOST_NODES = 200;
const MOST_CHILDREN = 80;
const MOST_ATTRIBUTES = 20;

/** The methods that look into the document and its styles. */
export async function inspectDomCss(
  debug: DebuggerHandle,
  method: BrowserCdpMethod,
  args: Record<string, any>,
): Promise<Record<string, unknown>> {
  // DOM comes first because the protocol refuses to enable CSS while DOM is off.
  await debug.enable('DOM');
  if (method.startsWith('CSS.')) await debug.enable('CSS');
  if (method === 'DOM.getDocument') {
    const { nodeId } = await debug.rootNode();
    // With the default depth of 2 the answer holds the document, its children and its
    // grandchildren.
    const { node, omittedByLimit } = await describeNode(debug, nodeId, args.depth ?? 2);
    return bound({
      root: node,
      omittedByLimit,
      notice:
        'nodeId values are CDP DOM identifiers for this guest, document and debugger session. They are not accessibility snapshot refs. Main-frame inspection only; iframe targeting is unsupported. Depth is bounded and shadow piercing is off.',
    });
  }
  // Every method below starts from a node that the caller names; only `DOM.getDocument` does
  // without one, which is why it has returned by now.
  const nodeId = debug.parseNodeId(args.nodeId);
  switch (method) {
    case 'DOM.querySelector': {
      const match = await debug.send(method, { nodeId, selector: args.selector });
      // The protocol reports "no match" as node id 0, which becomes null here instead of being
      // remembered as a node.
      return { nodeId: match.nodeId ? debug.rememberNode(match.nodeId) : null };
    }
    case 'DOM.querySelectorAll': {
      const { nodeIds } = await debug.send(method, { nodeId, selector: args.selector });
      // With 63 matches, 50 ids are returned, `matchCount` is 63 and `omittedCount` is 13. Matches
      // beyond the limit are never remembered, so they get no id.
      const omittedCount = Math.max(0, nodeIds.length - MOST_MATCHES);
      return {
        nodeIds: nodeIds.slice(0, MOST_MATCHES).map((match: number) => debug.rememberNode(match)),
        matchCount: nodeIds.length,
        omittedByLimit: omittedCount > 0,
        omittedCount,
      };
    }
    case 'DOM.describeNode':
      return bound(await describeNode(debug, nodeId, args.depth ?? 0));
    case 'DOM.getOuterHTML': {
      const { outerHTML } = await debug.send(method, { nodeId });
      if (outerHTML.length <= LONGEST_ANSWER) return { outerHTML, omittedByLimit: false };
      return {
        truncated: true,
        omittedByLimit: true,
        preview: cutText(outerHTML, LONGEST_ANSWER),
        notice:
          'outerHTML exceeded the hard inspection limit. Omitted markup is not stored in an MCP artifact.',
      };
    }
    case 'DOM.getBoxModel':
      return boxModel(debug, nodeId);
    case 'CSS.getComputedStyleForNode':
      return computedStyle(debug, nodeId);
    case 'CSS.getMatchedStylesForNode':
      return matchedStyles(debug, nodeId);
    default:
      throw new Error('Invalid argument: method');
  }
}

interface ProtocolNode {
  backendNodeId: number;
  nodeName: string;
  localName?: string;
  nodeType: number;
  childNodeCount?: number;
  attributes?: string[];
  children?: ProtocolNode[];
}

/** A node as the agent sees it. */
interface PublicNode {
  /**
   * Empty while the tree is being built; `describeNode` fills it in at the end.
   */
  nodeId: string;
  nodeName: string;
  localName?: string;
  nodeType: number;
  childNodeCount?: number;
  attributes?: { name: string; value: string }[];
  children?: PublicNode[];
}

/**
 * Works in two passes. `rewrite` first copies the tree depth-first, collecting the backend ids and
 * the copies in two parallel lists; then a single command turns all backend ids into node ids,
 * which are written into the copies.
 */
async function describeNode(debug: DebuggerHandle, nodeId: number, depth: number) {
  const { node: described } = await debug.send('DOM.describeNode', { nodeId, depth, pierce: false });
  const backendNodeIds: number[] = [];
  const shown: PublicNode[] = [];
  let omittedByLimit = false;

  const rewrite = (node: ProtocolNode, remainingDepth: number): PublicNode | undefined => {
    // The budget is shared by the whole tree, and a branch is finished before its next sibling
    // starts, so a large early branch can leave nothing for later ones.
    if (shown.length >= MOST_NODES) {
      omittedByLimit = true;
      return;
    }
    const { nodeName, localName, nodeType, childNodeCount, attributes = [], children = [] } = node;
    const rewritten: PublicNode = { nodeId: '', nodeName: cutText(nodeName, 100), nodeType, childNodeCount };
    if (localName) rewritten.localName = cutText(localName, 100);
    // This push and the next belong together: the ids are later matched to the copies by index
    // alone.
    backendNodeIds.push(node.backendNodeId);
    shown.push(rewritten);
    const pairs = attributePairs(attributes);
    if (pairs.length) rewritten.attributes = pairs;
    // A node at the last level shows no children, so a single one there already counts as omitted.
    // Above it, 90 children would give 80 and set the flag.
    if (children.length > (remainingDepth > 0 ? MOST_CHILDREN : 0)) omittedByLimit = true;
    if (remainingDepth > 0 && children.length) {
      // Children refused by the node budget come back undefined and are filtered out.
      rewritten.children = children
        .slice(0, MOST_CHILDREN)
        .map(child => rewrite(child, remainingDepth - 1))
        .filter(child => child !== undefined);
    }
    return rewritten;
  };
  const node = rewrite(described, depth);

  // A description names nodes only by what other commands don't take.
  const { nodeIds } = await debug.send('DOM.pushNodesByBackendIdsToFrontend', { backendNodeIds });
  // Relies on the ids coming back in the order they were asked for. The copies in `shown` are the
  // same objects that hang in `node`, so this completes the tree in place.
  shown.forEach((each, index) => (each.nodeId = debug.rememberNode(nodeIds[index])));
  return { node, omittedByLimit };
}

/**
 * The protocol lists names and values in turn: `['id', 'a', 'class', 'b']` gives two pairs. A last
 * name without a value is dropped.
 */
function attributePairs(flat: string[]) {
  const pairs: { name: string; value: string }[] = [];
  for (let index = 0; index + 1 < flat.length && pairs.length < MOST_ATTRIBUTES; index += 2) {
    pairs.push({ name: cutText(flat[index]!, 100), value: cutText(flat[index + 1]!, 200) });
  }
  return pairs;
}

async function boxModel(debug: DebuggerHandle, nodeId: number) {
  const { model } = await debug.send('DOM.getBoxModel', { nodeId }).catch(tolerateMissingBox);
  if (!model) throw new Error('No box model is available for this node. It may not be rendered.');
  const { content, padding, border, margin, width, height } = model;
  return {
    boxModel: {
      content: quad(content),
      padding: quad(padding),
      border: quad(border),
      margin: quad(margin),
      width,
      height,
    },
    notice:
      'Quads are viewport CSS pixels for content, padding, border and margin boxes. This is layout detail, not a duplicate of browser_get_bounding_box.',
  };
}

/**
 * Only this one failure becomes an empty answer, which `boxModel` reports in its own words; others
 * are thrown on.
 */
function tolerateMissingBox(error: Error): { model?: undefined } {
  if (/could not compute box model/i.test(error.message)) return {};
  throw error;
}

/** Four corners, and the upright rectangle around them. */
function quad(corners: number[]) {
  // Corners come as x and y in turn: 10, 20, 110, 20, 110, 70, 10, 70 gives x 10, y 20, width 100
  // and height 50. Without numbers there are no bounds, since the minimum of nothing is Infinity.
  const numbers = corners.filter(Number.isFinite).slice(0, 8);
  if (!numbers.length) return { quad: numbers };
  const xs = numbers.filter((_, index) => index % 2 === 0);
  const ys = numbers.filter((_, index) => index % 2 === 1);
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { quad: numbers, bounds: { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y } };
}

async function computedStyle(debug: DebuggerHandle, nodeId: number) {
  const { computedStyle } = await debug.send('CSS.getComputedStyleForNode', { nodeId });
  const entries = computedStyle.map(({ name, value }: Declaration) => [
    cutText(name, 200),
    cutText(value, 500),
  ]);
  const omittedCount = Math.max(0, entries.length - MOST_COMPUTED);
  return bound({
    properties: Object.fromEntries(entries.slice(0, MOST_COMPUTED)),
    propertyCount: entries.length,
    omittedByLimit: omittedCount > 0,
    omittedCount,
  });
}

interface Declaration {
  name: string;
  value: string;
  important?: boolean;
  disabled?: boolean;
}

interface RuleMatch {
  matchingSelectors: number[];
  rule: {
    origin: string;
    selectorList?: { text?: string };
    styleSheetId?: string;
    style?: { cssProperties?: Declaration[] };
  };
}

async function matchedStyles(debug: DebuggerHandle, nodeId: number) {
  const answer = await debug.send('CSS.getMatchedStylesForNode', { nodeId });
  const { inlineStyle, matchedCSSRules = [], inherited = [], pseudoElements = [] } = answer;
  // The default covers entries that carry no list of matches, which then yield an empty one.
  const rules = (matches: RuleMatch[] = []) =>
    matches.slice(0, MOST_RULES).map(({ matchingSelectors, rule }) => ({
      matchingSelectors,
      origin: rule.origin,
      selector: cutText(rule.selectorList?.text ?? '', 500),
      sourceURL: debug.styleSheets.get(rule.styleSheetId ?? ''),
      properties: declarations(rule.style),
    }));
  return bound({
    inline: declarations(inlineStyle),
    matched: rules(matchedCSSRules),
    inherited: inherited
      .slice(0, MOST_INHERITED)
      .map((entry: { matchedCSSRules?: RuleMatch[] }) => ({ matched: rules(entry.matchedCSSRules) })),
    pseudo: pseudoElements
      .slice(0, MOST_PSEUDO_ELEMENTS)
      .map((entry: { pseudoType: string; matches?: RuleMatch[] }) => ({
        pseudoType: entry.pseudoType,
        matched: rules(entry.matches),
      })),
    omittedByLimit: matchedCSSRules.length > MOST_RULES || inherited.length > MOST_INHERITED,
    omittedMatched: Math.max(0, matchedCSSRules.length - MOST_RULES),
    notice:
      'Matched rules include selector, origin and stylesheet URL when available. OmittedByLimit means inspection truncated the payload; an MCP artifact only stores this bounded result, never the dropped rules.',
  });
}

/**
 * Disabled declarations go before the cut, so they don't use up the limit. A missing style gives
 * an empty list.
 */
function declarations(style: { cssProperties?: Declaration[] } | undefined) {
  return (style?.cssProperties ?? [])
    .filter(({ disabled }) => !disabled)
    .slice(0, MOST_DECLARATIONS)
    .map(({ name, value, important }) => ({
      name: cutText(name, 200),
      value: cutText(value, 500),
      important: important === true,
    }));
}
