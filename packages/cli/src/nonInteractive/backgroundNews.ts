import type {
  BackgroundAgentEntry,
  BackgroundTaskRegistry,
} from '@tarn-code/core/agents/background/backgroundTaskRegistry';
import type { Config } from '@tarn-code/core/config/config';
import type { Inbox } from '@tarn-code/core/engine/conversation/inbox';
import type {
  MonitorNotificationMeta,
  MonitorRegistry,
} from '@tarn-code/core/shell/background/monitorRegistry';
import type { BaseJsonOutputAdapter } from '../programOutput/baseJsonOutputAdapter.ts';

/** What monitors have to say, to the model and to the program, and the end of agents. */
export class BackgroundNews {
  private readonly inbox: Inbox;
  private readonly onNews: () => void;
  private readonly started: MonitorStart[] = [];
  private readonly notifications: TaskNotification[] = [];
  private readonly toldAgents = new WeakSet<BackgroundAgentEntry>();
  private monitors: MonitorRegistry | undefined;
  private leaveAgents: (() => void) | undefined;
  private isOver = false;

  constructor(inbox: Inbox, onNews: () => void) {
    this.inbox = inbox;
    this.onNews = onNews;
  }

  follow(config: Pick<Config, 'getMonitorRegistry' | 'getBackgroundTaskRegistry'>): void {
    if (this.isOver) return;
    const monitors = config.getMonitorRegistry();
    const agents = config.getBackgroundTaskRegistry();
    if (monitors) this.followMonitors(monitors);
    this.leaveAgents = agents?.subscribe(() => this.noteEndedAgents(agents));
  }

  stop(): void {
    this.isOver = true;
    this.monitors?.setRegisterCallback();
    this.monitors?.setNotificationCallback();
    this.leaveAgents?.();
  }

  isEmpty(): boolean {
    return this.started.length === 0 && this.notifications.length === 0;
  }

  tellProgram(adapter: BaseJsonOutputAdapter): void {
    for (const started of this.started.splice(0)) {
      adapter.emitSystemMessage('task_started', started);
    }
    for (const notification of this.notifications.splice(0)) {
      adapter.emitSystemMessage('task_notification', notification);
    }
  }

  private followMonitors(monitors: MonitorRegistry): void {
    this.monitors = monitors;
    monitors.setRegisterCallback(({ monitorId, toolUseId, description }) => {
      this.started.push({ task_id: monitorId, tool_use_id: toolUseId, description });
      this.onNews();
    });
    monitors.setNotificationCallback((displayText, modelText, meta) => {
      if (isLate(monitors, meta)) return;
      const { monitorId, toolUseId, status } = meta;
      this.notifications.push({ task_id: monitorId, tool_use_id: toolUseId, status });
      const interim = status === 'running';
      this.inbox.add({ kind: 'monitor', taskId: monitorId, displayText, modelText, interim });
      this.onNews();
    });
  }

  /** The model hears of them from the registry itself. */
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
    if (ended.length > 0) this.onNews();
  }
}

type MonitorStart = { task_id: string; tool_use_id?: string; description: string };

type TaskNotification = { task_id: string; tool_use_id?: string; status: string };

/** Events of a monitor that has been stopped meanwhile are no news. */
function isLate(
  monitors: MonitorRegistry,
  { monitorId, status }: MonitorNotificationMeta,
): boolean {
  return status === 'running' && monitors.get(monitorId)?.status !== 'running';
}
