/*
 * Checks that values from closed files are replaced by `…` in server messages, while names,
 * positions and words from the asking file stay readable.
 */
import { expect, test } from 'vitest';
import { createValueFilter } from './closedValues.ts';

const CLOSED = [
  'const a = \'hunter-2\'; // don\'t\nconst b = "it\'s \\"7\\""; const pin = 48392011; const big = 12_345_679n;',
  'const pem = `-----BEGIN KEY-----\nMIIEvAIBADANBg\n-----END KEY-----`;',
  "if (typeof x === 'string') log('ownWord', 'index');",
];

test.each([
  [
    `Type '"hunter-2"' is not assignable to type '"x"'.`,
    `Type '"…"' is not assignable to type '"x"'.`,
  ],
  [`is no '{ readonly pin: 'hunter-2'; }'.`, `is no '{ readonly pin: '…'; }'.`],
  ['"Literal[\'hunter-2\']" is not "int"', '"Literal[\'…\']" is not "int"'],
  [
    'cannot use b (constant "it\'s \\"7\\"" of type string)',
    'cannot use b (constant "…" of type string)',
  ],
  [String.raw`'"-----BEGIN KEY-----\nMIIEvAIBADANBg\n-----END KEY-----"'`, `'"…"'`],
  [String.raw`'"-----BEGIN KEY-----\nMIIEvAI..."'`, `'"…"'`],
  ["Type '48392011' is no 'string'. [ts 2322]", "Type '…' is no 'string'. [ts 2322]"],
  ["Type '12345679n' is no 'string'.", "Type '…n' is no 'string'."],
  // Known from the file itself, or no value at all.
  [`'"ownWord"' is no 'CustomerRecord'`, `'"ownWord"' is no 'CustomerRecord'`],
  ['index.ts:48392011:7 error index', 'index.ts:48392011:7 error index'],
])('%s', (text, shown) => {
  // The second argument plays the file of the question. It contains `ownWord`, which therefore
  // stays, although a closed file has it too.
  expect(createValueFilter(() => CLOSED, "say('ownWord')")(text)).toBe(shown);
});

test('a long answer costs little time', () => {
  // The source has 800,000 characters and the message 100,000, full of quotes that open a possible
  // value. Searching the source anew for each would take far too long.
  const start = performance.now();
  createValueFilter(() => [`'a' `.repeat(200_000)])(`'"x" `.repeat(20_000));
  expect(performance.now() - start).toBeLessThan(2_000);
});
