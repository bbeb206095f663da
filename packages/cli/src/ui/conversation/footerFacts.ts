/*
 * Gathers what the footer shows from background work, approvals, goals, schedules, tool servers
 * and token counts into one snapshot. Subscriptions to several sources share one throttled
 * callback, which reads everything anew and replaces the stored snapshot. No event carries data
 * into it, so a source without a subscription is only as fresh as the last event from another.
 * Whoever starts following must call the returned stop function to release the listeners.
 */
import {
  BACKGROUND_WORK_KINDS,
  type BackgroundWorkItem,
  isActive,
  isCounted,
  listBackgroundWork,
} from '@tarn-code/core/agents/background/backgroundWork';
import { getApprovalSource } from '@tarn-code/core/agents/runtime/approvalSource';
import type { Config } from '@tarn-code/core/config/config';
import type { GoalSnapshot } from '@tarn-code/core/goals/goalState';
import { subscribeToGoals } from '@tarn-code/core/goals/sessionGoals';
import {
  addMCPStatusChangeListener,
  getAllMCPServerStatuses,
  MCPServerStatus,
  removeMCPStatusChangeListener,
} from '@tarn-code/core/mcp/mcpStatus';
import { getCurrentContextWindow } from '@tarn-code/core/models/currentContextWindow';
import { uiTelemetryService } from '@tarn-code/core/telemetry/usage/uiTelemetry';
import { StateStore } from '../../utils/stateStore.ts';
import { FrameThrottle } from './frameThrottle.ts';
import type { InterfaceSession } from './interfaceSession.ts';

/** What the line below the prompt tells beside mode and place. What has no news is not there. */
export interface FooterFacts {
  /**
   * An empty string when no background work counts.
   */
  background: string;
  needsApproval: boolean;
  goal: GoalSnapshot | undefined;
  scheduledTaskCount: number;
  serversInTrouble: number;
  /** Nothing while none is on its way. */
  connecting: { connected: number; total: number } | undefined;
  promptTokenCount: number;
  contextWindowSize: number;
}

/**
 * The window size is 0 here, so a share of the window can't be worked out by dividing by it.
 */
export const NO_FACTS: FooterFacts = {
  background: '',
  needsApproval: false,
  goal: undefined,
  scheduledTaskCount: 0,
  serversInTrouble: 0,
  connecting: undefined,
  promptTokenCount: 0,
  contextWindowSize: 0,
};

/** Follows what can change them, without a timer of its own. */
export function followFooterFacts(session: InterfaceSession): {
  state: StateStore<FooterFacts>;
  stop: () => void;
} {
  const { config } = session.starting;
  // Filled by a first reading, so the state is usable before any event arrives.
  const state = new StateStore(readFacts(config));
  // The first event reads at once, later ones within 200 ms share one reading. Events at 0, 50 and
  // 150 ms lead to readings at 0 and about 200 ms.
  const look = new FrameThrottle(() => state.set(readFacts(config)), 200);
  // One function for all sources. The listeners are removed by passing the same reference, so it
  // must not be wrapped anew for each.
  const schedule = () => look.schedule();
  addMCPStatusChangeListener(schedule);
  uiTelemetryService.on('update', schedule);
  // The throttle is cancelled last, when no source can schedule it again. Otherwise a waiting
  // timer could still write to the state after the stop.
  const releases = [
    session.conversation.inbox.subscribe(schedule),
    session.tools.state.subscribe(schedule),
    session.turns.screen.state.subscribe(schedule),
    getApprovalSource(config).subscribe(schedule),
    subscribeToGoals(config, schedule),
    () => removeMCPStatusChangeListener(schedule),
    () => void uiTelemetryService.off('update', schedule),
    () => look.cancel(),
  ];
  return { state, stop: () => releases.forEach(release => void release()) };
}

/**
 * Builds a new object each time, so two readings are never the same reference even when their
 * values agree.
 */
export function readFacts(config: Config): FooterFacts {
  const statuses = [...getAllMCPServerStatuses().values()];
  // Only the size is used: without configured servers, disconnected entries that are still listed
  // don't count as trouble.
  const known = new Set(Object.keys(config.getMcpServers()));
  return {
    background: getPillLabel(listBackgroundWork(config)),
    needsApproval: getApprovalSource(config).get().size > 0,
    goal: config.getGoalRuntime()?.getSnapshot(),
    scheduledTaskCount: config.getCronScheduler()?.list().length ?? 0,
    serversInTrouble:
      known.size === 0
        ? 0
        : statuses.filter(status => status === MCPServerStatus.DISCONNECTED).length,
    connecting: statuses.includes(MCPServerStatus.CONNECTING)
      ? {
          connected: statuses.filter(status => status === MCPServerStatus.CONNECTED).length,
          total: statuses.length,
        }
      : undefined,
    promptTokenCount: uiTelemetryService.getLastPromptTokenCount(),
    contextWindowSize: getCurrentContextWindow(config),
  };
}

/** "1 shell, 2 agents" while they work, then how many have ended. */
export function getPillLabel(
  items: ReadonlyArray<Pick<BackgroundWorkItem, 'kind' | 'status'>>,
): string {
  const entries = items.filter(isCounted);
  if (entries.length === 0) return '';
  // A paused agent waits for its user, and is told of when nothing else goes on.
  const isPausedAgent = ({ kind, status }: (typeof entries)[number]) =>
    kind === 'agent' && status === 'paused';
  // Paused agents are taken out even if they count as active, so that they can't hide the line for
  // paused or finished work.
  const live = entries.filter(item => isActive(item) && !isPausedAgent(item));
  if (live.length > 0) {
    // The order follows the list of kinds, not the items: an agent, a shell and another agent give
    // one part for each kind, with an "s" only for the agents.
    return BACKGROUND_WORK_KINDS.flatMap(kind => {
      const count = live.filter(entry => entry.kind === kind).length;
      return count > 0 ? `${count} ${kind}${count === 1 ? '' : 's'}` : [];
    }).join(', ');
  }
  // Reached only when nothing is live. One paused agent beside three ended tasks gives "1 local
  // agent paused", and the ended ones go unmentioned.
  const paused = entries.filter(isPausedAgent).length;
  if (paused > 0) return paused === 1 ? '1 local agent paused' : `${paused} local agents paused`;
  // Neither live nor paused entries are left here, so the count is of all that remain, however
  // they ended.
  return entries.length === 1 ? '1 task done' : `${entries.length} tasks done`;
}
