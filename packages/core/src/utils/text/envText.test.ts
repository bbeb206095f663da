/*
 * Compares the whole record for each text, so a line that should be skipped would show as an extra
 * name.
 */
import { expect, test } from 'vitest';
import { parseEnvText } from './envText.ts';

// In the case of the endless quote, `A` runs on to the apostrophe of `it's` and swallows the line
// of `B`; the lone `"` of `C` stays in a plain value.
test.each<[string, string, Record<string, string>]>([
  ['byte-order mark and CRLF', '\uFEFFA=1\r\nB=2\r\n', { A: '1', B: '2' }],
  ['line without an equals sign', 'A\nB=2\n= 3\nC=', { B: '2', C: '' }],
  ['export and blanks', '  export A = 1 \n', { A: '1' }],
  [
    'comments',
    '# X=1\nA=1 # one\nB=#fff\nC=p#w\nD= # none',
    { A: '1', B: '#fff', C: 'p#w', D: '' },
  ],
  [
    'quotes',
    `A='a # "b"' # c\nB="x\\n\\"y\\""\nC=\`it's\``,
    { A: 'a # "b"', B: 'x\n"y"', C: "it's" },
  ],
  ['several lines', 'A="1\n# 2\nB=3"\nC=4', { A: '1\n# 2\nB=3', C: '4' }],
  ['quote that never ends', `A='1\nB=it's\nC="2`, { A: '1\nB=it', C: '"2' }],
  ['equals signs in the value', 'URL=a?b=c&d=e', { URL: 'a?b=c&d=e' }],
])('%s', (_, text, variables) => {
  expect(parseEnvText(text)).toEqual(variables);
});
