import type { Config } from '@tarn-code/core/config/config';
import type { InboxEntry, InboxKind } from '@tarn-code/core/engine/conversation/inbox';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { truncateNotificationLabel } from '@tarn-code/core/sessions/recording/notificationLabel';
import type { BackgroundTaskNotice } from '@tarn-code/core/sessions/records/recordKinds';
import { detectTurnInterruption } from '@tarn-code/core/sessions/resume/turnInterruption';
import { SessionTurnStateAccumulator } from '@tarn-code/core/sessions/resume/turnState';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { Session } from '../acpSession.ts';
import {
  BACKGROUND_TASK_KINDS,
  type BackgroundTaskKind,
  findUntoldNotifications,
  type StoredNotification,
  takeOutNotifications,
} from './storedNotifications.ts';

/** The end of work that the daemon looks after, such as another session. */
export interface BackgroundNotification {
  taskId: string;
  kind: BackgroundTaskKind;
  status: string;
  toolUseId?: string;
  modelText: string;
  displayText: string;
  structured?: Readonly<Record<string, unknown>>;
  label?: string;
}

export function isTaskNews({ kind }: { kind: InboxKind }): boolean {
  return (BACKGROUND_TASK_KINDS as readonly InboxKind[]).includes(kind);
}

/** Takes in the results that the daemon sends, and shows the client which task an answer is about. */
export class BackgroundNotifications {
  private readonly session: Session;
  /** Those that the transcript holds. Read when the first one comes. */
  private recorded: Set<string> | undefined;
  private readonly arriving = new Map<string, Promise<boolean>>();
  /** What the daemon has said of its tasks. */
  private readonly received = new Map<string, { task: BackgroundTaskNotice; label?: string }>();
  /** The model has been given them, and has not answered yet. */
  private readonly delivered = new Set<string>();

  constructor(session: Session) {
    this.session = session;
  }

  /** What was taken in before the process ended, and that it did not get to tell. */
  resume(): void {
    const { config } = this.session;
    const client = config.getLlmClient();
    const records = config.getResumedSessionData()?.conversation.messages ?? [];
    const untold = findUntoldNotifications(records);
    if (untold.length === 0 || !client) return;
    const history = takeOutNotifications(client.getHistoryShallow(), untold);
    if (detectTurnInterruption(history).kind !== 'none') {
      // Together with a prompt they are part of what the user may go on with.
      for (const { task } of untold) this.delivered.add(task.taskId);
      return;
    }
    client.takeUnansweredInput();
    client.setHistory(history);
    for (const notification of untold) this.queue(notification);
  }

  get arrivingTaskIds(): string[] {
    return [...this.arriving.keys()];
  }

  /**
   * True means that it can't be lost any more. The daemon sends it again until it hears that, so the
   * same one may come several times, also at once.
   */
  accept(notification: BackgroundNotification): Promise<boolean> {
    const { taskId } = notification;
    this.recorded ??= this.readRecorded();
    if (this.recorded.has(taskId)) return Promise.resolve(true);
    const known = this.arriving.get(taskId);
    if (known) return known;
    const arrival = this.store(notification).finally(() => {
      this.arriving.delete(taskId);
      this.session.noteActivity();
    });
    this.arriving.set(taskId, arrival);
    this.session.noteActivity();
    return arrival;
  }

  private readRecorded(): Set<string> {
    const { id, config } = this.session;
    const state = new SessionTurnStateAccumulator(id);
    for (const record of config.getResumedSessionData()?.conversation.messages ?? []) {
      state.add(record);
    }
    return new Set(state.finish().backgroundNotificationTaskIds);
  }

  private async store({ label, ...notification }: BackgroundNotification): Promise<boolean> {
    const { gates, config, id } = this.session;
    const { taskId, kind, status, toolUseId, structured, modelText, displayText } = notification;
    const recorder = config.getChatRecordingService();
    if (gates.isClosing() || !recorder) return false;
    const task = {
      status,
      kind,
      ...(toolUseId !== undefined && { toolUseId }),
      // The id alone tells whether it has come before.
      ...structured,
      taskId,
    };
    try {
      await recorder.recordNotificationStrict([{ text: modelText }], displayText, task);
    } catch (error) {
      logger.warn(
        `Daemon notification persistence rejected [session ${id}, task ${taskId}]: ${getErrorMessage(error)}`,
      );
      return false;
    }
    this.recorded?.add(taskId);
    // A session that is only loaded anew opens again, and nobody would send this once more.
    if (!gates.disposed) this.queue({ kind, task, modelText, displayText }, label);
    return true;
  }

  private queue({ kind, task, modelText, displayText }: StoredNotification, label?: string): void {
    const { taskId } = task;
    this.received.set(taskId, { task, ...(label && { label }) });
    this.session.conversation.inbox.add({
      kind,
      taskId,
      modelText,
      displayText,
      isRecorded: true,
      onDelivered: () => void this.delivered.add(taskId),
    });
  }

  /** The model has answered, and so it has heard of whatever it was given before. */
  noteAnswer(): void {
    if (this.delivered.size === 0) return;
    this.session.config.getChatRecordingService()?.recordNotificationsTold([...this.delivered]);
    this.delivered.clear();
  }

  // What the client is told

  async show(entry: InboxEntry): Promise<void> {
    await this.session.messages.emitNotice(entry.displayText, 'background_notification', {
      backgroundTask: this.describeTask(entry),
    });
  }

  /** Too many were waiting. */
  async showDropped(count: number): Promise<void> {
    const text = `${count} message(s) about work in the background were left out, because too many were waiting.`;
    const backgroundTask = { kind: 'queue', status: 'dropped' };
    await this.session.messages.emitNotice(text, 'background_notification', { backgroundTask });
  }

  /** One answer of the turn that the entry has opened. */
  async tellAnswer(
    entry: InboxEntry,
    text: string,
    turn: { turnId: string; turnComplete: boolean },
  ): Promise<void> {
    const { taskId, status, kind, toolUseId } = this.describeTask(entry);
    const label = this.getLabel(entry);
    await this.session.messages.emitNotice(text, 'background_notification_response', {
      backgroundTask: {
        taskId,
        status,
        kind,
        ...(toolUseId !== undefined && { toolUseId }),
        ...(label && { label }),
        ...turn,
      },
    });
  }

  private describeTask({ kind, taskId = '' }: InboxEntry): BackgroundTaskNotice {
    const received = this.received.get(taskId);
    if (received) return received.task;
    const task = findTask(this.session.config, kind, taskId);
    const toolUseId = readText(task, 'toolUseId');
    return {
      taskId,
      status: readText(task, 'status') ?? 'completed',
      kind,
      ...(toolUseId !== undefined && { toolUseId }),
    };
  }

  /** Agents are known by their own names. */
  private getLabel({ kind, taskId = '' }: InboxEntry): string | undefined {
    const received = this.received.get(taskId);
    if (received?.label) return truncateNotificationLabel(received.label);
    if (kind === 'agent') return undefined;
    const task = received?.task ?? findTask(this.session.config, kind, taskId);
    const label = ['description', 'commandLabel', 'command'].map(key => readText(task, key));
    return truncateNotificationLabel(label.find(Boolean) ?? '') || undefined;
  }
}

function findTask(config: Config, kind: InboxKind, taskId: string): unknown {
  if (kind === 'workflow') return config.getWorkflowRunRegistry()?.get(taskId);
  const registries: Partial<
    Record<InboxKind, { getAll(): readonly { id: string }[] } | undefined>
  > = {
    agent: config.getBackgroundTaskRegistry(),
    shell: config.getBackgroundShellRegistry(),
    monitor: config.getMonitorRegistry(),
  };
  return registries[kind]?.getAll().find(task => readMember(task, 'id') === taskId);
}

const logger = createDebugLogger('ACP');
