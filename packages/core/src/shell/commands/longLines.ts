import { groupIntoCommands } from './commandSplitting.ts';
import { readShellText, readWordPieces } from './shellTokens.ts';

/**
 * Whether a line has more commands than anybody reads before he allows them. To judge them one by one and together
 * would take seconds, so nothing is said of such a line but that it may do anything. The text of a script or a file
 * in it does not count.
 */
export function isTooLongToJudge(line: string): boolean {
  if (line.length < MAX_COMMANDS * 2) return false;
  if (line !== last.line) last = { line, isTooLong: countPieces(line, 0) > MAX_COMMANDS };
  return last.isTooLong;
}

const MAX_COMMANDS = 200;
/** Many words of one command count as well. */
const WORDS_PER_COMMAND = 20;

/** The same line is asked about many times in a row. */
let last = { line: '', isTooLong: false };

function countPieces(line: string, depth: number): number {
  if (depth > MAX_DEPTH) return Number.POSITIVE_INFINITY;
  const { tokens, substitutions } = readShellText(line);
  let count = Math.max(groupIntoCommands(tokens).length, tokens.length / WORDS_PER_COMMAND);
  for (const { kind, text } of tokens) {
    if (kind === 'word') count = Math.max(count, countSigns(text));
  }
  for (const { line: inner } of substitutions) {
    if (count > MAX_COMMANDS) break;
    count += countPieces(inner, depth + 1);
  }
  return count;
}

/** A word of thousands of bare signs takes as long as many commands. Quoted text is one piece. */
function countSigns(word: string): number {
  return word.length < SIGNS_PER_COMMAND ? 0 : readWordPieces(word).length / SIGNS_PER_COMMAND;
}

const SIGNS_PER_COMMAND = 50;
const MAX_DEPTH = 8;
