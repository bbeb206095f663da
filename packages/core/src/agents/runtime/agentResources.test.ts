/*
 * Starts the resources of a project's agent whose server `hub` shares its name with a configured
 * one, and expects it to start beside a namesake of project scope but not beside one of user
 * scope. Each case leaves two traces to check: the warnings of the Config, and a log that the
 * server program writes.
 */
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { toolServerProgram } from '@tarn-code/testkit/mcp/toolServerProgram';
import { expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import type { SubagentConfig } from '../definitions/subagentConfig.ts';
import { startAgentResources } from './agentResources.ts';

const home = useTestHome();

test.each([
  ['user', false],
  ['project', true],
])('an agent of a project takes the name of a server of the %s: %s', async (scope, starts) => {
  const log = `${home.project}/log`;
  const hub = { command: process.execPath, args: [toolServerProgram, JSON.stringify({ log })] };
  const own = new Config({
    targetDir: home.project,
    readFolderTrust: () => true,
    mcpServers: { hub: { command: 'other', scope } },
    // With approval given, the shared name is what decides between the cases.
    isAgentServerApproved: () => true,
  });
  const definition: SubagentConfig = {
    name: 'helper',
    description: 'Helps',
    systemPrompt: 'Help.',
    filePath: 'helper.md',
    level: 'project',
    mcpServers: { hub },
  };
  const { signal } = new AbortController();
  const { release } = await startAgentResources(own, definition, 'a1', signal);
  await release();
  const isRefused = own.warnings.some(it => it.includes('you have another one of that name'));
  expect(isRefused).toBe(!starts);
  // Kept as a function, so that `toThrow` can catch the error of a log that was never written.
  const read = () => home.read('log');
  if (starts) expect(read()).toContain('started');
  else expect(read).toThrow('ENOENT');
});
