/**
 * Works on a prompt that the user has not sent yet: with the model, the instructions and the history of
 * the conversation, but in a copy of the files and without anybody to ask. The conversation learns of it
 * only when the user sends exactly this prompt.
 */
import { rm, stat } from 'node:fs/promises';
import type { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import { deriveConfig } from '../../config/derivedConfig.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { judgeToolCall } from '../../permissions/toolCallGate.ts';
import { runUnseen, subagentNameContext } from '../../runtime/asyncContexts.ts';
import { isToolEnabled } from '../../tools/base/toolEnablement.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import type { ToolCallRequestInfo } from '../../tools/base/toolTypes.ts';
import { LlmChat } from '../chat/llmChat.ts';
import { LlmClient } from '../client/llmClient.ts';
import type { Content } from '../content/contentTypes.ts';
import type { CacheSafeParams } from '../conversation/cacheSafeParams.ts';
import { Conversation, type ConversationEvent } from '../conversation/conversation.ts';
import { Inbox } from '../conversation/inbox.ts';
import type { CompletedToolCall } from '../scheduler/toolCallRecords.ts';
import { stripToolResultImages } from '../scheduler/toolResultImages.ts';
import type { SpeculationBoundary, SpeculationState } from './acceptSpeculation.ts';
import { OverlayFileSystem } from './overlayFileSystem.ts';
import { generateViaForkedQuery } from './promptSuggestion.ts';
import { evaluateToolCall, SAFE_READ_ONLY_TOOLS, WRITE_TOOLS } from './speculationVerdict.ts';

/** Whether what the user has set up would have to see a prompt or an answer at its time. */
export function canRunAhead(config: Config): boolean {
  const hooks = config.getHookSystem();
  const isWatched = WATCHING_HOOKS.some(event => hooks?.hasHooksForEvent(event));
  return !isWatched && config.getGoalRuntime()?.getSnapshot().goal?.status !== 'active';
}

const WATCHING_HOOKS = ['UserPromptSubmit', 'Stop', 'MessageDisplay'];

export class Speculation implements SpeculationState {
  readonly startTime = Date.now();
  readonly overlayFs = new OverlayFileSystem();
  status: SpeculationState['status'] = 'running';
  boundary: SpeculationBoundary | undefined;
  /** They end with results that the model has not read yet, if the work was stopped. */
  messages: Content[] = [];
  pipelinedSuggestion: string | undefined;
  /** By the ids of the calls. */
  readonly calls = new Map<string, CompletedToolCall>();
  requestCount = 0;
  /** What was said before, and how the session stood. After a change the work is of no use. */
  readonly base: readonly Content[];
  readonly approvalMode: ApprovalMode;
  readonly model: string;
  /** Settles when the work has ended, in whatever way. */
  readonly done: Promise<void>;
  /** Settles when the next suggestion is there, if there is to be one. */
  next: Promise<void> | undefined;
  /** The session as the work sees it. */
  own: Config | undefined;
  private readonly config: Config;
  private readonly controller = new AbortController();
  private readonly timer = setTimeout(() => this.stopEarly('limit:time'), MAX_MS);
  private callCount = 0;
  /** What of the history counts when the work ends before its time. */
  private end = Number.POSITIVE_INFINITY;
  /** How long the history was when the model began to answer; nothing while calls run. */
  private askedLength: number | undefined;

  constructor(config: Config, prompt: string) {
    this.config = config;
    this.base = [...(config.getLlmClient()?.getHistoryShallow() ?? [])];
    this.approvalMode = config.getApprovalMode();
    this.model = config.getModel();
    this.done = this.run(prompt)
      .catch(error => {
        logger.debug('The work ahead of the user has failed:', error);
        this.status = 'failed';
      })
      .finally(() => clearTimeout(this.timer));
  }

  /** The user has sent the prompt, and would not want it to begin anew. */
  keepGoing(): void {
    clearTimeout(this.timer);
  }

  /** Leaves no trace. */
  async drop(): Promise<void> {
    this.controller.abort();
    await this.done;
    await this.overlayFs.cleanup();
    const outputs = [...this.calls.values()].flatMap(
      ({ response }) => response.persistedOutputFiles ?? [],
    );
    for (const file of outputs) await rm(file, { force: true });
  }

  private async run(prompt: string): Promise<void> {
    const { config, base, controller } = this;
    const main = config.getLlmClient();
    if (!main) throw new Error('The session has no model client.');
    const own = await this.equip();
    const client = new LlmClient(own, {
      hasUser: false,
      getMaxTurns: () => MAX_REQUESTS,
      addReminders: async () => {},
      askBeforeStop: async () => undefined,
    });
    own.llmClient = client;
    // Begins like the last request, or the provider reads everything anew.
    const settings = main.getChat().getGenerationConfig();
    const chat = new LlmChat(own, settings, base, undefined, undefined, { isForkedChat: true });
    client.startWith(chat);
    const start = chat.getHistoryLength();
    const conversation = new Conversation({
      config: own,
      inbox: new Inbox(),
      audience: 'none',
      getClient: () => client,
      refuseCall: async request => {
        if (this.boundary) return NOT_RUN;
        const reason = await this.findBoundary(request, own);
        if (reason === undefined) return undefined;
        this.boundary = { reason, completedAt: Date.now() };
        // The whole answer goes: the model will ask again, and the user then decides.
        this.end = chat.getHistoryLength() - 1;
        controller.abort();
        return NOT_RUN;
      },
    });
    const { signal } = controller;
    const promptId = `${config.getSessionId()}#speculation#${this.startTime}`;
    const request = { signal, promptId, kind: 'automatic', parts: [{ text: prompt }] } as const;
    const { reason } = await this.runUnseen(() =>
      conversation.run(request, event => {
        if (event.type === 'request') this.askedLength = chat.getHistoryLength() + 1;
        this.take(event);
      }),
    );

    const messages = chat.getHistoryShallow().slice(start, this.end);
    if (reason === 'limit') this.boundary ??= { reason: 'limit:requests', completedAt: Date.now() };
    if (this.boundary) this.keepUntilBoundary(messages);
    else if (reason === 'finished') {
      this.messages = messages;
      this.status = 'finished';
      const history = chat.getHistoryShallow();
      const params = { generationConfig: settings, history, model: this.model, version: 0 };
      this.next = this.suggestNext({ ...params, sessionId: undefined });
    } else this.status = 'failed';
  }

  /** Without a single result, sending the prompt as usual is just as good. */
  private keepUntilBoundary(messages: Content[]): void {
    const hasResults = messages.at(-1)?.parts?.some(part => part.functionResponse) ?? false;
    this.status = hasResults ? 'stopped' : 'failed';
    this.messages = hasResults ? messages : [];
  }

  /** Goes on by itself: a user who accepts the work does not wait for it. */
  private async suggestNext(params: CacheSafeParams): Promise<void> {
    const { signal } = this.controller;
    try {
      this.pipelinedSuggestion = (await generateViaForkedQuery(this.config, params, signal)) ?? '';
    } catch (error) {
      if (!signal.aborted) logger.debug('There is no next suggestion:', error);
    }
  }

  /** Keeps what the model has read already, so that the conversation can go on from there. */
  private stopEarly(reason: string): void {
    if (this.askedLength !== undefined && !this.boundary) {
      this.boundary = { reason, completedAt: Date.now() };
      this.end = this.askedLength;
    }
    this.controller.abort();
  }

  private take(event: ConversationEvent): void {
    if (event.type === 'request') this.requestCount++;
    if (event.type === 'turn_end') this.askedLength = undefined;
    // A user who waits for a provider wants to see it.
    if (event.type === 'retry' && event.retryInfo) this.stopEarly('limit:retry');
    if (event.type !== 'calls_finished') return;
    for (const call of event.calls) {
      const { request, response } = call;
      // Before the model reads them.
      response.responseParts = stripToolResultImages(response.responseParts);
      this.calls.set(request.callId, call);
    }
  }

  /** Under a name of its own in the statistics, and not in the figures of the session. */
  private runUnseen<Result>(work: () => Promise<Result>): Promise<Result> {
    return runUnseen(() => subagentNameContext.run('speculation', work));
  }

  /** The user has not asked for the work, so only what needs no question passes. */
  private async findBoundary(
    { name, args }: ToolCallRequestInfo,
    own: Config,
  ): Promise<string | undefined> {
    if (++this.callCount > MAX_CALLS) return 'limit:calls';
    const hooks = this.config.getHookSystem();
    if (TOOL_HOOKS.some(event => hooks?.hasHooksForEvent(event))) return `hook:${name}`;
    const { overlayFs } = this;
    const mode = own.getApprovalMode();
    const verdict = await evaluateToolCall(name, args, overlayFs, mode, own.getTargetDir());
    if (verdict.action === 'boundary') return verdict.reason;
    const tool = await own.getToolRegistry()?.ensureTool(name);
    if (!tool) return `unknown_tool:${name}`;
    let invocation: ReturnType<typeof tool.build>;
    try {
      invocation = tool.build(args);
    } catch {
      // The scheduler tells the model what is wrong with its call.
      return undefined;
    }
    const judgement = await judgeToolCall(own, invocation, name, args, this.controller.signal);
    if (judgement.kind !== 'run') return `permission:${name}`;
    if (verdict.action === 'allow') return undefined;
    const addedBytes = JSON.stringify(args).length;
    for (const { path } of invocation.toolLocations()) {
      if (!(await overlayFs.hasRoomFor(path, addedBytes))) return 'limit:files';
      await this.prepareWrite(path, own);
    }
    return undefined;
  }

  /** What the model knows of a file, it knows of the copy. */
  private async prepareWrite(path: string, own: Config): Promise<void> {
    const before = await stat(await this.overlayFs.locate(path), { bigint: true }).catch(() => {});
    const { place } = await this.overlayFs.prepareWrite(path);
    const cache = own.getFileReadCache();
    const check = before && cache.check(before);
    if (check?.state !== 'fresh') return;
    const full = check.entry.wasReadWhole;
    cache.recordRead(path, await stat(place, { bigint: true }), { full, cacheable: false });
  }

  private async equip(): Promise<Config> {
    const { config, overlayFs } = this;
    const coreTools = [...SAFE_READ_ONLY_TOOLS, ...WRITE_TOOLS, ToolNames.SHELL].filter(tool =>
      isToolEnabled(tool, config.getCoreTools(), config.getExcludeTools()),
    );
    const own = deriveConfig<Config>(config, {
      getCoreTools: () => coreTools,
      // The user may try out others in the meantime, and come back to this one.
      getApprovalMode: () => this.approvalMode,
      getFileSystemService: () => overlayFs,
      getFileHistoryService: () => undefined,
      getHookSystem: () => undefined,
      // Another model would give another answer.
      getModelFallbacks: () => [],
      // Would send pictures to yet another model.
      getVisionBridge: () => undefined,
      getSkillManager: () => undefined,
      isRecordArtifactEnabled: () => false,
    });
    const { CommitAttributionService } = await import('../../attribution/commitAttribution.ts');
    const attribution = new CommitAttributionService();
    own.getCommitAttributionService = () => attribution;
    Object.assign(own, { chatRecordingService: undefined, conditionalRules: undefined });
    own.toolRegistry = await own.createToolRegistry();
    own.getFileReadCache().takeOver(config.getFileReadCache());
    this.own = own;
    return own;
  }
}

/** They judge calls, or work with what a call has written. */
const TOOL_HOOKS = ['PreToolUse', 'PostToolUse', 'PostToolUseFailure', 'PostToolBatch'];

const NOT_RUN = 'This call was not run.';

const MAX_REQUESTS = 5;
const MAX_CALLS = 20;
const MAX_MS = 2 * 60_000;

const logger = createDebugLogger('SPECULATION');
