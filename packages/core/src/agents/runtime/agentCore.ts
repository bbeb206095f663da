/**
 * The engine of every agent that the session or another agent has started. It hosts a conversation of its
 * own: gives it prompt, history, tools and limits, and tells of its work in the events of an agent.
 */
import { randomUUID } from 'node:crypto';
import type { Config } from '../../config/config.ts';
import { LlmChat } from '../../engine/chat/llmChat.ts';
import { LlmClient } from '../../engine/client/llmClient.ts';
import { CompressionService } from '../../engine/compression/compressionService.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import type {
  FunctionDeclaration,
  GenerateContentConfig,
  SystemInstruction,
} from '../../engine/contentGenerator/contentGenerator.ts';
import type { RuntimeContentGeneratorView } from '../../engine/contentGenerator/contentGeneratorConfig.ts';
import { Conversation } from '../../engine/conversation/conversation.ts';
import { Inbox } from '../../engine/conversation/inbox.ts';
import { getInitialChatHistory } from '../../engine/prompts/startupHistory.ts';
import { assembleSystemPrompt } from '../../engine/prompts/systemPromptLayers.ts';
import {
  runInForkExecution,
  runWithInvocationContext,
  runWithRuntimeContentGenerator,
  subagentIdentityContext,
  subagentNameContext,
} from '../../runtime/asyncContexts.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import type { RunConfig } from '../definitions/subagentConfig.ts';
import { AgentStatistics, type AgentStatsSummary } from '../records/agentStatistics.ts';
import { AgentEventEmitter } from './agentEvents.ts';
import { AgentReporter, type PreToolUse } from './agentReporter.ts';
import { describeRefusedTool, isAllowedByList } from './executionAllowList.ts';
import { type ContextState, templateString } from './promptTemplate.ts';
import { describeLoopEnd, type LoopEnd } from './terminateModes.ts';
import { selectAgentTools, type ToolSelection, willHaveSkillTool } from './toolSurface.ts';

export interface PromptConfig {
  /** A template; see `templateString`. */
  systemPrompt?: string;
  /** Sent as it is, with nothing around it. */
  renderedSystemPrompt?: SystemInstruction;
  /** What the agent knows already. */
  initialMessages?: readonly Content[];
}

export interface ToolConfig extends Omit<ToolSelection, 'tools'> {
  /** Names, or finished declarations. All that agents may have when absent. */
  tools?: ReadonlyArray<string | FunctionDeclaration>;
  /** The only ones that run, whatever the model sees. */
  executionAllowedTools?: readonly string[];
}

export interface AgentHooks {
  preToolUse?: PreToolUse;
  /** Gives what is still to be done when the agent may not stop yet. */
  beforeStop?: (
    lastMessage: string,
    isActive: boolean,
    signal: AbortSignal,
  ) => Promise<string | undefined>;
}

export interface AgentCoreOptions {
  /** The type of the agent. */
  name: string;
  /** The agent's own, whose tools work for it. */
  runtimeContext: Config;
  promptConfig: PromptConfig;
  /** Parameters of its requests. */
  modelConfig?: GenerateContentConfig;
  runConfig?: RunConfig;
  toolConfig?: ToolConfig | undefined;
  eventEmitter?: AgentEventEmitter | undefined;
  hooks?: AgentHooks;
  /** There when it asks another model than the session. */
  runtimeView?: RuntimeContentGeneratorView | undefined;
  taskName?: string | undefined;
  subagentId?: string | undefined;
  /** It ends before its history could fill the window, so nothing is summarized for it. */
  isBrief?: boolean;
}

export interface LoopOptions {
  maxTurns?: number | undefined;
  maxTimeMinutes?: number | undefined;
}

export class AgentCore {
  readonly subagentId: string;
  readonly name: string;
  readonly runtimeContext: Config;
  readonly runConfig: RunConfig;
  readonly eventEmitter: AgentEventEmitter;
  readonly stats = new AgentStatistics();
  /** What is written to the agent while it works. */
  readonly inbox = new Inbox();
  private readonly options: AgentCoreOptions;
  private readonly allowList: readonly string[] | undefined;
  private readonly client: LlmClient;
  private readonly conversation: Conversation;
  private readonly reporter: AgentReporter;
  private maxTurns = DEFAULT_MAX_TURNS;

  constructor(options: AgentCoreOptions) {
    this.options = options;
    const { name, runtimeContext: config, toolConfig, hooks } = options;
    this.name = name;
    this.subagentId =
      options.subagentId ?? `${name}-${randomUUID().replaceAll('-', '').slice(0, 8)}`;
    this.runtimeContext = config;
    this.runConfig = options.runConfig ?? {};
    this.eventEmitter = options.eventEmitter ?? new AgentEventEmitter();
    const allowed = toolConfig?.executionAllowedTools;
    this.allowList = allowed && Object.freeze([...allowed]);
    this.client = new LlmClient(config, {
      hasUser: false,
      getMaxTurns: () => this.maxTurns,
      addReminders: async client => {
        const rules = client.config.getConditionalRules()?.takeReminder();
        if (rules) client.addReminder(rules);
      },
      askBeforeStop: async (_config, input, signal) => {
        const { last_assistant_message: last, stop_hook_active: isActive } = input;
        const reason = await hooks?.beforeStop?.(last, isActive, signal);
        if (reason) this.emitExternalInputEvents([{ kind: 'hook', text: reason }]);
        return reason;
      },
    });
    // Tools report to the client of their config.
    config.llmClient = this.client;
    this.conversation = new Conversation({
      config,
      inbox: this.inbox,
      audience: 'none',
      getClient: () => this.client,
      refuseCall: ({ name: tool }) =>
        this.isToolExecutionAllowed(tool)
          ? undefined
          : describeRefusedTool(this.allowList ?? [], tool),
    });
    this.reporter = new AgentReporter(this, hooks?.preToolUse);
  }

  /** Fails when a placeholder of the instructions has no value. */
  async createChat(
    context: ContextState,
    { interactive = false, extraHistory = [] }: ChatChoice = {},
  ): Promise<LlmChat> {
    const { runtimeContext: config, reporter } = this;
    const { promptConfig, modelConfig = {} } = this.options;
    const { renderedSystemPrompt, initialMessages = [] } = promptConfig;
    const known = [...initialMessages, ...extraHistory];
    const compression = this.options.isBrief ? {} : { compressor: new CompressionService() };
    if (renderedSystemPrompt !== undefined) {
      const settings = { ...modelConfig, systemInstruction: renderedSystemPrompt };
      const options = { ...compression, isForkedChat: true };
      return new LlmChat(config, settings, known, reporter, undefined, options);
    }
    const systemInstruction = this.buildChatSystemPrompt(context, { interactive });
    const reminders = {
      includeDeferredToolsReminder: (await this.getToolNames()).includes(ToolNames.TOOL_SEARCH),
      includeAvailableSkillsReminder: this.willHaveSkillTool(),
    };
    // What it is told of the folder depends on the window of its own model.
    const [history] = await this.runInFrames(() => getInitialChatHistory(config, known, reminders));
    const settings = { ...modelConfig, systemInstruction };
    return new LlmChat(config, settings, history, reporter, undefined, compression);
  }

  /** What the model of the agent sees. */
  async prepareTools(): Promise<FunctionDeclaration[]> {
    const { tools = [] } = this.options.toolConfig ?? {};
    const given = tools.filter(tool => typeof tool !== 'string');
    if (given.length > 0 && given.length === tools.length) return given;
    const registry = this.runtimeContext.getToolRegistry();
    const names = await this.getToolNames();
    // Others would have to be searched for. A definition that names a tool wants it to be there at once.
    const isListed = tools.length > 0 && !tools.includes('*');
    if (isListed || !names.includes(ToolNames.TOOL_SEARCH)) {
      for (const name of names) registry?.revealDeferredTool(name);
    }
    const declarations = registry?.getFunctionDeclarations() ?? [];
    return [...declarations.filter(({ name }) => names.includes(name)), ...given];
  }

  /** Asked before the tools are prepared: only then is it worth telling the agent of skills. */
  willHaveSkillTool(): boolean {
    return willHaveSkillTool(this.options.toolConfig?.tools);
  }

  isToolExecutionAllowed(toolName: string): boolean {
    if (!this.allowList) return true;
    const tool = this.runtimeContext.getToolRegistry()?.getTool(toolName);
    return isAllowedByList(this.allowList, toolName, tool);
  }

  /**
   * Works until the model asks for no more tools. Never fails: each end has its mode. The last of the
   * messages is sent, what stands before it the agent knows.
   */
  async runReasoningLoop(
    chat: LlmChat,
    initialMessages: readonly Content[],
    toolsList: readonly FunctionDeclaration[] | undefined,
    { signal }: AbortController | { signal: AbortSignal },
    { maxTurns = DEFAULT_MAX_TURNS, maxTimeMinutes }: LoopOptions = {},
  ): Promise<LoopEnd> {
    const { client, reporter } = this;
    const clock = new AbortController();
    const timer =
      maxTimeMinutes === undefined
        ? undefined
        : setTimeout(() => clock.abort(), Math.min(maxTimeMinutes * 60_000, MAX_TIMER_MS));
    if (toolsList) chat.setTools([{ functionDeclarations: [...toolsList] }]);
    if (!client.isInitialized() || client.getChat() !== chat) client.startWith(chat);
    for (const message of initialMessages.slice(0, -1)) chat.addHistory(message);
    // The limit counts for each task.
    client.modelTurnCount = 0;
    this.maxTurns = maxTurns;
    reporter.begin();
    try {
      const end = await this.runInFrames(() =>
        this.conversation.run(
          {
            signal: AbortSignal.any([signal, clock.signal]),
            kind: 'automatic',
            parts: initialMessages.at(-1)?.parts ?? [],
            promptId: `${this.runtimeContext.getSessionId()}#${this.subagentId}#${Date.now()}`,
          },
          event => reporter.take(event),
        ),
      );
      return describeLoopEnd(end, {
        text: reporter.answer,
        turnsUsed: client.modelTurnCount,
        isCancelled: signal.aborted,
        isTimeout: clock.signal.aborted,
        loopType: client.loopDetector.getLastLoopType(),
      });
    } finally {
      clearTimeout(timer);
      reporter.end();
    }
  }

  /** Call, identity and model of the session or agent that started this one do not count in there. */
  runInFrames<Result>(work: () => Promise<Result>): Promise<Result> {
    const { name, subagentId: id, options } = this;
    const { taskName, runtimeView, promptConfig } = options;
    const identity = { id, type: name, ...(taskName && { taskName }) };
    const isFork = promptConfig.renderedSystemPrompt !== undefined;
    const inOwnName = () =>
      subagentIdentityContext.run(identity, () => (isFork ? runInForkExecution(work) : work()));
    return runWithInvocationContext(undefined, () =>
      subagentNameContext.run(name, () => runWithRuntimeContentGenerator(runtimeView, inOwnName)),
    );
  }

  /** For messages that a host has put into the conversation of the agent itself. */
  emitExternalInputEvents(inputs: ReadonlyArray<string | { kind: string; text: string }>): void {
    for (const input of inputs) {
      const { kind, text } = typeof input === 'string' ? { kind: 'message', text: input } : input;
      this.eventEmitter.emit('external_message', {
        subagentId: this.subagentId,
        timestamp: Date.now(),
        kind,
        text,
      });
    }
  }

  /** Empty when the tool can't say what the call is about. */
  getToolDescription(toolName: string, args: Record<string, unknown>): string {
    try {
      const tool = this.runtimeContext.getToolRegistry()?.getTool(toolName);
      return tool?.build(args).getDescription() || '';
    } catch {
      return '';
    }
  }

  getStatistics(): AgentStatsSummary {
    return this.stats.getSummary();
  }

  buildChatSystemPrompt(context: ContextState, { interactive = false } = {}): string {
    const { systemPrompt } = this.options.promptConfig;
    if (!systemPrompt) return '';
    const base = templateString(systemPrompt, context);
    return assembleSystemPrompt({
      base: interactive ? base : `${base}\n\n${RULES}`,
      contextFiles: this.runtimeContext.getUserMemory(),
      autoMemory: this.runtimeContext.getAutoMemoryPrompt(),
    });
  }

  private async getToolNames(): Promise<string[]> {
    const registry = this.runtimeContext.getToolRegistry();
    await registry?.warmAll();
    const { tools, disallowedTools } = this.options.toolConfig ?? {};
    const names = tools?.filter(tool => typeof tool === 'string');
    return selectAgentTools(
      { name: this.name, disallowedTools, ...(names?.length && { tools: names }) },
      registry?.getAllToolNames() ?? [],
    );
  }
}

interface ChatChoice {
  /** The user or a leader talks with the agent. */
  interactive?: boolean;
  extraHistory?: readonly Content[];
}

/** Also ends an agent that always finds one more thing to do. */
const DEFAULT_MAX_TURNS = 200;
/** Timers with a longer delay fire at once. */
const MAX_TIMER_MS = 2_147_483_647;

const RULES = `Important Rules:
 - You operate in non-interactive mode: do not ask the user questions; proceed with available context.
 - Use tools only when necessary to obtain facts or make changes.
 - When the task is complete, return the final result as a normal model response (not a tool call) and stop.`;
