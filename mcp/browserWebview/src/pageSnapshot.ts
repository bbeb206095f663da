/*
 * Lists the page's elements as lines of text, taken from the accessibility tree of each frame. The
 * frame ids are collected first; then the frames are read one after another, and their nodes are
 * walked from the roots down, so a parent's line comes before those of its children. The uid at
 * the start of a line is what resolveTarget accepts later.
 */
import type { DevToolsConnection } from './devToolsConnection.ts';
import { toUid } from './elementTargets.ts';
import { DialogIsOpen } from './pageSession.ts';

interface AccessibilityNode {
  nodeId: string;
  parentId?: string;
  ignored: boolean;
  role?: { value: string };
  name?: { value: string };
  value?: { value: unknown };
  properties?: Array<{ name: string; value: { value?: unknown } }>;
  childIds?: string[];
  backendDOMNodeId?: number;
}

/** What stands for itself without a name: the user can do something with it. */
const USABLE =
  /^(?:button|checkbox|combobox|link|listbox|menuitem\w*|option|radio|searchbox|slider|spinbutton|switch|tab|textbox)$/;
const STATES = ['checked', 'disabled', 'expanded', 'pressed', 'selected'];

interface FrameTree {
  frame: { id: string };
  childFrames?: FrameTree[];
}

/** One line for each element that can be seen or used, such as `e42 button "Pay"`. */
export async function takeSnapshot(connection: DevToolsConnection): Promise<string> {
  const { frameTree } = (await connection.send('Page.getFrameTree')) as { frameTree: FrameTree };
  const lines: string[] = [];
  // Forms of payment services mostly stand in frames.
  for (const frameId of listFrames(frameTree)) {
    lines.push(...describeNodes(await readNodes(connection, frameId)));
  }
  return lines.join('\n');
}

function listFrames({ frame, childFrames = [] }: FrameTree): string[] {
  return [frame.id, ...childFrames.flatMap(listFrames)];
}

async function readNodes(
  connection: DevToolsConnection,
  frameId: string,
): Promise<AccessibilityNode[]> {
  try {
    const { nodes } = await connection.send('Accessibility.getFullAXTree', { frameId });
    return nodes as AccessibilityNode[];
  } catch (error) {
    // The type is tested before the words, because a dialog's message is the page's own text and
    // may contain "frame" too. An open dialog thus ends the snapshot instead of leaving out a
    // frame.
    if (error instanceof DialogIsOpen || !(error instanceof Error)) throw error;
    // A frame may have gone meanwhile, or belong to another process.
    if (/frame/i.test(error.message)) return [];
    throw error;
  }
}

function describeNodes(nodes: readonly AccessibilityNode[]): string[] {
  const byId = new Map(nodes.map(node => [node.nodeId, node]));
  const lines: string[] = [];
  // `textAbove` is what the nearest shown ancestor already says. A button "Pay" passes "Pay "
  // down, so the static text "Pay" inside it gets no line.
  const visit = (node: AccessibilityNode, textAbove: string) => {
    const name = node.name?.value.trim() ?? '';
    const isShown = !node.ignored && isWorthALine(node, name, textAbove);
    if (isShown) lines.push(describeNode(node, name));
    // The value is passed down with the name, so the text inside a filled field isn't listed
    // again. A node without a line hands on what it was given.
    const textBelow = isShown ? `${name} ${node.value?.value ?? ''}` : textAbove;
    // Children are visited even when their parent is ignored or has no line, since they may
    // deserve one themselves.
    for (const id of node.childIds ?? []) {
      const child = byId.get(id);
      if (child) visit(child, textBelow);
    }
  };
  for (const node of nodes) if (!node.parentId) visit(node, '');
  return lines;
}

function isWorthALine(
  { role, backendDOMNodeId }: AccessibilityNode,
  name: string,
  textAbove: string,
): boolean {
  const kind = role?.value ?? '';
  // Without a backend node id there is no uid to give out. Inline text boxes repeat the static
  // text above them.
  if (!backendDOMNodeId || kind === 'RootWebArea' || kind === 'InlineTextBox') return false;
  if (USABLE.test(kind)) return true;
  // The text of a button stands in the button's line already.
  return name !== '' && !textAbove.includes(name);
}

function describeNode(node: AccessibilityNode, name: string): string {
  const { backendDOMNodeId = 0, role, value, properties = [] } = node;
  const kind = role?.value === 'StaticText' ? 'text' : role?.value;
  const words = [toUid(backendDOMNodeId), kind];
  if (name) words.push(JSON.stringify(name));
  if (value?.value) words.push(`value=${JSON.stringify(value.value)}`);
  for (const { name: state, value: held } of properties) {
    // Values may be booleans or texts, hence the comparison as text. A state that isn't "false"
    // shows by its name alone, so a checkbox that is "mixed" reads as checked.
    if (STATES.includes(state) && String(held.value) !== 'false') words.push(state);
  }
  return words.join(' ');
}
