import { type ChannelEnvelope, getTarget } from '@tarn-code/channel-base/inbound/envelope';
import {
  type AnsweredTurn,
  INTERRUPTION_NOTE,
  MAX_TURN_STARTS,
} from '@tarn-code/channel-base/oneAnswerChannel';
import { ConversationOrder } from './conversationOrder.ts';

/** Something for the agent to do, as the cursor keeps it until its answer is safe. */
export interface SkivRequest {
  envelope: ChannelEnvelope;
  /** In the cursor: how often the agent has begun with it. */
  record: { starts?: number };
  /** Changes the cursor, which is saved afterwards: the request is done with. */
  settle: () => void;
  /** Fetches what belongs to it. */
  prepare?: () => Promise<boolean>;
}

export type AnsweredMessage = Omit<AnsweredTurn, 'sessionId'>;

/** What the rooms of the channel need of it. */
export interface RequestDesk {
  readonly name: string;
  /** One that is in hand already is not taken twice. */
  handOver(request: SkivRequest): void;
  /** Tells its sender how to be let in. */
  announcePairing(envelope: ChannelEnvelope): void;
  isAllowed(senderId: string): boolean;
  log(text: string): void;
}

interface RequestHost {
  /** False when the agent won't read it. */
  receive(envelope: ChannelEnvelope, prepare?: () => Promise<boolean>): boolean;
  /** Nothing when no agent could have lived on. */
  recoverAnswer(envelope: ChannelEnvelope): Promise<string | undefined> | undefined;
  publish(message: AnsweredMessage, text: string): Promise<void>;
  reply(envelope: ChannelEnvelope, text: string): Promise<void>;
  save(): void;
  signal: AbortSignal;
}

type MessageId = Pick<ChannelEnvelope, 'chatId'> & { messageId: string | undefined };

/** What the agent has to do. Each request is handed over once, also when it comes from several sides. */
export class OpenRequests {
  private readonly host: RequestHost;
  private readonly open = new Map<string, SkivRequest>();
  private readonly order = new ConversationOrder();

  constructor(host: RequestHost) {
    this.host = host;
  }

  handOver(request: SkivRequest): void {
    const { envelope, record } = request;
    const key = requestKey(envelope);
    if (this.open.has(key)) return;
    this.open.set(key, request);
    const { starts = 0 } = record;
    if (starts >= MAX_TURN_STARTS) {
      void this.host.publish(toAnswered(envelope), GIVEN_UP);
      return;
    }
    this.order.add(laneKey(envelope), key, () => {
      const recovered = starts > 0 ? this.host.recoverAnswer(envelope) : undefined;
      if (recovered) void this.awaitRecovered(request, recovered);
      else this.begin(request);
    });
  }

  /** The agent begins with it. */
  noteStart(message: MessageId): void {
    const key = requestKey(message);
    const request = this.open.get(key);
    if (!request) return;
    const { envelope, record } = request;
    record.starts = (record.starts ?? 0) + 1;
    this.host.save();
    this.order.noteStart(laneKey(envelope), key);
  }

  /** Whether there was such a request. Then the cursor has to be saved. */
  settle(message: MessageId | ChannelEnvelope): boolean {
    const key = requestKey(message);
    const request = this.open.get(key);
    if (!request) return false;
    this.open.delete(key);
    request.settle();
    this.order.noteEnd(laneKey(request.envelope), key);
    return true;
  }

  private begin({ envelope, record, prepare }: SkivRequest): void {
    if (record.starts) envelope.metadata = [envelope.metadata, INTERRUPTION_NOTE].join('\n');
    const refuse = async () => {
      await this.host.reply(envelope, 'I can only read texts here.');
      return false;
    };
    const isRead = this.host.receive(envelope, envelope.text ? prepare : refuse);
    if (!isRead && this.settle(envelope)) this.host.save();
  }

  /** The agent of a daemon works on while this process is started anew. */
  private async awaitRecovered(
    request: SkivRequest,
    recovered: Promise<string | undefined>,
  ): Promise<void> {
    const { envelope } = request;
    this.order.noteStart(laneKey(envelope), requestKey(envelope));
    const text = (await recovered)?.trim();
    if (this.host.signal.aborted) return;
    if (text) await this.host.publish(toAnswered(envelope), text);
    else this.begin(request);
  }
}

function toAnswered(envelope: ChannelEnvelope): AnsweredMessage {
  const { messageId } = envelope;
  return { target: getTarget(envelope), ...(messageId !== undefined && { messageId }) };
}

function requestKey({ chatId, messageId }: MessageId | ChannelEnvelope): string {
  return JSON.stringify([chatId, messageId]);
}

function laneKey({ chatId, threadId, senderId }: ChannelEnvelope): string {
  return JSON.stringify([chatId, threadId, senderId]);
}

const GIVEN_UP = 'I was interrupted each time I worked on this. Please ask me again.';
