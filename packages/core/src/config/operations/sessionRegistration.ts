/** Tells other processes of this session: in the list of live sessions, and beside its transcript. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { SessionRecordPatch } from '../../sessions/sidecars/sessionRegistry.ts';
import type { Config } from '../config.ts';
import { debugLogger } from './computedValues.ts';

/** Makes the session known for as long as it runs. Nobody has to wait for it. */
export function announceSession(config: Config): void {
  const session = { sessionId: config.getSessionId(), cwd: config.getTargetDir() };
  const register = async () => (await loadRegistry()).registerSession(session);
  trackSessionRegistration(config, register());
}

/** Only sessions that others may see need it. */
const loadRegistry = () => import('../../sessions/sidecars/sessionRegistry.ts');

async function patchRecord(patch: SessionRecordPatch): Promise<boolean> {
  return (await loadRegistry()).patchSessionRecord(patch);
}

/** `registration` tells whether the record was written. What is changed meanwhile waits for it. */
export function trackSessionRegistration(config: Config, registration: Promise<boolean>): void {
  const outcome = registration.catch(() => false);
  config.sessionRegistryActive = true;
  queueSessionRegistryWrite(config, async () => {
    config.sessionRegistered = await outcome;
    if (!config.sessionRegistered) config.sessionRegistryActive = false;
  });
}

/** A peer has written to an id that this process no longer has: says again which one it is. */
export async function reassertSessionRegistryRecord(config: Config): Promise<void> {
  if (!config.sessionRegistryActive) return;
  queueRetriedSessionRegistryPatch(
    config,
    { sessionId: config.getSessionId(), cwd: config.getTargetDir() },
    'session registry record could not be re-asserted; peers may keep addressing a stale session id',
  );
  await config.sessionRegistryWrite;
}

/** Without a path the session takes no messages any more. */
export async function updateSessionRegistryIpcPath(
  config: Config,
  ipcPath: string | undefined,
  ipcToken: string | undefined,
): Promise<void> {
  if (!config.sessionRegistryActive) return;
  const patch = { ipcPath, ipcToken };
  if (ipcPath === undefined) {
    queueSessionRegistryWrite(config, () => patchRecord(patch));
  } else {
    queueRetriedSessionRegistryPatch(
      config,
      patch,
      'peer inbox address was not published to the session registry; peers cannot discover this session until it restarts',
    );
  }
  await config.sessionRegistryWrite;
}

/** For the end of the session. What was asked for before is done first. */
export async function unregisterSessionRegistry(config: Config): Promise<void> {
  config.sessionRegistryActive = false;
  queueSessionRegistryWrite(config, async () => {
    if (!config.sessionRegistered) return;
    config.sessionRegistered = false;
    await (await loadRegistry()).unregisterSession();
  });
  await config.sessionRegistryWrite;
}

/** Says where the session works and under which id. Done when the file beside the transcript is. */
export async function refreshCurrentRuntimeStatus(
  config: Config,
  workDir: string = config.getTargetDir(),
): Promise<void> {
  const sessionId = config.getSessionId();
  if (config.runtimeStatusEnabled) {
    const path = config.getStorage().getRuntimeStatusPath(sessionId);
    const tarnVersion = config.getCliVersion();
    queueRuntimeStatusWrite(config, async () => {
      const { writeRuntimeStatus } = await import('../../sessions/sidecars/runtimeStatus.ts');
      await writeRuntimeStatus(path, { sessionId, workDir, tarnVersion });
    });
  }
  if (config.sessionRegistryActive) {
    queueSessionRegistryWrite(config, async () => {
      const { deriveSessionName, patchSessionRecord } = await loadRegistry();
      await patchSessionRecord({ cwd: workDir, name: deriveSessionName(workDir, sessionId) });
    });
  }
  await flushRuntimeStatusWrites(config);
}

export function queueRuntimeStatusWrite(config: Config, task: () => Promise<unknown>): void {
  config.runtimeStatusWrite = config.runtimeStatusWrite.then(task).then(
    () => {},
    // A full disk must stop neither a move nor a new session.
    error => debugLogger.warn('The runtime status could not be written:', error),
  );
}

export function flushRuntimeStatusWrites(config: Config): Promise<void> {
  return config.runtimeStatusWrite;
}

/** So the registration, each change and the removal reach the file in their order. */
export function queueSessionRegistryWrite(config: Config, task: () => Promise<unknown>): void {
  config.sessionRegistryWrite = config.sessionRegistryWrite.then(task).then(
    () => {},
    error => debugLogger.debug('A change of the session registry failed:', error),
  );
}

/** For a moment this process may be unable to tell that the record is its own. */
export function queueRetriedSessionRegistryPatch(
  config: Config,
  patch: SessionRecordPatch,
  warning: string,
  apply: typeof patchRecord = patchRecord,
): void {
  queueSessionRegistryWrite(config, async () => {
    for (let attempt = 1; attempt <= PATCH_ATTEMPTS; attempt++) {
      if (attempt > 1) await sleep(PATCH_DELAY_MS);
      if (await apply(patch)) return;
    }
    debugLogger.warn(warning);
  });
}

const PATCH_ATTEMPTS = 3;
const PATCH_DELAY_MS = 250;
