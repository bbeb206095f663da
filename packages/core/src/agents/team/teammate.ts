import { ToolNames } from '../../tools/base/toolNames.ts';
import { cutText } from '../../utils/text/formatters.ts';
import type { AgentInteractive } from '../runtime/agentInteractive.ts';
import { isTerminal } from '../runtime/agentStatus.ts';
import type { TeamMember } from './memberNames.ts';
import type { PlanApprovals } from './planApproval.ts';
import type { ShutdownLedgers } from './shutdownLedger.ts';
import { consumeUnread } from './teamInbox.ts';
import { isOwner, listTasks, unassignTeammateTasks } from './teamTasks.ts';

/** What a teammate needs of the team around it. */
export interface TeammateHost {
  readonly teamName: string;
  readonly plans: PlanApprovals;
  readonly shutdowns: ShutdownLedgers;
  isEnding: () => boolean;
  report: (from: string, text: string, summary?: string) => Promise<void>;
  /** Gives tasks to those who rest. */
  assignTasks: () => Promise<unknown>;
  /** Work that has to end before the team does. */
  track: (work: Promise<unknown>) => void;
}

/** One agent of a team, from its first turn to its end. */
export class Teammate {
  /** Its first message. */
  readonly originalRequest: string;
  lastActivityAt = Date.now();
  /** In this turn it has written to the leader itself. */
  hasReported = false;
  private readonly member: TeamMember;
  private readonly agent: AgentInteractive;
  private readonly host: TeammateHost;
  /** The user has begun its turn, and reads the answer where he asked. */
  private isAskedByUser = false;
  /** Done when its last report is written. */
  private lastReport: Promise<void> = Promise.resolve();
  /** Tasks that it has forgotten to complete. */
  private readonly remindedOf = new Set<string>();

  constructor(
    member: TeamMember,
    agent: AgentInteractive,
    originalRequest: string,
    host: TeammateHost,
  ) {
    this.member = member;
    this.agent = agent;
    this.originalRequest = originalRequest;
    this.host = host;
    agent.subscribe(() => {
      this.lastActivityAt = Date.now();
    });
    const { eventEmitter } = agent.core;
    eventEmitter.on('finish', ({ finalText }) => this.endTurn(finalText));
    eventEmitter.on('status_change', ({ newStatus }) => {
      if (host.isEnding()) return;
      if (newStatus === 'idle') host.track(this.rest());
      else if (isTerminal(newStatus)) host.track(this.end());
    });
  }

  /** What the user says to it himself. */
  takeFromUser(text: string): boolean {
    if (this.agent.getStatus() === 'idle') this.isAskedByUser = true;
    return this.agent.enqueueMessage(text);
  }

  /** The leader has asked it to end. */
  async answerShutdown(): Promise<void> {
    const { name } = this.member;
    const { shutdowns, teamName } = this.host;
    const requests = await consumeUnread(teamName, name, 'shutdown_request');
    if (requests.length > 0) shutdowns.markShutdownRequested(name);
    const reservation = shutdowns.reserveShutdownResponse(name);
    if (!reservation) return;
    this.agent.complete();
    shutdowns.settleShutdownResponse(name, reservation, true);
  }

  private endTurn(finalText: string | undefined): void {
    const isTold = this.hasReported || this.isAskedByUser || !finalText;
    this.hasReported = false;
    this.isAskedByUser = false;
    if (isTold || this.host.isEnding()) return;
    this.lastReport = this.host.report(this.member.name, finalText);
    this.host.track(this.lastReport);
  }

  /** A teammate that has nothing to do ends, if asked to, or looks for work. */
  private async rest(): Promise<void> {
    await this.lastReport.catch(() => {});
    if (this.host.shutdowns.hasShutdownWork(this.member.name)) await this.answerShutdown();
    else if (!(await this.remindOfTask())) await this.host.assignTasks();
  }

  /** Others wait for a task that the teammate has done without saying so. Once for each is enough. */
  private async remindOfTask(): Promise<boolean> {
    const tasks = await listTasks(this.host.teamName, 'in_progress');
    const open = tasks.find(
      ({ id, owner }) => isOwner(owner, this.member.name) && !this.remindedOf.has(id),
    );
    if (!open || this.agent.getStatus() !== 'idle') return false;
    this.remindedOf.add(open.id);
    const text = `Task #${open.id} is still in progress on the list, and you have ended your turn. If it is done, set it to completed with ${ToolNames.TASK_UPDATE}; if not, go on with it, or say what you wait for.`;
    return this.agent.enqueueMessage(text, { isTask: true });
  }

  private async end(): Promise<void> {
    const { name, agentId } = this.member;
    const { plans, shutdowns, teamName } = this.host;
    const status = this.agent.getStatus();
    plans.reject(new Error(`"${name}" has ended.`), name);
    shutdowns.forget(name);
    const released = await unassignTeammateTasks(teamName, agentId);
    const tasks = released > 0 ? ` Its unfinished tasks are free again: ${released}.` : '';
    if (status === 'completed' && !tasks) return;
    const reason = this.agent.error ? `: ${this.agent.error}` : '.';
    const text = `${name} has ended (${status})${reason}${tasks}`;
    await this.host.report(name, text, cutText(text, 200));
  }
}
