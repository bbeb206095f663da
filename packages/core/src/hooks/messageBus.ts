/*
 * Looks up the session's hook system for each request and passes the request on.
 */
import type { HookSystem } from './hookSystem.ts';
import type { HookExecutionRequest, HookExecutionResponse } from './hookTypes.ts';

interface HookedSession {
  getHookSystem(): HookSystem | undefined;
}

/** Carries a request to the session's hooks, and their one answer back. */
export class MessageBus {
  private readonly config: HookedSession;

  constructor(config: HookedSession) {
    this.config = config;
  }

  async request(message: HookExecutionRequest): Promise<HookExecutionResponse> {
    // A cancelled request rejects here, before any hook is looked for.
    message.signal?.throwIfAborted();
    const answer = await this.config.getHookSystem()?.answerRequest(message);
    // A session without a hook system answers with no success instead of throwing.
    return answer ?? { type: 'hook-execution-response', success: false };
  }
}
