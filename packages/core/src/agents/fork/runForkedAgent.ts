/**
 * Small work that the system does by itself beside the conversation, unseen: an agent with a task of its
 * own, such as filing memories, or a question about what was said.
 */
import type { Config } from '../../config/config.ts';
import { deriveConfig } from '../../config/derivedConfig.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import type { GenerateContentConfig } from '../../engine/contentGenerator/contentGenerator.ts';
import { runUnseen } from '../../runtime/asyncContexts.ts';
import { isToolEnabled } from '../../tools/base/toolEnablement.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import { AgentHeadless } from '../runtime/agentHeadless.ts';
import { ContextState } from '../runtime/promptTemplate.ts';
import type { LoopEnd } from '../runtime/terminateModes.ts';
import { type ForkAnswer, type ForkQuestion, runForkedQuery } from './forkedQuery.ts';
import { extractFilePathsFromArgs } from './writtenPaths.ts';

export interface ForkedAgentOptions {
  /** Names it in statistics. */
  name: string;
  /** What it may do follows from this one. */
  config: Config;
  taskPrompt: string;
  /**
   * Its own instruction, or instruction and tools of the conversation whose history it goes on with:
   * the provider then knows the beginning of its requests already.
   */
  systemPrompt: string | Pick<GenerateContentConfig, 'systemInstruction' | 'tools'>;
  extraHistory?: readonly Content[];
  tools: readonly string[];
  maxTurns: number;
  maxTimeMinutes: number;
  /** Ends the work with the first change of a file, or of one of these files. */
  completeAfterFirstSuccessfulWrite?: boolean | ((path: string) => boolean);
  abortSignal: AbortSignal;
  /** Told before a file is written. */
  onWrite?: (() => void) | undefined;
}

export interface ForkedAgentResult {
  status: 'completed' | 'failed' | 'cancelled';
  /** Why it has ended, unless it was done. */
  terminateReason?: string;
  /** Written successfully, each once. */
  filesTouched: string[];
  finalText?: string;
}

export async function runForkedAgent(options: ForkedAgentOptions): Promise<ForkedAgentResult>;
export async function runForkedAgent(options: ForkQuestion): Promise<ForkAnswer>;
export async function runForkedAgent(
  options: ForkedAgentOptions | ForkQuestion,
): Promise<ForkedAgentResult | ForkAnswer> {
  return 'cacheSafeParams' in options ? runForkedQuery(options) : runTask(options);
}

async function runTask(options: ForkedAgentOptions): Promise<ForkedAgentResult> {
  const { name, taskPrompt, systemPrompt, extraHistory = [], abortSignal } = options;
  const { maxTurns, maxTimeMinutes } = options;
  const config = await equip(options);
  const given = typeof systemPrompt === 'string' ? undefined : systemPrompt;
  const functionDeclarations =
    given?.tools?.flatMap(tool => tool.functionDeclarations ?? []) ??
    config.getToolRegistry()?.getFunctionDeclarations() ??
    [];
  const agent = new AgentHeadless({
    name,
    runtimeContext: config,
    isBrief: true,
    promptConfig: {
      renderedSystemPrompt: given ? (given.systemInstruction ?? '') : String(systemPrompt),
      initialMessages: extraHistory,
    },
    runConfig: { max_turns: maxTurns, max_time_minutes: maxTimeMinutes },
    toolConfig: { tools: functionDeclarations },
  });
  const writes = followWrites(agent, options);
  const context = new ContextState({ task_prompt: taskPrompt });
  const signal = AbortSignal.any([abortSignal, writes.isDone]);
  // Neither the user's own work nor the daemon request that led here have to do with it.
  const end = await runUnseen(() => agent.execute(context, signal));
  return {
    ...(writes.isDone.aborted ? { status: 'completed' } : describeEnd(end)),
    filesTouched: [...writes.files],
    ...(end.text && { finalText: end.text }),
  };
}

/** Registers the named tools for the agent's own config, as far as the user lets the session have them. */
async function equip({ config, tools, name }: ForkedAgentOptions): Promise<Config> {
  const coreTools = tools.filter(tool =>
    isToolEnabled(tool, config.getCoreTools(), config.getExcludeTools()),
  );
  if (coreTools.length === 0) throw new Error(`The rules of the session leave ${name} no tool.`);
  const own = deriveConfig<Config>(config, { getCoreTools: () => coreTools });
  const toolRegistry = await own.createToolRegistry();
  await toolRegistry?.warmAll();
  const absent = { chatRecordingService: undefined, conditionalRules: undefined };
  return Object.assign(own, { toolRegistry, ...absent });
}

function followWrites(
  { core }: AgentHeadless,
  { completeAfterFirstSuccessfulWrite: isLast = false, onWrite }: ForkedAgentOptions,
): { files: ReadonlySet<string>; isDone: AbortSignal } {
  const files = new Set<string>();
  const noted = new Map<string, string[]>();
  const done = new AbortController();
  const folder = core.runtimeContext.getTargetDir();
  core.eventEmitter.on('tool_call', ({ callId, name, args }) => {
    if (!WRITING_TOOLS.has(name)) return;
    const paths = extractFilePathsFromArgs(args).map(path => resolvePath(folder, path));
    noted.set(callId, paths);
    onWrite?.();
  });
  core.eventEmitter.on('tool_result', ({ callId, success }) => {
    const paths = success ? (noted.get(callId) ?? []) : [];
    noted.delete(callId);
    for (const path of paths) files.add(path);
    const isEnough = typeof isLast === 'function' ? paths.some(isLast) : isLast && paths.length > 0;
    // The result has to be taken in first.
    if (isEnough) setTimeout(() => done.abort(), 0);
  });
  return { files, isDone: done.signal };
}

const WRITING_TOOLS: ReadonlySet<string> = new Set([
  ToolNames.EDIT,
  ToolNames.WRITE_FILE,
  ToolNames.NOTEBOOK_EDIT,
]);

function describeEnd({
  terminateMode,
  message,
}: LoopEnd): Pick<ForkedAgentResult, 'status' | 'terminateReason'> {
  switch (terminateMode) {
    case 'GOAL':
      return { status: 'completed' };
    // What it has written until then is as good as the rest would have been.
    case 'MAX_TURNS':
      return { status: 'completed', terminateReason: 'turn limit' };
    case 'CANCELLED':
    case 'SHUTDOWN':
      return { status: 'cancelled', terminateReason: 'It was cancelled.' };
    case 'TIMEOUT':
      return { status: 'failed', terminateReason: 'It took too long.' };
    default:
      return {
        status: 'failed',
        terminateReason: message ?? `It ended early: ${terminateMode.toLowerCase()}.`,
      };
  }
}
