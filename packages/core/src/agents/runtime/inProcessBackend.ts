/** Keeps agents whose conversations stay open, inside of this process. */
import { setTimeout as sleep } from 'node:timers/promises';
import { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import { addGoalTurnSpend } from '../../goals/goalSpend.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { runWithTeamIdentity, type TeamIdentity } from '../../runtime/asyncContexts.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { SubagentConfig } from '../definitions/subagentConfig.ts';
import { attachJsonlTranscriptWriter, getTranscriptPath } from '../records/agentTranscript.ts';
import { AgentCore } from './agentCore.ts';
import { AgentInteractive } from './agentInteractive.ts';
import { startAgentResources } from './agentResources.ts';
import { isTerminal } from './agentStatus.ts';
import { showQuestions } from './approvalSource.ts';
import { AutoApprovalOverride } from './autoApprovalOverride.ts';
import { equipAgent } from './equipAgent.ts';
import { getOpenAgents } from './openAgents.ts';
import { registerOwnedMonitorNotifications } from './ownedMonitors.ts';
import { createStopQuestion, fireSubagentStart } from './subagentHooks.ts';

export const IN_PROCESS = 'in-process';

export interface AgentSpawnConfig {
  agentId: string;
  /** With it the agent asks the user. */
  name: string;
  /**
   * Its level matters beyond the prompt: an agent of level `project` is held to the parent's
   * approval mode where that is stricter, and its servers and hooks need a trusted folder.
   */
  definition: SubagentConfig;
  initialTask?: string;
  chatHistory?: readonly Content[];
  workingDirectory?: string;
  /**
   * A model or the name of a grade, which equipAgent looks up. It goes before the one of the
   * definition.
   */
  model?: string;
  /** That of its definition if not given. */
  approvalMode?: ApprovalMode;
  /** There for the members of a team. */
  team?: TeamIdentity;
  /** It works as in mode `auto`, whatever the session does. */
  isAutoApproved?: boolean;
  color?: string;
  /** Gets what the user says to it, in place of the agent itself. */
  takeFromUser?: (text: string) => boolean;
  /** Told before it begins to work. */
  onStart?: (agent: AgentInteractive) => void;
}

/**
 * The longest that `cleanup` waits for aborted agents to end before it lets go of what they hold.
 */
const END_WAIT_MS = 3_000;

/**
 * Each agent takes one path: it is equipped, gets its core and listeners, then its hooks and
 * servers, and is registered and started last. Each step that takes hold of something adds its
 * undoing to a list kept under the agent's id. That list runs when the agent ends, when its spawn
 * fails, or at the latest in `cleanup`.
 */
export class InProcessBackend {
  readonly type = IN_PROCESS;
  private readonly config: Config;
  /**
   * One hold for all agents: with two of them the count goes from 0 to 2, and only the return that
   * brings it back to 0 lets the session's rules go.
   */
  private readonly override: AutoApprovalOverride;
  private readonly agents = new Map<string, AgentInteractive>();
  /** What each agent holds, to be let go when it ends. */
  private readonly resources = new Map<string, () => Promise<void>>();
  /**
   * Stopped agents stay in `agents` until `cleanup`, so `stopAll` needs this to pass over them.
   */
  private readonly stopped = new Set<string>();
  private isCleanedUp = false;

  constructor(config: Config) {
    this.config = config;
    this.override = new AutoApprovalOverride(config);
  }

  /** Fails when the agent can't be equipped. What goes wrong later is its own state. */
  spawnAgent(spawn: AgentSpawnConfig): Promise<AgentInteractive> {
    return runWithTeamIdentity(spawn.team, () => this.spawnInContext(spawn));
  }

  getAgent(agentId: string): AgentInteractive | undefined {
    return this.agents.get(agentId);
  }

  stopAgent(agentId: string): void {
    const agent = this.agents.get(agentId);
    if (agent) {
      agent.abort();
      logger.info(`Stopped agent: ${agentId}`);
    }
    this.stopped.add(agentId);
    getOpenAgents(this.config).remove(agentId);
  }

  stopAll(): void {
    for (const agentId of [...this.agents.keys()]) {
      if (!this.stopped.has(agentId)) this.stopAgent(agentId);
    }
  }

  async cleanup(): Promise<void> {
    this.isCleanedUp = true;
    const agents = [...this.agents.values()];
    for (const agent of agents) agent.abort();
    // A wait that fails counts as an end, so one agent can't break off the cleanup of the others.
    const ends = Promise.all(agents.map(agent => agent.waitForCompletion().catch(() => {})));
    const clock = new AbortController();
    // Whichever comes first, the end of all agents or the time limit. The abort after it clears
    // the timer, which would otherwise keep the process alive for the rest of the time; the
    // `catch` takes the rejection which that abort causes.
    await Promise.race([ends, sleep(END_WAIT_MS, undefined, clock).catch(() => {})]);
    clock.abort();
    // Agents that have ended in the meantime have taken their entry out already, so this meets
    // only what is left.
    for (const agentId of [...this.resources.keys()]) await this.release(agentId);
    for (const agentId of this.agents.keys()) getOpenAgents(this.config).remove(agentId);
    this.agents.clear();
    this.stopped.clear();
    logger.info('InProcessBackend cleaned up');
  }

  /** There is nothing to attach to: the agents are shown where their session is. */
  getAttachHint(): string | undefined {
    return undefined;
  }

  // Approvals

  acquireAutoApprovalOverride(): boolean {
    return this.override.acquire();
  }

  releaseAutoApprovalOverride(): void {
    this.override.giveBack();
  }

  private async spawnInContext(spawn: AgentSpawnConfig): Promise<AgentInteractive> {
    const { agentId, name, definition, initialTask, chatHistory } = spawn;
    const { config } = this;
    // False also when the session itself is in mode `auto`. Nothing was counted then, so no return
    // may be listed, or it would take away the hold of another agent.
    const isHeld = spawn.isAutoApproved === true && this.acquireAutoApprovalOverride();
    const releases: Array<() => unknown> = isHeld ? [() => this.releaseAutoApprovalOverride()] : [];
    // Stored before the first await and bound to the list itself, so that a failure at any later
    // step lets go of what was added up to then.
    this.resources.set(agentId, () => releaseAll(agentId, releases));
    try {
      // The spawn config serves as the equipment as it stands. An approval mode in it replaces the
      // one that would follow from the session and the definition.
      const { own, runtimeView, cleanup } = await equipAgent(config, spawn);
      releases.push(cleanup, () => own.getToolRegistry()?.stop());
      // A mode that it was given later may hold rules of the session.
      if (spawn.team?.isPlanFirst) {
        releases.push(() => own.setApprovalMode(ApprovalMode.DEFAULT));
      }
      const transcriptPath = getTranscriptPath(config, agentId);
      const hooked = { agentId, agentType: definition.name, transcriptPath };
      const { tools, disallowedTools, systemPrompt, runConfig } = definition;
      const core = new AgentCore({
        name: definition.name,
        runtimeContext: own,
        runtimeView,
        subagentId: agentId,
        taskName: name,
        promptConfig: { systemPrompt },
        toolConfig: { ...(tools && { tools }), disallowedTools },
        ...(runConfig && { runConfig }),
        hooks: { beforeStop: createStopQuestion(own, hooked) },
      });
      const { eventEmitter, inbox } = core;
      // Listening begins before the agent starts, so no question is missed. As a background agent
      // it gets no lasting answers: they become a cancel, except `ProceedAlways` for a plan.
      showQuestions(config, eventEmitter, { asker: name, isBackgrounded: true });
      // Tokens from the cache are left out: of 1000 tokens with 800 cached, 200 are passed on.
      eventEmitter.on('usage', ({ totalTokens, cachedTokens }) =>
        addGoalTurnSpend(config, totalTokens - cachedTokens),
      );
      releases.push(attachJsonlTranscriptWriter(eventEmitter, config, transcriptPath, {}).cleanup);
      const monitors = config.getMonitorRegistry();
      const options = { keepsWorking: false };
      releases.push(registerOwnedMonitorNotifications(monitors, agentId, inbox, options));
      // While the servers are starting, there is no `resources.release` to call yet; a release at
      // that time aborts this signal, which stops them. Later `resources.release` runs first and
      // removes its abort listener, so the abort after it does not stop them again.
      const life = new AbortController();
      releases.push(() => life.abort());
      const resources = await startAgentResources(own, definition, agentId, life.signal);
      releases.push(resources.release);
      const context = await core.runInFrames(() => fireSubagentStart(own, hooked, life.signal));
      // Texts of the resources and the hook's context stand before the task, with blank lines
      // between; missing ones are dropped. An empty or absent task stays as it is.
      const task =
        initialTask && [...resources.texts, context, initialTask].filter(Boolean).join('\n\n');
      const agent = new AgentInteractive({ agentId, chatHistory, initialTask: task }, core);
      // An agent that has ended needs its config and tool servers no more.
      eventEmitter.on('status_change', ({ newStatus }) => {
        // Not awaited, which is possible because `releaseAll` catches the failure of each step.
        if (isTerminal(newStatus)) void this.release(agentId);
      });
      // Registered before `onStart` and `start`, so that code they lead to can already find the
      // agent by its id.
      this.agents.set(agentId, agent);
      const say = spawn.takeFromUser ?? (text => agent.enqueueMessage(text));
      getOpenAgents(config).add({ agentId, name, agent, say, color: spawn.color });
      spawn.onStart?.(agent);
      // `cleanup` may have gone through the agents while an await above was pending, when this one
      // was not among them.
      if (this.isCleanedUp) agent.abort();
      await agent.start();
      return agent;
    } catch (error) {
      await this.release(agentId);
      throw error;
    }
  }

  private async release(agentId: string): Promise<void> {
    const release = this.resources.get(agentId);
    // Taken out before the await: a second call, as from a status change during `cleanup`, finds
    // nothing, and the list runs once.
    this.resources.delete(agentId);
    await release?.();
  }
}

/** The last one first. What fails does not keep the others. */
async function releaseAll(agentId: string, releases: Array<() => unknown>): Promise<void> {
  // With a hold, the list begins with it, then come the config's cleanup and the tool registry,
  // and the resources stand at the end. In reverse, servers and hooks go while their config still
  // stands, and the hold goes last.
  for (const release of releases.splice(0).reverse()) {
    try {
      await release();
    } catch (error) {
      logger.warn(`Failed to stop tool registry for agent "${agentId}":`, getErrorMessage(error));
    }
  }
}

/** Agents run in this process, whatever the settings prefer. */
export function detectBackend(
  preference: string | undefined,
  config: Config,
): { backend: InProcessBackend; warning?: string } {
  logger.info('Using InProcessBackend');
  const backend = new InProcessBackend(config);
  // Another preference gets the same backend, with a warning for the caller to show.
  if (preference === undefined || preference === IN_PROCESS) return { backend };
  return {
    backend,
    warning: `Display mode "${preference}" is not currently supported. Using in-process mode instead.`,
  };
}

/**
 * The functions above may use it because they run after the module has loaded; a use at the top
 * level before this line would throw.
 */
const logger = createDebugLogger('IN_PROCESS_BACKEND');
