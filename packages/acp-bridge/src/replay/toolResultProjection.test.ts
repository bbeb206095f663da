/*
 * Runs single updates through the projection. One that needs no cut, or may not be cut, must come
 * back as the very same object, hence `toBe`; a long text must come back shortened, with the
 * marker in it and the other fields untouched.
 */
import { expect, test } from 'vitest';
import {
  ACP_TOOL_RESULT_TEXT_JSON_BYTE_BUDGET as BUDGET,
  ACP_TOOL_RESULT_TEXT_TRUNCATION_MARKER as MARKER,
  projectAcpToolResultUpdate,
} from './toolResultProjection.ts';

const block = (text: string) => ({ type: 'content', content: { type: 'text', text } });
const result = (text: string, more: object = {}) => ({
  sessionUpdate: 'tool_call_update',
  toolCallId: 'c',
  content: [block(text)],
  rawOutput: text,
  ...more,
});
const long = 'x'.repeat(BUDGET);

// The budget counts JSON bytes with the two quotes around the text: 65,534 letters + 2 = 65,536,
// which just fits.
test.each<[string, object]>([
  ['exactly the budget', result('x'.repeat(BUDGET - 2))],
  ['the start of a call', { ...result(long), sessionUpdate: 'tool_call' }],
  ['a page drawn by commands', result(long, { _meta: { serverId: 'My-A2UI' } })],
  ['a change of a file', result('', { content: [{ type: 'diff', newText: long }], rawOutput: 1 })],
])('%s stays as it is', (_name, update) => {
  expect(projectAcpToolResultUpdate(update)).toBe(update);
});

test('a long text loses its middle, once for both of its places', () => {
  // In JSON a quote takes two bytes, so these 32,768 fill the budget alone, and the remaining ten
  // bytes exceed it.
  const { content, rawOutput, toolCallId } = projectAcpToolResultUpdate(
    result(`begin${'"'.repeat(BUDGET / 2)}end`),
  );
  expect(content).toEqual([block(rawOutput)]);
  expect(rawOutput).toMatch(/^begin".*".*end$/s);
  expect(rawOutput).toContain(MARKER);
  expect(Buffer.byteLength(JSON.stringify(rawOutput))).toBeLessThanOrEqual(BUDGET);
  expect(toolCallId).toBe('c');
});

test('several texts share the budget', () => {
  const { content } = projectAcpToolResultUpdate(
    result('', { content: [block('first'), block(long), block(long)], rawOutput: undefined }),
  );
  expect(content[0]).toEqual(block('first'));
  // The last text finds the budget used up and still gets its minimum of 1,024 bytes, so the sum
  // may pass the budget a little.
  expect(JSON.stringify(content).length).toBeLessThan(BUDGET * 1.1);
});
