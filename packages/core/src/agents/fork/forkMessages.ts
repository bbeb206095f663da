import type { Content, Part } from '../../engine/content/contentTypes.ts';

/** Never changes: the provider finds the beginning of all forks of one answer again. */
const PLACEHOLDER = 'Other agents do this. You are one of them: your task follows.';

/**
 * How a fork begins: the answer that has asked for it, without the tasks of the others, and the task.
 * Nothing when that answer has asked for no tools.
 */
export function buildForkedMessages(
  directive: string,
  assistantMessage: Content,
  allowedTools: readonly string[] | undefined,
  promptHint: string | undefined,
): [Content, Content] | [] {
  const { role, parts = [] } = assistantMessage;
  if (!parts.some(part => part.functionCall)) return [];
  const blanked = parts.map(part =>
    part.functionCall ? { ...part, functionCall: { ...part.functionCall, args: {} } } : part,
  );
  const text = describeForkTask(directive, allowedTools, promptHint);
  return [
    { role, parts: blanked },
    {
      role: 'user',
      parts: [...buildFunctionResponseParts(assistantMessage, PLACEHOLDER), { text }],
    },
  ];
}

export function describeForkTask(
  directive: string,
  allowedTools?: readonly string[],
  promptHint?: string,
): string {
  return [
    'You are a fork of the agent above: you know all that it knows, and work on one task by yourself. Do not go on with its other work, and start no agents. Your last answer is its result, for the agent that has started you.',
    allowedTools && `You may use only these tools: ${allowedTools.join(', ') || 'none'}.`,
    promptHint?.trim(),
    `Your task:\n${directive}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

export function buildFunctionResponseParts({ parts = [] }: Content, output: string): Part[] {
  return parts.flatMap(({ functionCall }) => {
    if (!functionCall) return [];
    const { id, name = 'unknown' } = functionCall;
    return { functionResponse: { ...(id !== undefined && { id }), name, response: { output } } };
  });
}
