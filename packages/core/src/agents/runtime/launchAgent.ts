/** Starts an agent: gives it tools of its own, follows it, and tells of its end. */
import { randomUUID } from 'node:crypto';
import type { Config } from '../../config/config.ts';
import type { Content, Part } from '../../engine/content/contentTypes.ts';
import type { GenerateContentConfig } from '../../engine/contentGenerator/contentGenerator.ts';
import { NO_TOOL_SPANS, type SubagentSpanSpec } from '../../engine/scheduler/toolSpans.ts';
import { addGoalTurnSpend } from '../../goals/goalSpend.ts';
import { runWithTeamIdentity } from '../../runtime/asyncContexts.ts';
import type { DeclarativeTool } from '../../tools/base/toolBase.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { findBackgroundedAncestorAgentId } from '../background/backgroundedAncestor.ts';
import type {
  AgentEnd,
  BackgroundAgentEntry,
  BackgroundTaskRegistry,
} from '../background/backgroundTaskRegistry.ts';
import { saveForkStart } from '../background/resumeFork.ts';
import type { SubagentConfig } from '../definitions/subagentConfig.ts';
import {
  type AgentMeta,
  getAgentMetaPath,
  getAgentMetaTerminalSummary,
  patchAgentMeta,
  writeAgentMeta,
} from '../records/agentMeta.ts';
import { attachJsonlTranscriptWriter, getTranscriptPath } from '../records/agentTranscript.ts';
import type { AgentCoreOptions } from './agentCore.ts';
import { AgentHeadless } from './agentHeadless.ts';
import {
  type AgentOutcome,
  deriveSubagentExceptionMetadata,
  deriveSubagentOutcomeMetadata,
  describeWorktree,
} from './agentOutcome.ts';
import { startAgentResources } from './agentResources.ts';
import { showQuestions } from './approvalSource.ts';
import { announceCallAgent } from './callAgents.ts';
import { agentPlaceOf, equipAgent } from './equipAgent.ts';
import { registerOwnedMonitorNotifications } from './ownedMonitors.ts';
import { capturePersistedCliFlags, type PersistedCliFlags } from './persistedCliFlags.ts';
import { ContextState } from './promptTemplate.ts';
import { createStopQuestion, fireSubagentStart } from './subagentHooks.ts';
import type { LoopEnd } from './terminateModes.ts';
import { findWorkplace } from './workplace.ts';

/** With what a fork begins in place of instructions of its own. */
export interface ForkStart {
  /** The parent's, with its tools: the provider knows them already. */
  generationConfig: GenerateContentConfig;
  /**
   * They stand before the history of an earlier run, so a fork that goes on reads the parent's
   * conversation first and then its own.
   */
  initialMessages: readonly Content[];
  /** The task, behind the answers that the parent's calls need. */
  message: readonly Part[];
  /**
   * Handed on beside the declared tools, which it does not shorten; when undefined, the key is
   * left out of the tool config.
   */
  executionAllowedTools?: readonly string[] | undefined;
}

/**
 * One request serves a new agent, a fork and an agent that goes on. `fork` and `earlier` may both
 * be set: then the fork's start is not saved a second time, and the mode, model and flags of the
 * earlier run are handed to `equipAgent`.
 */
export interface AgentLaunch {
  definition: SubagentConfig;
  description: string;
  prompt: string;
  isBackgrounded: boolean;
  toolUseId?: string | undefined;
  /**
   * When set, `describePrompt` takes prompt, tools and model settings from here and leaves the
   * definition's `systemPrompt`, `tools` and `disallowedTools` aside.
   */
  fork?: ForkStart | undefined;
  /** A worktree of its own, or one that is there. */
  isolation?: 'worktree' | undefined;
  workingDirectory?: string | undefined;
  /** Tools that no other agent has. */
  ownTools?: readonly DeclarativeTool[];
  /** What the user allows it counts for the call alone, as for agents in the background. */
  asksOnce?: boolean;
  /** Ends it, beside the registry. */
  signal?: AbortSignal | undefined;
  /** Told before it begins to work. */
  onStart?: (agent: AgentHeadless) => void;
  /** There when an agent goes on: what it knew, and the mode that it had. */
  earlier?: {
    /**
     * Used again in place of a fresh random id, because the paths of transcript and meta file are
     * worked out from it.
     */
    agentId: string;
    history: readonly Content[];
    lastUuid: string | null;
    approvalMode: string;
    model?: string | undefined;
    persistedCliFlags?: PersistedCliFlags | undefined;
  };
}

export interface LaunchedAgent {
  entry: BackgroundAgentEntry;
  /** It begins when another one in the background has ended. */
  isWaiting: boolean;
  /** Never fails. */
  end: Promise<AgentOutcome>;
}

/** An agent that a member of a team starts works for that member, and is none itself. */
export function launchAgent(config: Config, launch: AgentLaunch): Promise<LaunchedAgent> {
  // The whole start happens inside the callback, so the work that is left running begins without
  // the member's identity too.
  return runWithTeamIdentity(undefined, () => launchAlone(config, launch));
}

/**
 * Resolves when the agent is registered and its run has begun or queued, not when the work is
 * done. What fails before `run` rejects this promise, such as a missing registry or failed
 * equipping; what fails during the work becomes an outcome and comes through `end`.
 */
async function launchAlone(config: Config, launch: AgentLaunch): Promise<LaunchedAgent> {
  const { definition, description, prompt, isBackgrounded, earlier, fork } = launch;
  const registry = config.getBackgroundTaskRegistry();
  if (!registry) throw new Error('This session keeps no agents.');
  // Taken before the first `await`, so that the numbers follow the order of the launches, however
  // long each one takes to find its workplace and equipment.
  const number = registry.slots.takeNumber();
  // The id goes into file paths, so only plain characters stay: `My Agent!` becomes `myagent` and
  // gets eight characters of a UUID behind it. A name of which nothing is left becomes `agent`.
  const name = definition.name.toLowerCase().replaceAll(/[^a-z0-9_-]/g, '');
  const agentId = earlier?.agentId ?? `${name || 'agent'}-${randomUUID().slice(0, 8)}`;
  const place = await findWorkplace(config, launch, agentId);
  const { own, runtimeView, cleanup } = await equipAgent(config, {
    definition,
    agentId,
    earlierMode: earlier?.approvalMode,
    model: earlier?.model,
    persistedCliFlags: earlier?.persistedCliFlags,
    workingDirectory: place.workingDirectory,
  }).catch(async error => {
    // The workplace is already taken, and the `place.leave()` at the end of `run` will not be
    // reached, so it must be left here before the error goes on.
    await place.leave();
    throw error;
  });
  // Goes to the registry of the agent's own config, not to that of the launching one.
  for (const tool of launch.ownTools ?? []) own.getToolRegistry()?.registerTool(tool);
  const transcriptPath = getTranscriptPath(config, agentId);
  const agentType = definition.name;
  const hooked = { agentId, agentType, transcriptPath };
  const agent = new AgentHeadless({
    ...describePrompt(launch),
    name: agentType,
    runtimeContext: own,
    runtimeView,
    subagentId: agentId,
    taskName: description,
    runConfig: definition.runConfig ?? {},
    hooks: { beforeStop: createStopQuestion(own, hooked) },
  });
  const { core } = agent;
  // Looked up with the launching config rather than with `own`, so this yields the parent.
  const { agentId: parentAgentId, name: parentName } = agentPlaceOf.get(config);
  // A foreground agent is unseen as well when an ancestor works in the background: if a background
  // agent starts another in the foreground, `isBackgrounded` is false for the second, yet its
  // questions are shown as those of a background agent and no call agent is announced.
  const isUnseen =
    isBackgrounded ||
    launch.asksOnce === true ||
    findBackgroundedAncestorAgentId(registry, parentAgentId) !== undefined;
  showQuestions(config, core.eventEmitter, { asker: agentType, isBackgrounded: isUnseen });
  const entry = registry.register({
    agentId,
    description,
    isBackgrounded,
    prompt,
    subagentType: agentType,
    ...(launch.toolUseId && { toolUseId: launch.toolUseId }),
    ...(parentAgentId && { parentAgentId }),
    ...(parentName && { parentName }),
    model: own.getModel(),
    cwd: own.getTargetDir(),
    outputFile: transcriptPath,
    status: 'running',
    startTime: Date.now(),
    abortController: new AbortController(),
    // There only while the inbox has a reader: the `close` callback given to `executeAll` deletes
    // it.
    deliver: message =>
      void core.inbox.add({ kind: 'peer', modelText: message, displayText: message }),
  });
  followWork(config, agent, registry, entry);
  const metaPath = getAgentMetaPath(config, agentId);
  const stopMonitors = registerOwnedMonitorNotifications(
    config.getMonitorRegistry(),
    agentId,
    core.inbox,
  );
  // Either source ends the agent: the registry through the controller of the entry, or the caller
  // through `launch.signal`. The later steps must use this joined signal, or they would miss one
  // of the two.
  const signal = AbortSignal.any([
    entry.abortController.signal,
    ...(launch.signal ? [launch.signal] : []),
  ]);
  if (launch.toolUseId && !isUnseen) {
    const { eventEmitter: emitter } = core;
    announceCallAgent(config, { toolCallId: launch.toolUseId, agentType, emitter, signal });
  }
  // Called before `run`, so listeners that the caller attaches here miss nothing of the work.
  launch.onStart?.(agent);

  const work = async (): Promise<LoopEnd> => {
    // Stands outside the `try`: if it fails, there are no resources to release and no transcript
    // to close.
    const resources = await startAgentResources(own, definition, agentId, signal);
    // Does nothing until the writer is attached, so that `finally` can call it even when the start
    // hook has failed.
    let closeTranscript = async () => {};
    try {
      const hookContext = await core.runInFrames(() => fireSubagentStart(own, hooked, signal));
      // Missing and empty texts drop out, so no stray blank lines arise. With one resource text,
      // no notice and a hook context, the task is resource text, hook context, prompt, in this
      // order.
      const texts = [...resources.texts, place.notice, hookContext].filter(Boolean);
      const task = [...texts, prompt].join('\n\n');
      // A fork's message holds its task already, so only the extra texts are added as parts.
      // Without a fork this is undefined, and the agent works from `task_prompt` in the context.
      const message = fork && [...fork.message, ...texts.map(text => ({ text }))];
      closeTranscript = attachJsonlTranscriptWriter(core.eventEmitter, config, transcriptPath, {
        initialUserPrompt: task,
        lastUuid: earlier?.lastUuid ?? null,
      }).cleanup;
      const context = new ContextState({ task_prompt: task, hook_context: hookContext });
      return await executeAll(agent, context, signal, message, () => {
        delete entry.deliver;
      });
    } finally {
      await resources.release();
      await closeTranscript();
    }
  };
  const run = async (): Promise<AgentOutcome> => {
    // A fork that goes on does not save its start again, as `earlier` is set then.
    const save = async () => {
      await writeAgentMeta(metaPath, describeAgent(own, entry, launch));
      if (fork && !earlier) await saveForkStart(config, agentId, fork);
    };
    // Meanwhile it queues up: who comes first must not depend on the disk.
    const saved = save();
    // Marks a rejection as handled, since `saved` may fail while the agent is still queued and
    // nobody awaits it. The error is not lost for a background agent, which fails through
    // `saved.then`; one in the foreground works on without the record.
    saved.catch(() => {});
    const workInSpan = async () => {
      // The start time is set anew, so the time spent in the queue does not count as work.
      if (entry.isWaiting) Object.assign(entry, { isWaiting: false, startTime: Date.now() });
      // A span describes results only.
      const end = await (own.getToolSpans() ?? NO_TOOL_SPANS).runWithSubagentSpan(
        describeSpan(agentId, launch),
        () => work().catch((error: unknown) => ({ thrown: error })),
        ended =>
          'thrown' in ended
            ? deriveSubagentExceptionMetadata(ended.thrown, signal.aborted)
            : deriveSubagentOutcomeMetadata(ended, signal.aborted),
      );
      // Unwraps the error that was passed through the span as a result, so that the `catch` below
      // makes an outcome of it.
      if ('thrown' in end) throw end.thrown;
      return end;
    };
    let outcome: AgentOutcome;
    try {
      // A background agent works only when it has a slot and its record is written; a foreground
      // one starts at once and takes no slot.
      outcome = await (isBackgrounded
        ? registry.slots.run(own.getModel(), signal, () => saved.then(workInSpan), number)
        : workInSpan());
    } catch (error) {
      // An abort outweighs the error itself: whatever is thrown after the signal has fired counts
      // as cancelled.
      const terminateMode = signal.aborted ? 'CANCELLED' : 'ERROR';
      outcome = { terminateMode, text: '', turnsUsed: 0, message: getErrorMessage(error) };
    }
    // The first write must be over before the patch below, or a short run could have its final
    // status overwritten with `running`.
    await saved.catch(() => {});
    stopMonitors();
    cleanup();
    const worktree = await place.leave();
    // Must come before `describeEnd`, which tells of the worktree in the result.
    if (worktree) outcome = { ...outcome, worktree };
    const end = describeEnd(outcome);
    const stats = summarize(agent);
    // Those that end with the session go on when it is resumed.
    const isInterrupted = end.status === 'cancelled' && registry.isClosing;
    // When skipped, the file keeps the status `running` that `describeAgent` gave it.
    if (!isInterrupted) {
      const lastError = end.status === 'failed' ? end.error : undefined;
      const summary = getAgentMetaTerminalSummary(stats, entry.recentActivities);
      await patchAgentMeta(metaPath, { status: end.status, lastError, ...summary });
    }
    // Comes after the patch, so whoever learns of the end here finds the final status on disk.
    registry.finish(entry, end, stats);
    return outcome;
  };
  // Not awaited. `run` goes on synchronously until it has asked for its slot, so the next line can
  // already tell whether it has to wait. An `await` before that request would break this.
  const end = run();
  entry.isWaiting = registry.slots.isWaiting(number);
  return { entry, end, isWaiting: entry.isWaiting };
}

/** Also what comes in the moment of the answer is answered. Later messages find no reader: `close` says so. */
async function executeAll(
  agent: AgentHeadless,
  context: ContextState,
  signal: AbortSignal,
  message: readonly Part[] | undefined,
  close: () => void,
): Promise<LoopEnd> {
  const { inbox } = agent.core;
  let end = await agent.execute(context, signal, message && { message });
  for (;;) {
    // After an abort, waiting messages are left where they are, and no further round begins.
    const late = signal.aborted ? [] : inbox.takeForResults(true);
    if (late.length === 0) {
      // Nothing is awaited between finding the inbox empty and closing it, so no message can slip
      // in between unread.
      close();
      return end;
    }
    const text = late.map(({ displayText }) => displayText).join('\n\n');
    agent.core.emitExternalInputEvents([text]);
    const next = new ContextState({ task_prompt: text });
    // The statistics run on over all rounds, as `summarize` reports them once for the whole agent.
    // The end of the last round replaces the earlier ones.
    end = await agent.execute(next, signal, { resetStats: false });
  }
}

function describePrompt({
  definition,
  fork,
  earlier,
  ownTools,
}: AgentLaunch): Pick<AgentCoreOptions, 'promptConfig' | 'modelConfig' | 'toolConfig'> {
  const history = earlier?.history ?? [];
  const { tools, disallowedTools, systemPrompt } = definition;
  if (!fork) {
    const own = ownTools?.map(({ schema }) => schema);
    // Without a list of its own the definition means all tools, so `*` has to be written out
    // before own tools are added; a list of the own tools alone would shut out the rest. Without
    // own tools, a missing list stays missing.
    const selected = own ? [...(tools ?? ['*']), ...own] : tools;
    const toolConfig = { ...(selected && { tools: selected }), disallowedTools };
    return { promptConfig: { systemPrompt, initialMessages: history }, toolConfig };
  }
  const { generationConfig, initialMessages, executionAllowedTools } = fork;
  return {
    promptConfig: {
      renderedSystemPrompt: generationConfig.systemInstruction ?? '',
      initialMessages: [...initialMessages, ...history],
    },
    modelConfig: generationConfig,
    toolConfig: {
      tools: generationConfig.tools?.flatMap(tool => tool.functionDeclarations ?? []) ?? [],
      ...(executionAllowedTools && { executionAllowedTools }),
    },
  };
}

function followWork(
  config: Config,
  { core }: AgentHeadless,
  registry: BackgroundTaskRegistry,
  { agentId }: BackgroundAgentEntry,
): void {
  // The tool is looked up only for its display name; a name that the registry does not know is
  // shown as it came.
  core.eventEmitter.on('tool_call', ({ name, description, timestamp: at }) => {
    const tool = core.runtimeContext.getToolRegistry()?.getTool(name);
    registry.appendActivity(agentId, { name: tool?.displayName ?? name, description, at });
  });
  // Cached tokens are not charged to the goal: 1200 in total with 1000 cached add 200.
  core.eventEmitter.on('usage', ({ totalTokens, cachedTokens }) =>
    addGoalTurnSpend(config, totalTokens - cachedTokens),
  );
}

/**
 * Reads mode and model from `own`, so the record holds what the agent really runs with, not what
 * the launching config has.
 */
function describeAgent(
  own: Config,
  { agentId, subagentType, description, startTime, toolUseId }: BackgroundAgentEntry,
  { prompt, isolation, workingDirectory, isBackgrounded }: AgentLaunch,
): AgentMeta {
  return {
    agentId,
    agentType: subagentType,
    description,
    prompt,
    status: 'running',
    startTime,
    approvalMode: own.getApprovalMode(),
    model: own.getModel(),
    lastUpdatedAt: new Date().toISOString(),
    persistedCliFlags: capturePersistedCliFlags(own),
    ...(!isBackgrounded && { isForeground: true }),
    ...(toolUseId && { toolUseId }),
    ...(isolation && { isolation }),
    ...(workingDirectory && { workingDirectory }),
  };
}

function describeSpan(
  agentId: string,
  { definition, isBackgrounded, fork, earlier }: AgentLaunch,
): SubagentSpanSpec {
  // Going on outweighs being a fork, and that outweighs the rest: a resumed fork in the background
  // is recorded as `resume`.
  const { name, description, model, level } = definition;
  const kind = isBackgrounded ? 'background' : 'foreground';
  return {
    agentId,
    subagentName: name,
    agentDescription: description,
    invocationKind: earlier ? 'resume' : fork ? 'fork' : kind,
    isBuiltIn: level === 'builtin',
    ...(model && { modelOverride: model }),
  };
}

function summarize({ core }: AgentHeadless) {
  const { totalTokens, outputTokens, totalToolCalls, totalDurationMs } = core.getStatistics();
  return { totalTokens, outputTokens, toolUses: totalToolCalls, durationMs: totalDurationMs };
}

/**
 * A completed agent has a result even if it is empty; the others carry one only when something was
 * said. Any mode besides `GOAL` and `CANCELLED` is a failure, and without a message its name
 * serves as the error: `ERROR` becomes `error`.
 */
function describeEnd({ terminateMode, text, message, worktree }: AgentOutcome): AgentEnd {
  const place = worktree && describeWorktree(worktree);
  const said = [text, place].filter(Boolean).join('\n\n');
  const result = said ? { result: said } : {};
  if (terminateMode === 'GOAL') return { status: 'completed', result: said };
  if (terminateMode === 'CANCELLED') return { status: 'cancelled', ...result };
  return { status: 'failed', error: message ?? terminateMode.toLowerCase(), ...result };
}
