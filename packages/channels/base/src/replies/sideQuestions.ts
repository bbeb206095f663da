import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ChannelBridge } from '../bridge/channelBridge.ts';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import type { SessionTarget } from '../routing/sessionTarget.ts';

export interface SideQuestionHost {
  getBridge(): Pick<ChannelBridge, 'btw'>;
  /** The record itself: another one means that the session belongs to another conversation. */
  getSessionTarget(sessionId: string): SessionTarget | undefined;
  /** Sends words of the model. */
  answer(envelope: ChannelEnvelope, text: string): Promise<void>;
  log(text: string): void;
}

interface BtwRequest {
  id: number;
  bridge: Pick<ChannelBridge, 'btw'>;
  controller: AbortController;
  target: SessionTarget | undefined;
}

/** Questions that are answered while the work goes on. Of each session only the last one counts. */
export class SideQuestions {
  private readonly host: SideQuestionHost;
  private readonly active = new Map<string, BtwRequest>();
  private count = 0;

  constructor(host: SideQuestionHost) {
    this.host = host;
  }

  async ask(sessionId: string, envelope: ChannelEnvelope, question: string): Promise<void> {
    const { host } = this;
    this.cancel(sessionId);
    const request: BtwRequest = {
      id: ++this.count,
      bridge: host.getBridge(),
      controller: new AbortController(),
      target: host.getSessionTarget(sessionId),
    };
    this.active.set(sessionId, request);
    const name = `BTW #${request.id}`;
    const failure = `${name} failed. Please try again.`;
    try {
      const text = await this.fetchAnswer(sessionId, question, request).then(
        answer => `${name}\n\n${answer}`,
        error => {
          const isWanted = !request.controller.signal.aborted;
          if (isWanted)
            host.log(`BTW request failed for session ${sessionId}: ${getErrorMessage(error)}`);
          return failure;
        },
      );
      if (!this.isCurrent(sessionId, request)) return;
      await host.answer(envelope, text).catch(async error => {
        await host.answer(envelope, failure).catch(() => {});
        throw error;
      });
    } finally {
      if (this.active.get(sessionId) === request) this.active.delete(sessionId);
    }
  }

  cancel(sessionId: string): void {
    this.active.get(sessionId)?.controller.abort();
    this.active.delete(sessionId);
  }

  cancelAll(): void {
    for (const sessionId of [...this.active.keys()]) this.cancel(sessionId);
  }

  private async fetchAnswer(
    sessionId: string,
    question: string,
    { bridge, controller }: BtwRequest,
  ): Promise<string> {
    const found = await bridge.btw(sessionId, question, controller.signal);
    if (found.sessionId !== sessionId) {
      throw new Error('BTW response session did not match the request');
    }
    return found.answer?.trim() || 'No answer is available from the current conversation context.';
  }

  private isCurrent(sessionId: string, request: BtwRequest): boolean {
    return (
      !request.controller.signal.aborted &&
      this.active.get(sessionId) === request &&
      this.host.getBridge() === request.bridge &&
      this.host.getSessionTarget(sessionId) === request.target
    );
  }
}
