import type { ToolInput } from '../document/documentTypes.ts';

/** The same words on the page and in Markdown. Runs in the page, too. */
export function describeToolInput(input: ToolInput): string[] {
  switch (input.kind) {
    case 'command':
      return [`$ ${input.command}`];
    case 'file_read': {
      const { offset, limit } = input.range;
      const from = offset === undefined ? [] : [`from line ${offset + 1}`];
      const count = limit === undefined ? [] : [`${limit} lines`];
      return [`${input.path}: ${[...from, ...count].join(', ')}`];
    }
    case 'web_fetch':
      return [input.url];
    case 'subagent_delegation':
      return [...(input.agentName ? [`To ${input.agentName}:`] : []), input.task];
    case 'ask_user_question':
      return input.questions.flatMap(({ question, options }) => [
        question,
        ...options.map(({ label, description }) =>
          description ? `- ${label}: ${description}` : `- ${label}`,
        ),
      ]);
  }
}
