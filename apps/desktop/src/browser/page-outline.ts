import { isRecord } from '../shared/values';
import { elementOf } from './agent-elements';
import { Failure, failures, short } from './agent-failures';
import { type AgentPage, tabInfo, textOf } from './agent-tabs';

const DEPTH = 8;
const MOST_LINES = 500;
const MOST_CHARACTERS = 100_000;
const LONGEST_NAME = 300;

/** What can be clicked or filled in, whatever the page says of its focus. */
const ACTIONABLE = new Set(
  'button link textbox searchbox combobox checkbox radio option menuitem tab switch slider'.split(' '),
);
const FLAGS = ['checked', 'disabled', 'expanded', 'selected'];

interface TreeNode {
  id: string;
  role: string;
  name: string;
  ignored: boolean;
  element?: number;
  children: string[];
  properties: ReadonlyMap<string, unknown>;
}

/** One count for all tabs, so that a ref never means another element later. */
let lastRef = 0;

/** The page as indented lines; the actionable elements in it get new refs, and older ones end. */
export async function outline(page: AgentPage, action: Record<string, unknown>) {
  const { frameID, ref } = action;
  if (frameID !== undefined && frameID !== (await mainFrame(page))) {
    throw new Failure(
      'unsupported',
      "Snapshots of child frames are not available in Varnok's browser yet. Omit frameID for the main frame.",
    );
  }
  const finds = action.type === 'find';
  const depth = !finds && typeof action.depth === 'number' ? action.depth : DEPTH;
  const start = !finds && ref !== undefined ? elementOf(page, ref) : undefined;
  const answer = await page.send('Accessibility.getFullAXTree', start === undefined ? { depth: depth + 1 } : {});
  const nodes = readNodes(answer);
  const root = start === undefined ? nodes[0] : nodes.find(({ element }) => element === start);
  if (!root) throw failures.notInTree();
  page.refs = new Map();
  const { lines, truncated } = writeLines(nodes, root, depth, (element) => {
    const name = `e${++lastRef}`;
    page.refs.set(name, element);
    return name;
  });
  const wanted = textOf(action.text).toLowerCase();
  const shown = finds ? lines.filter((line) => line.toLowerCase().includes(wanted)) : lines;
  const content = shown.join('\n');
  return {
    tab: tabInfo(page),
    content: short(content, MOST_CHARACTERS),
    truncated: truncated || content.length > MOST_CHARACTERS,
  };
}

export async function mainFrame(page: AgentPage): Promise<unknown> {
  const answer = await page.send('Page.getFrameTree');
  const tree = isRecord(answer) && isRecord(answer.frameTree) ? answer.frameTree : {};
  return isRecord(tree.frame) ? tree.frame.id : undefined;
}

function writeLines(
  nodes: readonly TreeNode[],
  root: TreeNode,
  depth: number,
  refFor: (element: number) => string,
): { lines: string[]; truncated: boolean } {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const lines: string[] = [];
  let truncated = false;
  // A list of what is still to come: pages may be nested deeper than a function may call itself.
  const waiting = [{ node: root, level: 0 }];
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { node, level } = next;
    if (level > depth || lines.length >= MOST_LINES) {
      truncated = true;
      continue;
    }
    if (!node.ignored) {
      const { role, element, properties } = node;
      const actionable = role !== 'RootWebArea' && (properties.get('focusable') === true || ACTIONABLE.has(role));
      const ref = actionable && element !== undefined ? `@${refFor(element)} ` : '';
      const flags = FLAGS.filter((flag) => properties.has(flag)).map(
        (flag) => ` ${flag}=${String(properties.get(flag))}`,
      );
      const name = JSON.stringify(short(node.name.replace(/\s+/g, ' '), LONGEST_NAME));
      lines.push(`${'  '.repeat(level)}${ref}[${role}] ${name}${flags.join('')}`);
    }
    // Their text is their name already.
    if (/^(textbox|searchbox)$/.test(node.role) || node.properties.has('editable')) continue;
    const children = node.children.flatMap((id) => byId.get(id) ?? []);
    waiting.push(...children.reverse().map((child) => ({ node: child, level: level + 1 })));
  }
  return { lines, truncated };
}

function readNodes(answer: unknown): TreeNode[] {
  const nodes = isRecord(answer) && Array.isArray(answer.nodes) ? answer.nodes : [];
  const valueOf = (value: unknown) => (isRecord(value) ? value.value : undefined);
  return nodes.filter(isRecord).map((node) => ({
    id: textOf(node.nodeId),
    role: short((textOf(valueOf(node.role)) || 'node').replace(/[^\w-]/g, ''), 40),
    name: textOf(valueOf(node.name)),
    ignored: node.ignored === true,
    element: typeof node.backendDOMNodeId === 'number' ? node.backendDOMNodeId : undefined,
    children: Array.isArray(node.childIds) ? node.childIds.map(textOf) : [],
    properties: new Map(
      (Array.isArray(node.properties) ? node.properties : [])
        .filter(isRecord)
        .map((property) => [textOf(property.name), valueOf(property.value)]),
    ),
  }));
}
