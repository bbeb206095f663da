/*
 * Gets a session ready for recording: takes its writer lease, loads what its transcript holds, and
 * ties the recorder to the end of the process. The steps run in a fixed order: build a recorder,
 * acquire the lease, read and check the session, activate the recorder, publish it on the config.
 * The state from writerOf(config) is shared with shutdown, which can ask for an end between any
 * two awaits. If the lease can not be had, a new session may still go on, without a lease or
 * unsaved at first; in other cases the error reaches the caller.
 */
import type { CommitAttributionService } from '../../attribution/commitAttribution.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { registerCleanup } from '../../runtime/exitCleanup.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { FatalConfigError } from '../../utils/errors/fatalErrors.ts';
import { getOwnCommand } from '../../utils/process/ownCommand.ts';
import { quoteForShell } from '../../utils/process/processRunner.ts';
import type { SessionWriterLease } from '../lock/sessionWriterLease.ts';
import {
  SessionTranscriptIdentityUnavailableError,
  SessionWriterUnavailableError,
} from '../lock/writerErrors.ts';
import type { ResumedSessionData } from '../records/chatRecord.ts';
import { restoreOf } from '../resume/restoreState.ts';
import { isValidSessionId } from '../sessionId.ts';
import { SessionIdCaseConflictError } from '../store/sessionErrors.ts';
import { TranscriptCollector } from '../store/sessionLoading.ts';
import type { SessionService } from '../store/sessionService.ts';
import { readSessionTitleInfoFromFileSync } from '../store/titleTail.ts';
import type { TitleProposer } from './automaticTitle.ts';
import {
  ChatRecordingService,
  type RecorderConfig,
  type RecorderOptions,
} from './chatRecordingService.ts';
import { notifyChatRecordingFailure } from './recordingFailures.ts';
import {
  SessionWriterShutdownError,
  startPendingSessionWriterRelease,
  type WritingSession,
  writerOf,
} from './sessionWriter.ts';
import { settleChatRecording } from './settleChatRecording.ts';

/** What recording asks of a session. */
export interface RecordableSession extends RecorderConfig, WritingSession {
  /**
   * Decides which ids are refused: 'resumed' needs a saved session, 'chosen' must not have one,
   * and 'new' is not checked.
   */
  sessionOrigin: 'new' | 'chosen' | 'resumed';
  /** Texts for the user. */
  warnings: string[];
  /**
   * Set during activation, and only when the transcript held something.
   */
  resumedSessionData: ResumedSessionData | undefined;
  chatRecordingService: ChatRecordingService | undefined;
  isInteractive(): boolean;
  getExperimentalZedIntegration(): boolean;
  getSessionSourceType(): string | undefined;
  getSessionSourceId(): string | undefined;
  getSessionService(): SessionService | undefined;
  closeSessionWriter(): Promise<void>;
  getCommitAttributionService(): Pick<CommitAttributionService, 'takeUnsaved'>;
  addOwnedResource(resource: { name: string; release(): void }): void;
}

/** Makes this process the session's only writer and loads what the session holds. */
export function activateChatRecording(
  config: RecordableSession,
  proposeTitle: TitleProposer,
): Promise<ChatRecordingService | undefined> {
  const writer = writerOf(config);
  // The promise is stored, not its result, so callers that arrive while activation is running
  // share one attempt and do not compete for the lease. A failed attempt is not cleared here and
  // is given to later callers too.
  writer.activation ??= activateOnce(config, proposeTitle);
  return writer.activation;
}

async function activateOnce(
  config: RecordableSession,
  proposeTitle: TitleProposer,
): Promise<ChatRecordingService | undefined> {
  const store = config.getSessionService();
  // Programs that embed the engine may call their sessions what they like, and keep them themselves.
  if (!store || !isValidSessionId(config.getSessionId())) return undefined;
  try {
    const recorder = createRecorder(config, proposeTitle);
    await takeOver(config, store, recorder);
    return startRecording(config, recorder);
  } catch (error) {
    // Closing outranks the actual cause: once shutdown is requested, whatever failed is reported
    // as a shutdown.
    if (writerOf(config).shutdownRequested) throw new SessionWriterShutdownError();
    const isUnavailable = error instanceof SessionWriterUnavailableError;
    // Only a missing lease can be lived with. A refused id or a read error ends the activation
    // even for a new session.
    if (!isUnavailable || !mayGoOnUnsaved(config)) throw error;
    if (error instanceof SessionTranscriptIdentityUnavailableError) {
      // No other process knows the id, so no lock is needed.
      return startRecording(
        config,
        createRecorder(config, proposeTitle, { writerLeaseRequired: false }),
      );
    }
    debugLogger.error('The session can not be recorded:', error);
    config.warnings.push(`Warning: this conversation is not saved. ${describeCause(error)}`);
    // A fresh recorder, since the first one was never activated. The option given here replaces
    // the default of createRecorder, so an interactive session may go on unsaved as well.
    const recorder = createRecorder(config, proposeTitle, { mayGoOnUnsaved: true });
    // The recorder gets a function and not a lease, so the lock can be asked for again later.
    recorder.postpone(error.cause ?? error, () => acquireLease(config, store));
    return startRecording(config, recorder);
  }
}

function acquireLease(
  config: RecordableSession,
  store: SessionService,
  transcriptSink?: TranscriptCollector,
): Promise<SessionWriterLease> {
  return store.acquireSessionWriterLease(config.getSessionId(), {
    processKind: getProcessKind(config),
    takeoverPolicy: config.sessionWriterTakeoverPolicy,
    tarnVersion: config.getCliVersion(),
    // A function, so that a shutdown requested while the lease is being waited for is still
    // noticed.
    isAborted: () => writerOf(config).shutdownRequested,
    ...(transcriptSink && { transcriptSink }),
  });
}

async function takeOver(
  config: RecordableSession,
  store: SessionService,
  recorder: ChatRecordingService,
): Promise<void> {
  const sessionId = config.getSessionId();
  const transcriptPath = store.getSessionTranscriptPath(sessionId);
  // Has to exist before the lease is asked for: it is passed along as the sink, and finish() hands
  // what it collected to readSession.
  const transcript = new TranscriptCollector(transcriptPath);
  throwIfClosing(config);
  const lease = await acquireLease(config, store, transcript);
  // Noted before anything else can fail or wait, so that a shutdown from here on finds a lease to
  // release.
  writerOf(config).pendingLease = lease;
  try {
    throwIfClosing(config);
    const data = await store.readSession(sessionId, transcript.finish());
    throwIfClosing(config);
    // Comes before recorder.activate, so a refused id never gets a recorder that could write to
    // it.
    await refuseWrongId(config, store, data);
    recorder.activate(lease, data, readSessionTitleInfoFromFileSync(transcriptPath));
    if (data) {
      config.resumedSessionData = data;
      restoreOf(config).sessionRestoreRuntime ??= {};
    }
    // The recorder holds the lease from here on, and it is no longer pending.
    writerOf(config).pendingLease = undefined;
  } catch (error) {
    // letGo logs its own failure and does not throw, so the caller sees the error that led here.
    await letGo(config, lease);
    throw error;
  }
}

/** Everything that ends the process also gives the session free. */
function startRecording(
  config: RecordableSession,
  recorder: ChatRecordingService,
): ChatRecordingService {
  config.chatRecordingService = recorder;
  const unregister = registerCleanup(() => settleChatRecording(config, { finalize: true }));
  // Takes the exit hook away again when the config releases its resources before the process ends.
  config.addOwnedResource({ name: 'the end of the recording', release: unregister });
  const sourceType = config.getSessionSourceType();
  // Not awaited: the recorder is returned without waiting for the source to be written.
  if (sourceType) void recorder.recordSessionSource(sourceType, config.getSessionSourceId());
  return recorder;
}

function createRecorder(
  config: RecordableSession,
  proposeTitle: TitleProposer,
  options: RecorderOptions = {},
): ChatRecordingService {
  // The options are spread last and so win over the defaults above them.
  return new ChatRecordingService(config, {
    onWriteFailure: failure => notifyChatRecordingFailure(config, failure),
    onSavedAgain: () => void config.warnings.push('All of this conversation is saved again.'),
    // A user at a screen decides by himself. A script has nobody else who could do its work.
    mayGoOnUnsaved: !config.isInteractive() && mayGoOnUnsaved(config),
    // The one question of a script is not looked for again.
    ...((config.isInteractive() || config.getExperimentalZedIntegration()) && { proposeTitle }),
    ...options,
  });
}

/** Only a session that is new to everybody. An editor or a daemon relies on the transcript. */
function mayGoOnUnsaved(config: RecordableSession): boolean {
  // Both are asked, because a session can count as 'new' and still have resumed data.
  const isNew = config.sessionOrigin === 'new' && !config.getResumedSessionData();
  return isNew && !config.getExperimentalZedIntegration();
}

/**
 * Checks the id against what is stored, after the lease is held. 'resumed' with data and 'chosen'
 * without data pass; the opposite pairs are refused, as are archived and conflicting ids whatever
 * the data.
 */
async function refuseWrongId(
  config: RecordableSession,
  store: SessionService,
  data: ResumedSessionData | undefined,
): Promise<void> {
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
    // Looked up only to word the message: a session saved elsewhere gets the command to continue
    // it there.
    const folder = await store.findFolderOfSession(sessionId);
    throw new FatalConfigError(
      folder === undefined
        ? `There is no saved session ${sessionId} in this folder.`
        : `The session ${sessionId} belongs to another folder. Go on with it there: cd ${quoteForShell(folder)} && ${getOwnCommand()} --resume ${sessionId}`,
    );
  }
  if (config.sessionOrigin === 'chosen' && data) {
    throw new FatalConfigError(
      `There is a session ${sessionId} already. Go on with it: ${getOwnCommand()} --resume ${sessionId}`,
    );
  }
}

function throwIfClosing(config: RecordableSession): void {
  if (writerOf(config).shutdownRequested) throw new SessionWriterShutdownError();
}

async function letGo(config: RecordableSession, lease: SessionWriterLease): Promise<void> {
  try {
    await startPendingSessionWriterRelease(config, lease);
    // Cleared only after the release has succeeded. If it fails, both fields stay as they are and
    // the failure is just logged.
    writerOf(config).pendingLease = undefined;
    writerOf(config).pendingRelease = undefined;
  } catch (error) {
    debugLogger.warn('The lock of the session was left behind:', error);
  }
}

function getProcessKind(config: RecordableSession): 'acp' | 'interactive' | 'unknown' {
  // Asked first, so an editor's session counts as 'acp' even if it is also interactive.
  if (config.getExperimentalZedIntegration()) return 'acp';
  return config.isInteractive() ? 'interactive' : 'unknown';
}

/** The error itself only says that the owner is unknown; what lies behind it names file and reason. */
function describeCause(error: SessionWriterUnavailableError): string {
  return getErrorMessage(error.cause ?? error);
}

const debugLogger = createDebugLogger('CONFIG');
