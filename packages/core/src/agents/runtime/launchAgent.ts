/** Starts an agent: gives it tools of its own, follows it, and tells of its end. */
import { randomUUID } from 'node:crypto';
import type { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import { keepInherited } from '../../config/sessionState.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import { deriveApprovalModeConfig } from '../../permissions/modes/setApprovalMode.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type {
  AgentEnd,
  BackgroundAgentEntry,
  BackgroundTaskRegistry,
} from '../background/backgroundTaskRegistry.ts';
import type { SubagentConfig } from '../definitions/subagentConfig.ts';
import { type AgentMeta, AgentTranscript, writeAgentMeta } from '../records/agentFiles.ts';
import {
  type AgentActivity,
  AgentHeadless,
  type AgentOutcome,
  type InheritedConversation,
} from './agentHeadless.ts';
import { resolveSubagentApprovalMode } from './approvalMode.ts';
import { selectAgentTools } from './toolSurface.ts';

export interface AgentLaunch {
  definition: SubagentConfig;
  description: string;
  prompt: string;
  isBackgrounded: boolean;
  toolUseId?: string;
  inherited?: InheritedConversation;
  /** Ends it, beside the registry. */
  signal?: AbortSignal;
  onActivity?: (activity: AgentActivity, agent: AgentHeadless) => void;
  /** There when an agent goes on: what it knew, and the mode that it had. */
  earlier?: {
    agentId: string;
    history: readonly Content[];
    lastUuid: string | null;
    approvalMode: string;
  };
}

export interface LaunchedAgent {
  entry: BackgroundAgentEntry;
  /** Never fails. */
  end: Promise<{ outcome: AgentOutcome; agent: AgentHeadless }>;
}

/** How many agents stand above: none for the main conversation. */
export const agentDepthOf = keepInherited<{ depth: number }>({ depth: 0 });

export function canStartAgents(config: Config): boolean {
  return agentDepthOf.get(config).depth < (config.getMaxSubagentDepth() ?? DEFAULT_MAX_DEPTH);
}

const DEFAULT_MAX_DEPTH = 3;

export async function launchAgent(config: Config, launch: AgentLaunch): Promise<LaunchedAgent> {
  const { definition, description, prompt, isBackgrounded, earlier, toolUseId } = launch;
  const registry = config.getBackgroundTaskRegistry();
  if (!registry) throw new Error('This session keeps no agents.');
  const name = definition.name.toLowerCase().replaceAll(/[^a-z0-9_-]/g, '');
  const agentId = earlier?.agentId ?? `${name || 'agent'}-${randomUUID().slice(0, 8)}`;
  const { own, tools, cleanup } = await deriveOwnConfig(config, definition, earlier?.approvalMode);
  const transcript = new AgentTranscript(config, agentId, earlier?.lastUuid);
  const agent = new AgentHeadless({
    ...{ agentId, definition, config: own, tools, transcript, isBackgrounded },
    ...(earlier && { history: earlier.history }),
    ...(launch.inherited && { inherited: launch.inherited }),
    onActivity: activity => {
      registry.appendActivity(agentId, activity);
      launch.onActivity?.(activity, agent);
    },
  });
  const entry = registry.register({
    ...{ agentId, description, isBackgrounded },
    ...(toolUseId && { toolUseId }),
    subagentType: definition.name,
    outputFile: transcript.path,
    status: 'running',
    startTime: Date.now(),
    abortController: new AbortController(),
    deliver: message =>
      void agent.inbox.add({ kind: 'peer', modelText: message, displayText: message }),
  });
  const save = (change: Partial<AgentMeta>) =>
    isBackgrounded
      ? writeAgentMeta(config, {
          ...{ agentId, description, prompt, agentType: definition.name, status: 'running' },
          ...{ approvalMode: own.getApprovalMode(), startTime: entry.startTime },
          lastUpdatedAt: new Date().toISOString(),
          ...change,
        })
      : Promise.resolve();
  const model = own.getModel();
  const run = async () => {
    const own = entry.abortController.signal;
    const signal = launch.signal ? AbortSignal.any([launch.signal, own]) : own;
    await save({});
    const outcome = await work(agent, prompt, signal, isBackgrounded ? registry : undefined, model);
    cleanup();
    const end = describeEnd(outcome);
    // Those that end with the session go on when it is resumed.
    const isInterrupted = end.status === 'cancelled' && registry.isClosing;
    if (!isInterrupted) {
      await save({
        status: end.status,
        ...(end.status === 'failed' && { lastError: end.error }),
      });
    }
    registry.finish(entry, end, agent.stats);
    return { outcome, agent };
  };
  return { entry, end: run() };
}

/** Also what comes in the moment of the answer is answered. */
async function work(
  agent: AgentHeadless,
  prompt: string,
  signal: AbortSignal,
  registry: BackgroundTaskRegistry | undefined,
  model: string,
): Promise<AgentOutcome> {
  const runAll = async () => {
    let outcome = await agent.execute(prompt, signal);
    for (;;) {
      const late = signal.aborted ? [] : agent.inbox.takeForResults(true);
      if (late.length === 0) return outcome;
      const texts = late.map(({ displayText }) => displayText);
      outcome = await agent.execute(texts.join('\n\n'), signal);
    }
  };
  try {
    return await (registry ? registry.slots.run(model, signal, runAll) : runAll());
  } catch (error) {
    const terminateMode = signal.aborted ? 'CANCELLED' : 'ERROR';
    return { terminateMode, finalText: '', message: getErrorMessage(error) };
  }
}

function describeEnd({ terminateMode, finalText, message }: AgentOutcome): AgentEnd {
  const result = finalText ? { result: finalText } : {};
  if (terminateMode === 'GOAL') return { status: 'completed', result: finalText };
  if (terminateMode === 'CANCELLED') return { status: 'cancelled', ...result };
  return { status: 'failed', error: message ?? terminateMode.toLowerCase(), ...result };
}

/** Its tools see its approval mode, and its calls stay out of the session's transcript. */
async function deriveOwnConfig(
  config: Config,
  definition: SubagentConfig,
  earlierMode: string | undefined,
): Promise<{ own: Config; tools: string[]; cleanup: () => void }> {
  const mode: ApprovalMode = resolveSubagentApprovalMode(
    config.getApprovalMode(),
    earlierMode ?? definition.approvalMode,
    config.isTrustedFolder() === true,
  );
  const { config: own, cleanup } = deriveApprovalModeConfig(config, mode);
  try {
    const depth = agentDepthOf.get(config).depth + 1;
    agentDepthOf.set(own, { depth });
    const inherited = config.getToolRegistry();
    const available = inherited?.getAllToolNames() ?? [];
    const tools = selectAgentTools(definition, available).filter(
      name => name !== ToolNames.AGENT || canStartAgents(own),
    );
    const refused = available.filter(name => !tools.includes(name));
    const disabled = new Set([...config.getDisabledTools(), ...refused]);
    own.getDisabledTools = () => disabled;
    own.chatRecordingService = undefined;
    const model = definition.model;
    if (model) {
      const grade = config.getAgentsSettings().modelGrades?.[model];
      own.getModel = () => grade ?? model;
    }
    const registry = await own.createToolRegistry();
    if (registry && inherited) registry.copyDiscoveredToolsFrom(inherited);
    own.toolRegistry = registry;
    return { own, tools, cleanup };
  } catch (error) {
    cleanup();
    throw error;
  }
}
