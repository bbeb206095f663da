/*
 * Keeps what is known of one contestant from the moment it is planned, before there is an agent to
 * ask. `begin` attaches the agent and listens to its events, while `fail` records that it could
 * not be started. `get` merges both into one state that can be read at any time.
 */
import { AgentStatistics } from '../records/agentStatistics.ts';
import type { AgentInteractive } from '../runtime/agentInteractive.ts';
import { isSettled } from '../runtime/agentStatus.ts';
import type { ArenaModel } from './arenaFiles.ts';
import type { ArenaAgentState } from './arenaResult.ts';

/** One of those that compete: its agent is there as soon as it could be started. */
export class ArenaAgent {
  readonly agentId: string;
  readonly model: ArenaModel;
  readonly worktreePath: string;
  startedAt = Date.now();
  private agent: AgentInteractive | undefined;
  private startError: string | undefined;
  private isCancelled = false;
  private finalText: string | undefined;
  /** Its figures when it came to rest: time goes on, but not for it. */
  private finalStats: ArenaAgentState['stats'] | undefined;

  constructor(agentId: string, model: ArenaModel, worktreePath: string) {
    this.agentId = agentId;
    this.model = model;
    this.worktreePath = worktreePath;
  }

  /**
   * Belongs before the agent's work, since a `finish` emitted earlier would go unheard.
   */
  begin(agent: AgentInteractive): void {
    this.agent = agent;
    const { eventEmitter } = agent.core;
    eventEmitter.on('finish', ({ finalText }) => {
      this.finalText = finalText || undefined;
    });
    eventEmitter.on('status_change', ({ newStatus }) => {
      // Coming to rest freezes the figures. If the agent takes up work again, they are cleared and
      // `get` reads them live.
      this.finalStats = isSettled(newStatus) ? agent.getStatistics() : undefined;
    });
  }

  fail(error: string): void {
    this.startError = error;
  }

  /** A contestant that has done its work keeps its result. */
  cancel(): void {
    // Shows in `get` only while there is no agent: `cancelled` then replaces `initializing`. An
    // idle agent is completed, not aborted.
    this.isCancelled = true;
    if (this.agent?.getStatus() === 'idle') this.agent.complete();
    else this.agent?.abort();
  }

  /**
   * A start error outranks whatever the agent says of itself. Without an agent the figures are
   * those of empty statistics.
   */
  get(): ArenaAgentState {
    const { agentId, model, startedAt, agent, finalText, startError } = this;
    const waiting = this.isCancelled ? 'cancelled' : 'initializing';
    return {
      agentId,
      model,
      startedAt,
      finalText,
      worktree: { path: this.worktreePath },
      status: startError === undefined ? (agent?.getStatus() ?? waiting) : 'failed',
      stats: this.finalStats ?? agent?.getStatistics() ?? new AgentStatistics().getSummary(),
      error: startError ?? agent?.error,
    };
  }

  getMessages(): ReturnType<AgentInteractive['getMessages']> | undefined {
    return this.agent?.getMessages();
  }
}
