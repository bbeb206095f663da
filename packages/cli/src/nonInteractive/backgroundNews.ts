/*
 * Gathers news of background monitors and agents for a program that reads the output. Callbacks of
 * the two registries fill two queues and call `onNews`; `tellProgram` then empties the queues into
 * the adapter. Nothing is heard before `follow`, and `stop` ends the listening for good but leaves
 * what is queued, which can still be told.
 */
import type {
  BackgroundAgentEntry,
  BackgroundTaskRegistry,
} from '@tarn-code/core/agents/background/backgroundTaskRegistry';
import type { Config } from '@tarn-code/core/config/config';
import type { MonitorRegistry } from '@tarn-code/core/shell/background/monitorRegistry';
import type { BaseJsonOutputAdapter } from '../programOutput/baseJsonOutputAdapter.ts';

/** What a program hears of monitors, and of the end of agents. The model has its inbox for that. */
export class BackgroundNews {
  private readonly onNews: () => void;
  private readonly started: MonitorStart[] = [];
  private readonly notifications: TaskNotification[] = [];
  /**
   * Agents whose end has been queued once. Being weak, the set keeps no entry alive.
   */
  private readonly toldAgents = new WeakSet<BackgroundAgentEntry>();
  private releases: Array<() => void> = [];
  private isOver = false;

  constructor(onNews: () => void) {
    this.onNews = onNews;
  }

  follow(config: Pick<Config, 'getMonitorRegistry' | 'getBackgroundTaskRegistry'>): void {
    // Subscriptions made after `stop` would have nobody to release them.
    if (this.isOver) return;
    const monitors = config.getMonitorRegistry();
    const agents = config.getBackgroundTaskRegistry();
    if (monitors) this.followMonitors(monitors);
    if (agents) this.releases.push(agents.subscribe(() => this.noteEndedAgents(agents)));
  }

  stop(): void {
    this.isOver = true;
    // The list is emptied before the first release runs, so a second `stop` repeats none.
    for (const release of this.releases.splice(0)) release();
  }

  isEmpty(): boolean {
    return this.started.length === 0 && this.notifications.length === 0;
  }

  tellProgram(adapter: BaseJsonOutputAdapter): void {
    // Starts go out first, so a monitor that began and reported between two calls is heard of in
    // that order.
    for (const started of this.started.splice(0)) {
      adapter.emitSystemMessage('task_started', started);
    }
    for (const notification of this.notifications.splice(0)) {
      adapter.emitSystemMessage('task_notification', notification);
    }
  }

  private followMonitors(monitors: MonitorRegistry): void {
    monitors.setRegisterCallback(({ monitorId, toolUseId, description }) => {
      this.started.push({ task_id: monitorId, tool_use_id: toolUseId, description });
      this.onNews();
    });
    const leave = monitors.onNotification((_text, _modelText, { monitorId, toolUseId, status }) => {
      this.notifications.push({ task_id: monitorId, tool_use_id: toolUseId, status });
      this.onNews();
    });
    // Registering gives no function that takes the callback back, so it is released by setting
    // none.
    this.releases.push(leave, () => monitors.setRegisterCallback());
  }

  /**
   * The listener learns nothing about which agent changed, so it goes through all of them each
   * time, and `toldAgents` keeps an end from being told twice.
   */
  private noteEndedAgents(agents: BackgroundTaskRegistry): void {
    const ended = agents
      .getAll()
      .filter(agent => agent.isBackgrounded && agent.notified && !agent.isForgotten)
      .filter(agent => !this.toldAgents.has(agent));
    for (const agent of ended) {
      const { agentId, toolUseId, status } = agent;
      this.toldAgents.add(agent);
      this.notifications.push({ task_id: agentId, tool_use_id: toolUseId, status });
    }
    // One call for the whole batch, and none when the change ended no agent.
    if (ended.length > 0) this.onNews();
  }
}

type MonitorStart = { task_id: string; tool_use_id?: string; description: string };

type TaskNotification = { task_id: string; tool_use_id?: string; status: string };
