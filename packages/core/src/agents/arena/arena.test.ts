/*
 * Checks the parts of an arena that need no model: the refusal of bad start options, the free
 * folder name, the end of a session and the texts made from a diff or a transcript. The folder
 * tests work in the project of a test home, where a taken name is a real folder. The session test
 * runs an arena without models, because only the order of `poll` and `close` counts there. The
 * rest compares plain texts.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { GitWorktreeService } from '../../git/worktrees/gitWorktreeService.ts';
import { AgentStatistics } from '../records/agentStatistics.ts';
import { InProcessBackend } from '../runtime/inProcessBackend.ts';
import { summarizeDiff } from './agentDiff.ts';
import { describeResult, formatTranscript } from './approachSummary.ts';
import { ArenaEventEmitter } from './arenaEvents.ts';
import { deriveWorktreeDirName } from './arenaFiles.ts';
import { validateStartOptions } from './arenaManager.ts';
import { ArenaSession } from './arenaSession.ts';

const home = useTestHome();

// Six models are one too many. In the last row `a/b` and `a:b` both become `a_b`, and the message
// names the later of the two, while `c` goes unmentioned.
test.each([
  ['a', 'x', 'at least 2 models'],
  ['a b c d e f', 'x', 'maximum of 5 models'],
  ['a b', ' ', 'requires a task/prompt'],
  ['a a', 'x', 'must have unique identifiers'],
  ['a/b c a:b', 'x', 'collide after path normalization: a:b. Choose'],
])('the models %s with the task "%s" are refused', (models, task, reason) => {
  const options = { models: models.split(' ').map(modelId => ({ modelId })), task };
  expect(() => validateStartOptions(options)).toThrow(reason);
});

test('the folder of an arena has a name that is free', () => {
  const id = '12345678-abcd-4000-8000-000000000000';
  expect(deriveWorktreeDirName(home.project, id)).toBe('12345678');
  // Once the first eight characters of the id are taken as a name, counting goes on with 2.
  mkdirSync(join(home.project, '12345678'));
  expect(deriveWorktreeDirName(home.project, id)).toBe('12345678-2');
});

test('an arena that has ended writes nothing more to its folder', async () => {
  const config = new Config({ targetDir: home.project });
  const folder = join(home.project, 'arena');
  const session = new ArenaSession({
    config,
    folder,
    emitter: new ArenaEventEmitter(),
    service: new GitWorktreeService(home.project, folder),
    backend: new InProcessBackend(config),
    sessionId: '1',
    dirName: '1',
    sourceRepoPath: home.project,
    models: [],
    task: 'x',
  });
  // Not awaited on purpose: `close` has to wait for the look that is still under way.
  const look = session.poll().then(() => 'written');
  await session.close();
  // The race doesn't wait for `look`. If it were still pending after `close`, the plain text would
  // win.
  expect(await Promise.race([look, 'still writing'])).toBe('written');
});

/**
 * The header holds ` b/` more than once, and what follows the last one, `y`, is taken as the file.
 * The lines with `---` and `+++` are not counted, which leaves +2 and -1.
 */
const DIFF =
  'diff --git a/x b/y b/x b/y\n--- a/x b/y\n+++ b/x b/y\n@@ -1 +1,2 @@\n-old\n+new\n+more';
const stats = { ...new AgentStatistics().getSummary(), totalToolCalls: 1 };

// `idle` counts as a success just as `completed` does. For `failed` and `cancelled` the diff plays
// no part.
test.each([
  [{ status: 'idle', diff: DIFF }, 'Changed 1 file with 1 tool call (+2/-1).'],
  [{ status: 'completed', diff: '' }, 'No code changes detected.'],
  [{ status: 'failed', diff: DIFF, error: 'gone' }, 'Did not produce an applicable result: gone.'],
  [{ status: 'cancelled', diff: DIFF }, 'Did not produce an applicable result.'],
] as const)('%j is told without a model', (result, text) => {
  expect(describeResult({ ...result, stats })).toBe(text);
});

test('a diff names its files, and a transcript what each tool has led to', () => {
  // The added header has no ` b/`, so no second file comes out of it.
  expect(summarizeDiff(`${DIFF}\ndiff --git a/z`).files).toEqual(['y']);
  const said = { timestamp: 0, role: 'assistant' } as const;
  const tool = { timestamp: 0, role: 'tool_result', content: 'c' } as const;
  expect(
    formatTranscript([
      { ...said, content: 'a' },
      { ...said, content: 'b', thought: true },
      { ...tool, metadata: { toolName: 'edit', success: false } },
    ]),
  ).toBe('assistant: a\ntool_result:edit (failed): c');
});
