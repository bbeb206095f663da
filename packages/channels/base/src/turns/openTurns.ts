import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import { readJsonFile, writeJsonFile } from '../state/jsonFile.ts';

export interface OpenTurn {
  chatId: string;
  threadId?: string;
  messageId?: string;
  state: TurnState;
  /** What the agent works on, where it can be asked for the answer later. */
  prompt?: SentPrompt;
}

export interface SentPrompt {
  sessionId: string;
  promptId: string;
}

/** "waiting": the agent hasn't seen the message. "answering": the answer may have arrived. */
const TURN_STATES = ['waiting', 'working', 'answering'] as const;
export type TurnState = (typeof TURN_STATES)[number];

/**
 * The messages that were taken and are not answered yet, on the disk. A service that was killed tells their
 * chats: to do half-done work again could harm, and silence is no answer.
 */
export class OpenTurns {
  /** Those of an earlier service that did not come to its end. */
  readonly interrupted: readonly OpenTurn[];
  /** The same, as long as their chats were not told. */
  private untold: readonly OpenTurn[];
  private readonly path: string;
  private readonly onForget: (envelope: ChannelEnvelope) => void;
  private readonly open = new Map<ChannelEnvelope, OpenTurn>();

  constructor(path: string, onForget: (envelope: ChannelEnvelope) => void = () => {}) {
    this.path = path;
    this.onForget = onForget;
    this.interrupted = readOpenTurns(path);
    this.untold = this.interrupted;
  }

  /** What had become of the message, if the service had taken it already before it was killed. */
  findInterrupted({ chatId, messageId }: ChannelEnvelope): OpenTurn | undefined {
    if (messageId === undefined) return undefined;
    return this.interrupted.find(turn => turn.chatId === chatId && turn.messageId === messageId);
  }

  note(envelope: ChannelEnvelope): void {
    const { chatId, threadId, messageId } = envelope;
    this.open.set(envelope, {
      chatId,
      ...(threadId !== undefined && { threadId }),
      ...(messageId !== undefined && { messageId }),
      state: 'waiting',
    });
    this.write();
  }

  mark(envelopes: readonly ChannelEnvelope[], state: TurnState, prompt?: SentPrompt): void {
    for (const envelope of envelopes) {
      const turn = this.open.get(envelope);
      if (turn) Object.assign(turn, { state, ...(prompt && { prompt }) });
    }
    this.write();
  }

  forget(envelopes: readonly ChannelEnvelope[]): void {
    const known = envelopes.filter(envelope => this.open.delete(envelope));
    if (known.length > 0) this.write();
    for (const envelope of known) this.onForget(envelope);
  }

  forgetInterrupted(turns: readonly OpenTurn[] = this.untold): void {
    if (turns.length === 0) return;
    this.untold = this.untold.filter(turn => !turns.includes(turn));
    this.write();
  }

  private write(): void {
    try {
      writeJsonFile(this.path, [...this.untold, ...this.open.values()]);
    } catch (error) {
      writeStderrLineSafe(`[Channel] open messages are not saved: ${getErrorMessage(error)}`);
    }
  }
}

function readOpenTurns(path: string): OpenTurn[] {
  try {
    const stored = readJsonFile(path);
    return Array.isArray(stored) ? stored.filter(isOpenTurn) : [];
  } catch {
    return [];
  }
}

function isOpenTurn(value: unknown): value is OpenTurn {
  return (
    isRecord(value) &&
    typeof value['chatId'] === 'string' &&
    ['string', 'undefined'].includes(typeof value['threadId']) &&
    ['string', 'undefined'].includes(typeof value['messageId']) &&
    TURN_STATES.some(state => state === value['state']) &&
    (value['prompt'] === undefined || isSentPrompt(value['prompt']))
  );
}

function isSentPrompt(value: unknown): value is SentPrompt {
  return (
    isRecord(value) &&
    typeof value['sessionId'] === 'string' &&
    typeof value['promptId'] === 'string'
  );
}
