import { ToolNames } from '../../tools/base/toolNames.ts';
import type { Content } from '../content/contentTypes.ts';
import { listToolParts } from '../content/parts.ts';

/**
 * An approved plan stands twice in a loaded history when the answer to the call repeats it. One copy
 * is enough for the model; the call keeps a pointer.
 */
export function redactApprovedPlans(history: readonly Content[]): Content[] {
  const answers = new Map<string, string>();
  for (const { functionResponse } of listToolParts(history)) {
    const output = functionResponse?.response['output'];
    const isPlanAnswer = functionResponse?.name === ToolNames.EXIT_PLAN_MODE;
    if (isPlanAnswer && functionResponse.id && typeof output === 'string') {
      answers.set(functionResponse.id, output);
    }
  }
  if (answers.size === 0) return [...history];
  return history.map(entry => {
    const isRepeated = (id: string | undefined, plan: unknown) =>
      typeof plan === 'string' &&
      plan.trim() !== '' &&
      answers.get(id ?? '')?.includes(plan.trim());
    if (
      !entry.parts?.some(({ functionCall: call }) => isRepeated(call?.id, call?.args?.['plan']))
    ) {
      return entry;
    }
    const parts = entry.parts.map(part => {
      const { functionCall: call } = part;
      if (!call || !isRepeated(call.id, call.args?.['plan'])) return part;
      return { ...part, functionCall: { ...call, args: { ...call.args, plan: APPROVED_PLAN } } };
    });
    return { ...entry, parts };
  });
}

const APPROVED_PLAN = '[approved; the text stands in the answer to this call]';
