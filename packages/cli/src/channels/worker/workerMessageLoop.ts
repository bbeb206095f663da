/*
 * Answers the requests of the daemon with one result message each, which carries the id of the
 * request and either a value or an error with a code. Loop tool messages and deliveries are
 * answered when they are done, while webhook tasks are answered once accepted and then run in the
 * background. Known deliveries and the number of open tasks are kept in memory, so both start
 * empty with a new process.
 */
import {
  deliverProactive,
  isChannelProactiveDeliveryError,
} from '@tarn-code/channel-base/replies/proactiveDelivery';
import type { ChannelWebhookTask } from '@tarn-code/channel-base/webhooks/webhookPrompt';
import {
  resolveWebhookTaskTarget,
  runWebhookTask,
} from '@tarn-code/channel-base/webhooks/webhookTasks';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readText } from '@tarn-code/core/utils/json/members';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import type { ChannelHost } from '../host/channelHost.ts';
import { classifyWebhookTaskValidationError } from './webhookTasks.ts';
import type { WorkerDelivery, WorkerOrder, WorkerReport, WorkerRequest } from './workerMessages.ts';

type Running = Pick<ChannelHost, 'getRunning' | 'answerLoopTools'>;

/** Carries out what the daemon asks for. Orders don't wait for each other. */
export class WorkerMessageLoop {
  private readonly host: Running;
  private readonly report: (report: WorkerReport) => void;
  /** The newest ones. What comes a second time gets the first answer. */
  private readonly deliveries = new Map<string, Promise<void>>();
  /**
   * Counts tasks that run as well as those that wait for a free agent.
   */
  private openTasks = 0;

  constructor(host: Running, report: (report: WorkerReport) => void) {
    this.host = host;
    this.report = report;
  }

  async take(order: WorkerOrder): Promise<void> {
    // This order has no id to answer; `LoopToolOffers` handles it.
    if (order.type === 'loop_tools_settled') return;
    const { id } = order;
    try {
      // `carryOut` is called inside the `try`, so what it throws at once and what its promise
      // rejects with both become an error result.
      this.report({ type: 'result', id, value: await this.carryOut(order) });
    } catch (error) {
      const code = readText(error, 'code');
      const message = getErrorMessage(error);
      this.report({ type: 'result', id, error: { message, ...(code && { code }) } });
    }
  }

  private carryOut(order: WorkerRequest): unknown {
    switch (order.type) {
      case 'channel_loop_mcp_message':
        return this.host.answerLoopTools(order.sessionId, order.payload);
      case 'channel_delivery':
        return this.deliver(order.delivery);
      case 'channel_webhook_task':
        return this.startWebhookTask(order.task);
    }
  }

  /**
   * Remembers the promise and not just the id, so a repeat that comes during sending waits for the
   * same outcome. A failure is remembered too: the same id isn't sent again while it is known.
   */
  private deliver(delivery: WorkerDelivery): Promise<void> {
    const { deliveryId } = delivery;
    const known = this.deliveries.get(deliveryId);
    if (known) return known;
    const sending = this.deliverChannelMessage(delivery);
    this.deliveries.set(deliveryId, sending);
    // A map keeps the order of insertion, so its first key is the oldest. The 257th delivery
    // pushes out the first; a repeat doesn't make an entry newer.
    const [oldest] = this.deliveries.keys();
    if (this.deliveries.size > MAX_KNOWN_DELIVERIES && oldest) this.deliveries.delete(oldest);
    return sending;
  }

  private async deliverChannelMessage({ target, text }: WorkerDelivery): Promise<void> {
    // Kept apart from the sending below, so that a channel that isn't running gets its own code
    // and doesn't look like a failed delivery.
    const channel = withCode('channel_worker_unavailable', () =>
      this.host.getRunning(target.channelName),
    );
    try {
      await deliverProactive(channel, target, text);
    } catch (error) {
      // `channel_delivery_rejected` is kept for errors marked as permanent; all others are
      // `channel_delivery_failed`.
      const isRefused = isChannelProactiveDeliveryError(error) && error.disposition === 'permanent';
      throw new CodedError(
        isRefused ? 'channel_delivery_rejected' : 'channel_delivery_failed',
        getErrorMessage(error),
      );
    }
  }

  /** Accepted is what can be begun. The work may take hours, and its answer goes to the chat. */
  private startWebhookTask(task: ChannelWebhookTask): void {
    const { channelName } = task;
    try {
      // Called for its errors alone. It comes before the limit, so a faulty task gets its own code
      // even when the queue is full.
      resolveWebhookTaskTarget(this.host.getRunning(channelName), task);
    } catch (error) {
      throw new CodedError(classifyWebhookTaskValidationError(error), getErrorMessage(error));
    }
    if (this.openTasks >= MAX_OPEN_TASKS) {
      throw new CodedError('channel_webhook_queue_full', 'Too many tasks wait for the agent.');
    }
    // Raised before the work begins and lowered in `finally`, which follows the `catch` and so
    // runs after success and failure alike. The chain isn't awaited, so without the `catch` a
    // failed task would be an unhandled rejection.
    this.openTasks++;
    this.runWhenFree(task)
      .catch(error => logWorkerLine(`a task of ${task.source} failed: ${getErrorMessage(error)}`))
      .finally(() => this.openTasks--);
  }

  private async runWhenFree(task: ChannelWebhookTask): Promise<void> {
    // Looks the channel up again at each attempt, as it may have stopped during the wait. The
    // error then ends the loop and is logged.
    const run = () => runWebhookTask(this.host.getRunning(task.channelName), task);
    // Undefined means that the task couldn't begin yet. It is tried again after two seconds, with
    // no limit on the attempts.
    while ((await run()) === undefined) await delay(BUSY_RETRY_MS).promise;
  }
}

/** The code crosses to the daemon, which makes a status of it. */
class CodedError extends Error {
  override readonly name = 'CodedError';
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/**
 * Covers what `run` throws directly. A promise that it returns would reject without the code.
 */
function withCode<Result>(code: string, run: () => Result): Result {
  try {
    return run();
  } catch (error) {
    throw new CodedError(code, getErrorMessage(error));
  }
}

function logWorkerLine(text: string): void {
  writeStderrLineSafe(`[Channel] ${text}`);
}

const MAX_KNOWN_DELIVERIES = 256;
const MAX_OPEN_TASKS = 100;
const BUSY_RETRY_MS = 2_000;
