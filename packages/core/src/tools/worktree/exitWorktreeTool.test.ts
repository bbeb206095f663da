/*
 * Checks against a real git repository that removing a worktree is refused while a registered
 * agent runs in it, and works once the agent is done.
 */
import { existsSync } from 'node:fs';
import { usePreparedHome } from '@tarn-code/testkit/homes/usePreparedHome';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { getUserWorktreePath } from '../../git/worktrees/worktreeNames.ts';
import { ExitWorktreeTool } from './exitWorktreeTool.ts';

useTestHome();
const createRepository = usePreparedHome(({ git }) => {
  git('commit', '--quiet', '--allow-empty', '-m', 'first');
});

test('a worktree stays as long as an agent works there', async () => {
  const home = createRepository();
  const cwd = getUserWorktreePath(home.project, 'fix');
  // The folder must be the one that the tool derives from the name "fix", or it would not find the
  // worktree.
  home.git('worktree', 'add', '--quiet', '-b', 'worktree-fix', cwd);
  const config = new Config({ targetDir: home.project });
  // The registry has to be started before an agent can be registered.
  await config.startService('backgroundTaskRegistry');
  const registry = config.getBackgroundTaskRegistry();
  const agent = registry?.register({
    cwd,
    agentId: 'helper-1',
    description: 'Repair it',
    subagentType: 'helper',
    isBackgrounded: true,
    outputFile: '',
    status: 'running',
    startTime: 0,
    abortController: new AbortController(),
  });
  // Builds a new invocation each time, so the second attempt carries nothing over from the refused
  // one.
  const remove = () =>
    new ExitWorktreeTool(config)
      .build({ name: 'fix', remove: true })
      .execute(new AbortController().signal);
  await expect(remove()).rejects.toThrow('an agent still works there (helper-1)');
  // Changes the registered entry itself, which ends the agent as far as the registry can tell.
  if (agent) agent.status = 'completed';
  await remove();
  expect(existsSync(cwd)).toBe(false);
});
