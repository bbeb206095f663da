/**
 * Models write commands as they write them into an answer, within Markdown's signs for code. A shell takes
 * these for an order to run what the command prints.
 */
export function takeOffFence(command: string): string {
  const [, block, inline] = FENCED.exec(command) ?? [];
  return block?.trimEnd() ?? inline ?? command;
}

// "```bash\nls\n```" or "`ls`", with nothing before and behind it.
const FENCED = /^\s*(?:`{3}[\w-]*[^\S\n]*\n([^`]*)`{3}|`([^`\n]+)`)\s*$/;
