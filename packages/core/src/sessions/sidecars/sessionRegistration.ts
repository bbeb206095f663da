/** Tells other processes of this session: in the list of live sessions, and beside its transcript. */
import { setTimeout as sleep } from 'node:timers/promises';
import { keepForWindow } from '../../config/sessionState.ts';
import type { Storage } from '../../config/storage/storage.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { SessionRecordPatch } from './sessionRegistry.ts';

/** What other processes are told of a session. */
export interface RegisteredSession {
  runtimeStatusEnabled: boolean;
  getSessionId(): string;
  getTargetDir(): string;
  getCliVersion(): string | undefined;
  getStorage(): Storage;
}

/** Makes the session known for as long as it runs. Its caller doesn't have to wait for it. */
export function announceSession(config: RegisteredSession): void {
  const session = { sessionId: config.getSessionId(), cwd: config.getTargetDir() };
  const register = async () => (await loadRegistry()).registerSession(session);
  trackSessionRegistration(config, register());
}

/** Only sessions that others may see need it. */
const loadRegistry = () => import('./sessionRegistry.ts');

async function patchRecord(patch: SessionRecordPatch): Promise<boolean> {
  return (await loadRegistry()).patchSessionRecord(patch);
}

/** `written` tells whether the record was written. What is changed meanwhile waits for it. */
export function trackSessionRegistration(config: object, written: Promise<boolean>): void {
  const registration = registrationOf(config);
  const outcome = written.catch(() => false);
  registration.isActive = true;
  queueSessionRegistryWrite(config, async () => {
    registration.isRegistered = await outcome;
    if (!registration.isRegistered) registration.isActive = false;
  });
}

/** A peer has written to an id that this process no longer has: says again which one it is. */
export async function reassertSessionRegistryRecord(config: RegisteredSession): Promise<void> {
  if (!registrationOf(config).isActive) return;
  queueRetriedSessionRegistryPatch(
    config,
    { sessionId: config.getSessionId(), cwd: config.getTargetDir() },
    'session registry record could not be re-asserted; peers may keep addressing a stale session id',
  );
  await registrationOf(config).lastChange;
}

/** Without a path the session takes no messages any more. */
export async function updateSessionRegistryIpcPath(
  config: object,
  ipcPath: string | undefined,
  ipcToken: string | undefined,
): Promise<void> {
  if (!registrationOf(config).isActive) return;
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
  await registrationOf(config).lastChange;
}

/** For the end of the session. What was asked for before is done first. */
export async function unregisterSessionRegistry(config: object): Promise<void> {
  const registration = registrationOf(config);
  registration.isActive = false;
  queueSessionRegistryWrite(config, async () => {
    if (!registration.isRegistered) return;
    registration.isRegistered = false;
    await (await loadRegistry()).unregisterSession();
  });
  await registration.lastChange;
}

/** Says where the session works and under which id. Done when the file beside the transcript is. */
export async function refreshCurrentRuntimeStatus(
  config: RegisteredSession,
  workDir: string = config.getTargetDir(),
): Promise<void> {
  const sessionId = config.getSessionId();
  if (config.runtimeStatusEnabled) {
    const path = config.getStorage().getRuntimeStatusPath(sessionId);
    const tarnVersion = config.getCliVersion();
    queueRuntimeStatusWrite(config, async () => {
      const { writeRuntimeStatus } = await import('./runtimeStatus.ts');
      await writeRuntimeStatus(path, { sessionId, workDir, tarnVersion });
    });
  }
  if (registrationOf(config).isActive) {
    queueSessionRegistryWrite(config, async () => {
      const { deriveSessionName, patchSessionRecord } = await loadRegistry();
      await patchSessionRecord({ cwd: workDir, name: deriveSessionName(workDir, sessionId) });
    });
  }
  await flushRuntimeStatusWrites(config);
}

export function queueRuntimeStatusWrite(config: object, task: () => Promise<unknown>): void {
  const registration = registrationOf(config);
  registration.lastStatus = registration.lastStatus.then(task).then(
    () => {},
    // A full disk must stop neither a move nor a new session.
    error => debugLogger.warn('The runtime status could not be written:', error),
  );
}

export function flushRuntimeStatusWrites(config: object): Promise<void> {
  return registrationOf(config).lastStatus;
}

/** So the registration, each change and the removal reach the file in their order. */
export function queueSessionRegistryWrite(config: object, task: () => Promise<unknown>): void {
  const registration = registrationOf(config);
  registration.lastChange = registration.lastChange.then(task).then(
    () => {},
    error => debugLogger.debug('A change of the session registry failed:', error),
  );
}

/** For a moment this process may be unable to tell that the record is its own. */
export function queueRetriedSessionRegistryPatch(
  config: object,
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

interface Registration {
  /** Changes of the session's record are accepted. */
  isActive: boolean;
  /** The record is there, and is this process's. */
  isRegistered: boolean;
  /** The end of the queue; the other one is for the status file. Neither ever fails. */
  lastChange: Promise<void>;
  lastStatus: Promise<void>;
}

export const registrationOf = keepForWindow<Registration>(() => ({
  isActive: false,
  isRegistered: false,
  lastChange: Promise.resolve(),
  lastStatus: Promise.resolve(),
}));

export const debugLogger = createDebugLogger('CONFIG');
