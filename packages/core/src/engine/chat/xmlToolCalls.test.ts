/*
 * Checks that `tryRecoverXmlToolCalls` takes complete calls out of a text and returns any other
 * text untouched. `invoke` and `path` build the markup, and `recover` keeps just the `path`
 * argument of each call, leaving out the time-based ids.
 */
import { expect, test } from 'vitest';
import { tryRecoverXmlToolCalls } from './xmlToolCalls.ts';

const invoke = (body: string) => `<invoke name="read_file">\n${body}\n</invoke>`;
const path = (value: string) => `<parameter name="path">${value}</parameter>`;
const CALL = invoke(path('a.txt'));

function recover(text: string) {
  const { recovered, functionCallParts, remainingText } = tryRecoverXmlToolCalls(text);
  const calls = functionCallParts.map(({ functionCall }) => functionCall?.args?.['path']);
  return { recovered, calls, remainingText };
}

// Entities are decoded once, so `&amp;lt;` becomes `&lt;` and not `<`. One line break at each end
// of a value goes, while its leading space stays. Three backticks don't close a fence of four, so
// the call inside remains an example.
test.each<[string, string, string[], string]>([
  [
    'a call in its wrapper',
    `Let me look.\n\n<function_calls>\n${CALL}\n</function_calls>`,
    ['a.txt'],
    'Let me look.',
  ],
  [
    'a value with lines and entities',
    invoke(path('\n a &lt;b&gt;\n&amp;lt; &#x41;\n')),
    [' a <b>\n&lt; A'],
    '',
  ],
  ['a fence inside a value', `${invoke(path('```js\nx'))}\n${CALL}`, ['```js\nx', 'a.txt'], ''],
  ['a call behind a closed fence', `~~~\nx\n~~~\n${CALL}`, ['a.txt'], '~~~\nx\n~~~'],
  [
    'an example beside a call',
    `\`\`\`\`\n\`\`\`\n${CALL}\n\`\`\`\`\n${CALL}`,
    ['a.txt'],
    `\`\`\`\`\n\`\`\`\n${CALL}\n\`\`\`\``,
  ],
  ['an empty call beside a call', `${invoke('')}\n${CALL}`, ['a.txt'], invoke('')],
])('%s', (_, text, calls, remainingText) => {
  expect(recover(text)).toEqual({ recovered: true, calls, remainingText });
});

test.each([
  ['plain text', 'Nothing to do.'],
  ['an example in a fence', `\`\`\`xml\n${CALL}\n\`\`\``],
  ['an example in an explanation', `${'This is how a call is written. '.repeat(20)}${CALL}`],
  ['a call without parameters', invoke('')],
  ['a call that was cut', CALL.slice(0, -12)],
  ['a value that holds the end mark', invoke(`${path('a')}<parameter name="text">x</invoke> y`)],
])('%s is left alone', (_, text) => {
  expect(recover(text)).toEqual({ recovered: false, calls: [], remainingText: text });
});
