const UNKNOWN = 'unknown-command';

/** A hook is named by its command. Only the program's own name leaves the machine. */
export function sanitizeHookName(hookName: string | undefined): string {
  const words = (hookName ?? '').match(WORDS) ?? [];
  const program = words.find(word => !ASSIGNMENT.test(word))?.replace(/["']/g, '') ?? '';
  // An address that a hook calls may hold its key in the path.
  if (URL.canParse(program) && program.includes('://')) return new URL(program).hostname || UNKNOWN;
  return program.split(/[/\\]/).pop() || UNKNOWN;
}

/** A quoted stretch belongs to its word, blanks included. */
const WORDS = /(?:"[^"]*"|'[^']*'|\S)+/g;

/** `API_TOKEN=abc make lint` begins with what the program finds in its environment. */
const ASSIGNMENT = /^\w+=/;
