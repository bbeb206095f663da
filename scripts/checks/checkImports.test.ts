/*
 * Checks the rules for imports on invented sources that are handed over as text. Each row of the
 * table names a file, its content and a part of the fault that is expected, or `fine` where there
 * should be none. `check` reads the row together with a few fixed neighbours, because some
 * verdicts depend on what the imported file loads itself. The last test covers circles, which take
 * several files to show.
 */
import { expect, test } from 'vitest';
import { readSourceFile } from './importLines.ts';
import { findImportFaults } from './importRules.ts';

/**
 * Folders are given from the root of the project, since `mcp/shared` lies outside `packages`. The
 * paths in the rows have to begin the same way.
 */
const folders = new Map([
  ['@tarn-code/core', 'packages/core'],
  ['@tarn-code/cli', 'packages/cli'],
  ['@tarn-code/acp-bridge', 'packages/acp-bridge'],
  ['@tarn-code/testkit', 'packages/testkit'],
  ['@tarn-code/mcp-shared', 'mcp/shared'],
]);

/**
 * All files of a case are read before they are judged, so a rule can follow an import from one of
 * them into another.
 */
function check(files: Record<string, string>): string[] {
  return findImportFaults(
    Object.entries(files).map(([file, text]) => readSourceFile(file, text, folders)),
  );
}

// Many rows come in pairs that differ in one detail and so mark the edge of a rule: `git` may not
// name the type `Config` while `goals` may, and `undici` is fine within `utils/network` but not in
// `git`. Levels can differ within one folder: `tools/base` has level 4 and `tools/shell` level 10,
// so the first may not load the second. The title prints the text as JSON, which keeps an import
// of several lines on one.
test.each([
  ['packages/cli/src/a.ts', "import { x } from '@tarn-code/core/utils/x';", 'fine'],
  ['packages/core/src/utils/a.ts', "import { x } from '@tarn-code/cli/x';", 'loads packages/cli'],
  [
    'packages/core/src/utils/a.ts',
    "const x = await import('@tarn-code/cli/x');",
    'loads packages/cli',
  ],
  ['packages/core/src/utils/a.ts', "let x: import('@tarn-code/cli/x').X;", 'fine'],
  ['packages/acp-bridge/src/a.ts', "export * from '@tarn-code/cli/x';", 'loads packages/cli'],
  ['packages/core/src/utils/a.ts', "import '@tarn-code/testkit/x';", 'loads the testkit'],
  ['packages/core/src/utils/a.test.ts', "import '@tarn-code/testkit/x';", 'fine'],
  ['packages/core/src/utils/a.ts', "import './x.ts';", 'Export a function and call it'],
  [
    'packages/testkit/src/a.ts',
    "import { x } from '@tarn-code/core/utils/x';",
    'loads packages/core',
  ],
  ['packages/core/src/tools/shell/a.ts', "import { x } from '../../git/x.ts';", 'fine'],
  [
    'packages/core/src/tools/base/a.ts',
    "import { x } from '../shell/x.ts';",
    'of level 10 from level 4',
  ],
  [
    'packages/core/src/git/a.ts',
    "import {\n  x,\n  type Y,\n} from '../tools/x.ts';",
    'of level 10',
  ],
  ['packages/core/src/git/a.ts', "import { type X, type Y } from '../tools/x.ts';", 'fine'],
  ['packages/core/src/git/a.ts', "import type { X } from '../tools/x.ts';", 'fine'],
  ['packages/core/src/git/a.ts', "const x = await import('../tools/x.ts');", 'fine'],
  [
    'packages/core/src/git/a.ts',
    "import type { Config } from '../config/config.ts';",
    'names the type `Config`',
  ],
  ['packages/core/src/goals/a.ts', "import type { Config } from '../config/config.ts';", 'fine'],
  [
    'packages/core/src/engine/openaiContentGenerator/a.ts',
    "import { x } from '../chat/x.ts';",
    'of level 7',
  ],
  ['packages/core/src/novelty/a.ts', "import { x } from '../git/x.ts';", 'folder without a level'],
  // It loads nothing but the lowest level, so everybody may load it.
  ['packages/core/src/git/a.ts', "import { x } from '../tools/names.ts';", 'fine'],
  ['packages/core/src/git/a.ts', "import { x } from '../tools/service.ts';", 'of level 10'],
  ['packages/cli/src/text/a.ts', "import { x } from '../ui/x.ts';", 'of level 4 from level 1'],
  ['packages/cli/src/nonInteractive/a.ts', "await import('../ui/x.ts');", 'side by side'],
  [
    'packages/cli/src/ui/a.ts',
    "await import('@tarn-code/core/engine/scheduler/coreToolScheduler');",
    'through engine/conversation',
  ],
  [
    'packages/cli/src/ui/a.ts',
    "import { isDone } from '@tarn-code/core/engine/scheduler/records';",
    'fine',
  ],
  [
    'packages/cli/src/serve/a.ts',
    "await import('@tarn-code/core/engine/client/llmClient');",
    'never is one',
  ],
  ['mcp/homework/src/a.ts', "import { x } from '@tarn-code/mcp-shared/x';", 'fine'],
  ['mcp/homework/src/a.ts', "import { x } from '@tarn-code/core/utils/x';", 'loads packages/core'],
  ['packages/cli/src/a.ts', "import { x } from '@tarn-code/mcp-shared/x';", 'loads mcp/shared'],
  ['packages/cli/src/daemonClient/a.ts', "import fs from 'node:fs';", 'runs in a browser'],
  ['packages/core/src/git/a.ts', "const { fetch } = await import('undici');", 'core/utils/network'],
  ['packages/core/src/git/a.ts', "import type { Agent } from 'undici';", 'fine'],
  ['packages/core/src/utils/network/a.ts', "import { Agent } from 'undici';", 'fine'],
  ['packages/cli/src/ui/dialogs/a.tsx', "import { Text } from 'ink';", 'ui/renderer/elements'],
  ['packages/cli/src/ui/renderer/a.ts', "import { RGBA } from '@opentui/core';", 'loads @opentui'],
  ['packages/cli/src/ui/nativeTui/a.ts', "import { RGBA } from '@opentui/core';", 'fine'],
])('%s with %j: %s', (file, text, verdict) => {
  // Both neighbours in `tools` are imported from `git` by a row. `names.ts` loads only `utils` and
  // is fine there, while `service.ts` loads `hooks` and counts as level 10. A row whose own file
  // had one of these three paths would lose its text, as later keys win.
  const faults = check({
    [file]: text,
    'packages/core/src/tools/names.ts': "import { x } from '../utils/x.ts';",
    'packages/core/src/tools/service.ts': "import { x } from '../hooks/x.ts';",
    'packages/core/src/engine/scheduler/records.ts': 'export function isDone() {}',
  });
  // For `fine` this looks for the empty text, which is found in anything, so the next line alone
  // proves that there is no fault.
  expect(faults.join('\n')).toContain(verdict === 'fine' ? '' : verdict);
  // Exactly one fault is allowed, so a row also fails when its import breaks a second rule.
  expect(faults).toHaveLength(verdict === 'fine' ? 0 : 1);
});

test('names the files of a circle, unless one of them is loaded later', () => {
  // `a` loads `b`, `b` passes on what it exports from `c`, and `c` loads `a`: an export from
  // another file has to count as a link, too.
  const a = "import { b } from './b.ts';";
  const c = "import { a } from './a.ts';";
  const circle = {
    'packages/cli/src/utils/a.ts': a,
    'packages/cli/src/utils/b.ts': "export { c } from './c.ts';",
    'packages/cli/src/utils/c.ts': c,
  };
  // One entry is expected for the whole circle, with its files in the order in which they load
  // each other and the first repeated at the end.
  expect(check(circle)).toEqual([
    expect.stringMatching(
      /cli\/src\/utils\/a\s+-> .*cli\/src\/utils\/b\s+-> .*cli\/src\/utils\/c\s+-> .*cli\/src\/utils\/a/,
    ),
  ]);
  // Only `c` is replaced. Its import now stands in a function, so nothing loads `a` while `c`
  // itself is loading.
  expect(
    check({ ...circle, 'packages/cli/src/utils/c.ts': "const a = () => import('./a.ts');" }),
  ).toEqual([]);
});
