import { readShellText } from '@tarn-code/core/shell/commands/shellTokens';
import type { ShellConfiguration } from '@tarn-code/core/shell/execution/shellConfiguration';
import { quoteForShell } from '@tarn-code/core/utils/process/processRunner';

/**
 * Puts what the user has typed into a command, as one word that the shell takes for nothing but text.
 * Fails where no quotes could achieve that.
 */
export function insertArguments(
  command: string,
  placeholder: string,
  args: string,
  shell: ShellConfiguration['shell'],
): string {
  let result = '';
  let position = 0;
  for (;;) {
    const start = command.indexOf(placeholder, position);
    if (start < 0) return result + command.slice(position);
    const text = args ? QUOTES[shell](command, start, args) : '';
    if (text === undefined) {
      throw new Error(
        `The command "${command}" was not run: these arguments can not be put there safely. ${placeholder} has to stand where the shell reads a word.`,
      );
    }
    result += command.slice(position, start) + text;
    position = start + placeholder.length;
  }
}

type Quote = (command: string, start: number, text: string) => string | undefined;

const QUOTES: Readonly<Record<ShellConfiguration['shell'], Quote>> = {
  bash(command, start, text) {
    const quote = findOpenQuote(command, start);
    // An open quote is closed first and opened again behind the text.
    return quote === undefined ? undefined : quote + quoteForShell(text) + quote;
  },
  // In its quotes, variables are still replaced.
  cmd(command, start, text) {
    if (/["%!\r\n]/.test(text)) return undefined;
    return isInsideQuotes(command, start) ? text : `"${text}"`;
  },
  // Typographic quotes end a text, too.
  powershell(command, start, text) {
    if (isInsideQuotes(command, start)) return undefined;
    return `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`;
  },
};

/** Empty between quotes. Nothing where quotes mean something else, as in a here-document or a sum. */
function findOpenQuote(line: string, position: number): string | undefined {
  const { tokens, substitutions } = readShellText(line);
  const inner = substitutions.find(
    ({ start, line: { length } }) => start <= position && position < start + length,
  );
  if (inner) {
    // In backquotes another level of escapes would be needed.
    const isAsWritten = line.startsWith(inner.line, inner.start) && line[inner.start - 1] === '(';
    return isAsWritten ? findOpenQuote(inner.line, position - inner.start) : undefined;
  }
  const word = tokens.find(({ start, end }) => start <= position && position < end);
  if (word?.kind !== 'word' || word.text.startsWith('((')) return undefined;
  const before = line.slice(0, position);
  return ['', '"', "'"].find(quote => readShellText(before + quote).isComplete);
}

function isInsideQuotes(command: string, position: number): boolean {
  return command.slice(0, position).split('"').length % 2 === 0;
}
