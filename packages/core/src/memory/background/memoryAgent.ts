/** Runs an agent that works by itself, beside the conversation and unseen. */
import type { Config } from '../../config/config.ts';
import { deriveConfig } from '../../config/derivedConfig.ts';
import { LlmChat } from '../../engine/chat/llmChat.ts';
import { LlmClient } from '../../engine/client/llmClient.ts';
import type { TurnPolicy } from '../../engine/client/turnPolicy.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import type { GenerateContentConfig } from '../../engine/contentGenerator/contentGenerator.ts';
import { Conversation, type ConversationEnd } from '../../engine/conversation/conversation.ts';
import { Inbox } from '../../engine/conversation/inbox.ts';
import {
  runUnseen,
  runWithInvocationContext,
  subagentNameContext,
} from '../../runtime/asyncContexts.ts';
import { isToolEnabled } from '../../tools/base/toolEnablement.ts';
import { getWrittenPath, toWriteCandidate } from '../scope/writtenScopes.ts';

export interface MemoryAgentOptions {
  /** Names it in statistics. */
  name: string;
  /** What it may do follows from this one, as `memoryScopedConfig` makes it. */
  config: Config;
  taskPrompt: string;
  /**
   * Its own instruction, or instruction and tools of the conversation whose history it goes on with:
   * the provider then knows the beginning of its requests already.
   */
  instruction: string | Pick<GenerateContentConfig, 'systemInstruction' | 'tools'>;
  history?: readonly Content[];
  tools: readonly string[];
  maxTurns: number;
  maxTimeMinutes: number;
  signal: AbortSignal;
}

export interface MemoryAgentResult {
  status: 'completed' | 'failed' | 'cancelled';
  /** Why it has ended, unless it was done. */
  terminateReason?: string;
  /** Written successfully, each once. */
  filesTouched: string[];
  finalText?: string;
}

export async function runMemoryAgent(options: MemoryAgentOptions): Promise<MemoryAgentResult> {
  const { name, config, taskPrompt, maxTimeMinutes, signal } = options;
  const timeout = AbortSignal.timeout(maxTimeMinutes * 60_000);
  const files = new Set<string>();
  let text = '';
  const work = async () => {
    const agentConfig = await equip(config, options);
    const client = new LlmClient(agentConfig, createPolicy(options.maxTurns));
    client.startWith(createChat(agentConfig, options));
    Object.assign(agentConfig, { llmClient: client });
    const conversation = new Conversation({
      ...{ config: agentConfig, audience: 'none', inbox: new Inbox() },
      getClient: () => client,
    });
    return conversation.run(
      {
        signal: AbortSignal.any([signal, timeout]),
        kind: 'automatic',
        parts: [{ text: taskPrompt }],
      },
      event => {
        if (event.type === 'request') text = '';
        else if (event.type === 'content') text += event.value;
        else if (event.type === 'calls_finished') {
          for (const call of event.calls) {
            const path = getWrittenPath(toWriteCandidate(call), config.getTargetDir());
            if (path) files.add(path);
          }
        }
      },
    );
  };
  // Neither the user's figures nor the daemon request that led here have to do with it.
  const end = await runUnseen(() =>
    runWithInvocationContext(undefined, () => subagentNameContext.run(name, work)),
  );
  return {
    ...describeEnd(end, signal, timeout),
    filesTouched: [...files],
    ...(text.trim() && { finalText: text.trim() }),
  };
}

/** Registers the named tools for the agent's own config, as far as the user lets the session have them. */
async function equip(config: Config, { tools, name }: MemoryAgentOptions): Promise<Config> {
  const coreTools = tools.filter(tool =>
    isToolEnabled(tool, config.getCoreTools(), config.getExcludeTools()),
  );
  if (coreTools.length === 0) throw new Error(`The rules of the session leave ${name} no tool.`);
  const agentConfig = deriveConfig<Config>(config, { getCoreTools: () => coreTools });
  const toolRegistry = await agentConfig.createToolRegistry();
  await toolRegistry?.warmAll();
  return Object.assign(agentConfig, { toolRegistry });
}

function createChat(config: Config, { instruction, history }: MemoryAgentOptions): LlmChat {
  const functionDeclarations = config.getToolRegistry()?.getFunctionDeclarations() ?? [];
  const generationConfig =
    typeof instruction === 'string'
      ? { systemInstruction: instruction, tools: [{ functionDeclarations }] }
      : instruction;
  return new LlmChat(config, generationConfig, history, undefined, undefined, {
    isForkedChat: true,
  });
}

function createPolicy(maxTurns: number): TurnPolicy {
  return {
    hasUser: false,
    getMaxTurns: () => maxTurns,
    addReminders: async () => {},
    askBeforeStop: async () => undefined,
  };
}

function describeEnd(
  end: ConversationEnd,
  signal: AbortSignal,
  timeout: AbortSignal,
): Pick<MemoryAgentResult, 'status' | 'terminateReason'> {
  if (signal.aborted) return { status: 'cancelled', terminateReason: 'It was cancelled.' };
  if (timeout.aborted) return { status: 'failed', terminateReason: 'It took too long.' };
  if (end.reason === 'finished') return { status: 'completed' };
  // What it has written until then is as good as the rest would have been.
  if (end.reason === 'limit') return { status: 'completed', terminateReason: 'turn limit' };
  const message = 'message' in end ? end.message : undefined;
  return { status: 'failed', terminateReason: message ?? `It ended early: ${end.reason}.` };
}
