import { execFile, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import {
  createTestHome,
  type TestHome,
  WITH_WAITING_PARENT,
} from '@tarn-code/testkit/homes/createTestHome';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { startTerminal, type TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { describe, expect, test, vi } from 'vitest';
import { buildScript } from './support/runScript.ts';
import { runTarn, startPipedTarn } from './support/runTarn.ts';
import { readTranscript } from './support/transcripts.ts';

/** A user whose model plays the steps. */
async function withModel(
  steps: ModelStep[],
  use: (home: TestHome, model: ModelServer) => Promise<void>,
): Promise<void> {
  const home = createTestHome();
  const model = await startModelServer(steps);
  Object.assign(home.env, model.env);
  try {
    await use(home, model);
  } finally {
    await model.close();
    home.remove();
  }
}

const SLOW: ModelStep = { text: 'late', hold: 'never' };

describe.concurrent('without a session', () => {
  test('version and help load neither engine nor interface', async () => {
    const home = createTestHome();
    const log = join(home.home, 'files.txt');
    home.write(join(home.home, 'log.cjs'), LOG_READ_FILES);
    const env = { NODE_OPTIONS: `--require=${join(home.home, 'log.cjs')}`, READ_FILES: log };

    const { version } = JSON.parse(readFileSync('packages/cli/package.json', 'utf8'));
    for (const option of ['-v', '--version']) {
      expect(await runTarn([option], { home, env })).toMatchObject({
        code: 0,
        stdout: `${version}\n`,
        stderr: '',
      });
    }
    expect(await runTarn(['--debug', '--version'], { home, env })).toMatchObject({ code: 0 });
    const help = await runTarn(['--help'], { home, env });
    expect(help).toMatchObject({ code: 0, stderr: '' });
    expect(help.stdout).toContain('--approval-mode');

    const read = readFileSync(log, 'utf8').match(/(?<=[\\/]dist[\\/])\w+(?=[^\\/]*\.js$)/gm);
    expect(new Set(read)).toEqual(new Set(['cli', 'yargs']));
    home.remove();
  });

  test.each([
    [['--nosuch'], /^Unknown argument: nosuch\n[^\n]* --help lists the options\.\n$/],
    [['-p', 'a', 'b'], /^Give the prompt once[^\n]*\n$/],
    [['-y', '--approval-mode', 'plan', '-p', 'a'], /^--yolo and --approval-mode plan[^\n]*\n$/],
    [['--max-tool-calls', '1.5', '-p', 'a'], /^--max-tool-calls: [^\n]*\n$/],
    [['--exclude-tools', 'Bash(rm *', '-p', 'a'], /^--exclude-tools: "Bash\(rm \*"[^\n]*\n$/],
    [['--sandbox', '-p', 'a'], /^A sandbox was asked for[^\n]*\n$/],
    [['-p', 'a'], /^No model is set up[^\n]*\n$/],
    [[], /^There is no prompt[^\n]*\n$/],
  ])('%j is refused', async (args, message) => {
    const home = createTestHome({ git: false });
    const result = await runTarn(args, { home, env: { NO_COLOR: '1' } });
    expect(result).toMatchObject({ code: 78, stdout: '', stderr: expect.stringMatching(message) });
    home.remove();
  });

  test.runIf(process.platform === 'linux')(
    'a folder that is gone is named as the reason',
    async () => {
      const home = createTestHome({ git: false });
      const command = 'mkdir gone && cd gone && rmdir ../gone && exec "$@"';
      const program = [process.execPath, tarnProgram, '-p', 'hi'];
      const { status, stderr } = spawnSync('sh', ['-c', command, 'sh', ...program], {
        cwd: home.project,
        env: { ...home.env, NO_COLOR: '1' },
        encoding: 'utf8',
      });
      expect(stderr).toMatch(/^The current folder does not exist[^\n]*\n$/);
      expect(status).toBe(78);
      home.remove();
    },
  );

  test('a program that asks for it is started again', async () => {
    const home = createTestHome({ git: false });
    const script = buildScript('e2e/support/restarts.ts');
    const run = (file: string, code: number, times: number) =>
      spawnSync(process.execPath, [script, file, String(code), String(times)], {
        cwd: home.project,
        env: { ...home.env, ...WITH_WAITING_PARENT },
      }).status;
    expect(run('restarts', 90, 3)).toBe(0);
    expect(home.read('restarts')).toBe('clean\n'.repeat(4));
    // Nobody is there who could update.
    expect(run('updates', 91, 1)).toBe(91);
    expect(home.read('updates')).toBe('clean\n');
    home.remove();
  });
});

describe.concurrent('tarn -p', () => {
  test('prints the answer and one line feed', () =>
    withModel([{ text: ['Hello ', 'you.\n'] }], async home => {
      const result = await runTarn(['-p', 'hi'], { home });
      expect(result).toEqual({ code: 0, signal: null, stdout: 'Hello you.\n', stderr: '' });
    }));

  test('keeps what would command a terminal away from it, and only from it', () =>
    withModel([{ text: 'a\x1b[2J\x1b]52;c;aGk=\x07b', times: 'always' }], async home => {
      expect((await runTarn(['-p', 'hi'], { home })).stdout).toContain('\x1b]52;c;aGk=\x07b\n');
      const terminal = startTarn(['-p', 'hi'], { home });
      await terminal.exit();
      expect(terminal.screen().lines[0]).toBe('ab');
      await terminal.close();
    }));

  test('puts what is piped in before the prompt, and reads no files that it names', () =>
    withModel([{ text: 'two' }], async (home, model) => {
      home.write('a.txt', 'moss');
      home.write('b.txt', 'fern');
      await runTarn(['-p', '- count @a.txt\n- say'], { home, input: 'a\n@b.txt\n' });
      const sent = model.requests[0]?.lastMessage;
      expect(sent).toContain('a\n@b.txt\n\n- count @a.txt\n- say');
      expect(sent).toContain('moss');
      expect(sent).not.toContain('fern');
    }));

  test('takes only the prompt for a command, never what is piped in', () =>
    withModel([{ text: 'ok' }], async (home, model) => {
      await runTarn(['-p', 'why?'], { home, input: '/api returns 500\n' });
      expect(model.requests[0]?.lastMessage).toContain('/api returns 500\n\nwhy?');
      const about = await runTarn(['-p', '/about'], { home, input: 'a\n' });
      expect(about.stdout).toContain('test-model');
      // The steps of a review take what is told as typed for the user's word that it may be posted.
      await runTarn(['-p', '/review 7'], { home, input: 'adds the option --comment\n' });
      const sent = model.requests.at(-1)?.lastMessage;
      expect(sent).toContain('<skill-args>7</skill-args>');
      expect(sent).toContain('adds the option --comment');
    }));

  test('does not wait for a pipe that stays open', () =>
    withModel([{ text: 'ok' }], async home => {
      const result = await runTarn(['-p', 'hi'], { home, input: null });
      expect(result).toMatchObject({ code: 0, stdout: 'ok\n' });
    }));

  test.runIf(process.platform !== 'win32')(
    'says so when a command is too slow for the prompt',
    () =>
      withModel([{ text: 'ok' }], async home => {
        const program = [process.execPath, tarnProgram, '-p', 'hi'];
        const isTold = 'until [ -s told ]; do sleep 0.1; done';
        const command = `(${isTold}; echo late) | "$@" 2>told; cat told >&2`;
        const { stdout, stderr } = await promisify(execFile)(
          'sh',
          ['-c', command, 'sh', ...program],
          {
            cwd: home.project,
            env: home.env,
          },
        );
        expect(stdout).toBe('ok\n');
        expect(stderr).toMatch(/^Nothing has come through the pipe in time[^\n]*\n$/);
      }),
  );

  test('an answer of 1 MB arrives whole', () =>
    withModel([{ text: countTo(200_000) }], async home => {
      const { stdout } = await runTarn(['-p', 'hi'], { home });
      expect(stdout === `${countTo(200_000)}\n`).toBe(true);
    }));

  test.runIf(process.platform === 'linux').each([
    ['the disk is full', 'hi', '"$@" > /dev/full'],
    ['a file has room for a part of the answer', '/help', 'ulimit -f 1; "$@" > half.txt'],
  ])('says in one line that %s', (_, prompt, line) =>
    withModel([{ text: 'ok' }], async home => {
      const command = [process.execPath, tarnProgram, '-p', prompt];
      const run = promisify(execFile)('sh', ['-c', line, 'sh', ...command], {
        cwd: home.project,
        env: home.env,
      });
      const stderr = expect.stringMatching(
        /^The output could not be written: (?:ENOSPC|EFBIG)[^\n]*\n$/,
      );
      await expect(run).rejects.toMatchObject({ code: 1, stderr });
    }),
  );

  test.runIf(process.platform === 'linux')('goes on with nohup when its terminal closes', () =>
    withModel([{ text: 'ok', hold: 'closed' }], async (home, model) => {
      // In a terminal, nohup leaves an input that can't be read.
      const line = 'exec "$@" 0> /dev/null';
      const run = execFile('sh', ['-c', line, 'sh', process.execPath, tarnProgram, '-p', 'hi'], {
        cwd: home.project,
        env: home.env,
      });
      let answer = '';
      run.stdout?.on('data', text => {
        answer += text;
      });
      const closed = once(run, 'close');
      await model.waitForRequest(1);
      run.kill('SIGHUP');
      // The next signal is taken after this one.
      await wait(500);
      model.release('closed');
      expect(await closed).toEqual([0, null]);
      expect(answer).toBe('ok\n');
    }),
  );

  test('ends quietly when nobody reads on', () =>
    withModel([{ text: countTo(50_000) }], async home => {
      const { process: child, ended } = startPipedTarn(['-p', 'hi'], { home });
      child.stdout.once('data', () => child.stdout.destroy());
      expect(await ended).toMatchObject({ code: 0, stderr: '' });
    }));

  test('runs tools until the model has its answer', () =>
    withModel(
      [
        {
          text: 'Let me look.',
          toolCalls: [
            { name: 'read_file', arguments: { file_path: 'a.txt' } },
            { name: 'run_shell_command', arguments: { command: 'touch b.txt' } },
          ],
        },
        { text: 'It says: moss.' },
      ],
      async (home, model) => {
        home.write('a.txt', 'moss');
        const result = await runTarn(['-p', 'read a.txt'], { home });
        expect(result).toMatchObject({ code: 0, stdout: 'It says: moss.\n' });
        expect(JSON.stringify(model.requests[1]?.body.messages)).toContain('moss');
        expect(result.stderr).toContain('Tool "run_shell_command" requires user approval');
        expect(existsSync(join(home.project, 'b.txt'))).toBe(false);
      },
    ));

  test('stops at its limits', () => {
    const call = { toolCalls: [{ name: 'read_file', arguments: { file_path: 'a.txt' } }] };
    return withModel([{ ...call, times: 'always' }], async home => {
      home.write('a.txt', 'moss');
      const [calls, turns] = await Promise.all([
        runTarn(['-p', 'go', '--max-tool-calls', '1'], { home }),
        runTarn(['-p', 'go', '--max-session-turns', '2'], { home }),
      ]);
      expect(calls).toMatchObject({ code: 81, stdout: '' });
      expect(turns).toMatchObject({ code: 80, stdout: '' });
    });
  });

  test.each([
    [{ status: 401, error: { message: 'Wrong key' } }, /^[^\n]*Wrong key[^\n]*\n$/],
    [{ status: 400, error: { message: 'Bad thing' } }, /^[^\n]*Bad thing[^\n]*\n$/],
  ])('reports a refusal once: %j', (step, message) =>
    withModel([{ ...step, times: 'always' }], async home => {
      const result = await runTarn(['-p', 'hi'], { home });
      expect(result).toMatchObject({ code: 1, stdout: '' });
      expect(result.stderr).toMatch(message);
    }),
  );

  test('fails with an answer that lacks its end, and prints what there is', () =>
    withModel([{ text: 'One, ', finishReason: 'length', times: 'always' }], async home => {
      const [text, json] = await Promise.all([
        runTarn(['-p', 'count'], { home }),
        runTarn(['-p', 'count', '-o', 'json'], { home }),
      ]);
      expect(text).toMatchObject({ code: 1, stdout: expect.stringMatching(/^One, /) });
      expect(text.stderr).toMatch(/^[^\n]*not complete[^\n]*\n$/);
      expect(json.code).toBe(1);
      expect(JSON.parse(json.stdout).at(-1)).toMatchObject({
        is_error: true,
        result: expect.stringMatching(/^One, /),
        error: { message: expect.stringContaining('not complete') },
      });
    }));

  test('tells that it tries again, whoever reads that', () =>
    withModel([{ status: 500, error: { message: 'boom' } }, { text: 'ok' }], async home => {
      const { stdout, stderr } = await runTarn(['-p', 'hi'], { home });
      expect(stderr).toMatch(/^[^\n]*boom[^\n]* Retrying in \d+ seconds… \(attempt 1\/6\)\n$/);
      expect(stdout).toBe('ok\n');
    }));

  test.each([
    ['a closed port', undefined, /ECONNREFUSED/],
    ['an unknown host', 'http://model.invalid/v1', /EAI_AGAIN|ENOTFOUND/],
  ])('waits a little for a model at %s, then says why it can not be reached', (_, url, reason) =>
    withModel([], async (home, model) => {
      await model.close();
      const env: Record<string, string> = url ? { OPENAI_BASE_URL: url } : {};
      const result = await runTarn(['-p', 'hi'], { home, env });
      expect(result).toMatchObject({ code: 1, stdout: '' });
      const lines = result.stderr.trimEnd().split('\n');
      expect(lines).toHaveLength(4);
      for (const line of lines) expect(line).toMatch(reason);
      expect(lines[2]).toMatch(/Retrying in \d+ seconds… \(attempt 3\/3\)$/);
    }),
  );

  test('explains why a SOCKS proxy of the environment is of no use', () =>
    withModel([{ text: 'ok' }], async home => {
      const env = { HTTPS_PROXY: 'socks5h://127.0.0.1:9' };
      expect(await runTarn(['-p', 'hi'], { home, env })).toMatchObject({ code: 0, stdout: 'ok\n' });
      const elsewhere = { ...env, OPENAI_BASE_URL: 'https://model.invalid/v1' };
      const { stderr } = await runTarn(['-p', 'hi'], { home, env: elsewhere });
      expect(stderr).toContain('SOCKS proxy is not supported');
    }));

  test.each([
    [
      "Promise.reject(new Error('lost'))",
      { stdout: 'ok\n' },
      /CRITICAL: Unhandled Promise Rejection![\s\S]*Reason: Error: lost/,
    ],
    // Not even a text can be made of it.
    ['Promise.reject(Object.create(null))', { stdout: 'ok\n' }, /CRITICAL: Unhandled Promise/],
    ['throw Object.create(null)', { stdout: '' }, /^\nFatal: uncaught exception/],
    [
      "throw new Error('lost')",
      { stdout: '' },
      /^\nFatal: uncaught exception \(logged to debug file\)\nError: lost\n/,
    ],
  ])('ends as a failure after: %s', (accident, output, report) =>
    withModel([{ text: 'ok' }], async home => {
      home.write(join(home.home, 'accident.mjs'), happenInSession(accident));
      const env = {
        NODE_OPTIONS: `--import=${join(home.home, 'accident.mjs')}`,
        TARN_CODE_NO_RELAUNCH: '1',
      };
      const result = await runTarn(['-p', 'hi'], { home, env });
      expect(result).toMatchObject({ code: 1, ...output });
      expect(result.stderr).toMatch(report);
    }),
  );
});

describe.concurrent('both processes', () => {
  const withBoth: typeof withModel = (steps, use) =>
    withModel(steps, (home, model) => {
      Object.assign(home.env, WITH_WAITING_PARENT);
      return use(home, model);
    });

  test('end with SIGTERM', () =>
    withBoth([SLOW], async (home, model) => {
      const run = startPipedTarn(['-p', 'hi'], { home });
      await model.waitForRequest(1);
      run.process.kill('SIGTERM');
      expect(await run.ended).toMatchObject({ code: 143, stdout: '' });
      await model.waitUntil(() => model.requests[0]?.closedEarlyAt !== undefined);
    }));

  test('end with one SIGINT, also while they wait for a prompt', async () => {
    const home = createTestHome();
    Object.assign(home.env, WITH_WAITING_PARENT);
    const run = startPipedTarn(['-y', '-o', 'json'], { home, input: null });
    // The warning about -y comes right before it waits.
    await once(run.process.stderr, 'data');
    run.process.kill('SIGINT');
    const { code, stdout } = await run.ended;
    expect(code).toBe(130);
    expect(JSON.parse(stdout)).toMatchObject([{ error: { message: 'Operation cancelled.' } }]);
    home.remove();
  });

  test.runIf(process.platform !== 'win32')('write their result also for a user in a hurry', () =>
    withBoth([STUBBORN_COMMAND], async home => {
      const run = startPipedTarn(['-y', '-o', 'json', '-p', 'hi'], { home });
      await expect.poll(() => existsSync(join(home.project, 'begun'))).toBe(true);
      run.process.kill('SIGTERM');
      // Within this time the second one would be the first, which has come by another way.
      await wait(1_200);
      run.process.kill('SIGTERM');
      const { code, stdout } = await run.ended;
      expect(code).toBe(143);
      expect(JSON.parse(stdout).at(-1)).toMatchObject({
        type: 'result',
        error: { message: 'Operation cancelled.' },
      });
    }),
  );

  test('end when the parent is killed', () =>
    withBoth([SLOW], async (home, model) => {
      const run = startPipedTarn(['-p', 'hi'], { home });
      await model.waitForRequest(1);
      run.process.kill('SIGKILL');
      await model.waitUntil(() => model.requests[0]?.closedEarlyAt !== undefined);
      // The pipes close when the last process that holds them has ended.
      await run.ended;
    }));

  test('end with Ctrl-C and leave the terminal as it was', () =>
    withBoth([SLOW], async (home, model) => {
      const terminal = startTarn(['-p', 'hi'], { home });
      await model.waitForRequest(1);
      terminal.press('ctrl+c');
      expect(await terminal.exit()).toEqual({
        code: 130,
        signal: 0,
        modesLeft: [],
        childrenLeft: [],
      });
      expect(terminal.screen().lines.join('\n')).toContain('Operation cancelled.');
      await terminal.close();
    }));

  test('leave nothing to the shell when the interface does not start', async () => {
    const home = createTestHome();
    Object.assign(home.env, WITH_WAITING_PARENT);
    home.trustProject();
    const script = '"$@"; stty -icanon min 0 time 5; echo "left: <$(cat | od -c)>"';
    const command = [process.execPath, tarnProgram, '--sandbox'];
    const terminal = startTerminal('sh', ['-c', script, 'sh', ...command], {
      cwd: home.project,
      env: home.env,
    });
    await terminal.exit();
    const text = terminal.screen().lines.join('\n');
    expect(text).toContain('A sandbox was asked for');
    expect(text).toContain('left: <0000000>');
    await terminal.close();
    home.remove();
  });

  test.runIf(process.platform !== 'win32')('leave Ctrl+C to an editor', () =>
    withBoth([], async home => {
      const terminal = await openEditor(home);
      terminal.press('ctrl+c');
      await terminal.waitForText('> moss');
      await terminal.type(' and fern');
      await terminal.waitForText('> moss and fern');
      terminal.press('ctrl+c');
      await terminal.waitForText('Type a prompt');
      await terminal.type('/quit\n');
      expect(await terminal.exit()).toMatchObject({ code: 0, modesLeft: [], childrenLeft: [] });
      await terminal.close();
    }),
  );

  test.runIf(process.platform !== 'win32')(
    'end with SIGTERM while an editor is open, and it too',
    () =>
      withBoth([], async home => {
        const terminal = await openEditor(home);
        terminal.kill('SIGTERM');
        // By force it would be 137, after a long time.
        expect(await terminal.exit()).toEqual({
          code: 143,
          signal: 0,
          modesLeft: [],
          childrenLeft: [],
        });
        await terminal.close();
      }),
  );

  test.runIf(process.platform === 'linux')('end when the child is killed', () =>
    withBoth([SLOW], async (home, model) => {
      const terminal = startTarn(['-p', 'hi'], { home });
      await model.waitForRequest(1);
      const child = terminal.childProcesses().find(({ command }) => command.includes(' -p hi'));
      process.kill(child!.pid, 'SIGKILL');
      expect(await terminal.exit()).toMatchObject({ code: 137, modesLeft: [] });
      await terminal.close();
    }),
  );
});

describe.runIf(process.platform === 'linux').concurrent('a child that does not react', () => {
  interface HeldUpRun {
    terminal: TerminalDriver;
    home: TestHome;
    model: ModelServer;
    /** Ends the pause. */
    letGo: () => void;
  }

  const withHeldUp = (programArguments: string[], use: (run: HeldUpRun) => Promise<void>) =>
    withModel([{ text: 'Moss.' }, { text: 'Fern.' }], async (home, model) => {
      home.trustProject();
      const file = join(home.home, 'held-up');
      const env = {
        ...WITH_WAITING_PARENT,
        NODE_OPTIONS: `--require=${resolve('e2e/support/holdUp.cjs')}`,
        HELD_UP_BY: file,
      };
      const terminal = startTarn(programArguments, { home, env, columns: 200 });
      try {
        await terminal.waitForText('Moss.');
        await expect.poll(() => readTranscript(undefined, home)).toContain('Moss.');
        home.write(file, '');
        const child = terminal
          .childProcesses()
          .find(({ command }) => command.includes('--max-old'));
        process.kill(child!.pid, 'SIGUSR2');
        await use({ terminal, home, model, letGo: () => rmSync(file) });
      } finally {
        await terminal.close();
      }
    });
  /** From then on the terminal makes a signal of Ctrl+C. */
  const untilNoticed = ({ output }: TerminalDriver) =>
    expect.poll(() => output().includes('\x1b[=0;1u')).toBe(true);

  test('ends when Ctrl+C is pressed on and on, and its session goes on', () =>
    withHeldUp(['-i', 'What grows here?'], async ({ terminal, home, model }) => {
      const presses = setInterval(() => terminal.press('ctrl+c'), 500);
      const exit = await terminal.exit(60_000).finally(() => clearInterval(presses));
      expect(exit).toEqual({ code: 137, signal: 0, modesLeft: [], childrenLeft: [] });
      const lines = terminal.screen().lines.join('\n');
      const id = lines.match(/\n[^\n]*did not react[\s\S]*--resume (\S+)/)?.[1];
      const resumed = await runTarn(['--resume', `${id}`, '-p', 'And there?'], { home });
      expect(resumed).toMatchObject({ code: 0, stdout: 'Fern.\n' });
      expect(JSON.stringify(model.requests.at(-1)?.body.messages)).toMatch(/grows here[\s\S]*Moss/);
    }));

  test('takes Ctrl+C for a key when it was only slow', () =>
    withHeldUp(['-i', 'What grows here?'], async ({ terminal, letGo }) => {
      await untilNoticed(terminal);
      terminal.press('ctrl+c');
      letGo();
      await terminal.waitForText('Press Ctrl+C again');
      // Each key is one again, also this one.
      await terminal.type('moss');
      await terminal.waitForText('> moss');
      terminal.press('ctrl+c');
      await terminal.waitUntil(({ lines }) => !lines.join('\n').includes('> moss'));
      await terminal.type('/quit\n');
      expect(await terminal.exit()).toMatchObject({ code: 0, modesLeft: [], childrenLeft: [] });
    }));

  test.each(['SIGTERM', 'SIGHUP', 'SIGKILL'] as const)('ends after %s for its parent', signal =>
    withHeldUp(['-i', 'What grows here?'], async ({ terminal }) => {
      await untilNoticed(terminal);
      // The guard of both, which no list of this program shows, comes three seconds after the start.
      await new Promise(resolve => setTimeout(resolve, 2_500));
      terminal.kill(signal);
      await vi.waitFor(() => expect(terminal.childProcesses()).toEqual([]), 60_000);
    }),
  );
});

test.runIf(process.platform === 'linux')(
  'a daemon that does not react ends when it is asked to',
  () =>
    withModel([], async home => {
      const file = join(home.home, 'held-up');
      home.write(file, '');
      const env = {
        ...WITH_WAITING_PARENT,
        NODE_OPTIONS: `--require=${resolve('e2e/support/holdUp.cjs')}`,
        HELD_UP_BY: file,
      };
      const terminal = startTarn(['serve', '--port', '0'], { home, env });
      try {
        const child = await vi.waitFor(() => {
          const [found] = terminal
            .childProcesses()
            .filter(({ command }) => command.includes(tarnProgram));
          expect(found).toBeDefined();
          return found!;
        }, 20_000);
        await terminal.waitForText('listening on');
        process.kill(child.pid, 'SIGUSR2');
        terminal.kill('SIGTERM');
        expect(await terminal.exit(30_000)).toMatchObject({ code: 137, childrenLeft: [] });
      } finally {
        await terminal.close();
      }
    }),
);

const STUBBORN_COMMAND = {
  toolCalls: [
    {
      name: 'run_shell_command',
      arguments: { command: "trap '' TERM; touch begun; sleep 9; sleep 9", description: 'Wait' },
    },
  ],
};

async function openEditor(home: TestHome): Promise<TerminalDriver> {
  home.trustProject();
  const editor = join(home.home, 'editor');
  home.write(editor, EDITOR_ENDED_BY_CTRL_C);
  const terminal = startTarn([], { home, env: { EDITOR: `sh ${editor}` } });
  await terminal.waitForText('Type a prompt');
  terminal.press('ctrl+x');
  await terminal.waitForText('editing');
  return terminal;
}

const EDITOR_ENDED_BY_CTRL_C = `trap 'echo moss > "$1"; exit 0' INT
echo editing
while :; do sleep 0.1; done
`;

/** Long, and no text that goes in circles. */
function countTo(end: number): string {
  return Array.from({ length: end }, (_, index) => index + 1).join('\n');
}

/** Writes down the address of each module that the program loads. */
const LOG_READ_FILES = `const fs = require('node:fs');
const { openSync, writeSync } = fs;
const log = openSync(process.env.READ_FILES, 'a');
fs.openSync = (path, ...rest) => {
  writeSync(log, path + '\\n');
  return openSync(path, ...rest);
};
`;

/** Waits until the handlers of a session are there. */
function happenInSession(accident: string): string {
  return `const timer = setInterval(() => {
    if (process.listenerCount('unhandledRejection') === 0) return;
    clearInterval(timer);
    ${accident};
  }, 1);`;
}
