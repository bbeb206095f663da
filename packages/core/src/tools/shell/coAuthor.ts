/** Names the agent in the commits and pull requests that it makes. */

import {
  findAttributableCommitSegment,
  findGhPrCreateSegment,
} from '../../attribution/shellGitCommands.ts';
import type { GitCoAuthor } from '../../config/normalisers.ts';
import { scanShellTokens } from '../../shell/commands/shellTokens.ts';
import { findUnquotedCommentStart, pickOuterLastMatch } from '../../shell/commands/textScans.ts';
import type { TextRange } from '../../shell/lines/startedPrograms.ts';

export const CO_AUTHOR_TRAILER = 'Co-authored-by: Tarn Code <noreply@tarn-code.invalid>';
const PULL_REQUEST_LINE = 'Written with Tarn Code';

/** The command line as it is to be judged, shown and run. */
export function addCoAuthor(
  command: string,
  { commit, pr }: GitCoAuthor,
  directory?: string,
): string {
  if (!/\b(?:git|gh)\b/.test(command)) return command;
  const changed = commit
    ? changeCommit(command, findAttributableCommitSegment(command, directory))
    : command;
  return pr
    ? changeText(changed, findGhPrCreateSegment(changed), BODY_OPTION, addLastLine)
    : changed;
}

function changeCommit(command: string, range: TextRange | null): string {
  if (!range) return command;
  const before = command.slice(0, range.start);
  const rest = command.slice(range.start);
  for (const pattern of HERE_DOCUMENTS) {
    const document = pattern.exec(rest);
    if (!document?.at(-1) || document.index >= range.end - range.start) continue;
    const [found, start = '', , , text = '', end = ''] = document;
    const changed = start + addTrailer(text, true) + end;
    return (
      before + rest.slice(0, document.index) + changed + rest.slice(document.index + found.length)
    );
  }
  return changeText(command, range, MESSAGE_OPTION, addTrailer);
}

/** The two ways in which long messages are given: `-m "$(cat <<'EOF' …)"` and `-F - <<'EOF' …`. One may have no end. */
const HERE_DOCUMENTS: readonly RegExp[] = [
  /((?<=\s)(?:-[a-zA-Z]*m\s*|--message(?:=|\s+))"\$\(cat\s*<<-?\s*(['"]?)(\w+)\2[ \t]*\n)([\s\S]*?)(\n[ \t]*\3\s*\)"|$)/,
  /((?<=\s)(?:-F\s*-|--file(?:=|\s+)-)[ \t]*<<-?\s*(['"]?)(\w+)\2[ \t]*\n)([\s\S]*?)(\n[ \t]*\3(?=\s|$)|$)/,
];

const MESSAGE_OPTION = '(?:-[a-zA-Z]*m\\s*|--message(?:=|\\s+))';
const BODY_OPTION = '(?:-b\\s*|--body(?:=|\\s+))';

/** Changes the last text that the option gives, when nothing in it has to be worked out. */
function changeText(
  command: string,
  range: TextRange | null,
  option: string,
  change: (text: string, isFirst: boolean) => string,
): string {
  if (!range) return command;
  const whole = command.slice(range.start, range.end);
  const comment = findUnquotedCommentStart(whole);
  const segment = comment < 0 ? whole : whole.slice(0, comment);
  const all = (quoted: string) => [
    ...segment.matchAll(new RegExp(`(?<=\\s)(${option})${quoted}`, 'g')),
  ];
  const inDoubleQuotes = all('"((?:[^"\\\\]|\\\\.)*)"');
  const inSingleQuotes = all("'([^']*)'");
  const { match, isDoubleQuoted } = pickOuterLastMatch(
    inDoubleQuotes.at(-1),
    inSingleQuotes.at(-1),
  );
  if (!match) return command;
  const [found, given = '', text = ''] = match;
  const end = match.index + found.length;
  // Part of a longer word, or a text inside of another one.
  if (!scanShellTokens(segment)?.some(token => token.kind === 'word' && token.end === end)) {
    return command;
  }
  if (isDoubleQuoted && /[$`]/.test(text)) return command;
  const isFirst = inDoubleQuotes.length + inSingleQuotes.length === 1;
  const changed = change(text, isFirst);
  if (changed === text) return command;
  const quote = isDoubleQuoted ? '"' : "'";
  const before = command.slice(0, range.start + match.index) + given;
  return `${before}${quote}${changed}${quote}${command.slice(range.start + end)}`;
}

/** Git knows trailers by standing together at the end. */
function addTrailer(message: string, isFirst: boolean): string {
  if (message.includes(CO_AUTHOR_TRAILER)) return message;
  const text = message.trimEnd();
  const paragraphs = text.split(/\n\s*\n/);
  const last = paragraphs.at(-1) ?? '';
  const isSubject = isFirst && paragraphs.length === 1;
  const hasTrailers =
    !isSubject && last.split('\n').every(line => /^[A-Za-z][\w-]*: \S/.test(line));
  return `${text}${hasTrailers ? '\n' : '\n\n'}${CO_AUTHOR_TRAILER}`;
}

function addLastLine(body: string): string {
  if (body.includes(PULL_REQUEST_LINE)) return body;
  const text = body.trimEnd();
  return text === '' ? PULL_REQUEST_LINE : `${text}\n\n${PULL_REQUEST_LINE}`;
}
