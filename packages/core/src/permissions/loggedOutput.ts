import { readSimpleCommands, type SimpleCommand } from '../shell/commands/commandSplitting.ts';

/**
 * `npm test 2>&1 | tee a.log` puts the same into the file as `npm test 2>&1 > a.log`, and is judged like it: who
 * allowed the tests did not mean to be asked about their log.
 */
export function writeTeeAsRedirection(line: string): string {
  if (!line.includes('tee')) return line;
  const commands = readSimpleCommands(line) ?? [];
  let written = line;
  for (const [index, { end, words, redirects }] of [...commands.entries()].reverse()) {
    const [, option = '', file] = TEE.exec(words.join(' ')) ?? [];
    const source = file && redirects.length === 0 && findSource(line, commands, index);
    if (!source) continue;
    const redirection = ` ${option ? '>>' : '>'} ${file}`;
    const between = written.slice(source.end, commands[index - 1]!.end);
    written = `${written.slice(0, source.end)}${redirection}${between}${written.slice(end)}`;
  }
  return written;
}

const TEE = /^tee( -a| --append)? ([\w./][\w./-]*)$/;

/** Nothing behind a group: of `(a; b) | tee c`, the file gets more than what `b` says. */
function findSource(
  line: string,
  commands: readonly SimpleCommand[],
  index: number,
): SimpleCommand | undefined {
  const before = commands[index - 1];
  const isPiped = before && /^\s*\|&?\s*$/.test(line.slice(before.end, commands[index]!.start));
  if (!isPiped) return undefined;
  const isFilter = before.redirects.length === 0 && FILTER.test(before.words.join(' '));
  return isFilter ? findSource(line, commands, index - 1) : before;
}

/** It only leaves lines out, and reads no other file. */
const FILTER =
  /^(?:grep(?: -[EFPchinoqsvwx]+)* (?:'[^']*'|"[^"$`]*"|\w[\w.|-]*)|(?:head|tail)(?: -(?:n ?)?\d+)?)$/;
