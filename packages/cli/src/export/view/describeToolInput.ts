import type { ToolInput } from '../document/documentTypes.ts';

/** The same words on the page and in Markdown: what the title has not said. Runs in the page, too. */
export function describeToolInput(input: ToolInput, title: string): string[] {
  switch (input.kind) {
    case 'command': {
      const { command, cwd } = input;
      const place = cwd === undefined ? [] : [`in ${cwd}:`];
      const isSaid = title.includes(command) && !command.includes('\n');
      return isSaid && cwd === undefined ? [] : [...place, `$ ${command}`];
    }
    case 'file_read':
      return [];
    case 'web_fetch':
      return title.includes(input.url) ? [] : [input.url];
    case 'subagent_delegation':
      return [input.task];
    case 'ask_user_question':
      return input.questions.flatMap(({ question, options }) => [
        question,
        ...options.map(({ label, description }) =>
          description ? `- ${label}: ${description}` : `- ${label}`,
        ),
      ]);
  }
}
