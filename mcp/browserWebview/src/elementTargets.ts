/*
 * Turns a uid or a CSS selector into a point where a mouse event can be sent. The choice is first
 * resolved to a remote object id; that object is then scrolled into view, measured, and asked for
 * its tag and text. Failures to find or measure the element become messages that tell the model
 * what to do next.
 */
import type { DevToolsConnection } from './devToolsConnection.ts';
import { DialogIsOpen } from './pageSession.ts';

export interface ElementChoice {
  /** As in "e42": `browser_snapshot` gives them out. */
  uid?: string;
  selector?: string;
}

export interface Target {
  x: number;
  y: number;
  tag: string;
  text: string;
}

/**
 * The uid is the DOM backend node id with a prefix, so no table of uids is kept: 42 becomes "e42",
 * and findElement reads 42 back out of it.
 */
export function toUid(nodeId: number): string {
  return `e${nodeId}`;
}

/** Brings the element into view and gives the point where the mouse meets it. */
export async function resolveTarget(
  connection: DevToolsConnection,
  choice: ElementChoice,
): Promise<Target> {
  const objectId = await findElement(connection, choice);
  const { quads } = await locate(connection, objectId, nameOf(choice));
  // An element can have several quads, as a link that wraps over two lines does. The middle of the
  // first lies on the element, while the middle of them all might not.
  const [quad] = quads;
  if (!quad) throw new Error(`元素 ${nameOf(choice)} 不可见，无法操作。`);
  const { result } = (await connection.send('Runtime.callFunctionOn', {
    objectId,
    functionDeclaration: DESCRIBE_ELEMENT,
    returnByValue: true,
  })) as { result: { value: Pick<Target, 'tag' | 'text'> } };
  return { x: middleOf(quad, 0), y: middleOf(quad, 1), ...result.value };
}

/**
 * Runs in the page with `this` bound to the object. A snapshot also gives uids to text nodes,
 * which have no tagName, so their parent is described instead.
 */
const DESCRIBE_ELEMENT = `function () {
  const element = this.tagName ? this : this.parentElement;
  const text = element.innerText || element.value || element.getAttribute('aria-label') || '';
  return { tag: element.tagName.toLowerCase(), text: String(text).trim().slice(0, 50) };
}`;

async function findElement(
  connection: DevToolsConnection,
  { uid, selector }: ElementChoice,
): Promise<string> {
  // Some models write an empty text for what they leave out.
  if (uid) {
    const [, digits] = /^e(\d+)$/.exec(uid) ?? [];
    if (!digits) throw new Error(`uid "${uid}" 无效：请使用 browser_snapshot 给出的 uid。`);
    const { object } = (await connection
      .send('DOM.resolveNode', { backendNodeId: Number(digits) })
      .catch(error => rejectGone(error, uid))) as { object: { objectId: string } };
    return object.objectId;
  }
  if (!selector) throw new Error('参数错误：需要 uid 或 selector。');
  // JSON.stringify makes the selector a quoted string literal, so quotes inside it can't end the
  // expression. An invalid selector throws in the page; one without a match gives null, which has
  // no objectId.
  const { result, exceptionDetails } = (await connection.send('Runtime.evaluate', {
    expression: `document.querySelector(${JSON.stringify(selector)})`,
  })) as { result: { objectId?: string }; exceptionDetails?: object };
  if (exceptionDetails) throw new Error(`选择器无效: ${selector}`);
  if (!result.objectId) throw new Error(`没有找到匹配 ${selector} 的元素。`);
  return result.objectId;
}

async function locate(
  connection: DevToolsConnection,
  objectId: string,
  name: string,
): Promise<{ quads: number[][] }> {
  try {
    // Has to come before the quads are read: scrolling moves the element, and the mouse needs its
    // final place.
    await connection.send('DOM.scrollIntoViewIfNeeded', { objectId });
    return (await connection.send('DOM.getContentQuads', { objectId })) as { quads: number[][] };
  } catch (error) {
    if (error instanceof Error && /detached/i.test(error.message)) return rejectGone(error, name);
    // An element without a box, such as a hidden one, counts as having no quads, and resolveTarget
    // then reports it as not visible.
    if (error instanceof Error && /layout object|compute content quads/i.test(error.message)) {
      return { quads: [] };
    }
    throw error;
  }
}

/**
 * An open dialog doesn't mean that the element has gone, so that error keeps its type for the
 * callers that explain it.
 */
function rejectGone(error: unknown, name: string): never {
  if (error instanceof DialogIsOpen) throw error;
  throw new Error(`元素 ${name} 已不在页面上。请调用 browser_snapshot 获取新的 uid，然后重试。`);
}

function nameOf({ uid, selector = '' }: ElementChoice): string {
  return uid || selector;
}

/** @param quad four corners, as x and y in turn */
function middleOf(quad: number[], offset: 0 | 1): number {
  // For the quad 10,20, 110,20, 110,60, 10,60, offset 0 picks 10, 110, 110, 10 and gives 60;
  // offset 1 gives 40.
  const values = quad.filter((_, index) => index % 2 === offset);
  return values.reduce((sum, value) => sum + value, 0) / values.length;
}
