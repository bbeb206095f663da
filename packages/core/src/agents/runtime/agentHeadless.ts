import type { Config } from '../../config/config.ts';
import { LlmChat } from '../../engine/chat/llmChat.ts';
import { LlmClient } from '../../engine/client/llmClient.ts';
import { CompressionService } from '../../engine/compression/compressionService.ts';
import type { Content, FunctionCall, Part } from '../../engine/content/contentTypes.ts';
import type { GenerateContentConfig } from '../../engine/contentGenerator/contentGenerator.ts';
import {
  Conversation,
  type ConversationEnd,
  type ConversationEvent,
} from '../../engine/conversation/conversation.ts';
import { Inbox } from '../../engine/conversation/inbox.ts';
import { getInitialChatHistory } from '../../engine/prompts/startupHistory.ts';
import { assembleSystemPrompt } from '../../engine/prompts/systemPromptLayers.ts';
import { type HookPermissionMode, toPermissionMode } from '../../hooks/hookTypes.ts';
import { subagentIdentityContext, subagentNameContext } from '../../runtime/asyncContexts.ts';
import { loadNamedSkills } from '../../skills/loadedSkills.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import type { SubagentConfig } from '../definitions/subagentConfig.ts';
import type { AgentTranscript } from '../records/agentFiles.ts';
import { getApprovalSource } from './approvalSource.ts';

export type AgentTerminateMode =
  'GOAL' | 'MAX_TURNS' | 'TIMEOUT' | 'ERROR' | 'LOOP_DETECTED' | 'CANCELLED' | 'SHUTDOWN';

export interface AgentOutcome {
  terminateMode: AgentTerminateMode;
  /** The last answer; what there is of it when the agent did not finish. */
  finalText: string;
  message?: string;
}

export interface AgentActivity {
  /** Name of the tool. */
  name: string;
  description: string;
  /** Milliseconds since 1970. */
  at: number;
}

export interface AgentStats {
  totalTokens: number;
  outputTokens: number;
  toolUses: number;
  durationMs: number;
}

export interface InheritedConversation {
  /** The same instructions and tools as in the conversation, or the provider reads all anew. */
  generationConfig: GenerateContentConfig;
  history: readonly Content[];
}

export interface AgentOptions {
  agentId: string;
  definition: SubagentConfig;
  /** The agent's own, with its tools. */
  config: Config;
  /** The names of those that it may use. */
  tools: readonly string[];
  transcript: AgentTranscript;
  /** Of an earlier run. */
  history?: readonly Content[];
  /** There for a fork: it goes on from what the conversation has said and was told. */
  inherited?: InheritedConversation;
  /** In the background nobody's "always" may count for the whole session. */
  isBackgrounded: boolean;
  onActivity?: (activity: AgentActivity) => void;
}

/** Works on a task to its end, as a host of its own conversation. */
export class AgentHeadless {
  readonly inbox = new Inbox();
  readonly stats: AgentStats = { totalTokens: 0, outputTokens: 0, toolUses: 0, durationMs: 0 };
  private readonly options: AgentOptions;
  private readonly client: LlmClient;
  private readonly conversation: Conversation;
  private isExecuting = false;
  private answer = '';
  private readonly begunCalls = new Set<string>();

  constructor(options: AgentOptions) {
    this.options = options;
    const { config, definition } = options;
    const maxTurns = definition.runConfig?.max_turns ?? DEFAULT_MAX_TURNS;
    this.client = new LlmClient(config, {
      hasUser: false,
      getMaxTurns: () => maxTurns,
      addReminders: async client => {
        const rules = client.config.getConditionalRules()?.takeReminder();
        if (rules) client.addReminder(rules);
      },
      askBeforeStop: (_config, input, signal) =>
        this.askStopHook(input.last_assistant_message, input.stop_hook_active, signal),
    });
    // Tools report to the client of their config.
    config.llmClient = this.client;
    this.conversation = new Conversation({
      ...{ config, inbox: this.inbox, audience: 'none' },
      getClient: () => this.client,
    });
  }

  /** Never fails. A completed agent may get another prompt, and still knows what it did. */
  async execute(prompt: string, signal: AbortSignal): Promise<AgentOutcome> {
    if (this.isExecuting) {
      throw new Error('AgentHeadless does not support concurrent execute() calls.');
    }
    this.isExecuting = true;
    const { agentId, definition, config, transcript } = this.options;
    const startTime = Date.now();
    const minutes = definition.runConfig?.max_time_minutes;
    const clock = new AbortController();
    const timer =
      minutes === undefined ? undefined : setTimeout(() => clock.abort(), minutes * 60_000);
    this.answer = '';
    try {
      return await subagentNameContext.run(definition.name, () =>
        subagentIdentityContext.run({ id: agentId, type: definition.name }, async () => {
          const context = await this.fireStartHook(signal);
          const answers = await this.prepare();
          const text = [prompt, context].filter(Boolean).join('\n\n');
          transcript.add('user', { role: 'user', parts: [{ text }] });
          // The limit counts for each task.
          this.client.modelTurnCount = 0;
          const end = await this.conversation.run(
            {
              ...{ signal: AbortSignal.any([signal, clock.signal]), kind: 'automatic' },
              parts: [...answers, { text }],
              promptId: `${config.getSessionId()}#${agentId}#${startTime}`,
            },
            event => this.take(event),
          );
          return this.describeEnd(end, signal, clock.signal);
        }),
      );
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      return { terminateMode: 'ERROR', finalText: this.answer, message };
    } finally {
      clearTimeout(timer);
      this.stats.durationMs += Date.now() - startTime;
      getApprovalSource(config).update(agentId, definition.name, []);
      await transcript.flush();
      this.isExecuting = false;
    }
  }

  /** Gives answers to the calls that an inherited conversation ends with. */
  private async prepare(): Promise<Part[]> {
    if (this.client.isInitialized()) return [];
    const { config, definition, tools, history = [], inherited } = this.options;
    if (inherited) {
      const { generationConfig, history: earlier } = inherited;
      await config.getToolRegistry()?.warmAll();
      this.client.startWith(
        new LlmChat(config, generationConfig, earlier, undefined, undefined, {
          ...{ compressor: new CompressionService(), isForkedChat: true },
        }),
      );
      const last = earlier.at(-1);
      if (last?.role !== 'model') return [];
      return (last.parts ?? []).flatMap(({ functionCall }) =>
        functionCall
          ? { functionResponse: { ...pickCall(functionCall), response: { output: FORKED } } }
          : [],
      );
    }
    const registry = config.getToolRegistry();
    await registry?.warmAll();
    const [start] = await getInitialChatHistory(config, history, {
      includeDeferredToolsReminder: tools.includes(ToolNames.TOOL_SEARCH),
      includeAvailableSkillsReminder: tools.includes(ToolNames.SKILL),
    });
    const chat = new LlmChat(config, {}, start, undefined, undefined, {
      compressor: new CompressionService(),
    });
    const skills = await loadNamedSkills(config, definition.skills ?? []);
    chat.setSystemInstruction(
      assembleSystemPrompt({
        base: [definition.systemPrompt, ...skills, RULES].join('\n\n'),
        contextFiles: config.getUserMemory(),
        autoMemory: config.getAutoMemoryPrompt(),
      }),
    );
    const declarations = registry?.getFunctionDeclarations() ?? [];
    const names = new Set(tools);
    chat.setTools([{ functionDeclarations: declarations.filter(({ name }) => names.has(name)) }]);
    this.client.startWith(chat);
    return [];
  }

  private take(event: ConversationEvent): void {
    const { agentId, definition, config, transcript, onActivity, isBackgrounded } = this.options;
    switch (event.type) {
      case 'request':
        this.answer = '';
        return;
      case 'retry':
      case 'model_fallback':
        if (event.type === 'model_fallback' || !event.isContinuation) this.answer = '';
        return;
      case 'content':
        this.answer += event.value;
        return;
      case 'turn_end': {
        this.stats.totalTokens += event.usage?.totalTokenCount ?? 0;
        this.stats.outputTokens += event.usage?.candidatesTokenCount ?? 0;
        const last = this.client.getHistoryTail(1)[0];
        if (last?.role === 'model') transcript.add('assistant', last);
        return;
      }
      case 'calls_changed': {
        const asker = definition.name;
        const calls = isBackgrounded ? event.calls.map(askOnce) : event.calls;
        getApprovalSource(config).update(agentId, asker, calls);
        for (const call of event.calls) {
          if (call.status !== 'executing' || this.begunCalls.has(call.request.callId)) continue;
          this.begunCalls.add(call.request.callId);
          const { tool, invocation } = call;
          const description = invocation.getDescription();
          onActivity?.({ name: tool.displayName, description, at: Date.now() });
        }
        return;
      }
      case 'calls_finished':
        this.stats.toolUses += event.calls.length;
        getApprovalSource(config).update(agentId, definition.name, []);
        transcript.add('tool_result', {
          role: 'user',
          parts: event.calls.flatMap(({ response }) => response.responseParts),
        });
        return;
      case 'news':
        for (const { modelText } of event.entries) {
          if (typeof modelText !== 'string') continue;
          transcript.add('user', { role: 'user', parts: [{ text: modelText }] });
        }
        return;
    }
  }

  private describeEnd(end: ConversationEnd, signal: AbortSignal, clock: AbortSignal): AgentOutcome {
    const finalText = this.answer.trim();
    const message = 'message' in end && end.message ? { message: end.message } : {};
    if (signal.aborted) return { terminateMode: 'CANCELLED', finalText };
    if (clock.aborted) {
      return { terminateMode: 'TIMEOUT', finalText, message: 'The time limit is reached.' };
    }
    const terminateMode = TERMINATE_MODES[end.reason];
    return { terminateMode, finalText, ...message };
  }

  // Hooks

  private async fireStartHook(signal: AbortSignal): Promise<string | undefined> {
    const { agentId, definition, config } = this.options;
    try {
      const output = await config
        .getHookSystem()
        ?.fireSubagentStartEvent(agentId, definition.name, this.getPermissionMode(), signal);
      return output?.getAdditionalContext();
    } catch (error) {
      config.getDebugLogger().warn('SubagentStart hook failed, continuing execution:', error);
      return undefined;
    }
  }

  /** Gives what is still to be done, when a hook doesn't let the agent stop. */
  private async askStopHook(
    lastMessage: string,
    isActive: boolean,
    signal: AbortSignal,
  ): Promise<string | undefined> {
    const { agentId, definition, config, transcript } = this.options;
    const agent = [agentId, definition.name, transcript.path, lastMessage] as const;
    try {
      const output = await config
        .getHookSystem()
        ?.fireSubagentStopEvent(...agent, isActive, this.getPermissionMode(), signal);
      if (!output || output.shouldStopExecution()) return undefined;
      const { blocked } = output.getBlockingError();
      return blocked ? output.getEffectiveReason() : undefined;
    } catch (error) {
      config.getDebugLogger().warn('SubagentStop hook failed:', error);
      return undefined;
    }
  }

  private getPermissionMode(): HookPermissionMode {
    return toPermissionMode(this.options.config.getApprovalMode());
  }
}

function pickCall({ id, name = 'unknown' }: FunctionCall): { id?: string; name: string } {
  return { name, ...(id !== undefined && { id }) };
}

const FORKED = 'Other agents do this. You are one of them: your task follows.';

/** Also ends an agent that always finds one more thing to do. */
const DEFAULT_MAX_TURNS = 200;

const RULES = `Important Rules:
 - You operate in non-interactive mode: do not ask the user questions; proceed with available context.
 - Use tools only when necessary to obtain facts or make changes.
 - When the task is complete, return the final result as a normal model response (not a tool call) and stop.`;

const TERMINATE_MODES: Readonly<Record<ConversationEnd['reason'], AgentTerminateMode>> = {
  finished: 'GOAL',
  blocked: 'ERROR',
  refused: 'CANCELLED',
  cancelled: 'CANCELLED',
  limit: 'MAX_TURNS',
  loop: 'LOOP_DETECTED',
  error: 'ERROR',
  unsaved: 'ERROR',
};

/** An answer to somebody in the background counts for this call alone. */
function askOnce<Call extends { status: string }>(call: Call): Call {
  if (call.status !== 'awaiting_approval' || !('confirmationDetails' in call)) return call;
  const details = call.confirmationDetails;
  return typeof details === 'object'
    ? { ...call, confirmationDetails: { ...details, hideAlwaysAllow: true } }
    : call;
}
