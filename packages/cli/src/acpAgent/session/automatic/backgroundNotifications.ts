import type { Config } from '@tarn-code/core/config/config';
import type { InboxEntry, InboxKind } from '@tarn-code/core/engine/conversation/inbox';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { truncateNotificationLabel } from '@tarn-code/core/sessions/recording/notificationLabel';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import type { BackgroundTaskNotice } from '@tarn-code/core/sessions/records/recordKinds';
import { SessionTurnStateAccumulator } from '@tarn-code/core/sessions/resume/turnState';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { Session } from '../acpSession.ts';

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

export const BACKGROUND_TASK_KINDS = ['agent', 'shell', 'monitor', 'workflow'] as const;
export type BackgroundTaskKind = (typeof BACKGROUND_TASK_KINDS)[number];

export function isTaskNews({ kind }: { kind: InboxKind }): boolean {
  return (BACKGROUND_TASK_KINDS as readonly InboxKind[]).includes(kind);
}

/** Takes in the results that the daemon sends, and shows the client which task an answer is about. */
export class BackgroundNotifications {
  private readonly session: Session;
  /** Those that the transcript holds. Read when the first one comes. */
  private recorded: Set<string> | undefined;
  private readonly arriving = new Map<string, Promise<boolean>>();
  /** What the daemon has told of them. */
  private readonly received = new Map<string, BackgroundNotification>();

  constructor(session: Session) {
    this.session = session;
  }

  /** What was taken in before the process ended, and that it did not get to tell. */
  resume(): void {
    const records = this.session.config.getResumedSessionData()?.conversation.messages ?? [];
    const answered = records.findLastIndex(
      ({ type }) => type === 'assistant' || type === 'tool_result',
    );
    const said = records.slice(answered + 1).filter(({ type }) => type === 'user');
    const entries = said.flatMap(readEntry);
    // Together with a prompt they are part of what the user may go on with.
    if (entries.length === 0 || entries.length < said.length) return;
    if (!this.session.config.getLlmClient()?.takeUnansweredInput()) return;
    for (const entry of entries) this.session.conversation.inbox.add(entry);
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

  private async store(notification: BackgroundNotification): Promise<boolean> {
    const { gates, config, conversation, id } = this.session;
    const { taskId, kind, modelText, displayText } = notification;
    const recorder = config.getChatRecordingService();
    if (gates.isClosing() || !recorder) return false;
    try {
      await recorder.recordNotificationStrict(
        ...([[{ text: modelText }], displayText, describe(notification)] as const),
      );
    } catch (error) {
      logger.warn(
        `Daemon notification persistence rejected [session ${id}, task ${taskId}]: ${getErrorMessage(error)}`,
      );
      return false;
    }
    this.recorded?.add(taskId);
    this.received.set(taskId, notification);
    // A session that is only loaded anew opens again, and nobody would send this once more.
    if (!gates.disposed) {
      conversation.inbox.add({ kind, taskId, modelText, displayText, isRecorded: true });
    }
    return true;
  }

  async show(entry: InboxEntry): Promise<void> {
    await this.session.messages.emitNotice(entry.displayText, 'background_notification', {
      backgroundTask: this.describeTask(entry),
    });
  }

  /** One answer of the turn that the entry has opened. */
  async tellAnswer(
    entry: InboxEntry,
    text: string,
    turn: { turnId: string; turnComplete: boolean },
  ): Promise<void> {
    const label = this.getLabel(entry);
    await this.session.messages.emitNotice(text, 'background_notification_response', {
      backgroundTask: { ...this.describeTask(entry), ...(label && { label }), ...turn },
    });
  }

  private describeTask({ kind, taskId = '' }: InboxEntry): BackgroundTaskNotice {
    const received = this.received.get(taskId);
    if (received) return describe(received);
    const task = findTask(this.session.config, kind, taskId);
    const toolUseId = readText(task, 'toolUseId');
    return {
      ...{ taskId, status: readText(task, 'status') ?? 'completed', kind },
      ...(toolUseId !== undefined && { toolUseId }),
    };
  }

  /** Agents are known by their own names. */
  private getLabel({ kind, taskId = '' }: InboxEntry): string | undefined {
    const received = this.received.get(taskId);
    if (received?.label) return truncateNotificationLabel(received.label);
    if (kind === 'agent') return undefined;
    const task = received?.structured ?? findTask(this.session.config, kind, taskId);
    const label = ['description', 'commandLabel', 'command'].map(key => readText(task, key));
    return truncateNotificationLabel(label.find(Boolean) ?? '') || undefined;
  }
}

function readEntry({ message, systemPayload }: ChatRecord): InboxEntry[] {
  const task = readMember(systemPayload, 'backgroundTask');
  const kind = BACKGROUND_TASK_KINDS.find(each => each === readText(task, 'kind'));
  if (!kind) return [];
  const modelText = (message?.parts ?? []).map(({ text }) => text ?? '').join('');
  const displayText = readText(systemPayload, 'displayText') ?? modelText;
  const taskId = readText(task, 'taskId') ?? '';
  return [{ kind, taskId, modelText, displayText, isRecorded: true }];
}

function describe(notification: BackgroundNotification): BackgroundTaskNotice {
  const { taskId, status, kind, toolUseId, structured } = notification;
  return { taskId, status, kind, ...(toolUseId !== undefined && { toolUseId }), ...structured };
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
