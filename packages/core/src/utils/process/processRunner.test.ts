/*
 * Starts real programs to pin down when `execCommand` rejects or resolves, and which names
 * `resolveCommandPath` accepts.
 */
import { expect, test } from 'vitest';
import { execCommand, resolveCommandPath } from './processRunner.ts';

/**
 * Setting `exitCode` rather than calling `process.exit()` lets the output drain before the program
 * ends with 3.
 */
const failing = ['-e', 'console.log("out"); process.exitCode = 3'];

test('a failing program is an error, or gives its output when asked to', async () => {
  await expect(execCommand(process.execPath, failing)).rejects.toMatchObject({ code: 3 });
  const options = { preserveOutputOnError: true };
  const result = await execCommand(process.execPath, failing, options);
  expect(result).toMatchObject({ stdout: 'out\n', code: 3 });
  // A program that never started has no pid, so it rejects even with `preserveOutputOnError`.
  await expect(execCommand('no-such-program', [], options)).rejects.toThrow('ENOENT');
});

test('an answer that is lost because this process was busy is no empty answer', async () => {
  const answer = execCommand(process.execPath, ['--version'], { timeout: 100 });
  // Blocks the event loop for 1.5 s, well past the 100 ms limit. An error or the version passes;
  // only an empty answer fails.
  setImmediate(() => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1_500));
  expect(await answer.then(({ stdout }) => stdout).catch(String)).not.toBe('');
});

test.skipIf(process.platform === 'win32')(
  'finds programs, and no builtins or injected text',
  async () => {
    expect((await resolveCommandPath('ls')).path).toMatch(/\/ls$/);
    expect(await resolveCommandPath('no-such-program')).toEqual({ path: '' });
    // Unquoted, the `echo` would print a path that exists.
    expect(await resolveCommandPath('x; echo /bin/ls')).toEqual({ path: '' });
    // `command -v` prints just `cd` for a builtin, which `accessSync` then can't find as a file.
    expect(await resolveCommandPath('cd')).toMatchObject({ path: '', error: { code: 'ENOENT' } });
  },
);
