/*
 * Takes the session's writer lease, reads the saved transcript under it and puts a working
 * recorder on the config. Activation runs once per config: a lease is acquired, the session's id
 * is checked against what is stored, and then the recorder takes over the lease and the loaded
 * data. Until that handover the lease is kept in `pendingSessionWriterLease`, and a failure on the
 * way releases it. A requested shutdown is checked between the steps and outranks other errors.
 * Once the recorder is on the config, waiting goals are restored and settling the recording is
 * registered for process exit.
 */
import { registerCleanup } from '../../runtime/exitCleanup.ts';
import type { SessionWriterLease } from '../../sessions/lock/sessionWriterLease.ts';
import {
  SessionTranscriptIdentityUnavailableError,
  SessionWriterUnavailableError,
} from '../../sessions/lock/writerErrors.ts';
import {
  ChatRecordingService,
  SessionWriterShutdownError,
  settleChatRecording,
} from '../../sessions/recording/chatRecordingService.ts';
import type { ResumedSessionData } from '../../sessions/records/chatRecord.ts';
import { isValidSessionId } from '../../sessions/sessionId.ts';
import { SessionIdCaseConflictError } from '../../sessions/store/sessionErrors.ts';
import { TranscriptCollector } from '../../sessions/store/sessionLoading.ts';
import type { SessionService } from '../../sessions/store/sessionService.ts';
import { readSessionTitleInfoFromFileSync } from '../../sessions/store/titleTail.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { FatalConfigError } from '../../utils/errors/fatalErrors.ts';
import { quoteForShell } from '../../utils/process/processRunner.ts';
import type { Config } from '../config.ts';
import { debugLogger } from './computedValues.ts';
import { startPendingGoalRestore } from './goalRuntime.ts';
import { notifyChatRecordingFailure } from './recordingFailures.ts';
import { startPendingSessionWriterRelease } from './sessionWriter.ts';

/** Makes this process the session's only writer and loads what the session holds. */
export function activateChatRecording(config: Config): Promise<ChatRecordingService | undefined> {
  // The promise is stored, not its result, so callers that arrive during activation share the one
  // attempt instead of competing for the lease. A rejection is shared in the same way: nothing
  // here clears it for a second try.
  config.sessionWriterActivationPromise ??= activateOnce(config);
  return config.sessionWriterActivationPromise;
}

async function activateOnce(config: Config): Promise<ChatRecordingService | undefined> {
  const store = config.getSessionService();
  // Programs that embed the engine may call their sessions what they like, and keep them themselves.
  if (!store || !isValidSessionId(config.getSessionId())) return undefined;
  try {
    const recorder = createRecorder(config, true);
    await takeOver(config, store, recorder);
    return startRecording(config, recorder);
  } catch (error) {
    // Comes before the other cases, so that a session being closed never carries on as an unsaved
    // conversation.
    if (config.sessionWriterShutdownRequested) throw new SessionWriterShutdownError();
    const isUnavailable = error instanceof SessionWriterUnavailableError;
    // Only a missing writer can be tolerated, and only for a new session outside an editor. Other
    // errors, such as the refusal of an id, go to the caller.
    if (!isUnavailable || !mayGoOnUnsaved(config)) throw error;
    if (error instanceof SessionTranscriptIdentityUnavailableError) {
      // Nobody else knows the id, so there is nobody to be protected from.
      return startRecording(config, createRecorder(config, false));
    }
    debugLogger.error('The session can not be recorded:', error);
    config.warnings.push(`Warning: this conversation is not saved. ${describeCause(error)}`);
    return undefined;
  }
}

async function takeOver(
  config: Config,
  store: SessionService,
  recorder: ChatRecordingService,
): Promise<void> {
  const sessionId = config.getSessionId();
  const transcriptPath = store.getSessionTranscriptPath(sessionId);
  const transcript = new TranscriptCollector(transcriptPath);
  throwIfClosing(config);
  // The lease comes before the reading below, so the data handed to the recorder is read while
  // this process holds the session. The collector goes in as a sink here, and its result goes to
  // `readSession`.
  const lease = await store.acquireSessionWriterLease(sessionId, {
    processKind: getProcessKind(config),
    takeoverPolicy: config.sessionWriterTakeoverPolicy,
    tarnVersion: config.getCliVersion(),
    transcriptSink: transcript,
    isAborted: () => config.sessionWriterShutdownRequested,
  });
  // Set before anything else can fail or wait, so the lease can be found on the config while the
  // recorder doesn't own it yet.
  config.pendingSessionWriterLease = lease;
  try {
    // The shutdown may have been requested during the wait for the lease. This check stands inside
    // the `try`, unlike the first one, because there is now a lease to give back.
    throwIfClosing(config);
    const data = await store.readSession(sessionId, transcript.finish());
    throwIfClosing(config);
    await refuseWrongId(config, store, data);
    // From here to the clearing of the pending lease nothing is awaited, so other code can't run
    // between the handover and the update of the fields.
    recorder.activate(lease, data, readSessionTitleInfoFromFileSync(transcriptPath));
    if (data) {
      config.resumedSessionData = data;
      // `prepareGoalRuntime` looks for this object to decide whether restored work has to wait for
      // activation. It is made only when a saved session was read, and an existing one is kept.
      config.sessionRestoreRuntime ??= {};
    }
    config.pendingSessionWriterLease = undefined;
  } catch (error) {
    await letGo(config, lease);
    throw error;
  }
}

/** Everything that ends the process also gives the session free. */
function startRecording(config: Config, recorder: ChatRecordingService): ChatRecordingService {
  config.chatRecordingService = recorder;
  // Needs the recorder to be set already. If the goals aren't prepared yet, this does nothing, and
  // `prepareGoalRuntime` starts the restore itself when it finds the recorder.
  startPendingGoalRestore(config);
  const unregister = registerCleanup(() => settleChatRecording(config, { finalize: true }));
  // What is released here is the registration: once the config lets go of its resources, the exit
  // hook goes too.
  config.addOwnedResource({ name: 'the end of the recording', release: unregister });
  const sourceType = config.getSessionSourceType();
  // Not awaited, so the start of the recording doesn't wait for this entry.
  if (sourceType) void recorder.recordSessionSource(sourceType, config.getSessionSourceId());
  return recorder;
}

function createRecorder(config: Config, writerLeaseRequired: boolean): ChatRecordingService {
  return new ChatRecordingService(config, {
    writerLeaseRequired,
    onWriteFailure: failure => notifyChatRecordingFailure(config, failure),
    // Nobody looks for the one question of a script again.
    ...((config.isInteractive() || config.getExperimentalZedIntegration()) && {
      proposeTitle: ({ signal }) => proposeTitle(config, signal),
    }),
  });
}

async function proposeTitle(config: Config, signal: AbortSignal): Promise<string | undefined> {
  // Loaded when a title is first asked for, so sessions that never need one don't pay for the
  // module.
  const { proposeSessionTitle } = await import('../../core/sideRequests/sessionTitle.ts');
  const proposal = await proposeSessionTitle(config, signal);
  return proposal.ok ? proposal.title : undefined;
}

/** Only a session that is new to everybody. An editor or a daemon relies on the transcript. */
function mayGoOnUnsaved(config: Config): boolean {
  // An id that was chosen or resumed doesn't count as new, even if nothing was found under it; its
  // failure is thrown instead.
  const isNew = config.sessionOrigin === 'new' && !config.getResumedSessionData();
  return isNew && !config.getExperimentalZedIntegration();
}

async function refuseWrongId(
  config: Config,
  store: SessionService,
  data: ResumedSessionData | undefined,
): Promise<void> {
  // Runs after the lease is held and before the recorder is activated, so a refused id gets no
  // recorder. A new session skips the lookup.
  if (config.sessionOrigin === 'new') return;
  const sessionId = config.getSessionId();
  const location = await store.getSessionLocation(sessionId);
  // A second transcript beside the archived one would keep both from being opened.
  if (location === 'archived') throw new FatalConfigError(`The session ${sessionId} is archived.`);
  if (location === 'conflict') {
    const conflict = { candidateSessionId: sessionId };
    throw new FatalConfigError(new SessionIdCaseConflictError(sessionId, conflict).message);
  }
  if (config.sessionOrigin === 'resumed' && !data) {
    // Looked up only to word the message: the session is refused either way, but the user learns
    // which folder to go to.
    const folder = await store.findFolderOfSession(sessionId);
    throw new FatalConfigError(
      folder === undefined
        ? `There is no saved session ${sessionId} in this folder.`
        : `The session ${sessionId} belongs to another folder. Go on with it there: cd ${quoteForShell(folder)} && tarn --resume ${sessionId}`,
    );
  }
  if (config.sessionOrigin === 'chosen' && data) {
    throw new FatalConfigError(
      `There is a session ${sessionId} already. Go on with it: tarn --resume ${sessionId}`,
    );
  }
}

function throwIfClosing(config: Config): void {
  if (config.sessionWriterShutdownRequested) throw new SessionWriterShutdownError();
}

/**
 * A failed release is logged and not thrown, so the caller still sees the error that stopped the
 * takeover. The two fields are then left as they are, since they are cleared only after a release
 * that worked.
 */
async function letGo(config: Config, lease: SessionWriterLease): Promise<void> {
  try {
    await startPendingSessionWriterRelease(config, lease);
    config.pendingSessionWriterLease = undefined;
    config.pendingSessionWriterRelease = undefined;
  } catch (error) {
    debugLogger.warn('The lock of the session was left behind:', error);
  }
}

function getProcessKind(config: Config): 'acp' | 'interactive' | 'unknown' {
  // The editor integration is asked first, so it gives 'acp' even when the config is also
  // interactive.
  if (config.getExperimentalZedIntegration()) return 'acp';
  return config.isInteractive() ? 'interactive' : 'unknown';
}

/** The error itself only says that nobody could tell; what lies behind it names file and reason. */
function describeCause(error: SessionWriterUnavailableError): string {
  return getErrorMessage(error.cause ?? error);
}
