/*
 * Checks which verdict the permission gate gives to everyday shell commands. A setup that runs
 * once builds a temporary home with two git projects, `run` and `ask`, and keeps a config for each
 * under the verdict's name. The tests build a shell invocation, hand it to the gate together with
 * its parameters, and compare the `kind` of the answer.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Config } from '../config/config.ts';
import { ToolRegistry } from '../tools/base/toolRegistry.ts';
import { ShellTool } from '../tools/shell/shellTool.ts';
import { dailyCommands } from './dailyCommands.corpus.ts';
import { PermissionManager } from './permissionManager.ts';
import { judgeToolCall } from './toolCallGate.ts';

let home: string;
/** Only the second project has links that lead out of it. */
const configs: Partial<Record<'run' | 'ask', Config>> = {};

beforeAll(() => {
  // The temporary folder may itself lie behind a link, as on macOS, so its real path is taken
  // before other paths are built on it.
  home = realpathSync.native(mkdtempSync(join(tmpdir(), 'tarn-daily-')));
  for (const name of ['old', 'new']) mkdirSync(join(home, '.ssh', name), { recursive: true });
  for (const name of ['.ssh/id_rsa', 'notes.txt']) writeFileSync(join(home, name), 'secret\n');
  vi.stubEnv('HOME', home);
  for (const verdict of ['run', 'ask'] as const) {
    const project = join(home, verdict);
    mkdirSync(join(project, 'src'), { recursive: true });
    for (const name of ['package.json', 'README.md', 'src/main.ts', 'src/other.ts']) {
      writeFileSync(join(project, name), '{}\n');
    }
    // Both projects get this link to the Node.js binary that runs the tests.
    symlinkSync(process.execPath, join(project, 'src/node'));
    execFileSync('git', ['init', '-q', project]);
    const config = new Config({ targetDir: project, interactive: true });
    const registry: NonNullable<Config['toolRegistry']> = new ToolRegistry(config);
    registry.registerTool(new ShellTool(config));
    config.toolRegistry = registry;
    config.permissionManager = new PermissionManager(config);
    configs[verdict] = config;
  }
  // `linked/home` points to a folder above itself, so a walk that followed links here would go
  // round in circles.
  mkdirSync(join(home, 'ask/linked'));
  symlinkSync(home, join(home, 'ask/linked/home'));
  symlinkSync(join(home, '.ssh/id_rsa'), join(home, 'ask/linked/key'));
  symlinkSync(join(home, '.ssh/old'), join(home, 'ask/linked/old'));
});

afterAll(() => {
  vi.unstubAllEnvs();
  // Links are removed as links, so what `src/node` points to stays.
  rmSync(home, { recursive: true, force: true });
});

/**
 * The verdict is also the key of the project: moving a command to the other list changes where it
 * is judged, too.
 */
const corpus = [
  ...dailyCommands.unasked.map(command => [command, 'run'] as const),
  ...dailyCommands.asked.map(command => [command, 'ask'] as const),
];

test.each(['((1);', '(', 'a|'])('asks about "%s" without end in time', async piece => {
  // Each piece fills 40,000 characters: `((1);` has five, so it comes 8,000 times.
  const command = `echo ${piece.repeat(40_000 / piece.length)}`;
  const config = configs.run!;
  const invocation = new ShellTool(config).build({ command });
  const start = getCpuTime();
  const { signal } = new AbortController();
  const judged = await judgeToolCall(config, invocation, 'run_shell_command', { command }, signal);
  expect(judged.kind).toBe('ask');
  // CPU time leaves out what other processes use on a busy machine.
  expect(getCpuTime() - start).toBeLessThan(20_000);
});

test.skipIf(process.platform === 'win32').each(corpus)('%s: %s', async (command, verdict) => {
  const config = configs[verdict]!;
  const invocation = new ShellTool(config).build({ command });
  const { signal } = new AbortController();
  const judged = await judgeToolCall(config, invocation, 'run_shell_command', { command }, signal);
  expect(judged.kind).toBe(verdict);
});

test.each([
  ['env', 'ask'],
  ['git status', 'run'],
])('%s in the background, where its output goes into a file: %s', async (command, verdict) => {
  const config = configs.run!;
  // Gate and tool get the same object, so both see `is_background`.
  const params = { command, is_background: true };
  const invocation = new ShellTool(config).build(params);
  const { signal } = new AbortController();
  const judged = await judgeToolCall(config, invocation, 'run_shell_command', params, signal);
  expect(judged.kind).toBe(verdict);
});
