/*
 * Gives real shell commands to `executeCommandHook` as hooks and checks the results: how exit
 * codes and printed texts become verdicts, how keys are masked, and how floods, background
 * children and a missing folder are handled. Nearly all tests go through `run`, which builds the
 * event and the hook around a command; `allowed` and `denied` hold the expected endings. The last
 * test starts no process and only asks which shell would be chosen. Keys given to
 * `rememberUsedKeys` are not taken back here, so each test has a key text of its own.
 */
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { CAN_LIMIT_FILES, withoutFreeFiles } from '@tarn-code/testkit/conditions/withoutFreeFiles';
import { expect, test } from 'vitest';
import { rememberUsedKeys } from '../../secrets/usedKeys.ts';
import type { ShellConfiguration } from '../../shell/execution/shellConfiguration.ts';
import type { CommandHookConfig, HookEventName, HookInput } from '../hookTypes.ts';
import {
  executeCommandHook,
  getShellConfigForHook,
  MAX_OUTPUT_LENGTH,
} from './commandHookRunner.ts';
import { TOO_LONG_ANSWER } from './hookResults.ts';

/**
 * `more` is spread last into the event, so it can replace `cwd` too. As no start is passed, the
 * hook's folder is taken from that same `cwd`.
 */
function run(
  command: string,
  fields: Partial<CommandHookConfig> = {},
  more: object = {},
  eventName: HookEventName = 'PreToolUse',
) {
  const input: HookInput = {
    session_id: 's',
    transcript_path: '',
    cwd: tmpdir(),
    timestamp: '',
    hook_event_name: eventName,
    ...more,
  };
  const hook: CommandHookConfig = { type: 'command', command, ...fields };
  return executeCommandHook(hook, eventName, input, undefined);
}

const allowed = { success: true, outcome: 'success' };
/**
 * Holds for every exit code but 0 and 1, and for an answer that itself denies or was cut. Fields
 * in `more` are expected inside the output, beside the reason.
 */
const denied = (reason: string, more: object = {}) => ({
  success: false,
  outcome: 'blocking',
  output: { decision: 'deny', reason, ...more },
});

// The rows follow the order in which a reason is sought: the answer's own, then standard error,
// then plain standard output, then the hook's id. With `{}` and exit 2 an answer was read but
// gives no reason, so the id is used, here the command itself. In the row with exit 3, the printed
// `allow` is overwritten by `deny` while `systemMessage` stays. The 2,000,000 bytes exceed the
// 1,048,576 that are kept, and the text starts with `{`, so it counts as a refusal although the
// exit code is 0.
test.each<[string, string, object]>([
  ['says nothing', 'exit 0', { ...allowed, exitCode: 0 }],
  ['answers', `echo '{"reason":"x","odd":1}'`, { ...allowed, output: { reason: 'x' } }],
  ['writes text', 'echo hello', { ...allowed, output: { systemMessage: 'hello' } }],
  [
    'warns',
    'echo out; echo odd >&2; exit 1',
    { ...allowed, output: { systemMessage: 'Warning: odd' } },
  ],
  ['blocks in silence', 'exit 2', denied('Blocked by hook exit 2.')],
  [
    'blocks after an empty answer',
    `echo '{}'; exit 2`,
    denied(`Blocked by hook echo '{}'; exit 2.`),
  ],
  [
    'blocks and allows',
    `echo '{"decision":"allow","systemMessage":"m"}'; echo why >&2; exit 3`,
    denied('why', { systemMessage: 'm' }),
  ],
  [
    'blocks with a whole file in its reason',
    `echo '{"decision":"block","reason":"'; head -c 2000000 /dev/zero | tr "\\0" x; echo '"}'`,
    denied(TOO_LONG_ANSWER.reason),
  ],
  ['is killed', 'kill -9 $$', { success: false, error: expect.any(Error) }],
  ['is missing', 'no-such-guard 2>/dev/null', { outcome: 'blocking', exitCode: 127 }],
])('a hook that %s', async (_name, command, expected) => {
  // Fields that a row doesn't name, such as `duration`, are not compared.
  expect(await run(command)).toMatchObject(expected);
});

// Plain text with exit 0 is turned into an `allow`, which has to be taken out again for this
// event.
test('text alone answers no question in the place of the user', async () => {
  const { output } = await run('echo seen', {}, {}, 'PermissionRequest');
  expect(output).toMatchObject({ systemMessage: 'seen' });
  expect(output?.decision).toBeUndefined();
});

test('no key that this program signs in with comes out of a hook', async () => {
  rememberUsedKeys('own-key-0123456789');
  const { output, stderr } = await run('echo "a own-key-0123456789"; echo own-key-0123456789 >&2');
  // The message is trimmed before it is masked, while `stderr` keeps the line break that `echo`
  // adds.
  expect([output?.systemMessage, stderr]).toEqual(['a [redacted]', '[redacted]\n']);
});

test('a call runs with the arguments that a hook gave, also when a key is in them', async () => {
  const key = 'argument-key-0123456789';
  rememberUsedKeys(key);
  const updatedInput = { command: `login ${key}` };
  const answer = {
    reason: key,
    hookSpecificOutput: {
      updatedInput,
      additionalContext: key,
      decision: { updatedInput, message: key },
    },
  };
  // Both places of `updatedInput` must come back unmasked, everything beside them masked.
  const { output, stdout } = await run(`echo '${JSON.stringify(answer)}'`);
  const hidden = '[redacted]';
  expect(output).toEqual({
    reason: hidden,
    hookSpecificOutput: {
      updatedInput,
      additionalContext: hidden,
      decision: { updatedInput, message: hidden },
    },
  });
  // The raw text is masked as a whole, the arguments in it included.
  expect(stdout).not.toContain(key);
});

test('a guard still judges when the folder of the session is gone', async () => {
  // Neither folder exists, so the hook starts in the nearest parent that does. Starting a process
  // in a missing folder would fail, and the refusal would be lost.
  const cwd = join(tmpdir(), 'removed', 'project');
  expect(await run('echo no >&2; exit 2', {}, { cwd })).toMatchObject(denied('no'));
});

test('characters may come in halves, and floods are cut', async () => {
  // `é` is the two bytes 303 and 251 (octal) in UTF-8. The pause lets them arrive in separate
  // chunks, which only works if the bytes are joined before they are decoded.
  const halves = `printf '{"reason":"\\303'; sleep 0.1; printf '\\251"}'`;
  expect((await run(halves)).output?.reason).toBe('é');
  // This flood doesn't start with `{`, so cutting it costs no verdict and the hook still succeeds.
  const { stdout, success } = await run('head -c 3000000 /dev/zero | tr "\\0" x');
  expect(stdout).toBe('x'.repeat(MAX_OUTPUT_LENGTH));
  expect(success).toBe(true);
});

test('a hook need not read what it is told, nor take its children along', async () => {
  // The shell ends without reading its input, so writing the rest may fail; that error must not
  // reach the result.
  const flood = await run('exit 0', {}, { text: 'x'.repeat(1_000_000) });
  expect(flood.success).toBe(true);
  // The `sleep` inherits the output pipe and holds it open for 5 seconds. The runner waits at most
  // one second for the pipes after the shell's exit, hence the limit of 4 seconds.
  const { duration, stdout } = await run('sleep 5 & echo started');
  expect(stdout).toBe('started\n');
  expect(duration).toBeLessThan(4_000);
});

test('the input comes as one line, the environment without secrets', async () => {
  process.env['TARN_SERVER_TOKEN'] = 'secret';
  try {
    // `read` stops at the first line break, so the parse below succeeds only if the whole event
    // fits on one line.
    const command = 'read -r line; echo "$line" >&2; echo "[$TARN_SERVER_TOKEN][$MINE]"';
    // The token is set in this process and in the hook's own variables; neither way may bring it
    // to the child.
    const env = { MINE: 'mine', TARN_SERVER_TOKEN: 'again' };
    const { stdout, stderr } = await run(command, { env }, { tool_name: 'edit' });
    expect(stdout).toBe('[][mine]\n');
    expect(JSON.parse(stderr ?? '')).toMatchObject({ tool_name: 'edit' });
  } finally {
    // The variable belongs to the whole process and would otherwise reach the tests that follow.
    delete process.env['TARN_SERVER_TOKEN'];
  }
});

test.runIf(CAN_LIMIT_FILES)('while too many files are open, only the hook fails', async () => {
  const { success, error } = await withoutFreeFiles(() => run('exit 0'));
  expect([success, error?.message]).toEqual([false, 'Too many files are open.']);
  // A second run shows that the failure has left nothing behind that stops later hooks.
  expect(await run('exit 0')).toMatchObject(allowed);
});

// The second argument stands in for the platform's shell, so the choice for Windows can be checked
// on any system.
test('each platform has its shells', () => {
  const cmd: ShellConfiguration = { executable: 'cmd.exe', argsPrefix: ['/c'], shell: 'cmd' };
  const git: ShellConfiguration = {
    executable: 'C:/Git/bash.exe',
    argsPrefix: ['-c'],
    shell: 'bash',
  };
  expect(getShellConfigForHook({}, cmd)).toBe(cmd);
  // Any named shell but `powershell` runs in bash: by its plain name if the platform's shell is
  // another kind, else by the platform's own path, as in the next check.
  expect(getShellConfigForHook({ shell: 'zsh' }, cmd).executable).toBe('bash');
  expect(getShellConfigForHook({ shell: 'bash' }, git).executable).toBe(git.executable);
  expect(getShellConfigForHook({ shell: 'powershell' }, git)).toMatchObject({
    executable: 'powershell',
    argsPrefix: ['-Command'],
  });
});
