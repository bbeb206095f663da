/*
 * Checks the small decisions around the start of the program: which warnings are read, shown or
 * dropped, whether a sandbox is wanted, and which errors count as the end of a pseudo-terminal.
 * Most are tables of input and expected answer, with the environment passed in as an object. Only
 * the warnings file is found through the real environment, so stubbed variables are restored after
 * each test.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { getHeadlessYoloSafetyWarning } from '../diagnostics/startupNotices.ts';
import { isExpectedPtyRaceError } from './crashReport.ts';
import { isSandboxWanted } from './sandboxChoice.ts';
import { getStartupWarnings } from './startupWarnings.ts';
import { createWarningFilter } from './warningFilter.ts';

afterEach(() => vi.unstubAllEnvs());

test('warnings of the process before are read once', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarn-warnings-'));
  const file = join(folder, 'warnings');
  // Lines of nothing but blanks are dropped, while the others keep theirs: `One` comes back with
  // both trailing spaces.
  writeFileSync(file, 'One  \n   \nTwo\n');
  vi.stubEnv('TARN_CODE_WARNINGS_FILE', file);
  expect(getStartupWarnings()).toEqual(['One  ', 'Two']);
  expect(existsSync(file)).toBe(false);
  expect(getStartupWarnings()).toEqual([]);

  // A folder exists but can't be read as a file, so the read throws, and the error must come back
  // as a warning instead of stopping the start.
  vi.stubEnv('TARN_CODE_WARNINGS_FILE', folder);
  expect(getStartupWarnings()).toEqual([
    expect.stringContaining('Error checking/reading warnings file: '),
  ]);
  rmSync(folder, { recursive: true });
});

test.each([
  ['yolo', undefined, {}, true],
  ['yolo', undefined, { TARN_CODE_SUPPRESS_YOLO_WARNING: 'yes' }, true],
  ['yolo', undefined, { TARN_CODE_SUPPRESS_YOLO_WARNING: 'true' }, false],
  ['yolo', undefined, { SANDBOX: 'box' }, false],
  ['yolo', { command: 'docker' }, {}, false],
  ['auto-edit', undefined, {}, false],
])('mode %s, sandbox %j, environment %j: warned %s', (mode, sandbox, env, isWarned) => {
  const session = { getApprovalMode: () => mode, getSandbox: () => sandbox };
  expect(getHeadlessYoloSafetyWarning(session, env) !== undefined).toBe(isWarned);
});

// The option beats the variable, and the variable beats the setting: `podman` with
// `TARN_SANDBOX=false` gives no sandbox, while the option `true` wins over a variable of `0`.
test.each([
  [undefined, undefined, {}, false],
  [undefined, true, {}, true],
  [undefined, 'podman', { TARN_SANDBOX: 'false' }, false],
  [undefined, false, { TARN_SANDBOX: 'docker' }, true],
  [false, true, { TARN_SANDBOX: 'docker' }, false],
  [true, false, { TARN_SANDBOX: '0' }, true],
])('option %j, setting %j, environment %j: sandbox %s', (option, setting, env, isWanted) => {
  expect(isSandboxWanted(option, setting, env)).toBe(isWanted);
});

test('warnings about our libraries are kept from users, others reach every listener', () => {
  const heard: string[] = [];
  const broken = () => {
    throw new Error('broken listener');
  };
  // The broken listener stands first, so the second hears a name only if the error of the first is
  // caught inside the loop.
  const listeners = [broken, ({ name }: Error) => heard.push(name)];
  const warn = (name: string, isDebug: boolean) =>
    createWarningFilter(listeners, isDebug)(Object.assign(new Error('x'), { name }));
  warn('DeprecationWarning', false);
  warn('MaxListenersExceededWarning', false);
  // In debug mode even a name on the suppressed list gets through.
  warn('ExperimentalWarning', true);
  expect(heard).toEqual(['MaxListenersExceededWarning', 'ExperimentalWarning']);
});

// `EIO` counts for a read but not for a write, and `EBADF` in a message is not enough without
// `ioctl` before it. A bare string is no error at all.
test.each([
  [Object.assign(new Error('read EIO'), { code: 'EIO', syscall: 'read' }), true],
  [new Error('ioctl(2) failed, EBADF'), true],
  [Object.assign(new Error('write EIO'), { code: 'EIO', syscall: 'write' }), false],
  [Object.assign(new Error('open'), { code: 'EBADF', syscall: 'open' }), false],
  [new Error('Task failed, EBADF'), false],
  ['EIO', false],
])('%s is the end of a pseudo-terminal: %s', (error, isExpected) => {
  expect(isExpectedPtyRaceError(error)).toBe(isExpected);
});
