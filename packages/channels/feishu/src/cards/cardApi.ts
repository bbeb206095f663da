import type { FeishuApi } from '../feishuApi.ts';
import { ID_PATTERN } from '../platform.ts';
import type { Card } from './cardBuilder.ts';

/** Cards of a chat. What is tried with one that is there already never fails, and tells whether it worked. */
export class CardApi {
  private readonly api: FeishuApi;
  private readonly log: (text: string) => void;

  constructor(api: FeishuApi, log: (text: string) => void) {
    this.api = api;
    this.log = log;
  }

  /** Gives the id of its message. Fails with a `FeishuCardDeliveryError`. */
  send(chatId: string, card: Card): Promise<string> {
    return this.api.send(chatId, 'interactive', card);
  }

  async patch(messageId: string, card: Card): Promise<boolean> {
    if (!ID_PATTERN.test(messageId)) return false;
    const body = { msg_type: 'interactive', content: JSON.stringify(card) };
    const answer = await this.api.call('PATCH', `/im/v1/messages/${messageId}`, { body });
    if (answer && !answer.ok) this.log(`updateCard failed: ${answer.detail}`);
    return answer?.ok === true;
  }

  /** For one that would stay as if the agent still worked. */
  async delete(messageId: string): Promise<boolean> {
    if (!ID_PATTERN.test(messageId)) return false;
    const path = `/im/v1/messages/${messageId}`;
    const answer = await this.api.call('DELETE', path, { timeoutMs: 10_000 });
    if (answer && !answer.ok) this.log(`deleteCard failed: msg=${messageId} ${answer.detail}`);
    return answer?.ok === true;
  }
}
