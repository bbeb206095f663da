import type { Config } from '@tarn-code/core/config/config';
import type { CompletedToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { ToolErrorType } from '@tarn-code/core/tools/base/toolTypes';

/**
 * Ends a turn in which the model calls one tool wrongly over and over, in ever new ways. Nobody may be
 * watching. All other circles are the conversation's own business.
 */
export class ToolLoopGuard {
  /** Why the turn was ended. */
  note: string | undefined;
  private readonly config: Pick<Config, 'getLlmClient'>;
  private readonly invalidCalls = new Map<string, number>();

  constructor(config: Pick<Config, 'getLlmClient'>) {
    this.config = config;
  }

  /** Takes the results of each answer's calls. */
  readonly isStuck = (calls: readonly CompletedToolCall[]): boolean => {
    for (const { request, response } of calls) {
      if (this.note || response.errorType !== ToolErrorType.INVALID_TOOL_PARAMS) continue;
      const count = (this.invalidCalls.get(request.name) ?? 0) + 1;
      this.invalidCalls.set(request.name, count);
      if (count >= INVALID_CALLS_BEFORE_END) this.stop(request.name, response.error?.message ?? '');
    }
    return this.note !== undefined;
  };

  private stop(toolName: string, message: string): void {
    logger.warn(
      `Stopping ACP turn after repeated tool parameter errors from ${toolName}: ${message}`,
    );
    this.config.getLlmClient()?.loopDetector.report('invalid_tool_params_stagnation');
    this.note = `The turn was stopped, because the model can't call ${toolName} correctly: ${message}`;
  }
}

const INVALID_CALLS_BEFORE_END = 10;
const logger = createDebugLogger('ACP');
