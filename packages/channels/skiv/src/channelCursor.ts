import { CursorStore } from '@tarn-code/channel-base/state/cursorStore';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { QuotedMessage } from './client/commandWords.ts';
import {
  IM_EVENT_TYPES,
  type SkivImMessage,
  type SkivImSource,
  type SkivImTarget,
} from './client/imEvents.ts';

/** All that has to survive a crash. A message stands in `pending` until its answer stands in `deliveries`. */
export interface SkivChannelCursor {
  version: 1;
  /** When the channel was first started. */
  since: number;
  /** Under which messages of the channel's own account come back. */
  selfSenderIds: string[];
  /** Up to where the lists of messages were read. */
  direct: HistoryPlace;
  at: HistoryPlace;
  pendingMessages: PendingSkivMessage[];
  pendingDocumentRequests: PendingSkivMessage[];
  /** Keys of messages to which nothing more will be said, the newest last. */
  processedMessages: string[];
  deliveries: Delivery[];
  imTargets: PersistedImTarget[];
  /** Whether the todos were listed once. */
  todosInitialized: boolean;
  todoTasks: TodoState[];
}

export interface HistoryPlace {
  watermark?: number;
  checkpoint?: NotificationCheckpoint;
}

/** Progress within one stretch of time. */
export interface NotificationCheckpoint {
  startTime: number;
  endTime: number;
  cursor: string;
}

export interface PendingSkivMessage {
  source: SkivImSource;
  message: SkivImMessage;
  /** How often the agent has begun with it. */
  starts?: number;
  /** Its sender knows that he isn't let in yet. */
  isTold?: boolean;
}

/** An answer on its way out. The ids make it harmless to send a part again. */
export interface Delivery {
  chatId: string;
  threadId?: string;
  quoted?: QuotedMessage;
  parts: Array<{ text: string; uuid: string }>;
  attempts: number;
  nextAt: number;
}

export interface PersistedImTarget {
  conversationId: string;
  target: SkivImTarget;
}

export interface TodoState {
  taskId: string;
  /** As it was when the agent was last through with it. */
  fingerprint: string;
  starts?: number;
  /** Since when it is not listed any more. */
  goneAt?: number;
  /** The agent is through with it. However it stands in the next list, that is nothing new. */
  isAnswered?: boolean;
  /** Its creator knows that he isn't let in yet, for this state of the todo. */
  toldFor?: string;
}

export function createInitialCursor(): SkivChannelCursor {
  return {
    version: 1,
    since: Date.now(),
    selfSenderIds: [],
    direct: {},
    at: {},
    pendingMessages: [],
    pendingDocumentRequests: [],
    processedMessages: [],
    deliveries: [],
    imTargets: [],
    todosInitialized: false,
    todoTasks: [],
  };
}

/** The cursor in memory, and on the disk whenever it is saved. */
export class SkivState {
  readonly cursor: SkivChannelCursor;
  private readonly store: CursorStore<SkivChannelCursor>;
  private readonly handled: Set<string>;
  private readonly log: (text: string) => void;

  constructor(path: string, log: (text: string) => void) {
    this.log = log;
    this.store = new CursorStore(path, readCursor);
    this.cursor = this.store.read() ?? createInitialCursor();
    this.handled = new Set(this.cursor.processedMessages);
  }

  /** Fails when the disk does. */
  save(): void {
    this.cursor.processedMessages = [...this.handled];
    this.store.write(this.cursor);
  }

  /** For changes after which the work goes on all the same. */
  saveOrLog(): void {
    try {
      this.save();
    } catch (error) {
      this.log(`what is done is not saved: ${getErrorMessage(error)}`);
    }
  }

  isHandled(key: string): boolean {
    return this.handled.has(key);
  }

  markHandled(key: string): void {
    this.handled.add(key);
    const [oldest] = this.handled;
    if (this.handled.size > MAX_HANDLED_KEYS && oldest !== undefined) this.handled.delete(oldest);
  }
}

export function messageKey({
  conversationId,
  messageId,
}: Pick<SkivImMessage, 'conversationId' | 'messageId'>): string {
  return `${conversationId}\0${messageId}`;
}

/** What can't be used is left out, and the rest counts. */
function readCursor(stored: unknown): SkivChannelCursor | undefined {
  if (!isRecord(stored) || stored['version'] !== 1) return undefined;
  const readList = <Item>(
    name: keyof SkivChannelCursor,
    isItem: (item: unknown) => item is Item,
  ) => {
    const list = stored[name];
    return Array.isArray(list) ? list.filter(isItem) : [];
  };
  return {
    version: 1,
    since: isCount(stored['since']) ? stored['since'] : Date.now(),
    selfSenderIds: readList('selfSenderIds', isText),
    direct: readPlace(stored['direct']),
    at: readPlace(stored['at']),
    pendingMessages: readList('pendingMessages', isPendingMessage),
    pendingDocumentRequests: readList('pendingDocumentRequests', isPendingMessage),
    processedMessages: readList('processedMessages', isText),
    deliveries: readList('deliveries', isDelivery),
    imTargets: readList('imTargets', isPersistedTarget),
    todosInitialized: stored['todosInitialized'] === true,
    todoTasks: readList('todoTasks', isTodoState),
  };
}

function readPlace(value: unknown): HistoryPlace {
  if (!isRecord(value)) return {};
  const { watermark, checkpoint } = value;
  return {
    ...(isCount(watermark) && { watermark }),
    ...(isNotificationCheckpoint(checkpoint) && { checkpoint }),
  };
}

function isNotificationCheckpoint(value: unknown): value is NotificationCheckpoint {
  if (!isRecord(value)) return false;
  const { startTime, endTime, cursor } = value;
  return isCount(startTime) && isCount(endTime) && endTime >= startTime && isId(cursor);
}

function isPendingMessage(value: unknown): value is PendingSkivMessage {
  if (!isRecord(value) || !isRecord(value['message']) || !isRecord(value['source'])) return false;
  const { message, source, starts, isTold } = value;
  return (
    (['at', 'direct', 'group-all'].some(kind => kind === source['kind']) ||
      (source['kind'] === 'group' && isId(source['conversationId']))) &&
    IM_EVENT_TYPES.some(type => type === message['type']) &&
    MESSAGE_TEXTS.every(name => isText(message[name])) &&
    isOptional(message['referencedText'], isText) &&
    isOptional(message['eventTime'], isCount) &&
    isOptional(starts, isCount) &&
    isOptional(isTold, isFlag)
  );
}

function isDelivery(value: unknown): value is Delivery {
  if (!isRecord(value)) return false;
  const { chatId, threadId, quoted, parts, attempts, nextAt } = value;
  return (
    isId(chatId) &&
    isOptional(threadId, isText) &&
    isOptional(quoted, isQuotedMessage) &&
    Array.isArray(parts) &&
    parts.every(part => isRecord(part) && isText(part['text']) && isId(part['uuid'])) &&
    isCount(attempts) &&
    isCount(nextAt)
  );
}

function isQuotedMessage(value: unknown): value is QuotedMessage {
  return (
    isRecord(value) && ['conversationId', 'messageId', 'senderId'].every(it => isId(value[it]))
  );
}

function isPersistedTarget(value: unknown): value is PersistedImTarget {
  if (!isRecord(value) || !isText(value['conversationId'])) return false;
  const { target } = value;
  if (!isRecord(target)) return false;
  return target['kind'] === 'group'
    ? isText(target['conversationId'])
    : target['kind'] === 'direct' && isText(target['openChimewellId']);
}

function isTodoState(value: unknown): value is TodoState {
  return (
    isRecord(value) &&
    isId(value['taskId']) &&
    isText(value['fingerprint']) &&
    isOptional(value['starts'], isCount) &&
    isOptional(value['goneAt'], isCount) &&
    isOptional(value['isAnswered'], isFlag) &&
    isOptional(value['toldFor'], isText)
  );
}

function isOptional(value: unknown, isValid: (value: unknown) => boolean): boolean {
  return value === undefined || isValid(value);
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function isId(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

function isFlag(value: unknown): value is boolean {
  return typeof value === 'boolean';
}

function isCount(value: unknown): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0;
}

const MESSAGE_TEXTS = [
  'eventId',
  'messageId',
  'conversationId',
  'content',
  'senderId',
  'senderName',
];
const MAX_HANDLED_KEYS = 2_000;
