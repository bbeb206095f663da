/*
 * Gives invented sources as text to `readSourceFile` and `findImportFaults`, and compares the
 * faults that come back. The table tries one import at a time, and the last test tries three files
 * that load each other in a circle.
 */
import { expect, test } from 'vitest';
import { readSourceFile } from './importLines.ts';
import { findImportFaults } from './importRules.ts';

const folders = new Map([
  ['@tarn-code/core', 'core'],
  ['@tarn-code/cli', 'cli'],
  ['@tarn-code/acp-bridge', 'acp-bridge'],
  ['@tarn-code/testkit', 'testkit'],
]);

function check(files: Record<string, string>): string[] {
  return findImportFaults(
    Object.entries(files).map(([file, text]) => readSourceFile(file, text, folders)),
  );
}

// Neighbouring rows differ in one point, to show where a rule ends. From `core/src/git`, a plain
// import of `../tools/x.ts` is a fault, while the same import of types alone or by `await import`
// is fine. Between packages, `await import` counts as loading, too.
test.each([
  ['cli/src/a.ts', "import { x } from '@tarn-code/core/utils/x';", 'fine'],
  ['core/src/utils/a.ts', "import { x } from '@tarn-code/cli/x';", 'loads cli'],
  ['core/src/utils/a.ts', "const x = await import('@tarn-code/cli/x');", 'loads cli'],
  ['core/src/utils/a.ts', "let x: import('@tarn-code/cli/x').X;", 'fine'],
  ['acp-bridge/src/a.ts', "export * from '@tarn-code/cli/x';", 'loads cli'],
  ['core/src/utils/a.ts', "import '@tarn-code/testkit/x';", 'loads the testkit'],
  ['core/src/utils/a.test.ts', "import '@tarn-code/testkit/x';", 'fine'],
  ['testkit/src/a.ts', "import { x } from '@tarn-code/core/utils/x';", 'loads core'],
  ['core/src/tools/shell/a.ts', "import { x } from '../../git/x.ts';", 'fine'],
  ['core/src/tools/base/a.ts', "import { x } from '../shell/x.ts';", 'of level 10 from level 4'],
  ['core/src/git/a.ts', "import {\n  x,\n  type Y,\n} from '../tools/x.ts';", 'of level 10'],
  ['core/src/git/a.ts', "import { type X, type Y } from '../tools/x.ts';", 'fine'],
  ['core/src/git/a.ts', "import type { X } from '../tools/x.ts';", 'fine'],
  ['core/src/git/a.ts', "const x = await import('../tools/x.ts');", 'fine'],
  [
    'core/src/engine/openaiContentGenerator/a.ts',
    "import { x } from '../chat/x.ts';",
    'of level 7',
  ],
  ['core/src/novelty/a.ts', "import { x } from '../git/x.ts';", 'folder without a level'],
  ['core/src/git/a.ts', "import { x } from '../tools/leaf.ts';", 'fine'],
  ['core/src/git/a.ts', "// leaf\nimport { x } from './x.ts';", 'is a leaf'],
  ['core/src/git/a.ts', "// leaf\nimport { x } from '../tools/leaf.ts';", 'fine'],
])('%s with %j: %s', (file, text, verdict) => {
  // The second file is there in each case, so that rows which import `../tools/leaf.ts` from
  // `core/src/git` find a file marked as a leaf.
  const faults = check({ [file]: text, 'core/src/tools/leaf.ts': '// leaf\n' });
  // Every text contains the empty one, so for `fine` only the count below decides.
  expect(faults.join('\n')).toContain(verdict === 'fine' ? '' : verdict);
  expect(faults).toHaveLength(verdict === 'fine' ? 0 : 1);
});

test('names the files of a circle, unless one of them is loaded later', () => {
  const a = "import { b } from './b.ts';";
  const c = "import { a } from './a.ts';";
  const circle = {
    'cli/src/a.ts': a,
    'cli/src/b.ts': "export { c } from './c.ts';",
    'cli/src/c.ts': c,
  };
  // The circle is expected once, not once for each of its three files, and its text ends with the
  // file it began with.
  expect(check(circle)).toEqual([
    expect.stringMatching(/cli\/src\/a\s+-> .*cli\/src\/b\s+-> .*cli\/src\/c\s+-> .*cli\/src\/a/),
  ]);
  // The later key replaces the text of `c`, whose import now waits for a call, and that opens the
  // circle.
  expect(check({ ...circle, 'cli/src/c.ts': "const a = () => import('./a.ts');" })).toEqual([]);
});
