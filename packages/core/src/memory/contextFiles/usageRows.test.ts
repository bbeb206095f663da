/*
 * Checks that the usage view can read back the frames which framing.ts writes, and how paths and
 * rows are shown.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { concatenateInstructions, formatContextFileDisplayPath } from './framing.ts';
import { fmtCategoryRow, parseMemoryFiles } from './usageRows.ts';

test('framed files are found again', () => {
  const text = concatenateInstructions(
    [
      { filePath: '/p/a/TARN.md', content: ' one \n' },
      { filePath: '/p/empty.md', content: ' \n' },
      { filePath: '/p/TARN.md', content: 'two two two' },
    ],
    '/p/a',
  );
  // The blank file got no frame, so it has no row. The framed paths are relative to /p/a and are
  // resolved against it before they are shortened again.
  expect(parseMemoryFiles(text, '/p/a')).toEqual([
    { path: 'TARN.md', tokens: 1 },
    { path: '../TARN.md', tokens: 3 },
  ]);
  expect(parseMemoryFiles('plain text', '/p')).toEqual([{ path: 'memory', tokens: 3 }]);
  expect(parseMemoryFiles(' \n', '/p')).toEqual([]);
});

test.each([
  ['x.md', 'x.md'],
  ['/home/u/p/docs/x.md', join('docs', 'x.md')],
  ['/home/u/.tarn/TARN.md', join('~', '.tarn', 'TARN.md')],
  ['/etc/x.md', '../../../etc/x.md'],
  ['/home/u/p/a\x1b[31mb', 'ab'],
])('%j is shown as %j', (file, shown) => {
  expect(formatContextFileDisplayPath(file, '/home/u/p', '/home/u')).toBe(shown);
});

test.each([
  ['Tools', 12_345, 100_000, /^ {2}Tools {2,}12k tokens \(12\.3%\)$/],
  ['x'.repeat(80), 5, 0, /^ {2}x{80} 5 tokens \(0\.0%\)$/],
])('a row for %s', (label, tokens, size, row) => {
  // A label wider than the row still keeps one space before the numbers, and a window of 0 gives
  // 0.0% instead of a division by zero.
  expect(fmtCategoryRow(label, tokens, size)).toMatch(row);
});
