interface PromptCall {
  /** Of the daemon that has sent it. */
  promptId: string | undefined;
  /** Missing while it waits for its turn. */
  startedAt?: number;
}

/** The prompts that a client has sent and not got an answer to, those that wait included. */
export class PromptCalls {
  private readonly calls = new Map<AbortController, PromptCall>();

  add(controller: AbortController, promptId: string | undefined): void {
    this.calls.set(controller, { promptId });
  }

  noteStart(controller: AbortController): void {
    const call = this.calls.get(controller);
    if (call) call.startedAt = Date.now();
  }

  delete(controller: AbortController): void {
    this.calls.delete(controller);
  }

  /** All of them if none is named. Whether there was any. */
  abort(promptId?: string): boolean {
    const meant = [...this.calls].filter(([, call]) => !promptId || call.promptId === promptId);
    for (const [controller] of meant) controller.abort();
    return meant.length > 0;
  }

  /** The user has said more than the agent has begun to work on. */
  hasWaiting(): boolean {
    return [...this.calls.values()].some(({ startedAt }) => startedAt === undefined);
  }

  find(promptId?: string): object | undefined {
    const calls = [...this.calls.values()];
    const call = calls.find(each => !promptId || each.promptId === promptId);
    if (!call) return undefined;
    const { startedAt } = call;
    return {
      ...(call.promptId !== undefined && { promptId: call.promptId }),
      state: startedAt === undefined ? 'queued' : 'running',
      ...(startedAt !== undefined && { startedAt }),
    };
  }
}
