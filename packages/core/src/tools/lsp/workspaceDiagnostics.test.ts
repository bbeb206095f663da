/*
 * Pins down the lines of `summarizeFolders`: a missing severity counts as an error, and a file
 * counts once however many diagnostics it has.
 */
import { expect, test } from 'vitest';
import { summarizeFolders } from './workspaceDiagnostics.ts';

test('old diagnostics take a line for each folder', () => {
  const start = { line: 0, character: 0 };
  const found = (name: string, severity?: 'warning') => ({
    uri: `file:///p/${name}`,
    diagnostic: {
      range: { start, end: start },
      serverName: 's',
      message: 'x',
      ...(severity && { severity }),
    },
  });
  // `a.ts` has three of the six in `src/old`, hence four files; the fourth name becomes the
  // ellipsis.
  const all = [
    ...['a', 'a', 'b', 'c', 'd'].map(name => found(`src/old/${name}.ts`)),
    found('src/old/a.ts', 'warning'),
    found('e.ts'),
  ];
  expect(summarizeFolders(all, '/p')).toEqual([
    'src/old: 5 error, 1 warning in 4 files: a.ts, b.ts, c.ts, …',
    '.: 1 error in 1 file: e.ts',
  ]);
});
