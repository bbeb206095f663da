/*
 * Collects what a monitor registry reports through its two callbacks and hands it on by two
 * routes. Text for the model goes into the inbox at once, while starts and status changes wait in
 * two lists until tellProgram writes them to the adapter. Each new entry calls onNews, so that the
 * owner can begin to work on it.
 */
import type { Inbox } from '@tarn-code/core/engine/conversation/inbox';
import type {
  MonitorNotificationMeta,
  MonitorRegistry,
} from '@tarn-code/core/shell/background/monitorRegistry';
import type { StreamJsonOutputAdapter } from '../../programOutput/streamJsonOutputAdapter.ts';

/** What the monitors of a session have to say, to the model and to the program. */
export class MonitorNews {
  private readonly inbox: Inbox;
  private readonly onNews: () => void;
  private readonly started: MonitorStart[] = [];
  private readonly notifications: MonitorNotification[] = [];
  private monitors: MonitorRegistry | undefined;
  private isOver = false;

  constructor(inbox: Inbox, onNews: () => void) {
    this.inbox = inbox;
    this.onNews = onNews;
  }

  follow(monitors: MonitorRegistry | undefined): void {
    // Once stopped, a later follow must not hook the callbacks up again.
    if (this.isOver || !monitors) return;
    this.monitors = monitors;
    monitors.setRegisterCallback(({ monitorId, toolUseId, description }) => {
      this.started.push({ task_id: monitorId, tool_use_id: toolUseId, description });
      this.onNews();
    });
    monitors.setNotificationCallback((displayText, modelText, meta) => {
      if (isLate(monitors, meta)) return;
      const { monitorId, toolUseId, status } = meta;
      // Listed before onNews is called, so isEmpty is already false when the owner looks.
      this.notifications.push({ task_id: monitorId, tool_use_id: toolUseId, status });
      const interim = status === 'running';
      this.inbox.add({ kind: 'monitor', taskId: monitorId, displayText, modelText, interim });
      this.onNews();
    });
  }

  stop(): void {
    this.isOver = true;
    this.monitors?.setRegisterCallback();
    this.monitors?.setNotificationCallback();
  }

  isEmpty(): boolean {
    return this.started.length === 0 && this.notifications.length === 0;
  }

  tellProgram(adapter: StreamJsonOutputAdapter): void {
    // Starts go out before notifications, so a program hears of a task before its status.
    // splice(0) empties the list first, so nothing is told twice.
    for (const started of this.started.splice(0)) {
      adapter.emitSystemMessage('task_started', started);
    }
    for (const notification of this.notifications.splice(0)) {
      adapter.emitSystemMessage('task_notification', notification);
    }
  }
}

type MonitorStart = { task_id: string; tool_use_id?: string; description: string };

type MonitorNotification = { task_id: string; tool_use_id?: string; status: string };

/** Events of a monitor that has been stopped meanwhile are no news. */
function isLate(
  monitors: MonitorRegistry,
  { monitorId, status }: MonitorNotificationMeta,
): boolean {
  // A monitor the registry doesn't know gives undefined and counts as late too. Other statuses
  // than "running" pass.
  return status === 'running' && monitors.get(monitorId)?.status !== 'running';
}
