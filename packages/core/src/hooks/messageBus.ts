import type { Config } from '../config/config.ts';
import type { HookExecutionRequest, HookExecutionResponse } from './hookTypes.ts';

/** Carries a request to whoever runs the session's hooks, and the one answer back. */
export class MessageBus {
  private readonly config: Pick<Config, 'getHookSystem'>;

  constructor(config: Pick<Config, 'getHookSystem'>) {
    this.config = config;
  }

  async request(message: HookExecutionRequest): Promise<HookExecutionResponse> {
    message.signal?.throwIfAborted();
    const answer = await this.config.getHookSystem()?.answerRequest(message);
    return answer ?? { type: 'hook-execution-response', success: false };
  }
}
