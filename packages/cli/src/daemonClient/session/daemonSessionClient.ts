import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import type {
  AcceptedPrompt,
  MidTurnMessages,
  PendingPrompt,
  PermissionVote,
  PromptRequest,
  TurnResult,
} from '../answers/prompts.ts';
import type { DaemonRecord } from '../answers/readAnswer.ts';
import {
  type CreateSessionRequest,
  type DaemonSession,
  RESTORE_FIELDS,
  type RestoredDaemonSession,
  type RestoreSessionRequest,
  type TranscriptPage,
} from '../answers/sessions.ts';
import type { DaemonClient } from '../daemonClient.ts';
import { isNonBlockingAccepted } from '../prompts/promptRequests.ts';
import { followTurn, submitAndWait, type TurnWait, withdrawPrompt } from '../prompts/turnWaiter.ts';
import type { TranscriptPageOptions } from '../queryStrings.ts';
import type { BinaryData, CallOptions } from '../routes/route.ts';
import type { MidTurnMessageOptions } from '../routes/sessionRoutes.ts';
import { closableSequence } from '../stream/closableSequence.ts';
import { normalizePendingPromptLimit } from '../transport/promptSlots.ts';
import { AttachmentHydration } from './attachmentHydration.ts';
import { ClientIdRecovery } from './clientIdRecovery.ts';
import {
  type EventCursor,
  iterateEvents,
  type SessionEventOptions,
  type SubscriptionHost,
} from './eventSubscription.ts';
import { PendingTurns } from './pendingTurns.ts';

export interface DaemonSessionClientOptions {
  client: DaemonClient;
  session: DaemonSession;
  state?: DaemonRecord | undefined;
  hasActivePrompt?: boolean | undefined;
  historyHasMore?: boolean | undefined;
  historyAnchorRecordId?: string | undefined;
  replayDegraded?: boolean | undefined;
  replaySnapshot?: ReplaySnapshot | undefined;
  replaySnapshotComplete?: boolean | undefined;
  replayPartial?: boolean | undefined;
  replayError?: unknown;
  lastEventId?: number | undefined;
  eventEpoch?: string | undefined;
  maxPendingPromptsPerSession?: number | null | undefined;
}

/** What was said before: the finished turns in short form, then all events of the one that runs. */
export interface ReplaySnapshot {
  compactedReplay: DaemonEventEnvelope[];
  liveJournal: DaemonEventEnvelope[];
}

/** By which request the session comes back when the daemon doesn't have it any more. */
export type RestoreStrategy = { kind: 'standalone' } | { kind: 'workspace'; workspaceCwd: string };

/** One session of a daemon, as one client drives it. */
export class DaemonSessionClient {
  readonly client: DaemonClient;
  readonly session: DaemonSession;
  readonly restoreStrategy: RestoreStrategy;
  readonly state: DaemonRecord;
  /** When this client joined, a turn was running. */
  readonly hasActivePrompt: boolean;
  /** There is more than the snapshot: `getTranscriptPage` reads it. */
  readonly historyHasMore: boolean;
  readonly historyAnchorRecordId: string | undefined;
  readonly replayDegraded: boolean;
  replaySnapshot: ReplaySnapshot;
  readonly replaySnapshotComplete: boolean;
  readonly replayPartial: boolean;
  readonly replayError: unknown;
  readonly promptLimit: number;
  private readonly cursor: EventCursor;
  private subscriptionActive = false;
  private readonly _pendingPrompts = new PendingTurns();
  private readonly attachments: AttachmentHydration;
  private readonly recovery: ClientIdRecovery<RestoredDaemonSession>;

  constructor(options: DaemonSessionClientOptions) {
    const { client, session } = options;
    this.client = client;
    this.session = { ...session };
    this.restoreStrategy = chooseRestoreStrategy(session);
    this.state = { ...options.state };
    this.hasActivePrompt = options.hasActivePrompt ?? false;
    this.historyHasMore = options.historyHasMore ?? false;
    this.historyAnchorRecordId = options.historyAnchorRecordId;
    this.replayDegraded = options.replayDegraded ?? false;
    this.replaySnapshot = options.replaySnapshot ?? { compactedReplay: [], liveJournal: [] };
    this.replaySnapshotComplete = options.replaySnapshotComplete ?? false;
    this.replayPartial = options.replayPartial ?? false;
    this.replayError = options.replayError;
    this.promptLimit =
      options.maxPendingPromptsPerSession === undefined
        ? client.maxPendingPromptsPerSession
        : normalizePendingPromptLimit(options.maxPendingPromptsPerSession);
    this.cursor = {
      lastSeenEventId: validateLastEventId(options.lastEventId),
      lastSeenEpoch: options.eventEpoch,
    };
    this.attachments = new AttachmentHydration(attachmentId =>
      this.ask((_client, id, own) => client.readSessionAttachment(id, attachmentId, own)),
    );
    this.recovery = new ClientIdRecovery(() => this.joinAgain());
  }

  /** Begins a session, or joins one that fits the request. */
  static async createOrAttach(
    client: DaemonClient,
    request: CreateSessionRequest = {},
    clientId?: string,
  ): Promise<DaemonSessionClient> {
    const session = await client.createOrAttachSession(request, clientId);
    // What a new session has told of itself is wanted; what others have said before isn't.
    const isFresh = !session.attached || request.modelServiceId || request.approvalMode;
    return new DaemonSessionClient({
      client,
      session,
      hasActivePrompt: session.hasActivePrompt,
      eventEpoch: session.eventEpoch,
      lastEventId: isFresh ? 0 : undefined,
    });
  }

  /** Opens a session with what was said in it, in `replaySnapshot`. */
  static async load(
    client: DaemonClient,
    sessionId: string,
    request: RestoreSessionRequest = {},
    clientId?: string,
  ): Promise<DaemonSessionClient> {
    const answer = await client.loadSession(sessionId, request, clientId);
    const loaded = createRestoredClient(client, answer, true);
    await loaded.hydrateReplaySnapshot();
    return loaded;
  }

  /** Opens a session whose conversation the caller knows. */
  static async resume(
    client: DaemonClient,
    sessionId: string,
    request: RestoreSessionRequest = {},
    clientId?: string,
  ): Promise<DaemonSessionClient> {
    const answer = await client.resumeSession(sessionId, request, clientId);
    return createRestoredClient(client, answer, false);
  }

  /** Opens a session without a project. */
  static async loadStandalone(
    client: DaemonClient,
    sessionId: string,
    request: RestoreSessionRequest = {},
    clientId?: string,
  ): Promise<DaemonSessionClient> {
    const answer = await client.loadStandaloneSession(sessionId, request, clientId);
    const loaded = createRestoredClient(client, answer, true);
    await loaded.hydrateReplaySnapshot();
    return loaded;
  }

  get sessionId(): string {
    return this.session.sessionId;
  }

  get workspaceCwd(): string {
    return this.session.workspaceCwd;
  }

  /** The name under which the daemon knows this client. */
  get clientId(): string | undefined {
    return this.session.clientId;
  }

  /** The last event that was seen. */
  get lastEventId(): number | undefined {
    return this.cursor.lastSeenEventId;
  }

  // Events

  /**
   * What happens in the session, for as long as it lives; lost connections are made again. There can be one such
   * sequence at a time, and its reader must not wait for the end of a `prompt` before it goes on reading.
   */
  events(options: SessionEventOptions = {}): AsyncIterableIterator<DaemonEventEnvelope, void> {
    return this.openEventSubscription(options);
  }

  openEventSubscription(
    options: SessionEventOptions = {},
  ): AsyncIterableIterator<DaemonEventEnvelope, void> {
    const lastEventId = validateLastEventId(options.lastEventId);
    let claim: 'none' | 'held' | 'released' = 'none';
    const release = () => {
      if (claim === 'held') {
        this.subscriptionActive = false;
        this._pendingPrompts.release();
      }
      claim = 'released';
    };
    const events = closableSequence(options.signal, signal =>
      iterateEvents(this.createSubscriptionHost(release), { ...options, signal }),
    );
    return {
      [Symbol.asyncIterator]() {
        return this;
      },
      next: async () => {
        if (claim === 'none') {
          if (this.subscriptionActive) throw new Error('subscription active');
          this.subscriptionActive = true;
          claim = 'held';
          if (lastEventId !== undefined) this.cursor.lastSeenEventId = lastEventId;
          else if (options.resume === false) this.cursor.lastSeenEventId = undefined;
        }
        return events.next();
      },
      return: () => (events.return?.() ?? Promise.reject()).finally(release),
      throw: error => (events.throw?.(error) ?? Promise.reject(error)).finally(release),
    };
  }

  // Prompts

  /** Sends a prompt and gives its id; what becomes of it is told by events. */
  async submitPrompt(request: PromptRequest, signal?: AbortSignal): Promise<AcceptedPrompt> {
    if (signal?.aborted) throw signal.reason;
    const answer = await this.ask(
      (client, id, { clientId }) => client.promptNonBlocking(id, request, signal, clientId),
      signal,
      { isPrompt: true },
    );
    if (!isNonBlockingAccepted(answer)) throw new Error('Expected non-blocking prompt acceptance');
    // A subscription that is opened only now still gets the whole turn.
    if (this.cursor.lastSeenEventId === undefined) {
      this.cursor.lastSeenEventId = answer.lastEventId;
      this.cursor.lastSeenEpoch = answer.eventEpoch;
    }
    return answer;
  }

  /** Sends a prompt and waits for the end of its turn. Cancelling the signal withdraws it. */
  async prompt(request: PromptRequest, signal?: AbortSignal): Promise<TurnResult> {
    const releaseSlot = this.client.reservePromptSlot(this.sessionId, this.promptLimit);
    try {
      const describe = (accepted: AcceptedPrompt): TurnWait => ({
        sessionId: this.sessionId,
        promptId: accepted.promptId,
        lastEventId: accepted.lastEventId,
        epoch: accepted.eventEpoch,
        clientId: this.clientId,
        signal,
      });
      return await submitAndWait(
        {
          submit: () => this.submitPrompt(request),
          wait: accepted => this.awaitTurn(describe(accepted)),
          withdraw: async accepted => {
            this._pendingPrompts.forget(accepted.promptId);
            await withdrawPrompt(this.client, describe(accepted));
          },
        },
        signal,
      );
    } finally {
      releaseSlot();
    }
  }

  /** Ends the turn that runs, whoever has sent its prompt. */
  cancel(): Promise<void> {
    return this.ask((client, id, { clientId }) => client.cancel(id, clientId));
  }

  /** Answers a question of the agent. False means that it was answered before. */
  respondToSessionPermission(requestId: string, response: PermissionVote): Promise<boolean> {
    return this.ask((client, id, { clientId }) =>
      client.respondToSessionPermission(id, requestId, response, clientId),
    );
  }

  /** The same for daemons that know only the question. */
  respondToPermission(requestId: string, response: PermissionVote): Promise<boolean> {
    return this.ask((client, _id, { clientId }) =>
      client.respondToPermission(requestId, response, clientId),
    );
  }

  async getPendingPrompts(): Promise<{ pendingPrompts: PendingPrompt[] }> {
    const { pendingPrompts } = await this.ask((client, id, own) =>
      client.getPendingPrompts(id, own),
    );
    return { pendingPrompts: await this.hydrateMessages(pendingPrompts) };
  }

  /** What is said while the agent works reaches it between two steps. */
  enqueueMidTurnMessage(message: string, options: MidTurnMessageOptions = {}) {
    return this.ask((client, id, { clientId }) =>
      client.enqueueMidTurnMessage(id, message, { ...options, clientId }),
    );
  }

  async getMidTurnMessages({ signal }: CallOptions = {}): Promise<MidTurnMessages> {
    const answer = await this.ask((client, id, own) => client.getMidTurnMessages(id, own), signal);
    return { ...answer, messages: await this.hydrateMessages(answer.messages) };
  }

  shellCommand(command: string, { signal }: CallOptions = {}): Promise<DaemonRecord> {
    return this.ask((client, id, own) => client.shellCommand(id, command, own), signal);
  }

  // Attachments

  uploadAttachment(data: BinaryData, name: string, mimeType: string, signal?: AbortSignal) {
    return this.ask(
      (client, id, own) => client.uploadSessionAttachment(id, data, name, mimeType, own),
      signal,
    );
  }

  async removeAttachment(attachmentId: string, signal?: AbortSignal): Promise<boolean> {
    const isRemoved = await this.ask(
      (client, id, own) => client.removeSessionAttachment(id, attachmentId, own),
      signal,
    );
    if (isRemoved) this.attachments.forget(attachmentId);
    return isRemoved;
  }

  // What was said before

  async getTranscriptPage(
    options: TranscriptPageOptions & CallOptions = {},
  ): Promise<TranscriptPage> {
    const page = await this.client.getSessionTranscriptPage(this.workspaceCwd, this.sessionId, {
      ...options,
      clientId: options.clientId ?? this.clientId,
    });
    return { ...page, events: await this.hydrateEvents(page.events) };
  }

  async hydrateReplaySnapshot(): Promise<void> {
    const { compactedReplay, liveJournal } = this.replaySnapshot;
    this.replaySnapshot = {
      compactedReplay: await this.hydrateEvents(compactedReplay),
      liveJournal: await this.hydrateEvents(liveJournal),
    };
  }

  /** Puts attached files in the place of their references. */
  hydrateEvent(event: DaemonEventEnvelope): Promise<DaemonEventEnvelope> {
    return this.attachments.hydrateEvent(event);
  }

  // The end

  /** Leaves the session, which goes on without this client. */
  detach(): Promise<void> {
    return this.client.detachSession(this.sessionId, this.clientId);
  }

  /** Ends the session for all of its clients. It can be loaded again. */
  close(): Promise<void> {
    return this.ask((client, id, { clientId }) => client.closeSession(id, clientId));
  }

  /** Settles who waits for the end of the prompt. */
  _dispatchTurnEvent(event: DaemonEventEnvelope): void {
    this._pendingPrompts.dispatch(event);
  }

  /** Asks under the name of this client, and joins the session again when the daemon has forgotten it. */
  private ask<Answer>(
    call: (client: DaemonClient, sessionId: string, own: CallOptions) => Promise<Answer>,
    signal?: AbortSignal,
    options?: { isPrompt: boolean },
  ): Promise<Answer> {
    return this.recovery.run(
      () => call(this.client, this.sessionId, { clientId: this.clientId, signal }),
      options,
    );
  }

  private createSubscriptionHost(onEnd: () => void): SubscriptionHost {
    const { client, cursor, _pendingPrompts: turns } = this;
    return {
      cursor,
      subscribe: options =>
        client.subscribeEvents(this.sessionId, { ...options, clientId: this.clientId }),
      restore: () => this.recovery.attach(),
      receive: event => {
        this._dispatchTurnEvent(event);
        return this.attachments.concerns(event) ? this.hydrateEvent(event) : event;
      },
      // The end of a turn may be among what is missing, so it is awaited in another way.
      noteGap: () => turns.release(),
      noteConnectionLost: () => turns.noteConnectionLost(),
      noteConnectionBack: () => turns.noteConnectionBack(),
      onEnd,
    };
  }

  /** On the subscription while one is open, else on a stream of its own. */
  private async awaitTurn(wait: TurnWait): Promise<TurnResult> {
    const result = this.subscriptionActive
      ? await this._pendingPrompts.wait(wait.promptId)
      : undefined;
    if (result) return result;
    return followTurn(this.client, wait, ({ promptId, signal }) =>
      this.ask((client, id, own) => client.getTurnStatus(id, promptId, own), signal, {
        isPrompt: true,
      }),
    );
  }

  private async joinAgain(): Promise<RestoredDaemonSession> {
    const { client, sessionId, clientId, restoreStrategy: strategy } = this;
    const answer =
      strategy.kind === 'standalone'
        ? await client.resumeStandaloneSession(sessionId, {}, clientId)
        : await client.resumeSession(sessionId, { cwd: strategy.workspaceCwd }, clientId);
    if (answer.clientId !== undefined) this.session.clientId = answer.clientId;
    return answer;
  }

  private hydrateEvents(events: readonly DaemonEventEnvelope[]): Promise<DaemonEventEnvelope[]> {
    return Promise.all(events.map(event => this.hydrateEvent(event)));
  }

  private hydrateMessages<Message>(messages: readonly Message[]): Promise<Message[]> {
    return Promise.all(messages.map(message => this.attachments.hydrateMessage(message)));
  }
}

/** Splits what belongs to the restoring from the record of the session. */
function createRestoredClient(
  client: DaemonClient,
  answer: RestoredDaemonSession,
  includeReplay: boolean,
): DaemonSessionClient {
  const { compactedReplay, liveJournal, lastEventId = 0, eventEpoch } = answer;
  const session: DaemonSession = { ...answer };
  for (const field of RESTORE_FIELDS) delete session[field];
  return new DaemonSessionClient({
    client,
    session,
    state: answer.state,
    hasActivePrompt: answer.hasActivePrompt,
    lastEventId,
    eventEpoch,
    ...(includeReplay && {
      replaySnapshot: {
        compactedReplay: Array.isArray(compactedReplay) ? compactedReplay : [],
        liveJournal: Array.isArray(liveJournal) ? liveJournal : [],
      },
      replaySnapshotComplete: Array.isArray(compactedReplay) && Array.isArray(liveJournal),
      replayPartial: answer.partial === true,
      replayError: answer.replayError,
      replayDegraded: answer.replayDegraded,
      historyHasMore: answer.historyHasMore,
      historyAnchorRecordId: answer.historyAnchorRecordId,
    }),
  });
}

function chooseRestoreStrategy(session: DaemonSession): RestoreStrategy {
  const { sourceType, context, workspaceCwd } = session;
  return sourceType === 'standalone' && context?.kind === 'standalone'
    ? { kind: 'standalone' }
    : { kind: 'workspace', workspaceCwd };
}

function validateLastEventId(id: number | undefined): number | undefined {
  if (id === undefined || (Number.isSafeInteger(id) && id >= 0)) return id;
  throw new TypeError('lastEventId must be a non-negative integer');
}
