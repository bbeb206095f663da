import {
  type DaemonEventEnvelope,
  SESSION_EVENTS,
  STREAM_FRAMES,
} from '@tarn-code/acp-bridge/events/eventTypes';
import { readText } from '@tarn-code/core/utils/json/members';
import type { ContentBlock } from '../answers/prompts.ts';
import type { RestoreSessionRequest } from '../answers/sessions.ts';
import { createUuid } from '../clientId.ts';
import type { DaemonClient } from '../daemonClient.ts';
import { DaemonHttpError } from '../daemonClientErrors.ts';
import { forgetSeenEvents } from '../events/deviceFlowState.ts';
import { normalizeDaemonEvent } from '../events/normalizeDaemonEvent.ts';
import type { DaemonUiEvent } from '../events/uiEvents.ts';
import { withdrawPrompt } from '../prompts/turnWaiter.ts';
import { waitFor } from '../stream/abortSignals.ts';
import { delayBeforeRetry, isPassingFailure } from '../stream/reconnecting.ts';
import {
  nextBlockChangeSummary,
  type TranscriptChangeSummary,
} from '../transcript/changeSummary.ts';
import { selectTranscriptBlocksOrderedByEventId } from '../transcript/eventOrder.ts';
import { reduceDaemonTranscriptEvents } from '../transcript/reducer.ts';
import {
  createDaemonTranscriptState,
  type DaemonTranscriptBlock,
  type DaemonTranscriptState,
} from '../transcript/transcriptState.ts';
import { isSessionAttachmentReference } from './attachmentHydration.ts';
import { DaemonSessionClient } from './daemonSessionClient.ts';
import {
  chooseOption,
  NO_FACTS,
  readFirstFacts,
  reduceSessionFacts,
  type SessionFacts,
} from './sessionFacts.ts';
import { dropToldWords, type SentWords, showWords } from './wordsOnTheirWay.ts';

/** "ended" says that the session is gone; "asleep" that it opens again when the user goes on. */
export type ViewConnection = 'open' | 'lost' | 'paused' | 'asleep' | 'ended';

export interface SessionViewOptions extends RestoreSessionRequest {
  clientId?: string;
}

/** A session for a screen: what to draw, how it stands, and what the user can do. */
export class SessionView {
  /** Older pages that were read back, oldest first. */
  earlier: readonly DaemonTranscriptBlock[] = [];
  facts: SessionFacts = NO_FACTS;
  connection: ViewConnection = 'lost';
  changes: TranscriptChangeSummary = {
    source: 'session',
    revision: 0,
    tailAppendBarrierRevision: 0,
  };
  private session: DaemonSessionClient;
  private told: DaemonTranscriptState = createDaemonTranscriptState();
  private shown: DaemonTranscriptState = this.told;
  private words: readonly SentWords[] = [];
  private queue: DaemonUiEvent[] = [];
  private flushTimer: ReturnType<typeof setTimeout> | undefined;
  private following: AbortController | undefined;
  /** A session has one stream at a time, so the next waits for the end of the last. */
  private followed: Promise<void> = Promise.resolve();
  private reloading: Promise<void> | undefined;
  private followedSession: DaemonSessionClient | undefined;
  private earlierCursor: { beforeRecordId?: string; cursor?: string } | undefined;
  readonly client: DaemonClient;
  private readonly options: SessionViewOptions;
  private readonly listeners = new Set<() => void>();

  private constructor(session: DaemonSessionClient, options: SessionViewOptions) {
    this.client = session.client;
    this.session = session;
    this.options = options;
  }

  static async open(
    client: DaemonClient,
    sessionId: string,
    options: SessionViewOptions = {},
  ): Promise<SessionView> {
    const { clientId, ...request } = options;
    for (let failures = 0; ; failures++) {
      try {
        const session = await DaemonSessionClient.load(client, sessionId, request, clientId);
        const view = new SessionView(session, options);
        view.begin(session);
        return view;
      } catch (error) {
        // Another tab, or this one before its reload, has asked for the same a moment ago.
        const isBusy = error instanceof DaemonHttpError && error.code === 'restore_in_progress';
        if (!isBusy || failures === MAX_BUSY_TRIES) throw error;
        // It mostly takes less time than the daemon asks for.
        await waitFor(delayBeforeRetry(failures));
      }
    }
  }

  get sessionId(): string {
    return this.session.sessionId;
  }

  get workspaceCwd(): string {
    return this.session.workspaceCwd;
  }

  /** The name under which the daemon knows this view. */
  get clientId(): string | undefined {
    return this.session.clientId;
  }

  get state(): DaemonTranscriptState {
    return this.shown;
  }

  /** What to draw, in its order. */
  get blocks(): readonly DaemonTranscriptBlock[] {
    return selectTranscriptBlocksOrderedByEventId(this.shown);
  }

  /** What was sent without an answer; it belongs into the prompt box until it is told or sent again. */
  get unanswered(): readonly SentWords[] {
    return this.words.filter(({ isUnanswered }) => isUnanswered);
  }

  /** Gives what ends the listening. */
  onChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /**
   * Begins a turn, or joins the one that runs. The words are shown at once, with `shown` in the place of files that
   * the daemon has already.
   */
  async send(
    text: string,
    content: readonly ContentBlock[] = [],
    shown: readonly ContentBlock[] = content,
  ): Promise<void> {
    if (this.connection === 'asleep') await this.reload();
    const id = createUuid();
    this.words = [
      ...this.words.filter(each => !(each.isUnanswered && each.text === text)),
      { id, text, content: shown, isUnanswered: false },
    ];
    this.show();
    try {
      if (this.facts.isWorking) {
        await this.session.enqueueMidTurnMessage(text, { messageId: id, content });
      } else {
        const prompt = [...(text ? [{ type: 'text', text }] : []), ...content];
        await this.session.submitPrompt({ prompt, promptId: id }, AbortSignal.timeout(ANSWER_MS));
      }
    } catch (error) {
      const isRefused = error instanceof DaemonHttpError && !isPassingFailure(error);
      this.words = this.words.flatMap(each => {
        if (each.id !== id) return each;
        return isRefused ? [] : { ...each, isUnanswered: true };
      });
      this.show();
      throw error;
    }
  }

  /** Gives the daemon a file, and what stands for it in a message. */
  async upload(file: File): Promise<ContentBlock> {
    const mimeType = file.type || 'application/octet-stream';
    const reference = await this.session.uploadAttachment(file, file.name, mimeType);
    if (isSessionAttachmentReference(reference)) return { ...reference };
    throw new Error('The daemon has not said how it keeps the file.');
  }

  /** Takes back a prompt that waits, or ends its turn. */
  withdraw(promptId: string): Promise<void> {
    const { sessionId, clientId } = this.session;
    return withdrawPrompt(this.client, { sessionId, promptId, clientId });
  }

  /** Ends the turn that runs. */
  cancel(): Promise<void> {
    return this.session.cancel();
  }

  /**
   * False when another client has answered before. Without an option the question is withdrawn. Where the agent has
   * asked for answers, they go by the place of their question: "0", "1".
   */
  vote(
    requestId: string,
    optionId?: string,
    answers?: Readonly<Record<string, string>>,
  ): Promise<boolean> {
    const outcome =
      optionId === undefined
        ? ({ outcome: 'cancelled' } as const)
        : ({ outcome: 'selected', optionId } as const);
    return this.session.respondToSessionPermission(requestId, {
      outcome,
      ...(answers && { answers }),
    });
  }

  /** Mode, model or effort: one of `facts.configOptions`. */
  async choose(optionId: string, value: string): Promise<void> {
    const { client, session } = this;
    const { sessionId, clientId } = session;
    if (optionId === 'mode') await client.setSessionApprovalMode(sessionId, value, clientId);
    else if (optionId === 'model') await client.setSessionModel(sessionId, value, clientId);
    else await client.setSessionConfigOption(sessionId, optionId, value, { clientId });
    this.facts = chooseOption(this.facts, optionId, value);
    this.announce();
  }

  get hasEarlier(): boolean {
    return this.earlierCursor !== undefined;
  }

  /** Reads one more page of what was said before. */
  async loadEarlier(): Promise<void> {
    const place = this.earlierCursor;
    if (!place) return;
    const options =
      place.cursor === undefined ? { ...place, direction: 'backward' as const } : place;
    const page = await this.session.getTranscriptPage(options);
    if (this.earlierCursor !== place) return;
    const { blocks } = reduceDaemonTranscriptEvents(
      createDaemonTranscriptState(),
      page.events.flatMap(event => normalizeDaemonEvent(event)),
    );
    // Ids are counted for each state, and these stand beside those of the others.
    const prefix = `earlier${this.earlier.length}`;
    this.earlier = [
      ...blocks.map(block => ({ ...block, id: `${prefix}:${block.id}` })),
      ...this.earlier,
    ];
    this.earlierCursor = page.nextCursor === undefined ? undefined : { cursor: page.nextCursor };
    this.announce();
  }

  /** The reader is back at the end, where these pages only take memory. */
  dropEarlier(): void {
    if (this.earlier.length === 0) return;
    this.earlier = [];
    this.findEarlier();
    this.announce();
  }

  /** Gives up the connection for as long as nobody looks. */
  pause(): void {
    if (this.connection !== 'open' && this.connection !== 'lost') return;
    this.stopFollowing();
    this.setConnection('paused');
  }

  /** Goes on behind the last event. */
  resume(): void {
    if (this.connection !== 'paused') return;
    this.setConnection('lost');
    this.startFollowing(this.session);
  }

  /** Leaves the session, which goes on without this view. */
  async close(): Promise<void> {
    this.stopFollowing();
    this.listeners.clear();
    this.connection = 'ended';
    await this.session.detach().catch(() => {});
  }

  private begin(session: DaemonSessionClient): void {
    this.session = session;
    const { compactedReplay, liveJournal } = session.replaySnapshot;
    const events = [...compactedReplay, ...liveJournal].flatMap(event =>
      normalizeDaemonEvent(event),
    );
    const isTruncated = compactedReplay[0]?.type === STREAM_FRAMES.historyTruncated;
    const empty = createDaemonTranscriptState();
    this.told = reduceDaemonTranscriptEvents(
      { ...empty, isHistoryPartial: session.historyHasMore || isTruncated },
      events,
    );
    const first = readFirstFacts(session.session, session.state);
    const signIns = forgetSeenEvents(this.facts.signIns);
    const facts = events.reduce(reduceSessionFacts, { ...first, signIns });
    this.facts = { ...facts, isWorking: session.hasActivePrompt };
    for (const event of events) this.words = dropToldWords(this.words, event, session.clientId);
    this.earlier = [];
    this.findEarlier(
      readText(compactedReplay[0]?.data, 'recordId') ?? session.historyAnchorRecordId,
    );
    this.show();
    this.startFollowing(session);
  }

  /** From where older pages are read, if there are any. */
  private findEarlier(anchor?: string): void {
    const first = this.told.blocks.find(({ sourceRecordIds }) => sourceRecordIds?.length);
    const beforeRecordId = first?.sourceRecordIds?.[0] ?? anchor;
    this.earlierCursor =
      this.told.isHistoryPartial && beforeRecordId !== undefined ? { beforeRecordId } : undefined;
  }

  private startFollowing(session: DaemonSessionClient): void {
    this.stopFollowing();
    const following = new AbortController();
    this.following = following;
    const last = session === this.followedSession ? this.followed : undefined;
    this.followedSession = session;
    this.followed = (last ?? Promise.resolve()).then(() => this.follow(session, following.signal));
  }

  private async follow(session: DaemonSessionClient, signal: AbortSignal): Promise<void> {
    const onConnection = (isConnected: boolean) =>
      this.setConnection(isConnected ? 'open' : 'lost');
    try {
      for await (const event of session.events({ signal, snapshot: true, onConnection })) {
        if (signal.aborted) return;
        if (event.type === STREAM_FRAMES.stateResyncRequired) {
          // What stands there stays until all of it was read anew.
          await this.reload(signal);
          return;
        }
        if (event.type === SESSION_EVENTS.closed) {
          this.flush();
          const reason = readText(event.data, 'reason') ?? '';
          this.setConnection(REASONS_TO_SLEEP.has(reason) ? 'asleep' : 'ended');
          return;
        }
        this.receive(event);
      }
    } catch {
      // It has ended for good: a wrong token, for example. The next request says why.
      if (!signal.aborted) this.setConnection('ended');
    }
  }

  /** Opens the session again, as often as it takes while the signal lets it. */
  private async reload(signal?: AbortSignal): Promise<void> {
    const { clientId, ...request } = this.options;
    // Joining once more would count this client twice. Where it was forgotten, its next request joins again.
    const joinAs = this.connection === 'asleep' ? clientId : undefined;
    for (let failures = 0; ; failures++) {
      try {
        const { client, sessionId } = this;
        const session = await DaemonSessionClient.load(client, sessionId, request, joinAs);
        if (signal?.aborted) return;
        if (clientId !== undefined) session.session.clientId = clientId;
        this.queue = [];
        this.begin(session);
        return;
      } catch (error) {
        if (!signal || signal.aborted || !isPassingFailure(error)) throw error;
        this.setConnection('lost');
        await waitFor(delayBeforeRetry(failures, error), signal);
      }
    }
  }

  /** Events that come close together are drawn together. */
  private receive(event: DaemonEventEnvelope): void {
    this.queue.push(...normalizeDaemonEvent(event));
    this.flushTimer ??= setTimeout(() => this.flush(), FRAME_MS);
  }

  private flush(): void {
    clearTimeout(this.flushTimer);
    this.flushTimer = undefined;
    const events = this.queue;
    if (events.length === 0) return;
    this.queue = [];
    this.facts = events.reduce(reduceSessionFacts, this.facts);
    for (const event of events) {
      this.words = dropToldWords(this.words, event, this.session.clientId);
    }
    this.told = reduceDaemonTranscriptEvents(this.told, events);
    this.show(events);
    // It went back to before what this view knows, so all of it is read anew. Events may come meanwhile.
    if (this.told.awaitingResync) {
      this.reloading ??= this.reload(this.following?.signal)
        .catch(() => {})
        .finally(() => {
          this.reloading = undefined;
        });
    }
  }

  /** `events` are those that have led here; without them, anything may have changed. */
  private show(events?: readonly DaemonUiEvent[]): void {
    const previous = this.shown;
    this.shown = showWords(this.told, this.words);
    this.changes = nextBlockChangeSummary(this.changes, previous, this.shown, events ?? [LOCAL]);
    this.announce();
  }

  private setConnection(connection: ViewConnection): void {
    if (this.connection === connection) return;
    this.connection = connection;
    this.announce();
  }

  private announce(): void {
    for (const listener of [...this.listeners]) listener();
  }

  private stopFollowing(): void {
    this.flush();
    this.following?.abort();
    this.following = undefined;
  }
}

/** The daemon has closed the session to save memory, or its project has changed. */
const REASONS_TO_SLEEP: ReadonlySet<string> = new Set([
  'idle_timeout',
  'last_client_detached',
  'workspace_changed',
]);
const MAX_BUSY_TRIES = 5;
const FRAME_MS = 16;
const ANSWER_MS = 30_000;
/** Stands for a change that no event has made. */
const LOCAL: DaemonUiEvent = { type: 'session.fact', fact: 'local', data: undefined };
