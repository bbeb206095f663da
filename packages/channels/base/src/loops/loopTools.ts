import type { SessionTarget } from '../routing/sessionTarget.ts';
import { formatLoopListLine, type LoopController, type LoopInput } from './loopController.ts';

export interface LoopToolsOptions {
  controller: LoopController;
  /** For whom the agent works in a session. Fails when that member may have no loops. */
  findLoopTarget: (sessionId: string) => SessionTarget;
}

/** What the agent can do with the loops of the chat in which it is. Fails with a sentence for the model. */
export class LoopTools {
  private readonly options: LoopToolsOptions;

  constructor(options: LoopToolsOptions) {
    this.options = options;
  }

  async create(sessionId: string, input: LoopInput): Promise<string> {
    const { controller, findLoopTarget } = this.options;
    return controller.create(findLoopTarget(sessionId), input);
  }

  list(sessionId: string): string {
    const { controller, findLoopTarget } = this.options;
    const loops = controller.list(findLoopTarget(sessionId));
    return loops.map(formatLoopListLine).join('\n') || 'No loops.';
  }

  async cancel(sessionId: string, id: string): Promise<string> {
    const { controller, findLoopTarget } = this.options;
    return controller.cancel(findLoopTarget(sessionId), id);
  }
}
