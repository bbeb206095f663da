/*
 * Tests how a session's config keeps its record in the registry and its status file up to date.
 * Changes are queued behind the registration, so the tests hold it back, let it fail or wait for
 * the last change before they look at the record. The record read back is the one of the test's
 * own process, which is why a test must remove what it has registered.
 */
import { existsSync, readFileSync } from 'node:fs';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { Config } from '../../config/config.ts';
import {
  debugLogger,
  queueRetriedSessionRegistryPatch,
  registrationOf,
  trackSessionRegistration,
} from './sessionRegistration.ts';
import { readOwnSessionRecord, registerSession, unregisterSession } from './sessionRegistry.ts';

const files = useTestHome();
const createConfig = () => new Config({ sessionId: 'one', targetDir: files.project });

test('changes wait for the registration, and the removal for them', async () => {
  const config = createConfig();
  let register = () => {};
  const gate = new Promise<void>(resolve => {
    register = resolve;
  });
  // Differs from the config in id and folder, so the record shows afterwards whether the change
  // came after the registration.
  const session = { sessionId: 'old', cwd: files.home };
  trackSessionRegistration(
    config,
    gate.then(() => registerSession(session)),
  );
  // Both are called while the gate is still closed. Run at once, they would find no record to
  // change.
  const changes = [
    config.reassertSessionRegistryRecord(),
    config.updateSessionRegistryIpcPath('/tmp/inbox', 'token'),
  ];
  register();
  await Promise.all(changes);
  const record = await readOwnSessionRecord();
  expect(record).toMatchObject({ sessionId: 'one', cwd: files.project, ipcPath: '/tmp/inbox' });
  await config.updateSessionRegistryIpcPath();
  expect(await readOwnSessionRecord()).not.toHaveProperty('ipcToken');

  await config.unregisterSessionRegistry();
  expect(await readOwnSessionRecord()).toBeUndefined();
  // After the removal a late change must not bring the record back.
  await config.reassertSessionRegistryRecord();
  expect(await readOwnSessionRecord()).toBeUndefined();
});

test('without a record of its own a session changes and removes none', async () => {
  // This record belongs to the same process but to another session. Neither a refused nor a failed
  // registration may let the config touch it.
  await registerSession({ sessionId: 'other', cwd: files.home });
  const fail = () => Promise.reject(new Error('full'));
  for (const register of [async () => false, fail]) {
    const config = createConfig();
    trackSessionRegistration(config, register());
    await registrationOf(config).lastChange;
    await config.reassertSessionRegistryRecord();
    await config.unregisterSessionRegistry();
    expect((await readOwnSessionRecord())?.sessionId).toBe('other');
  }
  await unregisterSession();
});

// Two failures before a success stay silent, and three bring the warning although a fourth attempt
// would succeed. So there are three attempts at most.
test.each([
  [[false, false, true], 0],
  [[false, false, false, true], 1],
])('of the attempts %j come %i warnings', async (answers, warnings) => {
  const config = createConfig();
  const warn = vi.spyOn(debugLogger, 'warn');
  queueRetriedSessionRegistryPatch(config, {}, 'not told', async () => answers.shift() ?? false);
  await registrationOf(config).lastChange;
  expect(warn.mock.calls).toEqual(Array.from({ length: warnings }, () => ['not told']));
  warn.mockRestore();
});

test('the status file follows the session, and its failure stops nobody', async () => {
  const config = createConfig();
  const path = config.getStorage().getRuntimeStatusPath('one');
  await config.refreshCurrentRuntimeStatus();
  expect(existsSync(path)).toBe(false);
  config.runtimeStatusEnabled = true;
  await config.refreshCurrentRuntimeStatus();
  expect(JSON.parse(readFileSync(path, 'utf8'))).toMatchObject({ work_dir: files.project });

  files.write(`${files.home}/file`, '');
  // The storage stays the prototype, so only this one method is replaced.
  config.getStorage = () =>
    Object.create(config.storage, {
      getRuntimeStatusPath: { value: () => `${files.home}/file/status.json` },
    });
  // The parent of the new path is a regular file, so the folder can't be made. The test fails if
  // this call rejects.
  await config.refreshCurrentRuntimeStatus();
});
