import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { ToolErrorType } from '@tarn-code/core/tools/base/toolTypes';

interface CallOutcome {
  request: { name: string };
  response: { errorType?: string | undefined; error?: Error | undefined };
}

/**
 * Ends a turn in which the model calls one tool wrongly over and over, in ever new ways. Nobody may be
 * watching. All other circles are the conversation's own business.
 */
export class ToolLoopGuard {
  /** Why the turn was ended. */
  note: string | undefined;
  private readonly config: Pick<Config, 'getLlmClient'>;
  /** For each tool, how many answers in a row had nothing but wrong calls of it. */
  private readonly wrongAnswers = new Map<string, number>();

  constructor(config: Pick<Config, 'getLlmClient'>) {
    this.config = config;
  }

  /** Takes the results of each answer's calls. */
  readonly isStuck = (calls: readonly CallOutcome[]): boolean => {
    for (const name of new Set(calls.map(({ request }) => request.name))) {
      const own = calls.filter(({ request }) => request.name === name);
      // In a long turn a few mistakes are no sign of anything, as long as other calls work.
      const isWrong = own.every(isInvalid);
      const count = isWrong ? (this.wrongAnswers.get(name) ?? 0) + 1 : 0;
      this.wrongAnswers.set(name, count);
      if (count >= WRONG_ANSWERS_BEFORE_END && !this.note) {
        this.stop(name, own.at(-1)?.response.error?.message ?? '');
      }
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

function isInvalid({ response }: CallOutcome): boolean {
  return response.errorType === ToolErrorType.INVALID_TOOL_PARAMS;
}

const WRONG_ANSWERS_BEFORE_END = 5;
const logger = createDebugLogger('ACP');
