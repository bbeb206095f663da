/**
 * The loop that every front end, agent and automatic turn stands on: ask the model, run its calls,
 * send their results together with the news, until it asks for no more.
 */
import type { Config } from '../../config/config.ts';
import { getSessionConfig } from '../../config/derivedConfig.ts';
import type { GoalTurn } from '../../goals/goalTurns.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { todoWorkChainContext } from '../../runtime/asyncContexts.ts';
import { createNextPromptId } from '../../sessions/resume/turnState.ts';
import type { ToolCallRequestInfo } from '../../tools/base/toolTypes.ts';
import type { LlmClient } from '../client/llmClient.ts';
import type { TurnEvent, TurnLimit } from '../client/turnEvents.ts';
import { fireRequestStopFailure } from '../client/turnHooks.ts';
import type { TurnKind, TurnOptions } from '../client/turnOptions.ts';
import type { Content, FunctionCall, Part } from '../content/contentTypes.ts';
import type { CompletedToolCall } from '../scheduler/toolCallRecords.ts';
import { saveCacheSafeParams } from './cacheSafeParams.ts';
import { beginCallBudget, takeCalls } from './callBudget.ts';
import { findUnansweredCalls, sharedGoalPermit } from './callResults.ts';
import { type CallEvent, type CallRefusal, CallRunner, type EditorHost } from './callRunner.ts';
import { getInbox, type Inbox, type InboxEntry } from './inbox.ts';
import { createMessageSource, type MessageHost } from './midTurnMessages.ts';
import { hearAnswer, type ModelAnswer } from './modelAnswer.ts';
import { NewsDelivery } from './newsDelivery.ts';
import { createPromptId, readPromptNumber } from './promptIds.ts';
import { preparePromptParts } from './promptParts.ts';
import { runInPromptSpan } from './promptSpan.ts';
import { TurnModel } from './turnModel.ts';
import { runTurnSteps } from './turnSteps.ts';
import { forgetTypedPrompt, joinTexts, noteTypedPrompt } from './typedPrompts.ts';
import type { UserMessage } from './userMessage.ts';
import type { WorkAhead } from './workAhead.ts';

export interface ConversationOptions {
  config: Config;
  /** Who answers: the client of the session if not given. */
  getClient?: () => LlmClient | undefined;
  /** Of the session if not given; agents have one of their own. */
  inbox?: Inbox;
  /**
   * - "user": a user reads along. News open turns by themselves, and a user who refuses all calls wants
   *   to say something himself
   * - "program": it sends the next prompt, and news join what it sends
   * - "none": the run ends with its answer, and waits for results that others still owe
   */
  audience: 'user' | 'program' | 'none';
  editor?: EditorHost;
  refuseCall?: CallRefusal;
}

/** Exactly one of its forms: the words of a user, or news that open a turn by themselves. */
export interface PromptRequest extends Omit<TurnOptions, 'promptId' | 'kind'> {
  signal: AbortSignal;
  /** "prompt" if not given. */
  kind?: TurnKind;
  /** A function is asked when the prompt before has ended. */
  parts: readonly Part[] | (() => readonly Part[]);
  news?: readonly InboxEntry[];
  /** The calls of the last answer that have not run yet: their results begin the turn. */
  openCalls?: readonly FunctionCall[];
  /** The next id if not given. */
  promptId?: string;
  /** There when the prompt was worked on before it was sent. */
  workAhead?: WorkAhead;
  /** More tool calls, with those of its agents, end the run. No limit if not given. */
  maxToolCalls?: number;
  /** Ends the work before the model reads the results. */
  isDone?: (calls: readonly CompletedToolCall[]) => boolean;
}

/** One for all that a prompt leads to. What is counted once per prompt is tied to this. */
export interface RunningPrompt {
  readonly id: string;
  readonly request: PromptRequest;
  /** What the last request to the model said. */
  sentParts: readonly Part[];
  /** There when it is the user's own, and no hook has refused it. */
  typedText?: string;
  /** What the turn that runs owes to the session's goal. */
  goalTurn?: GoalTurn | undefined;
}

export type ConversationEvent =
  /** The model is asked; what follows up to `turn_end` is its answer. */
  | { type: 'request' }
  | TurnEvent
  | CallEvent
  /** They reach the model with the next request. */
  | { type: 'news'; entries: readonly InboxEntry[] };

export type ConversationListener = (event: ConversationEvent, prompt: RunningPrompt) => void;

/** Whatever the reason, the history is complete: each call in it has its answer. */
export type ConversationEnd =
  | { reason: 'finished'; message?: string; isStoppedByHooks?: true; isCut?: true }
  /** A hook has refused the prompt. */
  | { reason: 'blocked'; message: string }
  /** The user has refused every call, and wants to say something himself. */
  | { reason: 'refused' }
  | { reason: 'cancelled' }
  | { reason: 'limit'; limit: TurnLimit; message?: string }
  | { reason: 'loop'; message?: string }
  | { reason: 'error'; message?: string }
  /** The transcript can't take another turn, so nothing was sent. */
  | { reason: 'unsaved'; error: unknown };

export class Conversation {
  readonly inbox: Inbox;
  private readonly options: ConversationOptions;
  private readonly config: Config;
  private readonly calls: CallRunner;
  private readonly news: NewsDelivery;
  private readonly hasUser: boolean;
  private lastPromptId = '';
  private turnModel: TurnModel;
  private goalTurnCount = 0;
  private end: Promise<unknown> = Promise.resolve();
  private failureHooks: Promise<void> = Promise.resolve();

  constructor(options: ConversationOptions) {
    this.options = options;
    this.config = options.config;
    this.inbox = options.inbox ?? getInbox(options.config);
    this.calls = new CallRunner(options.config, options.editor, options.refuseCall);
    this.hasUser = options.audience === 'user';
    this.turnModel = new TurnModel(options.config);
    this.news = new NewsDelivery({
      config: options.config,
      inbox: this.inbox,
      audience: options.audience,
      getClient: () => this.getClient(),
    });
  }

  /** One prompt at a time: the next one waits. Fails only when the listener does. */
  run(request: PromptRequest, listener: ConversationListener): Promise<ConversationEnd> {
    const run = this.end.then(() => this.work(request, listener));
    this.end = run.catch(() => {});
    return run;
  }

  /**
   * From now on the user may also speak while the model works. The host hears what has become of each
   * message: taken, refused, or in need of an answer of its own. Gives a function that ends this.
   */
  hearUser<Message extends UserMessage>(host: MessageHost<Message>): () => void {
    return this.inbox.addSource(createMessageSource(this.config, host));
  }

  /** Runs a call that the user's command asks for. The model is not told. */
  runClientTool(
    name: string,
    args: Record<string, unknown>,
    signal: AbortSignal,
    tell: (event: CallEvent) => void = () => {},
  ): Promise<CompletedToolCall> {
    const promptId = this.nextPromptId();
    const callId = `${name}-${promptId}`;
    const request = { callId, name, args, isClientInitiated: true, prompt_id: promptId };
    const run = this.end.then(async () => {
      const [call] = await this.calls.run([request], signal, tell);
      if (!call) throw new Error(`The call of ${name} ended without a result.`);
      return call;
    });
    this.end = run.catch(() => {});
    return run;
  }

  /** What a run without a user goes on for, such as a goal that a command has just set. */
  takeOwedNews(): InboxEntry[] {
    return this.news.takeOwed();
  }

  /** The model could not go on with what is left. */
  get endsWithWork(): boolean {
    return this.options.audience === 'none';
  }

  /** Goes on counting where a resumed session ended. */
  nextPromptId(): string {
    const sessionId = this.config.getSessionId();
    const last = readPromptNumber(this.lastPromptId, sessionId);
    this.lastPromptId =
      last === undefined
        ? createNextPromptId(sessionId, this.config.getResumedSessionData())
        : createPromptId(sessionId, last + 1);
    return this.lastPromptId;
  }

  /** Takes back what a failed prompt has left, for another attempt. */
  takeFailedInput({ sentParts }: RunningPrompt): readonly Part[] {
    const left = this.getClient().stripOrphanedUserEntriesFromHistory();
    const parts = left.flatMap(entry => entry.parts ?? []);
    return parts.length > 0 ? parts : sentParts;
  }

  /** The model must not find a prompt that the user has taken back. What came before it stays. */
  forgetPrompt({ sentParts, typedText }: RunningPrompt): void {
    if (typedText !== undefined) forgetTypedPrompt(this.config, typedText);
    const client = this.options.getClient?.() ?? this.config.getLlmClient();
    const texts = new Set(sentParts.flatMap(({ text }) => text ?? []));
    const isPrompt = ({ parts }: Content) =>
      parts?.some(({ text }) => text !== undefined && texts.has(text)) ?? false;
    const left = client?.stripOrphanedUserEntriesFromHistory() ?? [];
    for (const entry of left) if (!isPrompt(entry)) client?.addHistory(entry);
    if (!left.some(isPrompt)) return;
    // Else it would be back as soon as the session is resumed.
    this.config
      .getChatRecordingService()
      ?.forgetLastTurns(1)
      .catch(error => logger.warn('A prompt could not be taken out of the session:', error));
  }

  // The life of a prompt

  private async work(
    request: PromptRequest,
    listener: ConversationListener,
  ): Promise<ConversationEnd> {
    const prompt: RunningPrompt = {
      id: request.promptId ?? this.nextPromptId(),
      request,
      sentParts: [],
    };
    const isSameTurn = request.kind === 'retry' && this.turnModel.promptId === prompt.id;
    if (!isSameTurn) this.beginTurnModel(prompt);
    if (this.isMain) beginCallBudget(this.config, request.maxToolCalls);
    // Without its transcript the session could not be resumed, so it does not go on.
    try {
      await this.config.assertCanStartTurn();
    } catch (error) {
      return { reason: 'unsaved', error };
    }
    const tell = (event: ConversationEvent) => listener(event, prompt);
    const run = () =>
      runInPromptSpan(this.config, prompt, tell, tellAll => this.complete(prompt, tellAll));
    // Agents work for the prompt that has started them.
    if (!this.isMain) return run();
    return todoWorkChainContext.run(findContinuedPrompt(request) ?? prompt.id, run);
  }

  private async complete(prompt: RunningPrompt, tell: Tell): Promise<ConversationEnd> {
    try {
      const end = await this.converse(prompt, tell);
      if (end.reason === 'refused') this.getClient().recordCancelled(prompt.id);
      await this.endGoalTurn(prompt, end);
      await runTurnSteps(this.config, step => step.afterPrompt?.(end, prompt));
      return end;
    } finally {
      await this.endGoalTurn(prompt, { reason: 'cancelled' });
      this.getClient().closeOpenCalls(INTERRUPTED);
      // The process may end with the run.
      if (!this.hasUser) await this.failureHooks;
    }
  }

  private async converse(prompt: RunningPrompt, tell: Tell): Promise<ConversationEnd> {
    const { request } = prompt;
    const { parts, kind = 'prompt', news } = request;
    await this.beginGoalTurn(prompt, kind === 'prompt');
    if (isForGoalOnly(news) && !prompt.goalTurn) return { reason: 'finished' };
    let message = typeof parts === 'function' ? parts() : parts;
    let typedText: string | undefined;
    if (kind === 'prompt') {
      typedText = request.displayText ?? joinTexts(message);
      message = await preparePromptParts(message, request.displayText, this.config);
    }
    if (news) message = [...message, ...(await this.news.read(news, prompt))];
    if (request.openCalls) {
      const calls = request.openCalls.map(call => toRequest(call, prompt.id));
      for (const value of calls) tell({ type: 'tool_call', value });
      const results = await this.runCalls(prompt, calls, tell);
      if (!Array.isArray(results)) return results;
      message = results;
    }
    // The results of calls come right behind them.
    if (kind !== 'tool_results') await this.news.noteOld();
    const accept = () => {
      if (typedText !== undefined && this.isMain) {
        prompt.typedText = typedText;
        noteTypedPrompt(this.config, typedText);
      }
      request.onAccepted?.();
    };
    let options: RequestOptions = { ...getFirstOptions(request), kind, onAccepted: accept };
    const work = await request.workAhead?.takeOver(prompt.id, request.signal);
    if (work) {
      accept();
      this.keepBeginning();
      if (work.openResults.length === 0) return { reason: 'finished' };
      message = work.openResults;
      options = { kind: 'tool_results' };
    }
    for (;;) {
      const { end, calls } = await this.ask(prompt, message, options, tell);
      if (calls.length === 0) {
        await this.endGoalTurn(prompt, end);
        const next = end.reason === 'finished' ? await this.news.waitForOwed(request.signal) : [];
        if (request.signal.aborted && end.reason === 'finished') return { reason: 'cancelled' };
        if (next.length === 0) return end;
        this.beginTurnModel(prompt);
        await this.beginGoalTurn(prompt, false);
        if (isForGoalOnly(next) && !prompt.goalTurn) return end;
        tell({ type: 'news', entries: next });
        message = await this.news.read(next, prompt);
        options = {
          kind: 'automatic',
          displayText: describeNews(next),
          continuedPromptId: prompt.id,
        };
        continue;
      }
      const results = await this.runCalls(prompt, calls, tell);
      if (!Array.isArray(results)) return results;
      message = results;
      options = { kind: 'tool_results' };
    }
  }

  private async ask(
    prompt: RunningPrompt,
    message: readonly Part[],
    options: RequestOptions,
    tell: Tell,
  ): Promise<ModelAnswer> {
    const { signal } = prompt.request;
    const model = this.turnModel.selector;
    const goalContext = prompt.goalTurn?.permit ?? prompt.request.goalContext;
    prompt.sentParts = message;
    tell({ type: 'request' });
    const events = this.getClient().sendMessageStream([...message], signal, {
      ...options,
      promptId: prompt.id,
      ...(model && { model }),
      ...(goalContext && { goalContext }),
    });
    const answer = await hearAnswer(events, event => {
      if (event.type === 'error') {
        this.failureHooks = fireRequestStopFailure(this.config, event.value.error);
      }
      tell(event);
    });
    if (this.isMain) this.keepBeginning(model);
    return answer;
  }

  private keepBeginning(model = this.config.getModel()): void {
    const chat = this.getClient().getChat();
    const sessionId = this.config.getSessionId();
    saveCacheSafeParams(chat.getGenerationConfig(), chat.getHistoryShallow(), model, sessionId);
  }

  /** Gives the next message to the model, or the end when it is not to be sent. */
  private async runCalls(
    prompt: RunningPrompt,
    requests: ToolCallRequestInfo[],
    tell: Tell,
  ): Promise<Part[] | ConversationEnd> {
    const { signal, isDone } = prompt.request;
    const client = this.getClient();
    const reachedLimit = takeCalls(this.config, requests.length);
    if (reachedLimit !== undefined) {
      const message = `the limit of ${reachedLimit} calls is reached.`;
      client.closeOpenCalls(`This call was not run: ${message}`);
      tell({ type: 'limit_reached', value: 'max_tool_calls' });
      return { reason: 'limit', limit: 'max_tool_calls', message };
    }
    const { turnModel } = this;
    // Agents keep the model that was chosen for their work.
    const askFullTurn = (selector: string) =>
      this.isMain && turnModel.mayMoveTo(selector, client.getChat());
    const calls = await turnModel.runCalls(() =>
      this.calls.run(requests, signal, tell, askFullTurn),
    );
    prompt.goalTurn?.noteCalls(calls);
    const open = findUnansweredCalls(calls, client.getHistoryFunctionResponseIds());
    const parts = open.flatMap(({ response }) => response.responseParts);
    let isSent = false;
    try {
      await runTurnSteps(this.config, step => step.afterCalls?.(calls, prompt));
      if (signal.aborted) return { reason: 'cancelled' };
      if (open.length === 0 || isDone?.(calls)) return { reason: 'finished' };
      const isRefused = open.every(({ status }) => status === 'cancelled');
      // Who gives a reason wants an answer to it.
      const hasReason = open.some(({ response }) => response.refusalReason);
      if (this.hasUser && isRefused && !hasReason) return { reason: 'refused' };
      sharedGoalPermit(open.map(({ request }) => request.goalContext));
      const news = await this.news.joinResults(prompt, entries => tell({ type: 'news', entries }));
      if (!news) return { reason: 'cancelled' };
      isSent = true;
      return [...parts, ...news];
    } finally {
      // What was done before the end of this prompt counts for the next one.
      if (!isSent && parts.length > 0) client.addHistory({ role: 'user', parts });
    }
  }

  private beginTurnModel({ id, request }: RunningPrompt): void {
    this.turnModel = new TurnModel(this.config, id, request.model);
  }

  // The session's goal

  /** A turn that works for the goal, typed or not, needs its permit first. Agents work for their task. */
  private async beginGoalTurn(prompt: RunningPrompt, isTyped: boolean): Promise<void> {
    const goal = this.isMain ? this.config.getGoalRuntime()?.getSnapshot().goal : undefined;
    if (goal?.status !== 'active') return;
    const { beginGoalTurn } = await import('../../goals/goalTurns.ts');
    const { signal } = prompt.request;
    prompt.goalTurn = await beginGoalTurn(this.config, `${prompt.id}:${++this.goalTurnCount}`, {
      isTyped,
      signal,
    });
  }

  private async endGoalTurn(prompt: RunningPrompt, end: ConversationEnd): Promise<void> {
    const { goalTurn } = prompt;
    prompt.goalTurn = undefined;
    await goalTurn?.end(end);
  }

  /** The session's own, and not that of an agent. */
  private get isMain(): boolean {
    return !this.options.getClient && getSessionConfig(this.config) === this.config;
  }

  private getClient(): LlmClient {
    const client = this.options.getClient?.() ?? this.config.getLlmClient();
    if (!client) throw new Error('The session has no model client.');
    return client;
  }
}

function toRequest({ id, name = '', args }: FunctionCall, promptId: string): ToolCallRequestInfo {
  const callId = id ?? `${name}-${promptId}`;
  return { callId, name, args: args ?? {}, isClientInitiated: false, prompt_id: promptId };
}

/** What was due when the goal has ended or rests by now. */
function isForGoalOnly(news: readonly InboxEntry[] = []): boolean {
  return news.length > 0 && news.every(({ kind }) => kind === 'goal');
}

type Tell = (event: ConversationEvent) => void;
type RequestOptions = Omit<TurnOptions, 'promptId'>;

/** What was typed and read for it belongs to the first request only. */
function getFirstOptions(request: PromptRequest): Omit<RequestOptions, 'kind'> {
  const { displayText, attachmentReferences, daemonPromptId } = request;
  const continuedPromptId = findContinuedPrompt(request);
  return {
    ...(displayText !== undefined && { displayText }),
    ...(attachmentReferences && { attachmentReferences }),
    ...(daemonPromptId !== undefined && { daemonPromptId }),
    ...(continuedPromptId !== undefined && { continuedPromptId }),
  };
}

function findContinuedPrompt({ continuedPromptId, news = [] }: PromptRequest): string | undefined {
  return continuedPromptId ?? news.find(entry => entry.continuedPromptId)?.continuedPromptId;
}

function describeNews(entries: readonly InboxEntry[]): string {
  return entries.map(({ displayText }) => displayText).join('\n');
}

const INTERRUPTED = 'This call was not run: the turn ended before it.';

const logger = createDebugLogger('CONVERSATION');
