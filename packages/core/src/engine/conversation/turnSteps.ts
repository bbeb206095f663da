/** What other rooms do at fixed moments of a conversation, such as writing down what was learned. */
import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { CompletedToolCall } from '../scheduler/toolCallRecords.ts';
import type { ConversationEnd, RunningPrompt } from './conversation.ts';

export interface TurnStep {
  name: string;
  /** When all calls of an answer have their results, before the model reads them. */
  afterCalls?(calls: readonly CompletedToolCall[], prompt: RunningPrompt): unknown;
  /** When everything that follows from a prompt has ended, in whatever way. */
  afterPrompt?(end: ConversationEnd, prompt: RunningPrompt): unknown;
}

/**
 * Adds a step to the conversation of this config; those of agents have configs of their own. Gives a
 * function that takes the step away.
 */
export function addTurnStep(config: Config, step: TurnStep): () => void {
  const steps = stepsOf.get(config) ?? new Set();
  stepsOf.set(config, steps.add(step));
  return () => void steps.delete(step);
}

/** One after the other. A step that fails stops neither the others nor the turn. */
export async function runTurnSteps(
  config: Config,
  run: (step: TurnStep) => unknown,
): Promise<void> {
  for (const step of stepsOf.get(config) ?? []) {
    try {
      await run(step);
    } catch (error) {
      logger.warn(`The step "${step.name}" failed:`, error);
    }
  }
}

const stepsOf = new WeakMap<Config, Set<TurnStep>>();
const logger = createDebugLogger('CONVERSATION');
