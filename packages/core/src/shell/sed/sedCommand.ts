import { tokeniseSegment } from '../commands/commandWrappers.ts';
import { scanDelimitedSection } from '../commands/textScans.ts';

/** One `sed -i 's/…/…/' file`. Pattern and replacement keep their escapes. */
export interface SedEditInfo {
  filePath: string;
  pattern: string;
  replacement: string;
  flags: string;
  extendedRegex: boolean;
}

/**
 * Recognises an in-place substitution in one file. Give it the result of `unwrapWholeCommand`: of a
 * line that does anything more, nothing may be left out.
 */
export function parseSedEditCommand(command: string): SedEditInfo | undefined {
  const [program, ...args] = tokeniseSegment(command) ?? [];
  if (program !== 'sed') return undefined;
  let isInPlace = false;
  let extendedRegex = false;
  const expressions: string[] = [];
  const operands: string[] = [];
  for (let index = 0; index < args.length; index++) {
    const word = args[index]!;
    if (word === '-i' || word === '--in-place') isInPlace = true;
    else if (word === '-E' || word === '-r') extendedRegex = true;
    else if (word === '-e') expressions.push(args[++index] ?? '');
    else if (word.startsWith('-')) return undefined;
    else operands.push(word);
  }
  if (expressions.length === 0) expressions.push(operands.shift() ?? '');
  const [filePath] = operands;
  if (!isInPlace || expressions.length !== 1 || operands.length !== 1 || !filePath)
    return undefined;
  const substitution = parseSubstitution(expressions[0]!);
  return substitution && { filePath, ...substitution, extendedRegex };
}

/** Only slashes are accepted as delimiters, and only what the emulation knows. */
export function parseSubstitution(
  expression: string,
): Pick<SedEditInfo, 'pattern' | 'replacement' | 'flags'> | undefined {
  if (/[\r\n]/.test(expression) || !expression.startsWith('s/')) return undefined;
  const patternEnd = scanDelimitedSection(expression, 2, '/');
  const replacementEnd = patternEnd < 0 ? -1 : scanDelimitedSection(expression, patternEnd, '/');
  if (replacementEnd < 0) return undefined;
  const pattern = expression.slice(2, patternEnd - 1);
  const replacement = expression.slice(patternEnd, replacementEnd - 1);
  const flags = expression.slice(replacementEnd);
  const isSupported = SUPPORTED_FLAGS.test(flags) && !UNSUPPORTED_ESCAPE.test(replacement);
  return pattern && isSupported ? { pattern, replacement, flags } : undefined;
}

const SUPPORTED_FLAGS = /^(?:g?(?:[1-9]\d*)?|[1-9]\d*g)$/;
/** `\n`, `\U` and others make text of their own. Pairs are read from the left. */
const UNSUPPORTED_ESCAPE = /^(?:[^\\]|\\[\\/&1-9])*\\[^\\/&1-9]/;
