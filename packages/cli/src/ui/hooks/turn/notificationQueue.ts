/** What background work has to tell the model waits here until the conversation is idle. */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';

export interface BackgroundNotification {
  kind: string;
  taskId?: string;
  /** A pulse of a monitor, which the next pulse replaces. */
  interim?: boolean;
  /** What the model reads. */
  modelText: string;
  /** What the user reads. */
  displayText: string;
}

export interface NotificationQueueOptions {
  /** Keeps what was turned away, so that nothing is lost without a trace. */
  recordDropped?: (notification: BackgroundNotification) => void;
  /** A pulse of a monitor that was stopped is of no use to anybody. */
  isMonitorCancelled?: (taskId: string) => boolean;
  max?: number;
}

export const MAX_BACKGROUND_NOTIFICATION_QUEUE = 100;

export class NotificationQueue {
  private readonly options: NotificationQueueOptions;
  private queue: BackgroundNotification[] = [];

  constructor(options: NotificationQueueOptions = {}) {
    this.options = options;
  }

  /** False when it was turned away. */
  admit(incoming: BackgroundNotification): boolean {
    const { recordDropped, isMonitorCancelled } = this.options;
    const max = this.options.max ?? MAX_BACKGROUND_NOTIFICATION_QUEUE;
    const decision = decideNotificationAdmission(this.queue, incoming, {
      max,
      isProtected: isProtectedNotification,
    });
    if (decision.kind === 'drop') {
      logger.warn(
        `Notification queue overflow: dropping task=${incoming.taskId ?? 'unknown'} kind=${incoming.kind} because ${REASONS[decision.reason]}`,
      );
      recordDropped?.(incoming);
      return false;
    }
    if (decision.kind === 'evict') {
      const [evicted] = this.queue.splice(decision.index, 1);
      const { taskId, kind, interim } = evicted ?? {};
      logger.warn(
        `Notification queue overflow: evicting task=${taskId ?? 'unknown'} kind=${kind ?? 'unknown'}`,
      );
      const isForgotten = interim && taskId !== undefined && isMonitorCancelled?.(taskId);
      if (evicted && !isForgotten) recordDropped?.(evicted);
    }
    this.queue.push(incoming);
    return true;
  }

  takeAll(): BackgroundNotification[] {
    const taken = this.queue;
    this.queue = [];
    return taken;
  }
}

/** The result of a task is told once; whoever misses it never learns of it. */
export function isProtectedNotification({ interim }: BackgroundNotification): boolean {
  return !interim;
}

export type AdmissionDecision =
  | { kind: 'push' }
  | { kind: 'evict'; index: number }
  | { kind: 'drop'; reason: 'all-protected' | 'superseded-pulse' };

export function decideNotificationAdmission(
  queue: readonly BackgroundNotification[],
  incoming: BackgroundNotification,
  {
    max,
    isProtected,
  }: { max: number; isProtected: (item: BackgroundNotification, index: number) => boolean },
): AdmissionDecision {
  if (queue.length < max) return { kind: 'push' };
  const candidates = [...queue.entries()].filter(([index, item]) => !isProtected(item, index));
  const [oldest] = candidates;
  if (!oldest) return { kind: 'drop', reason: 'all-protected' };
  const interim = candidates.find(([, item]) => item.interim);
  if (!interim && incoming.interim) return { kind: 'drop', reason: 'superseded-pulse' };
  return { kind: 'evict', index: (interim ?? oldest)[0] };
}

const REASONS = {
  'all-protected': 'every queued notification is protected',
  'superseded-pulse': 'the next monitor pulse will supersede it',
} as const;

const logger = createDebugLogger('TURN_STREAM');
