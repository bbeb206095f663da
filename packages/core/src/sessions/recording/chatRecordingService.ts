import type {
  AssistantTurnRecord,
  GoalContext,
  PromptPayload,
} from '../../engine/chat/chatTypes.ts';
import type { Part } from '../../engine/content/contentTypes.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { SessionWriterLease } from '../lock/sessionWriterLease.ts';
import type { ChatRecord, ResumedSessionData } from '../records/chatRecord.ts';
import type {
  RecordPayloads,
  RecordSubtype,
  SessionModelPayload,
  TitleSource,
} from '../records/recordKinds.ts';
import type { SessionTitleInfo } from '../store/titleTail.ts';
import { ActiveBranch } from './activeBranch.ts';
import { AutomaticTitle, type TitleProposer } from './automaticTitle.ts';
import { type FailureListener, tellOfFailure } from './recordingFailures.ts';
import { type AppendOptions, type RecordingSession, RecordWriters } from './recordWriters.ts';
import {
  readSessionMetadata,
  SessionMetadata,
  type SessionMetadataState,
  type TitleRecordedCallback,
} from './sessionMetadata.ts';
import { type RecorderState, WriteQueue } from './writeQueue.ts';
import { findWrittenLines } from './writtenLines.ts';

/** What the recorder reads of the session's `Config`. */
export interface RecorderConfig extends RecordingSession {
  getTranscriptPath(): string;
  getResumedSessionData(): ResumedSessionData | undefined;
  getSessionService():
    | { loadSession(sessionId: string): Promise<ResumedSessionData | undefined> }
    | undefined;
}

export interface RecorderOptions {
  /** Told once. From then on nothing is saved, unless `onSavedAgain` is called. */
  onWriteFailure?: FailureListener;
  /** Told when all that was missing is on the disk. */
  onSavedAgain?: () => void;
  writerLeaseRequired?: boolean;
  /** New turns may begin when the disk takes no more. */
  mayGoOnUnsaved?: boolean;
  /** Used instead of the session's resumed data. */
  restoreState?: SessionRestoreState;
  /** Asked once for each session that has no title after its second answer. */
  proposeTitle?: TitleProposer;
}

/** What a recorder needs to know of a transcript, without its records. */
export interface SessionRestoreState extends SessionMetadataState {
  lastCompletedUuid: string | null;
  turnParentUuids: ReadonlyArray<string | null>;
}

interface HeldAppend {
  record: ChatRecord;
  options: AppendOptions;
  settle?: { resolve: () => void; reject: (error: unknown) => void };
}

interface UnsavedRecord {
  json: string;
  options: AppendOptions;
  /** Who has waited for it was told that it is not saved. */
  isStrict: boolean;
}

interface RecordedBranchPoint {
  assistantRecordUuid: string;
  checkpointUuid: string | null;
}

const NO_CONVERSATION: ReadonlySet<RecordSubtype> = new Set([
  'slash_command',
  'ui_telemetry',
  'attribution_snapshot',
] as const);

/** Writes down one session while it happens. A session has one recorder, and a transcript one writer. */
export class ChatRecordingService extends RecordWriters {
  protected override readonly session: RecorderConfig;
  private readonly isLeaseRequired: boolean;
  private readonly queue: WriteQueue;
  private readonly branch = new ActiveBranch();
  /** How often the conversation has gone back: records that build on earlier ones begin anew then. */
  timesRewound = 0;
  private readonly metadata: SessionMetadata;
  private readonly options: RecorderOptions;
  /** What is not on the disk, in its order. */
  private unsaved: UnsavedRecord[] = [];
  private savingRest: Promise<void> | undefined;
  private readonly automaticTitle: AutomaticTitle;
  /** While the conversation is being rewound, new records wait here for their parent. */
  private topologyFence: HeldAppend[] | undefined;
  /** What came before anything else, and alone makes no session that a user would look for. */
  private earlyEvents: ChatRecord[] = [];
  /** Settles when nothing waits there any more. */
  private rewinding: Promise<unknown> = Promise.resolve();
  private goalTurnSpend: { turnId: string; tokens: number } | undefined;
  private branchPoint: RecordedBranchPoint | undefined;

  constructor(session: RecorderConfig, options: RecorderOptions = {}) {
    super();
    this.session = session;
    this.options = options;
    this.isLeaseRequired = options.writerLeaseRequired ?? true;
    this.queue = new WriteQueue({
      getSessionId: () => session.getSessionId(),
      getTranscriptPath: () => session.getTranscriptPath(),
      isLeaseRequired: this.isLeaseRequired,
      mayGoOnUnsaved: options.mayGoOnUnsaved,
      onFailure: error => this.reportWriteFailure(error),
    });
    this.metadata = new SessionMetadata({
      append: (record, how) => this.appendRecord(record, how),
      appendStrict: record => this.appendRecordStrict(record),
      create: (subtype, payload) => this.createSystemRecord(subtype, payload),
      hasFailedWith: error => this.queue.hasFailedWith(error),
      getSessionId: () => session.getSessionId(),
    });
    this.automaticTitle = new AutomaticTitle(options.proposeTitle, {
      wantsTitle: () => !this.metadata.getTitle() && this.queue.canWrite(),
      giveTitle: title => this.persistCustomTitle(title, 'auto'),
    });
    const resumed = session.getResumedSessionData();
    if (!this.isLeaseRequired) this.restore(resumed, {}, options.restoreState);
    else this.branch.restore((options.restoreState ?? resumed)?.lastCompletedUuid ?? null);
  }

  // Life

  get state(): RecorderState {
    return this.queue.state;
  }

  /** Whether what comes next is written down. */
  get isSaving(): boolean {
    return this.queue.canWrite();
  }

  /** Begins to write, behind what the session holds already. */
  activate(
    lease: SessionWriterLease,
    sessionData?: ResumedSessionData,
    titleInfo: SessionTitleInfo = {},
    restoreState?: SessionRestoreState,
  ): void {
    this.queue.activate(lease);
    this.restore(sessionData, titleInfo, restoreState);
  }

  /** Keeps everything until the session can be written to, for which each turn tries once. */
  postpone(error: unknown, getLease: () => Promise<SessionWriterLease>): void {
    this.queue.postpone(error, getLease);
  }

  /** Fails when a new turn could not be recorded. Once a full disk has room again, it can. */
  async assertCanStartTurn(): Promise<void> {
    if (this.queue.mayGoOnLater()) {
      this.savingRest ??= this.saveRest().finally(() => {
        this.savingRest = undefined;
      });
    }
    await this.savingRest;
    return this.queue.assertCanStartTurn();
  }

  private async saveRest(): Promise<void> {
    // What was queued before the failure has to fail first, or it would come twice.
    await this.queue.flush().catch(() => {});
    if (!(await this.queue.hasLeaseByNow())) return;
    const path = this.session.getTranscriptPath();
    const written = findWrittenLines(
      path,
      this.unsaved.map(({ json }) => json),
    );
    const rest = this.unsaved;
    this.unsaved = [];
    this.branch.returnToPersisted();
    this.queue.goOn();
    for (const { json, options, isStrict } of rest) {
      const record: ChatRecord = JSON.parse(json);
      if (written.has(json)) this.noteWritten(record, options);
      else if (!isStrict) this.appendRecord({ ...record, parentUuid: this.getHead() }, options);
    }
    await this.queue.flush().then(this.options.onSavedAgain, () => {});
  }

  /** Runs while no write is under way, and only if the transcript is certainly this session's own. */
  runWithWriteBarrier<Result>(operation: () => Promise<Result>): Promise<Result> {
    return this.queue.runWithBarrier(operation);
  }

  override async flush(): Promise<void> {
    this.recordWaitingBackups();
    await this.rewinding;
    await this.queue.flush();
  }

  beginClose(options?: { handoff?: boolean }): void {
    this.recordWaitingBackups();
    this.queue.beginClose(options);
  }

  /** The conversation is to go on from here, whatever the end of this session still brings about. */
  stop(): void {
    this.queue.stop();
  }

  /** Writes what is left and gives the session free, or hands it over. */
  close(options?: { handoff?: boolean }): Promise<void> {
    this.recordWaitingBackups();
    this.automaticTitle.abort();
    if (!this.topologyFence) return this.queue.close(options);
    return this.rewinding.then(() => this.queue.close(options));
  }

  /** Holds back all records until the file is at its new place, where `adopt` goes on with it. */
  moveTranscript(
    move: (adopt: (newPath: string) => Promise<void>) => Promise<void>,
  ): Promise<void> {
    return this.queue.moveTranscript(move);
  }

  /** For the end of a session. Call `flush` or `close` afterwards. */
  finalize(): void {
    this.automaticTitle.abort();
    this.metadata.finalize();
  }

  // Appending

  override appendRecord(record: ChatRecord, options: AppendOptions = {}): void {
    if (!this.queue.canWrite()) {
      if (!this.queue.mayGoOnLater()) return;
      this.unsaved.push({ json: JSON.stringify(record), options, isStrict: false });
    } else if (this.topologyFence) this.topologyFence.push({ record, options });
    // Listeners for failures have been told in another way.
    else this.append(record, options).catch(() => {});
  }

  override async appendRecordStrict(
    record: ChatRecord,
    options: AppendOptions = {},
  ): Promise<void> {
    this.queue.assertCanWrite();
    const fence = this.topologyFence;
    if (!fence) return this.append(record, options, true);
    return new Promise((resolve, reject) => {
      fence.push({ record, options, settle: { resolve, reject } });
    });
  }

  private append(record: ChatRecord, options: AppendOptions, isStrict = false): Promise<void> {
    const { updateActiveTail = true } = options;
    const early = this.earlyEvents;
    if (early.length > 0) {
      this.earlyEvents = [];
      for (const event of early) this.appendRecord({ ...event, parentUuid: this.getHead() });
      return this.append({ ...record, parentUuid: this.getHead() }, options, isStrict);
    }
    this.queue.ensureFile();
    // Now and not when it is written: the parts belong to a history that may change.
    const json = JSON.stringify(record);
    if (updateActiveTail) this.branch.add(record);
    this.unsaved.push({ json, options, isStrict });
    const turns = this.branch.turnParentUuids.length;
    const written = this.queue.write(json, () => {
      this.unsaved.shift();
      if (updateActiveTail) this.branch.notePersisted(record.uuid, turns);
    });
    this.metadata.noteAppended(record, Buffer.byteLength(json) + 1);
    return written;
  }

  private noteWritten(record: ChatRecord, { updateActiveTail = true }: AppendOptions): void {
    if (!updateActiveTail) return;
    this.branch.add(record);
    this.branch.notePersisted(record.uuid, this.branch.turnParentUuids.length);
  }

  protected override getHead(): string | null {
    return this.branch.lastRecordUuid;
  }

  // The shape of the conversation

  /** The records of the conversation as they are on the disk. */
  async readActiveTranscriptChain(): Promise<readonly ChatRecord[]> {
    await this.flush();
    const sessionId = this.session.getSessionId();
    const data = await this.session.getSessionService()?.loadSession(sessionId);
    if (!data) throw new Error(`Unable to load active transcript for session ${sessionId}`);
    return data.conversation.messages;
  }

  getTurnParentUuids(): ReadonlyArray<string | null> {
    return this.branch.turnParentUuids;
  }

  /**
   * Goes back to where a turn, counted from 0, began. What came since stays in the file as another
   * branch. New records wait meanwhile, and follow behind the new end in the order in which they came.
   */
  rewindToTurn(turnIndex: number): Promise<void> {
    return this.changeBranch(() => this.branch.rewindToTurn(turnIndex));
  }

  /** Goes on with a conversation that was left by a rewind. Takes its records. */
  returnToBranch(records: readonly ChatRecord[]): Promise<void> {
    return this.changeBranch(() => this.branch.rebuild(records));
  }

  private changeBranch(change: () => void): Promise<void> {
    const run = this.rewind(change);
    this.rewinding = Promise.allSettled([this.rewinding, run]);
    return run;
  }

  private async rewind(change: () => void): Promise<void> {
    this.queue.assertCanWrite();
    if (this.topologyFence) throw new Error('The conversation is being changed already.');
    this.recordWaitingBackups();
    const fence: HeldAppend[] = [];
    this.topologyFence = fence;
    this.timesRewound++;
    try {
      await this.queue.flush();
      const { lastRecordUuid, turnParentUuids } = this.branch;
      change();
      // A conversation ends at the newest record of its file. Without this one no reader would know of
      // the rewind if nothing followed.
      const payload = { phase: 'result', rawCommand: '/rewind' };
      const mark = this.createSystemRecord('slash_command', payload);
      await this.append(mark, {}, true).catch((error: unknown) => {
        // On a full disk, the conversation stays as it is. What follows must not be saved behind the rewind.
        this.branch.restore(lastRecordUuid, turnParentUuids);
        throw error;
      });
    } finally {
      this.releaseTopologyFence(fence);
    }
  }

  /** For prompts without an answer that the user has given up. They would be back after a resume. */
  async forgetLastTurns(count: number): Promise<void> {
    if (count > 0) await this.rewindToTurn(this.branch.turnParentUuids.length - count);
  }

  private releaseTopologyFence(fence: HeldAppend[]): void {
    if (this.topologyFence !== fence) return;
    this.topologyFence = undefined;
    for (const { record, options, settle } of fence) {
      const moved = { ...record, parentUuid: this.getHead() };
      if (settle) this.appendRecordStrict(moved, options).then(settle.resolve, settle.reject);
      else this.tryTo('Error saving a held record:', () => this.appendRecord(moved, options));
    }
  }

  /** Marks the turn that has just ended as one from which the session can be forked. */
  recordBranchCheckpoint(): void {
    const turn = this.branch.findCompletedTurn();
    if (!turn) return;
    this.recordEvent('branch_checkpoint', { v: 1, ...turn }, 'Error saving branch checkpoint:');
    const { assistantRecordUuid } = turn;
    this.branchPoint = { assistantRecordUuid, checkpointUuid: this.getHead() };
  }

  /** For a client that may fork the session behind the turn that has just ended. */
  takeBranchPoint(): Readonly<RecordedBranchPoint> | undefined {
    const { branchPoint } = this;
    this.branchPoint = undefined;
    return branchPoint;
  }

  protected override recordEvent<Subtype extends RecordSubtype>(
    subtype: Subtype,
    payload: RecordPayloads[Subtype],
    errorText: string,
  ): void {
    const isEarly = !this.getHead() && this.queue.canWrite() && NO_CONVERSATION.has(subtype);
    if (isEarly) this.earlyEvents.push(this.createSystemRecord(subtype, payload));
    else super.recordEvent(subtype, payload, errorText);
  }

  /**
   * The first record since this was last asked. Asked when the client is told that a turn has ended, it
   * is where the turn began: who has followed it lacks only what is before.
   */
  takeTurnStart(): string | undefined {
    return this.branch.takeSegmentStart();
  }

  // Prompts and answers

  override recordUserMessage(
    message: string | readonly Part[],
    goalContext?: GoalContext,
    payload?: PromptPayload,
    daemonPromptId?: string,
    promptId?: string,
  ): void {
    this.automaticTitle.notePrompt(payload?.displayText);
    super.recordUserMessage(message, goalContext, payload, daemonPromptId, promptId);
  }

  override recordAssistantTurn(turn: AssistantTurnRecord): void {
    super.recordAssistantTurn(turn);
    const { totalTokenCount = 0, cachedContentTokenCount = 0 } = turn.tokens ?? {};
    // What the provider has kept costs next to nothing, and comes with every request.
    const tokens = totalTokenCount - cachedContentTokenCount;
    if (turn.goalContext && Number.isFinite(tokens) && tokens > 0) {
      const { turnId } = turn.goalContext;
      const spent = this.goalTurnSpend?.turnId === turnId ? this.goalTurnSpend.tokens : 0;
      this.goalTurnSpend = { turnId, tokens: spent + tokens };
    }
    this.automaticTitle.noteAnswer();
  }

  /** What the current turn of a goal has cost so far. */
  getGoalTurnSpend(): Readonly<{ turnId: string; tokens: number }> | undefined {
    return this.goalTurnSpend;
  }

  // What is known of the session. These wait, and tell whether it is saved.

  persistCustomTitle(title: string, source?: TitleSource): Promise<boolean> {
    return this.metadata.persistCustomTitle(title, source);
  }

  recordParentSession(parentSessionId: string): Promise<boolean> {
    return this.metadata.recordParentSession(parentSessionId);
  }

  recordSessionSource(sourceType: string, sourceId?: string): Promise<boolean> {
    return this.metadata.recordSessionSource(sourceType, sourceId);
  }

  recordSessionModel(payload: SessionModelPayload): Promise<boolean> {
    return this.metadata.recordSessionModel(payload);
  }

  getCustomTitle(): string | undefined {
    return this.metadata.getTitle()?.customTitle;
  }

  getSessionModel(): Readonly<SessionModelPayload> | undefined {
    return this.metadata.getSessionModel();
  }

  setTitleRecordedCallback(callback: TitleRecordedCallback | undefined): void {
    this.metadata.titleRecordedCallback = callback;
  }

  private restore(
    data: ResumedSessionData | undefined,
    titleInfo: SessionTitleInfo,
    state: SessionRestoreState | undefined,
  ): void {
    if (state) {
      this.branch.restore(state.lastCompletedUuid, state.turnParentUuids);
      this.metadata.restore(state);
    } else {
      const messages = data?.conversation.messages ?? [];
      this.branch.rebuild(messages);
      this.metadata.restore(readSessionMetadata(messages, titleInfo));
    }
  }

  private reportWriteFailure(error: unknown): void {
    this.branch.rollBack();
    // The user knows already, and learns again why his prompt is refused.
    if (this.savingRest) return;
    logger.error('Chat recording failure:', error);
    const sessionId = this.session.getSessionId();
    const { onWriteFailure } = this.options;
    if (onWriteFailure) tellOfFailure(onWriteFailure, { sessionId, error });
  }
}

const logger = createDebugLogger('CHAT_RECORDING');
