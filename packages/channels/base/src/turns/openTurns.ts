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
  private readonly onEnded: (envelope: ChannelEnvelope) => void;
  private readonly open = new Map<ChannelEnvelope, OpenTurn>();

  /** `onEnded` hears of each message that is forgotten. */
  constructor(path: string, onEnded: (envelope: ChannelEnvelope) => void = () => {}) {
    this.path = path;
    this.onEnded = onEnded;
    this.interrupted = readOpenTurns(path);
    this.untold = this.interrupted;
  }

  /** False for a message that the service had taken already before it was killed, unless it is to be recovered. */
  note(envelope: ChannelEnvelope, isRecovered = false): boolean {
    const { chatId, threadId, messageId } = envelope;
    const isKnown = (turn: OpenTurn) =>
      messageId !== undefined && turn.chatId === chatId && turn.messageId === messageId;
    if (!isRecovered && this.interrupted.some(isKnown)) return false;
    this.open.set(envelope, {
      chatId,
      ...(threadId !== undefined && { threadId }),
      ...(messageId !== undefined && { messageId }),
      state: 'waiting',
    });
    this.write();
    return true;
  }

  mark(envelopes: readonly ChannelEnvelope[], state: TurnState, prompt?: SentPrompt): void {
    for (const envelope of envelopes) {
      const turn = this.open.get(envelope);
      if (turn) Object.assign(turn, { state, ...(prompt && { prompt }) });
    }
    this.write();
  }

  forget(envelopes: readonly ChannelEnvelope[]): void {
    const ended = envelopes.filter(envelope => this.open.delete(envelope));
    if (ended.length > 0) this.write();
    for (const envelope of ended) this.onEnded(envelope);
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
