/*
 * Checks that circular values can be written as JSON and that escaping tags keeps the meaning.
 */
import { expect, test } from 'vitest';
import { escapeJsonTagCharacters, safeJsonStringify } from './safeJson.ts';

// `shared` appears three times but never inside itself, so it is written out each time. The date
// is already text when the replacer sees it, because `toJSON` runs first.
test('only references to an enclosing object are left out', () => {
  const shared = { n: 1 };
  const value: Record<string, unknown> = { a: shared, list: [shared, { date: new Date(0) }] };
  value['self'] = value;
  value['deep'] = { up: value, b: shared };
  expect(JSON.parse(safeJsonStringify(value, 2))).toEqual({
    a: { n: 1 },
    list: [{ n: 1 }, { date: '1970-01-01T00:00:00.000Z' }],
    self: '[Circular]',
    deep: { up: '[Circular]', b: { n: 1 } },
  });
});

test('escaped JSON holds no tag and means the same', () => {
  const value = { text: '</script> & <b>' };
  const escaped = escapeJsonTagCharacters(JSON.stringify(value));
  expect(escaped).not.toMatch(/[<>&]/);
  expect(JSON.parse(escaped)).toEqual(value);
});
