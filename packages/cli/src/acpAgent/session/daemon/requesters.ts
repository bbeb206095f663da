import { getInvocationContext, todoWorkChainContext } from '@tarn-code/core/runtime/asyncContexts';

/**
 * Several people may use one session through its daemon, such as its owner and the members of a chat. What
 * an agent in the background asks long after its prompt has ended is still for the sender of that prompt.
 */
export class Requesters {
  /** The daemon's prompts, by the turns that have worked for them. */
  private readonly prompts = new Map<string, string>();

  /** `earlier`: the turns whose work goes on in this one. */
  noteTurn(turnId: string, promptId: string | undefined, earlier: readonly string[]): void {
    const [requester, ...others] = promptId
      ? [promptId]
      : new Set(earlier.map(id => this.prompts.get(id)));
    if (others.length > 0) {
      // Nobody has asked for all that comes of it.
      for (const id of earlier) this.prompts.delete(id);
    } else if (requester !== undefined) {
      this.prompts.set(turnId, requester);
    }
    const [oldest] = this.prompts.keys();
    if (this.prompts.size > MAX_TURNS && oldest !== undefined) this.prompts.delete(oldest);
  }

  /** The prompt that has led to what happens now. */
  getCurrent(): string | undefined {
    const invocation = getInvocationContext();
    return invocation?.promptId ?? this.prompts.get(todoWorkChainContext.getStore() ?? '');
  }
}

const MAX_TURNS = 500;
