/*
 * Runs the shell tool against real processes in a temporary home that is made anew for each test.
 * Most tests go through `build`, which checks the arguments and gives an invocation, and then
 * either ask it for its permission and question or execute it and look at the texts, files and
 * processes that result. `config` and `registry` are shared by the helpers and replaced before
 * each test, so a test may change them freely. Process ends and status files of background
 * commands arrive with a delay, which is why many checks poll with `vi.waitFor`.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { isRunning } from '@tarn-code/testkit/conditions/isRunning';
import { CAN_LIMIT_FILES, withoutFreeFiles } from '@tarn-code/testkit/conditions/withoutFreeFiles';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { Config } from '../../config/config.ts';
import { Storage } from '../../config/storage/storage.ts';
import { StandardFileSystemService } from '../../files/fileSystemService.ts';
import { isSessionCommit } from '../../git/sessionCommits.ts';
import {
  type BackgroundShellEntry,
  BackgroundShellRegistry,
} from '../../shell/background/backgroundShellRegistry.ts';
import { MonitorRegistry } from '../../shell/background/monitorRegistry.ts';
import { isGroupAlive } from '../../shell/execution/runningProcesses.ts';
import { ShellExecutionService } from '../../shell/execution/shellExecutionService.ts';
import type { ToolResultDisplay } from '../base/toolTypes.ts';
import { MonitorTool } from './monitorTool.ts';
import { ShellTool } from './shellTool.ts';
import { ShellToolInvocation, type ShellToolParams } from './shellToolInvocation.ts';

let home: TestHome;
let config: Config;
let registry: BackgroundShellRegistry;

// This runs before the `beforeEach` of a nested `describe`, which can therefore change the new
// `config`.
beforeEach(() => {
  home = createTestHome();
  registry = new BackgroundShellRegistry();
  config = new Config({
    sessionId: 'shell-test',
    targetDir: home.project,
    storage: new Storage(home.project, home.tarnHome),
  });
  config.backgroundShellRegistry = registry;
  config.fileSystemService = new StandardFileSystemService();
  // The commands below must not see the user's own settings.
  for (const [name, value] of Object.entries(home.env)) vi.stubEnv(name, value);
});

// Commands are ended before the home is removed, since they run in it and may still write there.
afterEach(() => {
  registry.abortAll();
  ShellExecutionService.cleanup();
  vi.unstubAllEnvs();
  home.remove();
});

/**
 * Its controller is not kept, so nothing can abort this signal.
 */
const never = new AbortController().signal;

/**
 * Goes through the tool instead of creating the invocation directly, so that fences, short
 * timeouts and refused arguments are handled as in a real call. The check also narrows the type,
 * which gives the tests `moveToBackground`.
 */
function build(command: string, params: Partial<ShellToolParams> = {}): ShellToolInvocation {
  const invocation = new ShellTool(config).build({ command, ...params });
  if (!(invocation instanceof ShellToolInvocation)) throw new Error('Another invocation.');
  return invocation;
}

function run(command: string, params: Partial<ShellToolParams> = {}) {
  return build(command, params).execute(never);
}

// A line is allowed without a question only if all that it runs just reads, also inside `bash -c`
// and `$(...)`. `BASH_ENV` names a file that bash runs first, so it asks even before a harmless
// `ls`. The escaped backticks pass through the outer shell's double quotes and are run by the
// inner bash, so that `touch` must be found, too.
test.each([
  ['git status', 'allow'],
  ["bash -c 'ls'", 'allow'],
  ["bash -c 'ls' ; touch x", 'ask'],
  ["BASH_ENV=./e.sh bash -c 'ls'", 'ask'],
  ['bash -c "ls \\`touch x\\`"', 'ask'],
  ['echo $(ls)', 'allow'],
  ['echo $(make)', 'ask'],
  ['npm test', 'ask'],
])('%s: %s', async (command, permission) => {
  expect(await build(command).getDefaultPermission()).toBe(permission);
});

// The refusal comes from `build`, before anything runs. `process.pid` is the test process itself,
// which stands for the program that the command would end.
test.each([
  [{ command: ' ' }, 'empty'],
  [{ command: `kill ${process.pid}` }, 'end the very program'],
  [{ command: 'sleep 1m && make' }, 'is_background'],
  [{ command: 'ls', directory: 'none' }, 'does not exist'],
])('%j is refused', (params, message) => {
  expect(() => new ShellTool(config).build(params)).toThrow(message);
});

// A rule that ends in ` …` leaves further arguments open; one without it holds for exactly this
// text. An empty list means that no rule is offered for the whole line, even if a part such as
// `npm test` would get one by itself. `toMatchObject` compares the length of arrays, so an
// additional rule fails the test as well.
test.each([
  ['echo start; npm test | head', ['Bash(npm test …)']],
  ['npm test > log', ['Bash(npm test …)']],
  // A rule for `echo` would let it overwrite any file.
  ['echo start > log; npm test', []],
  ['source venv/activate && pytest -q', ['Bash(source venv/activate)', 'Bash(pytest …)']],
  ['.venv/bin/python -m pytest tests/a.py', ['Bash(.venv/bin/python -m pytest …)']],
  [
    'npx tsc --noEmit && uv run ruff check a.py',
    ['Bash(npx tsc --noEmit …)', 'Bash(uv run ruff check …)'],
  ],
  // The rule for all of its kind would let any code run.
  ['python -m http.server 80', ['Bash(python -m http.server 80)']],
  ['npx --yes vitest run', ['Bash(npx --yes vitest run)']],
  ['git submodule update --init', ['Bash(git submodule update --init)']],
  ['$RUNNER test', []],
  ['npm run --silent lint', ['Bash(npm run --silent lint …)']],
  ['docker compose -f a.yml up', ['Bash(docker compose -f a.yml up)']],
  // Or send any file to anybody.
  ['git push origin main', ['Bash(git push origin main)']],
  ['curl https://example.org/a', ['Bash(curl https://example.org/a)']],
  ['curl localhost:3000/health', ['Bash(curl localhost:3000 …)']],
  ['openssl rand -hex 32', ['Bash(openssl rand -hex 32)']],
  ['gh pr create --fill', ['Bash(gh pr create --fill)']],
  // Other arguments of a program that is not known may do anything.
  ['elixir a.exs', ['Bash(elixir a.exs)']],
  ['./deploy.sh staging && pytest a.py', ['Bash(./deploy.sh staging)', 'Bash(pytest …)']],
  // All of it only reads, but git is asked about another folder.
  ['cd src && git status', ['Bash(git status …)']],
  ['cd src && ls && npm test && git status', ['Bash(npm test …)', 'Bash(git status …)']],
  // Else `rm -rf ~` would be allowed, too.
  ['rm a.txt', ['Bash(rm a.txt)']],
  ['kubectl delete pod x', ['Bash(kubectl delete pod x)']],
  ['docker volume rm x', ['Bash(docker volume rm x)']],
  // And `git checkout .` would take back what was never committed.
  ['git checkout main', ['Bash(git checkout main)']],
  ['git checkout -b new', ['Bash(git checkout -b …)']],
  ['helm list', ['Bash(helm list)']],
  // What it removes next time stands in no rule.
  ['find . -name "*.o" | xargs rm', []],
])('what allows %j always is no more than needed', async (command, permissionRules) => {
  expect(await build(command).getConfirmationDetails(never)).toMatchObject({ permissionRules });
});

// The `$(pwd)` inside the quotes is still worked out by the shell, so it needs a warning. For the
// loop, what `rm` gets depends on the files of the moment; there is no rule to offer, and the
// choice to allow it always is hidden.
test('a question names the programs, the rules and what is hidden in the line', async () => {
  const command = 'cd src && npm run build > "$(pwd)/log"';
  const question = await build(command).getConfirmationDetails(never);
  expect(question).toMatchObject({ type: 'exec', command, rootCommand: 'cd, npm' });
  expect(question).toMatchObject({ warnings: [expect.stringContaining('substitution')] });
  expect(question.type === 'exec' && question.permissionRules).toContain('Bash(npm run build)');
  const loop = await build('for f in *; do rm $f; done').getConfirmationDetails(never);
  expect(loop).toMatchObject({ permissionRules: [], hideAlwaysAllow: true });
});

// Only a message from a heredoc with a quoted delimiter is plain text and needs no warning. Each
// other row breaks one condition: the delimiter is unquoted, a command follows the heredoc, `cat`
// gets a file or a pipe, or a second substitution stands behind it. With `$$(` and `\$(` no
// substitution begins there at all, so the heredoc is mere text in double quotes and the `$(x)` in
// it is run.
test.each([
  ["git commit -m \"$(cat <<'X'\nIt's $(x)\nX\n)\"", false],
  ['git commit -m "$(cat <<X\n$(x)\nX\n)"', true],
  ['git commit -m "$(cat <<\'X\'\na\nX\nx)"', true],
  ['git commit -m "$(cat <<\'X\' a\na\nX\n)"', true],
  ['git commit -m "$(cat <<\'X\' | x\na\nX\n)"', true],
  ['git commit -m "$$(cat <<\'X\'\n$(x)\nX\n)"', true],
  ['git commit -m "\\$(cat <<\'X\'\n$(x)\nX\n)"', true],
  ['git commit -m "$(cat <<\'X\'\na\nX\n)" $(x)', true],
])('%j warns of what the shell works out: %s', async (command, warns) => {
  const question = await build(command).getConfirmationDetails(never);
  expect(question.type === 'exec' && question.warnings !== undefined).toBe(warns);
});

// A warning is due when a write passes through a link out of the project or into `.git/hooks`,
// also if the link is a folder on the way, as in `out/log`. The `cd src` row shows that
// `../notes.txt` is resolved from the folder the line has changed to. `inner` leads to `src`
// within the project and stays without a warning.
test.skipIf(process.platform === 'win32').each([
  ['echo x > notes.txt', 'notes.txt leads to ~/.bashrc'],
  ['cd src && cp ../a ../notes.txt', 'notes.txt leads to ~/.bashrc'],
  ['tee hook < a', /^hook leads to .*\.git\/hooks\/pre-commit$/],
  ['mv a out/', /^out leads to ~\/out$/],
  ['make > out/log', 'out/log leads to ~/out/log'],
  ['echo x > inner/a', undefined],
  ['cat a > b', undefined],
])('a question about %j says where a link of the project leads: %s', async (command, warning) => {
  for (const path of ['src/a', 'a', '.git/hooks/x']) home.write(path, '');
  mkdirSync(join(home.home, 'out'));
  symlinkSync(join(home.home, '.bashrc'), join(home.project, 'notes.txt'));
  symlinkSync(join(home.home, 'out'), join(home.project, 'out'));
  // A relative target is resolved from the folder that holds the link, here the project.
  symlinkSync('.git/hooks/pre-commit', join(home.project, 'hook'));
  symlinkSync('src', join(home.project, 'inner'));
  const { warnings = [] } = await build(command).getConfirmationDetails(never);
  if (warning === undefined) expect(warnings).toEqual([]);
  else expect(warnings).toContainEqual(expect.stringMatching(warning));
});

// The same tests run once for each way of starting a command, which `config.interactive` selects.
describe.each([['terminal'], ['child process']])('%s', path => {
  beforeEach(() => {
    config.interactive = path === 'terminal';
  });

  // `grep` without a match tells its exit code but is no error, while `exit 3` is one. `$$` is the
  // shell's own process, so `kill -9 $$` ends by a signal and leaves no exit code to tell.
  test.each([
    ['echo fine', 'fine', undefined],
    ['true', '(no output)', undefined],
    ['grep x /dev/null', 'Exit code: 1', undefined],
    ['echo bad; exit 3', 'bad\nExit code: 3', 'execution_failed'],
    ['echo dead; kill -9 $$', 'dead\nEnded by SIGKILL', 'execution_failed'],
  ])('%s', async (command, text, errorType) => {
    const { llmContent, error } = await run(command);
    expect(llmContent).toContain(text);
    expect(error?.type).toBe(errorType);
    if (errorType) expect(error?.message).toContain(text);
  });

  // The timeout of 1 is taken as seconds and becomes 1000 ms, hence "1s" in the message. The first
  // line of output is the process id of the inner background `sleep`, which `parseInt` reads up to
  // the line break. That process has to be gone, too, and not just the shell that started it.
  test('nothing is left of a command that took too long', async () => {
    const command = "sh -c 'sleep 300 & echo $! ; sleep 300'";
    const { error, llmContent } = await run(command, { timeout: 1 });
    expect(error).toMatchObject({ type: 'execution_timeout' });
    expect(llmContent).toMatch(/ran longer than 1s\.\n.*is_background: true/);
    const pid = Number.parseInt(String(llmContent), 10);
    await vi.waitFor(() => expect(isRunning(pid)).toBe(false), 5_000);
  });

  // A fence or a pair of backticks around the whole command is taken off, but the backticks in the
  // third row belong to the command: the inner `echo` prints `fine`, and the outer one repeats it.
  // The unknown `explanation` and the empty `directory` must not get the call refused.
  test.each([
    ['```bash\necho fine\n```', 'fine'],
    ['`echo fine`', 'fine'],
    ['echo `echo fine`', 'fine'],
  ])('%j gives %j', async (command, text) => {
    const needless = { explanation: 'To see it.', directory: '' };
    expect((await run(command, needless)).llmContent).toBe(text);
  });

  // As an editor reads its keys that has no terminal.
  test.runIf(path === 'child process')('keys that nobody types are not waited for', async () => {
    // `read -u 2` reads from standard error. It has to fail at once, so that the part behind `||`
    // runs.
    expect((await run('read -u 2 key || echo "no keys"')).llmContent).toBe('no keys');
  });

  test('a command that was moved to the background can be followed and stopped', async () => {
    const invocation = build('for i in 1 2 3 4 5; do echo "line $i"; sleep 0.1; done; sleep 60');
    const shown: ToolResultDisplay[] = [];
    const result = invocation.execute(never, display => shown.push(display));
    await vi.waitFor(() => expect(JSON.stringify(shown)).toContain('line 2'));
    expect(invocation.moveToBackground()).toBe(true);
    const { llmContent } = await result;
    const entry = onlyEntry();
    expect(llmContent).toContain(entry.outputFile);
    expect(llmContent).toMatch(/^status file: .*\.status$/m);
    await vi.waitFor(() =>
      expect(readFileSync(entry.outputFile, 'utf8')).toBe(
        'line 1\nline 2\nline 3\nline 4\nline 5\n',
      ),
    );
    expect(readStatus(entry)).toMatch(/^status: running\n/);
    registry.cancel(entry.shellId, Date.now());
    expect(readStatus(entry)).toMatch(/^status: cancelled\n/);
    await vi.waitFor(() => expect(isGroupAlive(entry.pid ?? 0)).toBe(false), 8_000);
  });
});

// The first command switches to the alternate screen, as a pager does, and the second leaves a
// prompt behind. The third only moves the cursor and then stays silent for 8 seconds, which must
// not get it stopped. `execution_failed` instead of `execution_timeout` proves that the watch for
// input ended the others and not their limit of 25 seconds. They run side by side to stay within
// the 30 seconds of the test.
test.skipIf(process.platform === 'win32')(
  'a program that waits for somebody is stopped within seconds, and the model learns why',
  async () => {
    config.interactive = true;
    const commands: Array<[string, string | undefined]> = [
      ["stty -icanon; printf '\\e[?1049hfile'; sleep 30", 'took over the screen'],
      ["stty -icanon; printf 'ready\\n>>> '; sleep 30", 'somebody to type at ">>>"'],
      ["stty -icanon; printf '\\e[H\\e[Hbuild\\n'; sleep 8; echo silent work", undefined],
    ];
    if (process.platform === 'linux') commands.push(['cat', 'somebody to type, and']);
    await Promise.all(
      commands.map(async ([command, reason]) => {
        const { llmContent, error } = await run(command, { timeout: 25_000 });
        expect(llmContent).toContain(reason ?? 'silent work');
        expect(error?.type).toBe(reason && 'execution_failed');
      }),
    );
  },
  30_000,
);

// The `&` at the end must not hide how the command ends: the entry has to fail with code 4. The
// `sleep 2` lets the call return while the command still runs, so that its end arrives as a
// notice. Output is escaped there, because `<out>` would otherwise read as a tag of the notice.
test('a background command writes into its file, and its end is told', async () => {
  const notices: string[] = [];
  registry.setNotificationCallback((_display, text) => notices.push(text));
  const { llmContent } = await run('echo "<out>"; echo err >&2; sleep 2; exit 4 &', {
    is_background: true,
  });
  const entry = onlyEntry();
  expect(llmContent).toContain(entry.shellId);
  await vi.waitFor(() => expect(notices).toHaveLength(1), 8_000);
  expect(entry).toMatchObject({ status: 'failed', error: 'Exit code: 4', notified: true });
  expect(readStatus(entry)).toContain('status: failed');
  expect(notices[0]).toContain('<status>failed</status>\n');
  expect(notices[0]).toContain('<result>&lt;out&gt;\nerr</result>');
});

// The shell itself exits at once, but its `sleep` lives on in the same process group, so the entry
// still counts as running. The minus before the number makes `kill` address the whole group. If
// the answer held no such command, `stop` would be empty and `build` would refuse it, which fails
// the test.
test('a background command runs until all of it has ended, and the answer says how to stop it', async () => {
  const { llmContent } = await run('sleep 300 & exit 0', { is_background: true });
  const entry = onlyEntry();
  await vi.waitFor(() => expect(isRunning(entry.pid ?? 0)).toBe(false));
  expect(readStatus(entry)).toContain('status: running');
  const [stop = ''] = /kill -- -\d+/.exec(String(llmContent)) ?? [];
  await run(stop);
  await vi.waitFor(() => expect(readStatus(entry)).not.toContain('status: running'));
  expect(isGroupAlive(entry.pid ?? 0)).toBe(false);
});

// Without `-m`, git would open an editor and wait. Here the model must get the advice to pass a
// message, followed by git's own words about the empty one.
test.skipIf(process.platform === 'win32')(
  'git does not wait for somebody who writes a message',
  async () => {
    home.write('a.txt', 'text');
    const { llmContent } = await run('git add a.txt && git commit', { timeout: 20_000 });
    expect(llmContent).toMatch(/No editor opens here.*Pass -m[\s\S]*empty commit message/);
  },
);

// The first `run` is needed because loading a module takes a free file as well. Both calls must
// resolve with an error instead of rejecting, and the monitor that could not start must not stay
// registered as running. The last `run` shows that a failed start has no lasting effect.
test.runIf(CAN_LIMIT_FILES)(
  'while too many files are open, a call fails and the run goes on',
  async () => {
    config.monitorRegistry = new MonitorRegistry();
    // Whatever is loaded for a command is there by now.
    await run('true');
    const monitor = new MonitorTool(config).build({ command: 'echo hi' });
    const calls = await withoutFreeFiles(() =>
      Promise.all(
        [run('echo hi'), monitor.execute(never)].map(call =>
          call.then(({ error }) => error?.message),
        ),
      ),
    );
    expect(calls).toEqual([
      expect.stringMatching(/too many files/i),
      expect.stringMatching(/too many files/i),
    ]);
    expect(config.monitorRegistry.getRunning()).toEqual([]);
    expect((await run('echo hi')).llmContent).toBe('hi');
  },
);

// A plain file at the path of the folder makes it impossible to create anything below it. The
// command still has to run, and its output must be readable where the entry says.
test('commands run in the background also where nothing can be kept for the user', async () => {
  home.write(`${config.getStorage().getProjectTempDir()}/tool-results`, 'a file in its place');
  await run('echo out', { is_background: true });
  const entry = onlyEntry();
  await vi.waitFor(() => expect(readStatus(entry)).toContain('status: completed'));
  expect(readFileSync(entry.outputFile, 'utf8')).toBe('out\n');
});

test('of much output the model also gets what failed in its middle', async () => {
  const line = 'echo "not ok 9 adds"; echo "  expected: 3"';
  const { llmContent } = await run(`seq 20000; ${line}; seq 20000`);
  expect(llmContent).toMatch(/\n20001: not ok 9 adds\n20002: {3}expected: 3\n/);
  expect(String(llmContent).length).toBeLessThan(11_000);
});

// A command that ends while the call still waits for its first output is told in the answer, as a
// failure. It must not be announced a second time, so `notices` stays empty.
test('a server that was just started says where it listens, and one that can not start says why', async () => {
  const started = await run('sleep 0.2; echo listens on 80; sleep 30', { is_background: true });
  expect(started.llmContent).toMatch(/runs in the background[\s\S]*so far:\nlistens on 80$/);
  registry.abortAll();
  const notices: string[] = [];
  registry.setNotificationCallback((_display, text) => notices.push(text));
  const failed = await run('echo port in use; exit 3', { is_background: true });
  expect(notices).toEqual([]);
  expect(failed.error?.type).toBe('execution_failed');
  expect(failed.llmContent).toMatch(/already ended: Exit code: 3[\s\S]*so far:\nport in use$/);
});

// Waiting for the file `begun` makes sure that the command runs before the turn is aborted, while
// the call has not answered yet. Signal 0 ends nothing and only asks whether the process exists;
// `ESRCH` means that it does not.
test('a command that is cancelled while it goes to the background is ended', async () => {
  const turn = new AbortController();
  const started = build('touch begun; sleep 30', { is_background: true }).execute(turn.signal);
  await vi.waitFor(() => expect(existsSync(`${home.project}/begun`)).toBe(true));
  turn.abort();
  expect((await started).llmContent).toBe('The command was cancelled by the user.');
  expect(registry.getAll()).toMatchObject([{ status: 'cancelled' }]);
  const { pid = 0 } = registry.getAll()[0]!;
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'), 5_000);
});

// `seq 1 50000` prints 288,894 characters, line breaks included, of which the model gets fewer
// than 11,000. The file holds all of them but not the exit code, which is a remark and no output.
test('of much output the model gets both ends and the name of a file, also of a failed command', async () => {
  const { error, persistedOutputFiles } = await run('seq 1 50000; exit 2');
  const [file = ''] = persistedOutputFiles ?? [];
  expect(error?.message).toMatch(/\n1\n2\n[\s\S]*\n50000\nExit code: 2$/);
  expect(error?.message).toContain(file);
  expect(error?.message.length).toBeLessThan(11_000);
  expect(readFileSync(file, 'utf8')).toMatch(/^1\n2\n[\s\S]*\n50000$/);
});

// The line of a million `x` would fill any limit by itself, so it is shortened to its beginning
// before the ends are chosen. Then `148 passed` survives as the end of standard output, directly
// followed by the `1` with which standard error begins.
test('each stream keeps its own end, and long lines push nothing out', async () => {
  const noise = "seq 1 9999; head -c 1000000 /dev/zero | tr '\\0' x; echo";
  const { llmContent } = await run(`(${noise}; echo 148 passed) ; (seq 1 9999; echo warned) >&2`);
  expect(llmContent).toMatch(
    /\n\d+\nx+\[\.\.\. 998\d+ characters of this line left out .*\n148 passed\n1\n/,
  );
  expect(llmContent).toMatch(/\n9999\nwarned$/);
});

// The limit of 100,000 bytes is 97.7 KB at 1024 bytes each, and `seq 1 90000` alone prints 528,894
// bytes. The file therefore stops early, but the error at the very end must still reach the model.
test('of output beyond what can be kept the model sees the real end', async () => {
  config.shellExecutionConfig = { maxBufferedOutputBytes: 100_000 };
  const { llmContent } = await run('seq 1 90000; echo error: no space left');
  expect(llmContent).toMatch(/The first 97\.7 KB of the output are in /);
  expect(llmContent).toMatch(/\n1\n2\n[\s\S]*\n90000\nerror: no space left$/);
});

// `%%` prints one percent sign, and `\r` goes back to the start of the line. The line thus has
// three states, of which the last is shown and two are counted.
test('of a progress bar the last state stays', async () => {
  const { llmContent } = await run("printf '1%%\\r50%%\\r100%%\\ndone'");
  expect(llmContent).toBe('[... 2 earlier states of this line ...] 100%\ndone');
});

// The committer date makes the first commit look far older than the session. When HEAD returns to
// it and the following `git commit` finds nothing to commit, the moved HEAD must not be taken for
// a new commit of the agent.
test('the agent knows its own commits, and no others', async () => {
  const isOwn = () => isSessionCommit(home.git('rev-parse', 'HEAD').trim());
  await run('GIT_COMMITTER_DATE=2020-01-01T00:00 git commit --allow-empty -m old');
  home.git('tag', 'old');
  await run('git commit --allow-empty -m mine');
  expect(isOwn()).toBe(true);
  // HEAD moves, but nothing is committed.
  await run('git checkout -q old && git commit -m nothing');
  expect(isOwn()).toBe(false);
});

describe('sed', () => {
  const command = "sed -i 's/one/two/' a.txt";

  // The byte order mark, the `\r\n` and the missing line break at the end must all survive an edit
  // that does not touch them.
  beforeEach(() => home.write('a.txt', '\uFEFFone\r\nlast'));

  // An edit is refused until the file counts as read, so this records it with its present status.
  // It has to be called again after the test itself writes the file.
  async function markAsRead(): Promise<void> {
    const { statSync } = await import('node:fs');
    const file = `${home.project}/a.txt`;
    const status = statSync(file, { bigint: true });
    config.getFileReadCache().recordRead(file, status, { full: true, cacheable: true });
  }

  test('is shown as a diff, and writes what was shown', async () => {
    await expect(build(command).getConfirmationDetails(never)).rejects.toThrow('Read the file');
    await markAsRead();
    const invocation = build(command);
    const question = await invocation.getConfirmationDetails(never);
    expect(question).toMatchObject({ type: 'edit', fileDiff: expect.stringContaining('+two') });
    const { returnDisplay } = await invocation.execute(never);
    expect(returnDisplay).toMatchObject({ fileDiff: expect.stringContaining('+two') });
    expect(home.read('a.txt')).toBe('\uFEFFtwo\r\nlast');
    // The agent knows the new text.
    await build("sed -i 's/two/three/' a.txt").execute(never);
    expect(home.read('a.txt')).toBe('\uFEFFthree\r\nlast');
    // For sed the `\r` belongs to the line and is white space, so `\s*$` removes it and only `\n`
    // is left.
    await build("sed -i 's/\\s*$//' a.txt").execute(never);
    expect(home.read('a.txt')).toBe('\uFEFFthree\nlast');
  });

  test('writes nothing when the file is no longer the one that was shown', async () => {
    await markAsRead();
    const invocation = build(command);
    await invocation.getConfirmationDetails(never);
    home.write('a.txt', 'one more');
    // Marked as read again, so that the refusal can only come from the comparison with what was
    // shown and not from an outdated read. The new text still contains `one`, so the expression
    // would have matched.
    await markAsRead();
    await expect(invocation.execute(never)).rejects.toThrow('has changed since');
    expect(home.read('a.txt')).toBe('one more');
  });

  // The abort comes at the last moment before the file is written. As the write then goes through,
  // the answer has to report the change. The second call starts with a signal that is already
  // aborted and must leave the file alone.
  test('is not called cancelled when the write had begun', async () => {
    await markAsRead();
    const abort = new AbortController();
    const files = new StandardFileSystemService();
    // Bound before it is replaced, so that the replacement reaches the real method and does not
    // call itself.
    const writeTextFile = files.writeTextFile.bind(files);
    files.writeTextFile = request => {
      abort.abort();
      return writeTextFile(request);
    };
    config.fileSystemService = files;
    const { llmContent } = await build(command).execute(abort.signal);
    expect(llmContent).toContain('Changed');
    expect(home.read('a.txt')).toContain('two');
    const late = await build("sed -i 's/two/three/' a.txt").execute(abort.signal);
    expect(late.returnDisplay).toBe('Command cancelled by user.');
    expect(home.read('a.txt')).toContain('two');
  });

  // Here `sed` is only one part of the line. Showing it as an edit would conceal the `touch`, so
  // the question is of type `exec` and the shell runs everything.
  test('a line that does more runs in the shell as a whole', async () => {
    await markAsRead();
    const line = 'bash -c "sed -i s/one/two/ a.txt" && touch made';
    expect(await build(line).getConfirmationDetails(never)).toMatchObject({ type: 'exec' });
    await run(line);
    expect(existsSync(`${home.project}/made`)).toBe(true);
    expect(home.read('a.txt')).toContain('two');
  });

  // The emoji is two units in a JavaScript string, so a plain `.` there would match only half of
  // it. The second text has a line of 240,000 characters without `last`, which is costly for a
  // pattern that starts with `.*`. Only the end of the file is compared, since what `.` takes from
  // the emoji depends on the locale of sed.
  test.each([
    ['what cannot be reproduced', '😀abc\n', 's/^.//', 'abc\n'],
    // It would stop everything else for a minute.
    ['what would take too long', `${'a b '.repeat(60_000)}\nlast`, 's/.*last/x/', '\nx'],
  ])('%s is left to sed', async (_, content, expression, end) => {
    home.write('a.txt', content);
    await markAsRead();
    const invocation = build(`sed -i '${expression}' a.txt`);
    expect(await invocation.getConfirmationDetails(never)).toMatchObject({ type: 'exec' });
    await invocation.execute(never);
    expect(home.read('a.txt').endsWith(end)).toBe(true);
  });
});

/**
 * Fails if there are several entries, so that a test never looks at the wrong command.
 */
function onlyEntry(): BackgroundShellEntry {
  const [entry, ...others] = registry.getAll();
  if (!entry || others.length > 0) throw new Error('There should be one background command.');
  return entry;
}

/**
 * The status file lies beside the output file and differs only in its ending: `.output` becomes
 * `.status`.
 */
function readStatus({ outputFile }: BackgroundShellEntry): string {
  return readFileSync(outputFile.replace(/output$/, 'status'), 'utf8');
}
