/*
 * Runs the real runner against a shell script named `rg`, which a test writes into a temporary
 * folder at the front of the search path. The modules are reset before each test and imported
 * inside it, so that the program is chosen anew. Each row of the table pairs a script with the
 * result and the recovery it should lead to.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'tarn-rg-'));
  // The usual search path stays behind the folder, because a script may need other programs, such
  // as `yes`.
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`);
  // What was learned about the programs is kept as long as the process lives.
  vi.resetModules();
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/** Puts a program on the search path that answers a search as the script says. */
function installRipgrep(script: string, version = 'ripgrep 14.0.0'): void {
  const file = path.join(folder, 'rg');
  // Answers the question for the version apart from the script, so a script only has to deal with
  // searches.
  const probe = `if [ "$1" = --version ]; then echo "${version}"; exit 0; fi`;
  writeFileSync(file, `#!/bin/sh\n${probe}\necho "$@" >> ${folder}/calls\n${script}\n`);
  chmodSync(file, 0o755);
}

/**
 * Names a thread and the lack of resources, which `isRipgrepThreadEagain` wants to see together.
 */
const noThread = 'echo "failed to spawn thread: Resource temporarily unavailable" >&2; exit 2';

// The retry puts `--threads=1` in front, so `$1` tells a script which run it is in. The script
// that sends itself SIGTERM stands in for the time limit, without a wait of 20 seconds.
test.skipIf(process.platform === 'win32').each([
  ['nothing found', 'exit 1', { stdout: '', incomplete: false }, { retryTriggered: false }],
  [
    'failed with matches',
    'echo found; echo "x: denied" >&2; exit 2',
    { stdout: 'found\n', incomplete: true, error: new Error('x: denied') },
    { retryTriggered: false, failureKind: 'exit' },
  ],
  [
    'no thread at first',
    `case "$1" in --threads=1) echo found;; *) ${noThread};; esac`,
    { stdout: 'found\n', incomplete: false },
    { retryTriggered: true, retrySucceeded: true, failureKind: 'eagain' },
  ],
  [
    'stopped in the second run',
    `case "$1" in --threads=1) kill -TERM $$;; *) ${noThread};; esac`,
    { stdout: '', incomplete: true, error: new Error('It took longer than 20 seconds.') },
    { retryTriggered: true, retrySucceeded: false, failureKind: 'timeout' },
  ],
  [
    'endless output',
    'exec yes',
    { incomplete: true, error: new Error('There was more than 20 MiB of matching lines.') },
    { retryTriggered: false, failureKind: 'max_buffer' },
  ],
])('%s', async (_name, script, result, recovery) => {
  installRipgrep(script);
  const { runRipgrep } = await import('./ripgrepRunner.ts');
  const expected = { ...result, recovery: { selectionMode: 'system', ...recovery } };
  // Fields that aren't listed are passed over, so the row with endless output needn't give its
  // `stdout`.
  expect(await runRipgrep(['-e', 'x'], undefined, false)).toMatchObject(expected);
});

test.skipIf(process.platform === 'win32')(
  'a program that only has the name is refused',
  async () => {
    installRipgrep('', 'something else');
    const { canUseRipgrep } = await import('./ripgrepSelection.ts');
    await expect(canUseRipgrep(false)).rejects.toThrow(
      'rg is not a working ripgrep binary (exit 0): something else',
    );
    // The one that comes along works.
    expect(await canUseRipgrep(true)).toBe(true);
  },
);

test('a thread that could not start is told from other failures', async () => {
  const { isRipgrepThreadEagain } = await import('./ripgrepRunner.ts');
  expect(isRipgrepThreadEagain('panicked: OS error 11')).toBe(true);
  expect(isRipgrepThreadEagain('worker: EAGAIN')).toBe(true);
  // The words for a lack of resources are there, but no thread or worker, so this must not cause a
  // second run.
  expect(isRipgrepThreadEagain('read: Resource temporarily unavailable')).toBe(false);
});
