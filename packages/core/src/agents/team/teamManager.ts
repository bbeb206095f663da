/** Leads a team: brings its members work and news, and carries what they say to the leader. */
import { randomUUID } from 'node:crypto';
import { ApprovalMode } from '../../config/approvalMode.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { SubagentConfig } from '../definitions/subagentConfig.ts';
import type { AgentInteractive } from '../runtime/agentInteractive.ts';
import { isTerminal } from '../runtime/agentStatus.ts';
import type { InProcessBackend } from '../runtime/inProcessBackend.ts';
import { formatEnvelope, LeaderInbox, type LeaderMessageCallback } from './leaderInbox.ts';
import {
  assignTeammateColor,
  findMemberByName,
  generateUniqueTeammateName,
  isLeaderName,
  LEADER_NAME,
  type TeamMember,
} from './memberNames.ts';
import {
  formatPlanApprovalEnvelope,
  type PlanApprovalRequest,
  PlanApprovals,
  type PlanDecision,
} from './planApproval.ts';
import { ShutdownLedgers } from './shutdownLedger.ts';
import { TaskDispatch } from './taskDispatch.ts';
import { TeamEventEmitter } from './teamEvents.ts';
import { type TeamFile, writeTeamFile } from './teamFile.ts';
import { writeMessage } from './teamInbox.ts';
import { Teammate, type TeammateHost } from './teammate.ts';
import { describeTeammate, isReadOnly } from './teammateInstructions.ts';
import { onTasksUpdated, type TeamTask } from './teamTasks.ts';

/**
 * Counts only those who still live. One that has ended makes room for another.
 */
export const MAX_TEAMMATES = 8;
/** Seconds without a sign of life. */
export const STALL_THRESHOLD_S = 300;

export interface TeamManagerOptions {
  maxTeammates?: number;
  /** For runs without a user, who could answer or look after them. */
  endsStalledTeammates?: boolean;
}

export interface NewTeammate {
  name: string;
  definition: SubagentConfig;
  /** Its first message. */
  task: string;
  planFirst?: boolean;
  workingDirectory?: string | undefined;
}

/**
 * A member is known in three places: `teamFile.members` keeps it even after its end, the backend
 * holds its agent by agent id, and `teammates` holds its `Teammate` by name. Whether it lives is
 * asked of the backend each time, never stored here. What members say to the leader goes through
 * the leader's inbox file; what they are told goes into the queue of their agent. A manager is
 * used for one team, from the constructor to `cleanup`.
 */
export class TeamManager {
  readonly teamFile: TeamFile;
  readonly backend: InProcessBackend;
  readonly emitter = new TeamEventEmitter();
  readonly plans = new PlanApprovals();
  readonly shutdowns = new ShutdownLedgers();
  readonly tasks: TaskDispatch;
  private readonly options: TeamManagerOptions;
  private readonly leaderInbox: LeaderInbox;
  /**
   * Filled when an agent starts and emptied only by `cleanup`, so a teammate that has ended can
   * still be looked up.
   */
  private readonly teammates = new Map<string, Teammate>();
  /**
   * Holds promises that don't reject, since `track` has caught their failures. `cleanup` waits
   * until the set is empty.
   */
  private readonly pendingAsyncWork = new Set<Promise<unknown>>();
  private readonly stopListening: () => void;
  private lastSave: Promise<void> = Promise.resolve();
  private isEnding = false;

  constructor(backend: InProcessBackend, teamFile: TeamFile, options: TeamManagerOptions = {}) {
    this.backend = backend;
    this.teamFile = teamFile;
    this.options = options;
    this.leaderInbox = new LeaderInbox(teamFile.name, () => this.lookAtMembers());
    // The functions ask at the time of the call, so the dispatch sees the present agents and
    // shutdowns and keeps no copy of its own.
    this.tasks = new TaskDispatch({
      teamFile,
      getAgent: ({ agentId }) => backend.getAgent(agentId),
      hasShutdownWork: name => this.shutdowns.hasShutdownWork(name),
      onClaimed: (member, task) => this.noteClaim(member, task),
    });
    this.stopListening = onTasksUpdated(team => {
      // The listener is told the name of the team whose tasks changed, and another team's tasks
      // are no reason to scan.
      if (team === teamFile.name) this.lookForWork();
    });
  }

  // Members

  /** The teammate works from then on, and takes up tasks when it has done this one. */
  async spawnTeammate(teammate: NewTeammate): Promise<TeamMember> {
    const { teamFile, options } = this;
    const { members, name: teamName } = teamFile;
    const { definition, task, planFirst = false, workingDirectory } = teammate;
    const max = options.maxTeammates ?? MAX_TEAMMATES;
    if (this.getLiveMembers().length >= max) {
      throw new Error(`The team has ${max} teammates, and no more can work at once.`);
    }
    // Compared with all members, those that have ended included, so a name in the record is not
    // given a second time and stays a sound key.
    const name = generateUniqueTeammateName(teammate.name, members);
    const color = definition.color ?? assignTeammateColor(members);
    const agentId = `${name}@${randomUUID().slice(0, 8)}`;
    const member: TeamMember = {
      name,
      agentId,
      color,
      joinedAt: Date.now(),
      ...(isReadOnly(definition) && { readOnly: true }),
    };
    // Entered before the first wait. A second spawn that begins meanwhile sees this name and
    // colour as taken.
    members.push(member);
    try {
      await this.backend.spawnAgent({
        agentId,
        name,
        color,
        initialTask: task,
        // Looked up at each call, because the `Teammate` comes into being only in `onStart`. Until
        // then the answer is false.
        takeFromUser: text => this.teammates.get(name)?.takeFromUser(text) ?? false,
        definition: describeTeammate(definition, { name, team: teamName, isPlanFirst: planFirst }),
        ...(workingDirectory && { workingDirectory }),
        ...(planFirst && { approvalMode: ApprovalMode.PLAN }),
        team: { teamName, memberName: name, isLeader: false, isPlanFirst: planFirst },
        onStart: agent =>
          this.teammates.set(name, new Teammate(member, agent, task, this.createHost())),
      });
    } catch (error) {
      // The place is looked up again, as other members may have come or gone during the wait.
      members.splice(members.indexOf(member), 1);
      throw error;
    }
    await this.save();
    // `lookAtMembers` stops the inbox once everybody has ended, so a teammate that comes later has
    // to set it going again.
    this.leaderInbox.start();
    return member;
  }

  getAgent(name: string): AgentInteractive | undefined {
    const member = findMemberByName(this.teamFile.members, name);
    return member && this.backend.getAgent(member.agentId);
  }

  /** For the list of all that goes on beside the conversation. */
  describeMembers(): Array<{ id: string; label: string; status: string; startTime: number }> {
    // A member that the backend no longer knows is listed as cancelled, not left out.
    return this.teamFile.members.map(({ agentId, name, joinedAt }) => ({
      id: agentId,
      label: name,
      startTime: joinedAt,
      status: this.backend.getAgent(agentId)?.getStatus() ?? 'cancelled',
    }));
  }

  /** Whether a run without a user still has to wait for a teammate. */
  hasActiveTeammates(): boolean {
    return this.getLiveMembers().some(member => {
      const agent = this.backend.getAgent(member.agentId);
      // An idle teammate with something in its queue is about to work, so it counts as active.
      return agent?.getStatus() !== 'idle' || agent.hasQueuedInput();
    });
  }

  /** Reports and tasks that are on their way. */
  hasPendingWork(): boolean {
    return this.pendingAsyncWork.size > 0;
  }

  private allRemainingStalled(): boolean {
    // One without a `Teammate` is measured from when it joined. A single sign of life in the last
    // 300 seconds makes this false. For an empty team it is true, which is why the caller asks
    // `hasActiveTeammates` as well.
    return this.getLiveMembers().every(
      ({ name, joinedAt }) =>
        Date.now() - (this.teammates.get(name)?.lastActivityAt ?? joinedAt) >=
        STALL_THRESHOLD_S * 1_000,
    );
  }

  private abortStalledTeammates(): void {
    for (const { agentId } of this.getLiveMembers()) this.backend.getAgent(agentId)?.abort();
  }

  // Messages

  /** Gives the leader's conversation what its team has to say. */
  startLeaderPolling(callback: LeaderMessageCallback): void {
    this.leaderInbox.start(callback);
  }

  async sendMessage(
    from: string,
    to: string,
    text: string,
    { summary }: { summary?: string | undefined } = {},
  ): Promise<void> {
    // The leader can be addressed by its name or by its agent id. Its messages go through a file,
    // those for teammates straight into the agent's queue.
    if (isLeaderName(to) || to === this.teamFile.leadAgentId) {
      const teammate = this.teammates.get(from);
      // The leader itself has no entry here, so only a teammate gets the mark.
      if (teammate) teammate.hasReported = true;
      await this.writeToLeader(from, 'message', text, summary);
      return;
    }
    const member = findMemberByName(this.teamFile.members, to);
    if (!member) throw new Error(`There is no teammate "${to}".`);
    const message = formatEnvelope({ from, type: 'message', text });
    // A missing agent and one that refuses the message end in the same error. Without it the
    // sender would believe that the text had arrived.
    if (!this.backend.getAgent(member.agentId)?.enqueueMessage(message)) {
      throw new Error(`The teammate "${member.name}" has ended, and reads nothing any more.`);
    }
  }

  /**
   * Everybody but the sender gets it. When `anna` writes in a team of `anna`, `ben` and `cleo`, it
   * goes to `ben`, `cleo` and the leader, so the total is 3. Sends that fail don't reject the
   * call; their names come back in `failed`.
   */
  async broadcast(text: string, from: string): Promise<{ total: number; failed: string[] }> {
    const isSender = (name: string) => name.toLowerCase() === from.toLowerCase();
    const names = this.teamFile.members.map(({ name }) => name).filter(name => !isSender(name));
    if (!isLeaderName(from)) names.push(LEADER_NAME);
    const results = await Promise.allSettled(names.map(name => this.sendMessage(from, name, text)));
    // `allSettled` keeps the order of `names`, so the index leads from a result back to its
    // recipient.
    const failed = names.filter((_, index) => results[index]?.status === 'rejected');
    if (failed.length > 0) {
      logger.warn(
        `Broadcast: ${failed.length}/${names.length} send(s) failed (recipient likely terminated).`,
      );
    }
    return { total: names.length, failed };
  }

  // Plans

  /** Waits until the leader has decided. */
  requestPlanApproval(name: string, plan: string): Promise<PlanDecision> {
    // The last thing the teammate's model said stands as the summary of its research. Without any
    // such message it is empty, and the plan is still presented.
    const request: PlanApprovalRequest = {
      teammateName: name,
      plan,
      originalRequest: this.teammates.get(name)?.originalRequest ?? '',
      researchSummary:
        this.getAgent(name)
          ?.getMessages()
          .findLast(({ role }) => role === 'assistant')?.content ?? '',
    };
    // Registered before the leader is told, so the id in the envelope can be resolved as soon as
    // it is read.
    const { id, decision } = this.plans.register(request);
    this.leaderInbox.tell(
      formatPlanApprovalEnvelope(id, request),
      `**${name}** asks for the approval of a plan`,
    );
    return decision;
  }

  resolvePlanApprovalRequest(id: string, decision: PlanDecision): string {
    return this.plans.resolve(id, decision);
  }

  // The end of a teammate

  /** It ends its step, reports and is gone. */
  async requestShutdown(name: string, reason = ''): Promise<void> {
    const member = findMemberByName(this.teamFile.members, name);
    const agent = member && this.backend.getAgent(member.agentId);
    if (!agent || isTerminal(agent.getStatus())) {
      throw new Error(`The teammate "${name}" has ended already.`);
    }
    const { name: team } = this.teamFile;
    const request = { from: LEADER_NAME, type: 'shutdown_request', text: reason } as const;
    // The message is written inside the ledger's request. If the write fails, the request isn't
    // left pending and the caller gets the error.
    await this.shutdowns.request(member.name, () => writeMessage(team, member.name, request));
    // A teammate that waits for a decision on its plan is in the middle of a step. The rejection
    // lets that step go on, so that it can come to the message about the end.
    this.plans.reject(
      new Error('The leader asks you to end, so no plan is needed any more.'),
      member.name,
    );
    // The status is read again, as it may have changed during the write. An idle teammate has no
    // step to end and answers at once; a busy one finds the request in its queue.
    if (agent.getStatus() === 'idle') await this.teammates.get(member.name)?.answerShutdown();
    else agent.enqueueMessage(`${formatEnvelope(request)}\n\n${SHUTDOWN_TEXT}`);
  }

  /** Stops it where it is. */
  stopTeammate(agentId: string): void {
    this.backend.stopAgent(agentId);
  }

  /** The agents first: what waits for them would wait for ever. */
  async cleanup(): Promise<void> {
    // Set first, so that changes of tasks during the end start no new scan.
    this.isEnding = true;
    this.leaderInbox.stop();
    // Before the agents are ended, since one of them may be waiting for this very decision.
    this.plans.reject(new Error('Team was cleaned up before plan approval completed.'));
    this.stopListening();
    await this.backend.cleanup();
    // Work that ends may have put new work into the set, so one round of waiting is not enough.
    while (this.pendingAsyncWork.size > 0) await Promise.allSettled(this.pendingAsyncWork);
    await this.lastSave;
    // Only now, because agents that are ending and the work that is left may still need their
    // `Teammate` and the listeners.
    this.teammates.clear();
    this.emitter.removeAllListeners();
  }

  private createHost(): TeammateHost {
    return {
      teamName: this.teamFile.name,
      plans: this.plans,
      shutdowns: this.shutdowns,
      // A function and not a value: the host is made at the start of a teammate, when a copy would
      // be false and stay so.
      isEnding: () => this.isEnding,
      report: (from, text, summary) => this.writeToLeader(from, 'report', text, summary),
      assignTasks: () => this.tasks.scanIdleAgentsForTasks(),
      track: work => this.track(work),
    };
  }

  private async writeToLeader(
    from: string,
    type: 'message' | 'report',
    text: string,
    summary?: string,
  ): Promise<void> {
    const message = { from, type, text, ...(summary && { summary }) };
    // First the file, then the look into it. The message is stored before anybody is told, and the
    // leader needn't wait for the next regular look.
    await writeMessage(this.teamFile.name, LEADER_NAME, message);
    await this.leaderInbox.pollLeaderInbox();
  }

  /** While the leader's inbox is quiet. */
  private lookAtMembers(): void {
    const members = this.getLiveMembers();
    // A team that has had no member yet hasn't ended. While work is pending, a last report may
    // still be on its way, so the event waits for a later look.
    if (members.length === 0 && this.teamFile.members.length > 0 && !this.hasPendingWork()) {
      // Stopped before the event, so that the next look doesn't announce the same end again.
      this.leaderInbox.stop();
      this.emitter.emit('all_teammates_terminated', { timestamp: Date.now() });
      return;
    }
    // Silence alone proves nothing, since idle teammates may have nothing to do. At least one must
    // be active, and all of them silent for the whole time.
    const isStuck =
      this.options.endsStalledTeammates && this.hasActiveTeammates() && this.allRemainingStalled();
    if (!isStuck) return;
    const names = members.map(({ name }) => name).join(', ');
    const text = `Nobody of the team has given a sign of life for ${STALL_THRESHOLD_S} seconds, so they were stopped: ${names}.`;
    // The names were gathered while these members still counted as live. After the abort the list
    // could be empty.
    this.leaderInbox.tell(text, text);
    this.abortStalledTeammates();
  }

  private noteClaim({ agentId, name }: TeamMember, task: TeamTask): void {
    this.emitter.emit('task_auto_claimed', {
      agentId,
      name,
      taskId: task.id,
      taskSubject: task.subject,
      timestamp: Date.now(),
    });
  }

  /**
   * Tracked, so `cleanup` waits for the scan and a failure goes to the log instead of becoming an
   * unhandled rejection.
   */
  private lookForWork(): void {
    if (!this.isEnding) this.track(this.tasks.scanIdleAgentsForTasks());
  }

  /**
   * Idle ones are live too. The result is a new array, so callers may end agents while they go
   * through it.
   */
  private getLiveMembers(): TeamMember[] {
    return this.teamFile.members.filter(({ agentId }) => {
      const agent = this.backend.getAgent(agentId);
      return agent !== undefined && !isTerminal(agent.getStatus());
    });
  }

  private save(): Promise<void> {
    this.lastSave = this.lastSave.then(() => writeTeamFile(this.teamFile));
    return this.lastSave;
  }

  private track(work: Promise<unknown>): void {
    // The set holds this derived promise, not `work` itself, and the same one has to be deleted.
    // The callback may use `settled` before its line is complete, because it runs only later, when
    // the constant has its value.
    const settled = work
      .catch(error => logger.warn('Work for the team failed:', getErrorMessage(error)))
      .finally(() => this.pendingAsyncWork.delete(settled));
    this.pendingAsyncWork.add(settled);
  }
}

/**
 * Follows the envelope for a teammate that is still busy, whose model has to be told how to come
 * to an end.
 */
const SHUTDOWN_TEXT =
  'The leader asks you to end. Finish the step that you are at, begin nothing new, and answer with what you have done and what is open.';

const logger = createDebugLogger('AGENT_TEAM');
