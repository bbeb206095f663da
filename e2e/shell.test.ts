/*
 * Runs shell commands through the program while a scripted model server asks for them, and checks
 * what the calls report, what the model is told and which processes outlive their owner. The tests
 * in the `describe.each` block go through `work`, which queues the model's steps, runs a child
 * script with a plan and parses the report it prints. The later tests start or connect to the
 * program itself, to see what remains when it ends or is killed.
 */
import { type ChildProcess, execFile } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { isRunning } from '@tarn-code/testkit/conditions/isRunning';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { describe, expect, test } from 'vitest';
import { connect } from './support/acpClients.ts';
import { buildScript } from './support/runScript.ts';
import { runTarn, startPipedTarn } from './support/runTarn.ts';
import { endAfterTest, home, server, useModelAndHome } from './support/scenario.ts';
import type { ShellPlan, ShellReport } from './support/shell.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome();

/** A busy machine takes minutes for what goes through its terminals. */
const PATIENCE_MS = 400_000;
const shell = (command: string, args: object = {}) =>
  call('run_shell_command', { command, ...args });

describe.each([
  ['in a terminal', true],
  ['without a terminal', false],
])('%s', (_name, hasTerminal) => {
  // `DONE` goes after the given steps, so that the model has a reply to the last tool result. The
  // child's stdout is parsed whole, so the script may print nothing there but its report. A
  // non-zero exit or the timeout rejects and fails the test.
  async function work(steps: ModelStep[], plan: ShellPlan = {}): Promise<ShellReport> {
    server.addSteps(...steps, DONE);
    const script = buildScript('e2e/support/shell.ts');
    // The parameters are merged one level down: `allowed` gives `{ interactive: true,
    // approvalMode: 'yolo' }`, where a plain spread of the plan would drop `interactive`.
    const whole = { ...plan, parameters: { interactive: true, ...plan.parameters } };
    const { stdout } = await promisify(execFile)(
      process.execPath,
      ['--expose-gc', script, JSON.stringify(whole)],
      {
        cwd: home.project,
        env: { ...home.env, ...server.env, TARN_CODE_NO_TERMINAL: hasTerminal ? '' : '1' },
        timeout: PATIENCE_MS,
      },
    );
    return JSON.parse(stdout);
  }

  const allowed = { parameters: { approvalMode: 'yolo' } } as const;
  const lastAnswer = () => server.requests.at(-1)?.lastMessage ?? '';

  test('what is certain to read only runs unasked, and nothing else', async () => {
    // The first command starts with a mere listing but goes on to write, so the whole of it needs
    // a yes, which it does not get.
    const steps = [shell("bash -c 'ls' ; touch pwned"), shell('git status')];
    const { calls } = await work(steps);
    expect(calls).toMatchObject([
      { status: 'cancelled', wasAsked: true },
      { status: 'success', wasAsked: false },
    ]);
    expect(existsSync(`${home.project}/pwned`)).toBe(false);
    expect(lastAnswer()).toContain('On branch main');
  });

  test('a command moved to the background answers at once and loses nothing', async () => {
    const command = 'for i in 1 2 3 4 5 6; do echo "line $i"; sleep 0.5; done';
    const plan = { ...allowed, moveAt: 'line 3' };
    const { notices, stillRunning } = await work([shell(command)], plan);
    expect(stillRunning).toBe(1);
    expect(notices).toEqual([expect.stringContaining('<status>completed</status>')]);
    const [, file = ''] = /^output file: (.*\.output)$/m.exec(lastAnswer()) ?? [];
    expect(readFileSync(file, 'utf8')).toBe('line 1\nline 2\nline 3\nline 4\nline 5\nline 6\n');
    // The status lies beside the output: `x.output` becomes `x.status`.
    expect(readFileSync(file.replace(/output$/, 'status'), 'utf8')).toContain('completed');
  });

  test(
    'much output takes little memory',
    async () => {
      // Terminals are slow: they pass on a few megabytes a second.
      const megabytes = hasTerminal ? 75 : 100;
      // Six zeros turn the number into bytes, so 75 gives 75000000. That is more than the growth
      // allowed below, so holding the whole output would fail the test.
      const command = `yes 'a line of some length, again and again' | head -c ${megabytes}000000`;
      // The first call also loads the parser of commands.
      const { calls, grownBytes } = await work(
        [shell('true'), shell(command, { timeout: PATIENCE_MS })],
        allowed,
      );
      expect(calls[1]?.status).toBe('success');
      // What is kept, 10 MB, is there as bytes and in up to four texts for a moment while the result is made.
      expect(grownBytes / 1_000_000).toBeLessThan(70);
      const [, file = ''] = /(\/\S+\.output);/.exec(lastAnswer()) ?? [];
      expect(readFileSync(file, 'utf8')).toMatch(
        /captured the first 10\.0 MB of \d+\.\d MB and discarded the rest .*\]$/,
      );
    },
    PATIENCE_MS,
  );

  test('a session leaves no command behind', async () => {
    // The shell ignores TERM, so a polite signal does not end it.
    const command = `echo $$ >> pids; trap '' TERM; while :; do sleep 0.1; done`;
    const steps = [shell(command, { timeout: 3000 }), shell(command, { is_background: true })];
    // Both are at work before the session ends.
    steps.push(shell('until [ "$(wc -l < pids)" -eq 2 ]; do sleep 0.1; done'));
    const { calls } = await work(steps, { ...allowed, leavesEarly: true });
    expect(calls.map(({ status }) => status)).toEqual(['error', 'success', 'success']);
    // Three calls and the closing reply make four requests. The third from the end is the second,
    // which carries the result of the call that timed out.
    expect(server.requests.at(-3)?.lastMessage).toContain('ran longer than 3s');
    const pids = home.read('pids').trim().split('\n').map(Number);
    expect(pids).toHaveLength(2);
    await expect.poll(() => pids.filter(isRunning)).toEqual([]);
  });
});

test('a run for one prompt names the command that its end has stopped', async () => {
  const command = 'until [ -e never ]; do sleep 0.1; done';
  server.addSteps(shell(command, { is_background: true }), DONE);
  const result = await runTarn(['-y', '-p', 'Work'], { home, env: server.env });
  expect(result).toMatchObject({
    code: 0,
    stderr: expect.stringContaining(`is over:\n- ${command}`),
  });
});

test.each<[name: string, begin: () => Promise<ChildProcess>]>([
  [
    'a run for one prompt',
    async () => {
      const env = { ...server.env, TARN_CODE_NO_RELAUNCH: '1' };
      return startPipedTarn(['-p', 'Work', '--yolo'], { home, env }).process;
    },
  ],
  [
    'the editor agent',
    async () => {
      const client = await connect({ env: server.env, programArguments: ['--yolo'] });
      const { sessionId } = await client.newSession(home.project);
      // The kill breaks the connection under this prompt, and an uncaught rejection would fail the
      // run.
      client.prompt(sessionId, 'Work').catch(() => {});
      return client.child;
    },
  ],
])('when %s is killed, no command of it goes on', async (_name, begin) => {
  // On a busy machine a command can be at work before its owner knows of its start.
  const work = (file: string) => `trap '' HUP; sleep 1; echo $$ > ${file}; sleep 300; true`;
  server.addSteps(shell(work('served'), { is_background: true }), shell(work('awaited')));
  // An absent file counts as pid 0, and so does one just created and still empty, so the polls go
  // on waiting.
  const readPid = (file: string) => {
    const path = join(home.project, file);
    return existsSync(path) ? Number(readFileSync(path, 'utf8')) : 0;
  };
  // A negative pid addresses a process group, which takes the `sleep` along with its shell. Pid 0
  // would mean the test's own group, hence the check.
  endAfterTest(() => {
    for (const pid of [readPid('served'), readPid('awaited')]) {
      if (pid > 0 && isRunning(pid)) process.kill(-pid, 'SIGKILL');
    }
  });
  const program = await begin();
  await expect.poll(() => readPid('awaited')).toBeGreaterThan(0);
  // SIGKILL cannot be caught, so the program has no chance to clean up, and the commands ignore
  // HUP.
  program.kill('SIGKILL');
  await expect.poll(() => isRunning(readPid('awaited'))).toBe(false);
  await expect.poll(() => isRunning(readPid('served'))).toBe(false);
});
