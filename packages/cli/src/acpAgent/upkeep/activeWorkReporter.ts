import {
  ACTIVE_WORK_HEARTBEAT_VERSION,
  ACTIVE_WORK_MAX_SESSION_HOLDS,
  type ActiveWorkCategory,
  type ActiveWorkHold,
  type ActiveWorkReport,
  clampActiveWorkIntervalMs,
} from '@tarn-code/acp-bridge/protocol/activeWork';
import { SERVE_CONTROL_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { listBoundWork } from '@tarn-code/core/agents/background/backgroundWork';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { Session } from '../session/acpSession.ts';
import type { TarnAgent } from '../tarnAgent.ts';

/** Tells the daemon which sessions are at work, so that it closes only those that are not. */
export class ActiveWorkReporter {
  private readonly agent: Pick<TarnAgent, 'client' | 'sessions'>;
  private seq = 0;
  private isActive = false;
  private soon: NodeJS.Timeout | undefined;
  private pulse: NodeJS.Timeout | undefined;

  constructor(agent: Pick<TarnAgent, 'client' | 'sessions'>) {
    this.agent = agent;
  }

  /** Only a parent that has proved itself gets reports. Called with the `_meta` of `initialize`. */
  start(meta: unknown): void {
    const interval = readMember(meta, DAEMON_META_KEYS.activeWorkIntervalMs);
    this.isActive = true;
    clearInterval(this.pulse);
    this.pulse = setInterval(() => this.report(), clampActiveWorkIntervalMs(interval)).unref();
    this.note();
  }

  /** Something may have changed. What changes together is told together. */
  readonly note = (): void => {
    if (!this.isActive || this.soon) return;
    this.soon = setTimeout(() => {
      this.soon = undefined;
      this.report();
    }, JOIN_MS).unref();
  };

  dispose(): void {
    this.isActive = false;
    clearTimeout(this.soon);
    clearInterval(this.pulse);
  }

  private report(): void {
    const { client, sessions } = this.agent;
    const report: ActiveWorkReport = {
      v: ACTIVE_WORK_HEARTBEAT_VERSION,
      seq: ++this.seq,
      sessions: Array.from(sessions.values(), session => ({
        sessionId: session.id,
        holds: findHolds(session),
      })),
    };
    client.notify(SERVE_CONTROL_EXT_METHODS.activeWork, report);
  }
}

/** What would be lost if the session were closed now. */
export function findHolds(session: Session): ActiveWorkHold[] {
  const { id, gates, config, notifications, conversation } = session;
  const holds: ActiveWorkHold[] = [];
  const hold = (category: ActiveWorkCategory, ids: readonly string[]) =>
    holds.push(...ids.map(each => ({ category, id: each })));
  const kinds = new Set(Array.from(gates.turns, ({ kind }) => kind));
  // A prompt counts from the moment in which it has come.
  if (session.hasPrompt()) kinds.add('prompt');
  for (const kind of kinds) hold(kind, [`${id}:${kind}`]);
  const { goal } = config.getGoalRuntime()?.getSnapshot() ?? {};
  if (goal?.status === 'active') hold('goal', [goal.goalId]);
  hold('notification', notifications.arrivingTaskIds);
  if (conversation.inbox.size > 0) hold('notification', [`${id}:inbox`]);
  for (const work of listBoundWork(config)) hold(work.category, [work.id]);
  if (gates.isHistoryChanging) hold('history', [id]);
  return holds.slice(0, ACTIVE_WORK_MAX_SESSION_HOLDS);
}

const JOIN_MS = 50;
