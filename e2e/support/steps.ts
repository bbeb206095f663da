/** What the scripts of many models are made of. */
import type { AnswerStep } from '@tarn-code/testkit/modelServer/scriptTypes';

export const DONE: AnswerStep = { text: 'Done.' };

/** The model calls one tool. */
export function call(name: string, args: object = {}): AnswerStep {
  return { toolCalls: [{ name, arguments: args }] };
}
