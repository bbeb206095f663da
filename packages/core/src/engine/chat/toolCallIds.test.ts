/*
 * Checks that calls in a model's turn get ids unique in the conversation, that the provider's own
 * id stays readable beside them, and that repeated calls are recognised. Most tests pass small
 * hand-made calls through one function; the sets of used ids are handed in and are changed by it,
 * which some checks rely on.
 */
import { expect, test } from 'vitest';
import type { Part } from '../content/contentTypes.ts';
import {
  cloneContents,
  dedupeToolCallsById,
  findRepeatedDuplicateProviderToolCall,
  getProviderToolCallId,
  getToolCallFingerprint,
  normalizeModelToolCallIds,
} from './toolCallIds.ts';

const call = (id?: string): Part => ({ functionCall: { ...(id && { id }), name: 'f', args: {} } });
const idsOf = (parts: Part[]) => parts.map(part => part.functionCall?.id);

test('every call of a turn gets an id that the conversation has not seen', () => {
  const used = new Set(['old', 'old_2']);
  const turn = new Set<string>();
  const text = { text: 'x' };
  // The second "new" is dropped as a repeat within the turn. "old" becomes "old_3", as "old" and
  // "old_2" are taken, and the two calls without an id get random ones, which leaves four.
  const parts = [text, call('new'), call('old'), call('new'), call(), call()];
  const normalized = normalizeModelToolCallIds(parts, used, turn);
  expect(normalized[0]).toBe(text);
  const ids = idsOf(normalized.slice(1));
  expect(ids.slice(0, 2)).toEqual(['new', 'old_3']);
  expect(new Set(ids).size).toBe(4);
  expect(ids.every(id => id && used.has(id))).toBe(true);
  // The parts that were passed in stay as they were.
  expect(parts[2]).toEqual(call('old'));

  const reserved = new Map([['old', 'old_3']]);
  // A reserved id is taken although `used` already holds it. The turn's set is new, or "old" would
  // be dropped as a repeat.
  expect(idsOf(normalizeModelToolCallIds([call('old')], used, new Set(), reserved))).toEqual([
    'old_3',
  ]);
});

test('an id that was made up is no sign of a replay', () => {
  const [part] = normalizeModelToolCallIds([call('call_9_0')], new Set(['call_9_0']), new Set());
  expect(part?.functionCall?.id).toBe('call_9_0_2');
  expect(getProviderToolCallId(part?.functionCall ?? {})).toBeUndefined();
});

test("the provider's id survives copying, but is neither sent nor recorded", () => {
  const [part] = normalizeModelToolCallIds([call('old')], new Set(['old']), new Set());
  const contents = [{ role: 'model' as const, parts: [{ text: 'x' }, part!] }];
  const copy = cloneContents(contents)[0]?.parts?.[1]?.functionCall;
  expect(copy).not.toBe(part?.functionCall);
  expect(getProviderToolCallId({ ...copy })).toBe('old');
  // The visible id is "old_2", so the quoted "old" could come only from the symbol key, which JSON
  // leaves out.
  expect(JSON.stringify(contents)).not.toContain('"old"');
});

test('a call list keeps the first call of each id, and all without one', () => {
  const calls = [{ id: 'a', name: 'f' }, { name: 'f' }, { id: 'a', name: 'g' }, { name: 'f' }];
  // The third call goes although it names another tool: the id alone decides.
  expect(dedupeToolCallsById(calls)).toEqual([calls[0], calls[1], calls[3]]);
});

test('the fingerprint of a call depends on its tool and arguments, not on their order', () => {
  const of = (name: string, args: Record<string, unknown>) =>
    getToolCallFingerprint({ name, args });
  const known = of('f', { a: [{ c: 1, b: 2 }], d: null });
  expect(of('f', { d: null, a: [{ b: 2, c: 1 }] })).toBe(known);
  expect(of('g', { a: [{ c: 1, b: 2 }], d: null })).not.toBe(known);
  expect(of('f', { a: [{ c: 1, b: 3 }], d: null })).not.toBe(known);
  // Keys are sorted, but the order of a list is part of its meaning.
  expect(of('f', { a: [1, 2] })).not.toBe(of('f', { a: [2, 1] }));
});

// "n" marks an item that is no replay, so having it twice is harmless. "x" twice gives the first
// of the pair, at index 1; a single "y" is enough at index 3, because it was answered before.
test.each([
  [['x'], [], undefined],
  [['n', 'x', 'x'], [], 1],
  [['n', 'n', 'x', 'y'], ['y'], 3],
])('replays in %j, with %j answered before', (ids, answered, expected) => {
  const items = ids.map((id, index) => ({ id, index }));
  const found = findRepeatedDuplicateProviderToolCall(
    items,
    item => item.id,
    item => item.id !== 'n',
    new Set<string>(answered),
  );
  expect(found?.index).toBe(expected);
});
