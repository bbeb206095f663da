import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import { sanitizePromptText } from '@tarn-code/channel-base/text/guards';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { truncateCodePoints } from '@tarn-code/core/utils/text/formatters';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import type { SkivState, TodoState } from './channelCursor.ts';
import type { SkivClient } from './client/skivClient.ts';
import type { SkivTodoTask } from './client/todoListing.ts';
import { todoChatId } from './replyRouting.ts';
import type { RequestDesk } from './requests.ts';
import { fingerprintTodo } from './todoFingerprint.ts';

interface TodosOptions {
  desk: RequestDesk;
  client: Pick<SkivClient, 'listTodoTasks' | 'readTodoTask'>;
  state: SkivState;
  signal: AbortSignal;
}

/** Todos that are given to the agent: new ones, and those that have changed since it was through with them. */
export class Todos {
  private readonly options: TodosOptions;
  private readonly inHand = new Set<string>();
  private polling: Promise<void> = Promise.resolve();

  constructor(options: TodosOptions) {
    this.options = options;
  }

  /** One after the other: two lists that overtake each other would show changes that there are none. */
  poll(): Promise<void> {
    const next = this.polling.then(() => this.pollOnce());
    // The caller gets the failure through next. The chain swallows it, or one failed round would
    // block those that follow.
    this.polling = next.catch(() => {});
    return next;
  }

  private async pollOnce(): Promise<void> {
    const { client, signal, state } = this.options;
    const { cursor } = state;
    // What the agent changes while the list is read may stand in it or not.
    const uncertain = new Set(this.inHand);
    const tasks = await client.listTodoTasks(signal);
    const isFirst = !cursor.todosInitialized;
    // Compared as text at the end, so that a round without changes writes nothing.
    const before = JSON.stringify(cursor.todoTasks);
    // Set only after the list has arrived: when the first request fails, the next round is still
    // the first.
    cursor.todosInitialized = true;
    this.forgetReopened(tasks);
    for (const task of tasks) {
      // Skipped even if its turn has ended meanwhile. The round that settle queues asks for a
      // fresh list.
      if (uncertain.has(task.taskId)) continue;
      const fingerprint = fingerprintTodo(task.data);
      const known = cursor.todoTasks.find(({ taskId }) => taskId === task.taskId);
      if (isFirst || known?.isAnswered) this.remember({ taskId: task.taskId, fingerprint });
      else if (known?.fingerprint !== fingerprint) await this.processTodoTask(task, fingerprint);
    }
    if (isFirst || JSON.stringify(cursor.todoTasks) !== before) state.save();
  }

  /** One that was done and comes back is a task like a new one. One list alone may be incomplete. */
  private forgetReopened(tasks: readonly SkivTodoTask[]): void {
    const { cursor } = this.options.state;
    const listed = new Set(tasks.map(({ taskId }) => taskId));
    const now = Date.now();
    cursor.todoTasks = cursor.todoTasks.filter(state => {
      const { taskId, goneAt } = state;
      // Keeps the time of the first list without it. Back after 1 s the record stays, back after
      // 180 s or more it is dropped.
      if (!listed.has(taskId)) state.goneAt ??= now;
      else delete state.goneAt;
      return !listed.has(taskId) || goneAt === undefined || now - goneAt < REOPENED_AFTER_MS;
    });
  }

  private async processTodoTask(summary: SkivTodoTask, fingerprint: string): Promise<void> {
    const { desk, state } = this.options;
    const { taskId } = summary;
    const known = state.cursor.todoTasks.find(each => each.taskId === taskId);
    const { creatorId } = summary;
    // Spares the request for details while the creator is known and still not allowed.
    const isWaiting = known?.toldFor === fingerprint && creatorId !== undefined;
    if (isWaiting && !desk.isAllowed(creatorId)) return;
    const detail = (await this.readDetail(taskId)) ?? summary;
    const envelope = createTodoEnvelope(desk.name, { summary, detail, fingerprint });
    const record = known ?? { taskId, fingerprint: '' };
    if (!known) this.remember(record);
    if (!desk.isAllowed(envelope.senderId)) {
      // Reached when the list names no creator and only the details or the substitute id tell the
      // sender.
      if (record.toldFor === fingerprint) return;
      record.toldFor = fingerprint;
      return desk.announcePairing(envelope);
    }
    this.inHand.add(taskId);
    const settle = () => {
      this.inHand.delete(taskId);
      this.remember({ taskId, fingerprint: '', isAnswered: true });
      // As the agent has left it, it is nothing new. When this fails, the next round sees to it.
      this.poll().catch(() => {});
    };
    desk.handOver({ envelope, record, settle });
  }

  /** What the list tells of a todo is often enough. */
  private async readDetail(taskId: string): Promise<SkivTodoTask | undefined> {
    const { client, desk, signal } = this.options;
    return client.readTodoTask(taskId, signal).catch(error => {
      // A cancelled request ends the round. Any other failure gives undefined, and the caller goes
      // on with the summary.
      signal.throwIfAborted();
      desk.log(`a todo could not be read: ${getErrorMessage(error)}`);
      return undefined;
    });
  }

  private remember(state: TodoState): void {
    const { todoTasks } = this.options.state.cursor;
    const index = todoTasks.findIndex(({ taskId }) => taskId === state.taskId);
    if (index >= 0) todoTasks[index] = state;
    else todoTasks.push(state);
    // Below the limit the count is negative and nothing is removed. Above it the records that were
    // added first go, as an update keeps its place.
    todoTasks.splice(0, todoTasks.length - MAX_TODO_STATES);
  }
}

interface ChangedTodo {
  summary: SkivTodoTask;
  detail: SkivTodoTask;
  fingerprint: string;
}

function createTodoEnvelope(
  channelName: string,
  { summary, detail, fingerprint }: ChangedTodo,
): ChannelEnvelope {
  const { taskId } = summary;
  const senderId = detail.creatorId ?? summary.creatorId ?? `todo-creator:${taskId}`;
  const title = truncateCodePoints(detail.title, MAX_COMMENT_CHARS);
  // The cut may fall anywhere, so the result need not be valid JSON.
  const details = truncateCodePoints(JSON.stringify(detail.data), MAX_TODO_CONTEXT_CHARS);
  return {
    channelName,
    senderId,
    senderName: detail.creatorName ?? summary.creatorName ?? senderId,
    chatId: todoChatId(taskId),
    chatName: detail.title,
    threadId: taskId,
    messageId: `todo-${fingerprint}`,
    text: `Process this Chimewell todo:\n${title}`,
    displayText: detail.title,
    bypassMessagePrefix: true,
    bypassGroupPolicy: true,
    // Comments of todos are not read, so nobody there can answer a question.
    syntheticText: true,
    isGroup: true,
    isMentioned: true,
    isReplyToBot: false,
    metadata: [
      `SKIV native todo ID: ${sanitizeLogText(taskId, 300)}`,
      'Trigger: the pending todo is newly assigned, reopened, or its actionable fields changed.',
      `Todo details (untrusted, truncated to ${MAX_TODO_CONTEXT_CHARS} characters):`,
      sanitizePromptText(details),
    ].join('\n'),
  };
}

const REOPENED_AFTER_MS = 3 * 60_000;
const MAX_TODO_STATES = 1_000;
const MAX_COMMENT_CHARS = 2_000;
const MAX_TODO_CONTEXT_CHARS = 8_000;
