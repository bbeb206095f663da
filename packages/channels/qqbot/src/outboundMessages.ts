import { hasNeverConnected } from '@tarn-code/channel-base/connection/neverConnected';
import { QuestionHeldError } from '@tarn-code/channel-base/permissions/presentations';
import { splitReply } from '@tarn-code/channel-base/replies/splitReply';
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { boundedFetch } from '@tarn-code/core/utils/network/boundedFetch';
import type { TokenKeeper } from './accessToken.ts';
import type { ChannelState, ReplyContext } from './channelState.ts';
import {
  API_ORIGIN,
  DUPLICATE_CODE,
  MAX_REPLIES,
  MAX_TEXT_CHARS,
  MESSAGE_TYPE_TEXT,
  SANDBOX_API_ORIGIN,
} from './platform.ts';

export interface OutboundOptions {
  state: ChannelState;
  token: TokenKeeper;
  isSandbox: boolean;
  log: (text: string) => void;
}

export interface OutboundText {
  chatId: string;
  text: string;
  sourceLabel?: string | undefined;
  /** The latest message of the chat unless given. */
  answered?: ReplyContext | undefined;
}

/** Sends a text as an answer while the platform takes it as one, and later by itself. */
export class OutboundMessages {
  private readonly options: OutboundOptions;

  constructor(options: OutboundOptions) {
    this.options = options;
  }

  /** What is refused in both ways is kept for the next message of the chat. */
  async send(message: OutboundText): Promise<void> {
    const { rest } = await this.sendParts(message, MAX_REPLIES);
    if (rest) this.options.state.hold(message.chatId, rest);
  }

  /** Half a question is none, so it is asked anew when its member has written again. */
  async ask(message: OutboundText): Promise<void> {
    const { rest } = await this.sendParts(message, MAX_REPLIES);
    if (rest) throw new QuestionHeldError('QQ takes no more messages before somebody writes.');
  }

  /** The last answer to the new message is left for what it asks itself. */
  async sendHeld(chatId: string): Promise<void> {
    const { state, log } = this.options;
    for (const text of state.takeHeld(chatId)) {
      try {
        const { rest, refusal } = await this.sendParts({ chatId, text }, MAX_REPLIES - 1);
        if (refusal === undefined || refusal === UNREACHABLE) {
          if (rest) state.hold(chatId, rest);
          continue;
        }
        // In time and refused again: it is the text itself that the platform does not want.
        await this.send({ chatId, text: `QQ refused my earlier answer: ${refusal}` });
      } catch (error) {
        // The new message is answered all the same.
        log(`a text waits on: ${getErrorMessage(error)}`);
        state.hold(chatId, text);
      }
    }
  }

  /** Gives what was not taken, and why it was refused as an answer. */
  private async sendParts(
    { chatId, text, sourceLabel, answered }: OutboundText,
    maxReplies: number,
  ): Promise<{ rest?: string; refusal?: string | undefined }> {
    const label = sourceLabel ? `${sourceLabel} ` : '';
    const parts = splitReply(text, { limit: MAX_TEXT_CHARS - label.length });
    for (const [index, part] of parts.entries()) {
      const content = label + part;
      const reply = this.options.state.takeReply(chatId, answered, maxReplies);
      const refusal = reply && (await this.post(chatId, { content, ...reply }));
      if (reply && !refusal) continue;
      if (await this.postActive(chatId, content)) {
        return { rest: parts.slice(index).join('\n'), refusal };
      }
    }
    return {};
  }

  private async postActive(chatId: string, content: string): Promise<string | undefined> {
    if (this.options.state.groupActiveMsgEnabled.get(chatId) !== false) {
      return this.post(chatId, { content });
    }
    this.options.log('a group takes no messages of its own accord');
    return 'muted';
  }

  /** Gives why the platform refuses. Fails when the text may have arrived or not. */
  private async post(chatId: string, message: object): Promise<string | undefined> {
    const { state, token, isSandbox, log } = this.options;
    const kind = state.chatTypeMap.get(chatId) === 'group' ? 'groups' : 'users';
    const origin = isSandbox ? SANDBOX_API_ORIGIN : API_ORIGIN;
    // Answers have numbers, and the platform takes each number once.
    const isNumbered = 'msg_seq' in message;
    for (let attempt = 1; ; attempt++) {
      const result = await boundedFetch(`${origin}/v2/${kind}/${chatId}/messages`, {
        method: 'POST',
        headers: {
          'Content-Type': 'application/json',
          Authorization: `QQBot ${await token.get()}`,
        },
        body: JSON.stringify({ ...message, msg_type: MESSAGE_TYPE_TEXT }),
        timeoutMs: 15_000,
        maxBytes: 256 * 1024,
      });
      const isLast = attempt === ATTEMPTS;
      if (result.kind !== 'response') {
        const isUndelivered = hasNeverConnected(result.error);
        if (isLast && isUndelivered) return UNREACHABLE;
        if (isLast || !(isNumbered || isUndelivered)) throw result.error;
      } else {
        const { ok, status, body } = result;
        const answer = parseJson(body.toString('utf8'));
        if (ok || readMember(answer, 'code') === DUPLICATE_CODE) return undefined;
        const reason = readText(answer, 'message') || `HTTP ${status}`;
        const isPassing = status === 401 || status === 429 || status >= 500;
        if (isLast || !isPassing) log(`a text was refused: ${reason}`);
        if (!isPassing) return reason;
        if (isLast) return UNREACHABLE;
        if (status >= 500 && !isNumbered) throw new Error(`QQ has failed: ${reason}`);
        if (status === 401) {
          await token.renew();
          continue;
        }
      }
      await delay(attempt * 1_000).promise;
    }
  }
}

/** The platform has not said anything about the text. */
const UNREACHABLE = 'unreachable';
const ATTEMPTS = 3;
