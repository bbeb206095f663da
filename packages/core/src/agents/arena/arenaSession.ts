/** One run of an arena: several models at the same task, each in a worktree of its own. */
import { mkdir, realpath } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import { getStartupContextLength } from '../../engine/content/startupEntries.ts';
import type { GitWorktreeService } from '../../git/worktrees/gitWorktreeService.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { SubagentConfig } from '../definitions/subagentConfig.ts';
import { buildWorktreeNotice } from '../fork/worktreeNotices.ts';
import { isSettled, isTerminal } from '../runtime/agentStatus.ts';
import type { InProcessBackend } from '../runtime/inProcessBackend.ts';
import { readAgentDiff } from './agentDiff.ts';
import { generateAgentApproachSummary } from './approachSummary.ts';
import { ArenaAgent } from './arenaAgent.ts';
import type { ArenaEventEmitter } from './arenaEvents.ts';
import {
  type ArenaModel,
  type ArenaRecord,
  takeControlSignal,
  toSafeId,
  writeStatusFiles,
} from './arenaFiles.ts';
import type { ArenaAgentResult, ArenaAgentState } from './arenaResult.ts';

/**
 * The pause between two status writes, and also the longest nap while waiting for the agents to
 * settle.
 */
const POLL_MS = 500;

export interface ArenaSetup {
  config: Config;
  emitter: ArenaEventEmitter;
  service: GitWorktreeService;
  backend: InProcessBackend;
  sessionId: string;
  /** Of the folder below the base folder; the service knows the worktrees by it. */
  dirName: string;
  /**
   * Status files are written here, and control signals are taken from here.
   */
  folder: string;
  sourceRepoPath: string;
  models: readonly ArenaModel[];
  task: string;
}

export class ArenaSession {
  readonly setup: ArenaSetup;
  readonly startedAt = Date.now();
  /**
   * Keyed by agentId and filled in the order of the models; states and results keep that order.
   */
  readonly agents = new Map<string, ArenaAgent>();
  /**
   * Stops the creation of further worktrees and any agent that comes up late. Summaries of results
   * don't depend on it.
   */
  readonly masterAbortController = new AbortController();
  /** Results can still be compared when the agents were stopped, and end with the arena. */
  private readonly life = new AbortController();
  private readonly record: ArenaRecord;
  /**
   * Holds the promise, not the value, so callers that come while the work is under way share it.
   * It is dropped when an agent runs again or its files no longer match.
   */
  private results: Promise<ArenaAgentResult[]> | undefined;
  private polling: NodeJS.Timeout | undefined;
  /** Settled when nothing is being written to the folder. */
  private written: Promise<void> = Promise.resolve();

  constructor(setup: ArenaSetup) {
    this.setup = setup;
    const { sessionId: arenaSessionId, sourceRepoPath, models } = setup;
    const worktreeNames = models.map(({ displayName, modelId }) => displayName ?? modelId);
    this.record = { arenaSessionId, sourceRepoPath, worktreeNames, createdAt: this.startedAt };
  }

  /** All or none: a contestant without a worktree could not be compared. */
  async createWorktrees(): Promise<void> {
    const { service, dirName, models } = this.setup;
    // One after the other, so an abort takes effect before the next worktree, and the first
    // failure ends the loop with the error of the service.
    for (const model of models) {
      this.masterAbortController.signal.throwIfAborted();
      const name = toSafeId(model.modelId);
      const created = await service.createWorktree(dirName, name);
      if (!created.success) throw new Error(created.error);
      // With the name "m1" and the dirName "d7" this gives "m1-d7". The backend gets the same id,
      // which is how a control signal finds its agent.
      const agentId = `${name}-${dirName}`;
      this.agents.set(agentId, new ArenaAgent(agentId, model, created.worktree.path));
    }
  }

  /** They all begin with the same words and the same knowledge. */
  async startAgents(): Promise<void> {
    const history = readHistory(this.setup.config);
    // A failed spawn is caught in startAgent and kept as the state of that agent, so the other
    // contestants still run.
    await Promise.all([...this.agents.values()].map(agent => this.startAgent(agent, history)));
    // What could not be written now is written with the next look.
    this.polling = setInterval(() => void this.poll().catch(() => {}), POLL_MS);
    // The timer alone must not keep the process alive.
    this.polling.unref();
    // The first status is written before this method resolves. Unlike in the interval, a failure
    // here reaches the caller.
    await this.poll();
  }

  getStates(): ArenaAgentState[] {
    return [...this.agents.values()].map(agent => agent.get());
  }

  /** False when the time is over first. */
  async waitForAllAgentsSettled(timeoutMs = Number.POSITIVE_INFINITY): Promise<boolean> {
    const end = Date.now() + timeoutMs;
    // The states are checked before the clock: with a timeout of 0, agents that have already
    // settled still give true, and so does an arena without agents.
    while (!this.getStates().every(({ status }) => isSettled(status))) {
      if (Date.now() >= end) return false;
      // A timeout of 1200 ms sleeps about 500, 500 and 200 ms. Without a timeout the end is
      // infinite, and each nap lasts the full 500 ms.
      await sleep(Math.min(POLL_MS, end - Date.now()), undefined, { ref: false });
    }
    return true;
  }

  /** Worked out once, and anew when an agent has gone on meanwhile. */
  collectResults(): Promise<ArenaAgentResult[]> {
    this.results ??= Promise.all([...this.agents.values()].map(agent => this.describe(agent)));
    return this.results;
  }

  /** Something that an agent has left running may go on there after the user has looked. */
  async isAsCompared({ worktree, diff }: ArenaAgentResult): Promise<boolean> {
    // The diff is compared as text with the one the user saw. After a difference, the next
    // collectResults reads all agents anew.
    if ((await this.setup.service.getWorktreeDiff(worktree.path)) === diff) return true;
    this.results = undefined;
    return false;
  }

  /** Writes down how it goes, and does what others have asked for in the folder. */
  poll(): Promise<void> {
    // A look starts at once, even if an earlier one is still writing. The chain takes in both, and
    // allSettled keeps it from rejecting, so close can wait for it whatever failed.
    const look = this.look();
    this.written = Promise.allSettled([this.written, look]).then(() => {});
    return look;
  }

  private async look(): Promise<void> {
    const { folder, backend } = this.setup;
    for (const agent of this.agents.values()) {
      if (isTerminal(agent.get().status)) continue;
      const signal = await takeControlSignal(folder, agent.agentId);
      if (signal?.type === 'cancel') backend.getAgent(agent.agentId)?.abort();
    }
    const updatedAt = Date.now();
    // The states are read after the signals were handled, so a cancellation that takes effect at
    // once is already in this write.
    await writeStatusFiles(
      folder,
      this.record,
      this.getStates().map(({ agentId, model, status, startedAt, stats, worktree, error }) => ({
        agentId,
        modelId: model.modelId,
        status,
        startedAt,
        updatedAt,
        stats,
        worktreePath: worktree.path,
        ...(error && { error }),
      })),
    );
  }

  stopPolling(): void {
    clearInterval(this.polling);
    this.polling = undefined;
  }

  /**
   * The order matters: no new look may begin before the last wait, and agents and summaries are
   * told to stop before the backend is cleaned up.
   */
  async close(): Promise<void> {
    this.stopPolling();
    this.masterAbortController.abort();
    this.life.abort();
    await this.setup.backend.cleanup();
    // It would make the folder anew after that was removed.
    await this.written;
  }

  /**
   * Polling and summaries go on, so the end of the agents is still written down and their results
   * can be collected.
   */
  cancel(): void {
    this.masterAbortController.abort();
    for (const agent of this.agents.values()) agent.cancel();
  }

  private async startAgent(agent: ArenaAgent, chatHistory: readonly Content[]): Promise<void> {
    const { config, backend, emitter, sessionId, task, sourceRepoPath } = this.setup;
    const { agentId, model, worktreePath } = agent;
    // Shared by the start and the error event, so both carry the time of the start.
    const event = { sessionId, agentId, timestamp: Date.now() };
    agent.startedAt = Date.now();
    emitter.emit('agent_start', { ...event, model, worktreePath });
    try {
      // Keeps the user's place in the repository: with the source /repo and the target folder
      // /repo/packages/a, the agent works in packages/a of its worktree.
      const folder = await realpath(config.getTargetDir());
      const workingDirectory = join(worktreePath, relative(sourceRepoPath, folder));
      // The subfolder may be missing in the worktree, for instance when git tracks nothing in it.
      await mkdir(workingDirectory, { recursive: true });
      // YOLO is carried over; every other mode becomes AUTO.
      const isFree = config.getApprovalMode() === ApprovalMode.YOLO;
      // An authType goes before the model: "a" and "m" give "a:m".
      await backend.spawnAgent({
        agentId,
        name: model.displayName ?? model.modelId,
        definition: CONTESTANT,
        initialTask: `${buildWorktreeNotice(folder, workingDirectory)}\n\n${task}`,
        chatHistory,
        workingDirectory,
        isAutoApproved: true,
        model: model.authType ? `${model.authType}:${model.modelId}` : model.modelId,
        approvalMode: isFree ? ApprovalMode.YOLO : ApprovalMode.AUTO,
        onStart: started => {
          agent.begin(started);
          started.core.eventEmitter.on('status_change', ({ newStatus }) => {
            // An agent that runs again can change its files, so results collected before no longer
            // hold.
            if (newStatus === 'running') this.results = undefined;
          });
          // The arena may have been cancelled while this agent was being prepared, so the abort is
          // made up for here.
          if (this.masterAbortController.signal.aborted) started.abort();
        },
      });
    } catch (error) {
      const message = getErrorMessage(error);
      // Not thrown on: the failure becomes part of the agent's state, and with it of the status
      // files.
      agent.fail(message);
      emitter.emit('agent_error', { ...event, error: message });
    }
  }

  private async describe(agent: ArenaAgent): Promise<ArenaAgentResult> {
    const { config, service, task } = this.setup;
    const state = agent.get();
    const changes = await readAgentDiff(service, state.worktree.path);
    // The summary is made from a result, so the approach stays empty until it is there. The end is
    // the moment of collecting.
    const result = { ...state, ...changes, endedAt: Date.now(), approach: '' };
    const messages = agent.getMessages() ?? [];
    const { signal } = this.life;
    const approach = await generateAgentApproachSummary(config, task, result, messages, signal);
    return { ...result, approach };
  }
}

/** Without the entry with which each agent begins anyway. */
function readHistory(config: Config): readonly Content[] {
  // Without a client the contestants begin with no history. With 5 entries, of which 1 belongs to
  // the startup, 4 are handed on.
  const history = config.getLlmClient()?.getHistoryShallow() ?? [];
  return history.slice(getStartupContextLength(history));
}

/**
 * Defined below the class, which works because it is read only when an agent starts, after the
 * module has loaded.
 */
const CONTESTANT: SubagentConfig = {
  name: 'arena',
  description: 'Solves the same task as others.',
  systemPrompt: `Several models solve the same task of one user, each in a copy of the project. You are one of them. The user compares the results and takes over one.
Do what the task asks, completely, and nothing beyond it. Look before you change anything, and check what you have changed. Decide open questions yourself, as the user would most likely want it.
Only the files count: leave them finished, without notes or traces of your work, and commit nothing. Your last answer says briefly what you did and why in this way.`,
  level: 'session',
  filePath: '<session:arena>',
};
