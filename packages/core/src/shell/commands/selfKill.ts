/** Finds commands that would end this very process, and the work of the session with it. */

import { basename } from 'node:path';
import { runInTime } from '../../utils/async/runInTime.ts';
import { ANY, matchesPieces } from '../../utils/text/wildcards.ts';
import { UNKNOWN_TEXT } from '../lines/lineWords.ts';
import { readStartedPrograms, type StartedProgram } from '../lines/startedPrograms.ts';
import { commandArguments, isOptionToken, takesNextWord } from './commandWrappers.ts';

export const SELF_KILL =
  'This command would end the very program that runs it, and your work with it. Name the process you mean by its id.';

/**
 * Each program that the line starts is judged by its own rules, and one that may hit this process
 * or its parent is enough.
 */
export function detectSelfKillCommand(command: string): boolean {
  // Even `pgrep` matters only when a `kill` uses what it prints, so the line need not be taken
  // apart without that text.
  if (!/kill/i.test(command)) return false;
  // The shell that runs the command is our child.
  const known = new Map([['PPID', [String(process.pid)]]]);
  const programs = readStartedPrograms(command, '.', known);
  return programs.some(({ name, words }, index) => {
    switch (name) {
      case 'taskkill':
        return taskkillTargetsSelf(words);
      case 'killall':
        return killallTargetsSelf(words);
      case 'pkill':
        return pkillTargetsSelf(words);
      case 'kill':
        return killTargetsSelf(words);
      case 'pgrep':
        // A list of ids ends nothing by itself, so a `kill` with an unknown argument must come
        // later among the programs.
        return pkillTargetsSelf(words) && programs.slice(index + 1).some(killsWhatItReads);
      default:
        return false;
    }
  });
}

/** As in `pgrep x | xargs kill` and `kill $(pgrep x)`. */
function killsWhatItReads({ name, words }: StartedProgram): boolean {
  return name === 'kill' && words.includes(UNKNOWN_TEXT);
}

function taskkillTargetsSelf(words: readonly string[]): boolean {
  return words.some((word, index) => {
    // Takes `/IM node.exe` as well as `/im:node.exe`; in the first, `attached` is undefined and
    // the next word is the value.
    const [, option, attached] = /^[/-](im|fi|pid)(?::(.*))?$/is.exec(word) ?? [];
    if (index === 0 || !option) return false;
    const value = attached ?? words[index + 1] ?? '';
    if (option.toLowerCase() === 'pid') return isOwnProcessId(value);
    // A filter such as `imagename eq node*` gives `node*`; one on anything else gives undefined
    // and matches nothing.
    const image = option.toLowerCase() === 'im' ? value : IMAGE_FILTER.exec(value)?.[1];
    return image !== undefined && matchesImage(image.trim());
  });
}

const IMAGE_FILTER = /^\s*imagename\s+eq\s+(.+)/i;

/** `*` stands for any text, and letter case does not count. */
function matchesImage(image: string): boolean {
  // The group in the pattern keeps the stars: `node*` becomes `node`, `ANY` and an empty piece.
  const pieces = image
    .toLowerCase()
    .split(/(\*)/)
    .map(piece => (piece === '*' ? ANY : piece));
  return getOwnNames()
    .flatMap(name => [name, `${name}.exe`])
    .some(name => matchesPieces(pieces, name.toLowerCase()));
}

function killallTargetsSelf(words: readonly string[]): boolean {
  const names = commandArguments(words, KILLALL_OPTIONS_WITH_VALUE);
  const usesPattern = words.some(word => /^(?:-[a-zA-Z]*r|--regexp)$/.test(word));
  // Without a pattern the whole name must agree, letter case included, and `/usr/bin/node` counts
  // as `node`.
  return names.some(name =>
    usesPattern ? matchesAny(name, getOwnNames()) : getOwnNames().includes(basename(name)),
  );
}

const KILLALL_OPTIONS_WITH_VALUE: ReadonlySet<string> = new Set(
  '-s -u -y -o -n -Z --signal --user --younger-than --older-than --ns --context'.split(' '),
);

/** `pgrep` chooses its processes in the same way. */
function pkillTargetsSelf(words: readonly string[]): boolean {
  const patterns: string[] = [];
  let matchesFullLine = false;
  let matchesWhole = false;
  for (let index = 1; index < words.length; index++) {
    const word = words[index]!;
    if (word === '--') {
      patterns.push(...words.slice(index + 1));
      break;
    }
    if (!isOptionToken(word)) {
      patterns.push(word);
      continue;
    }
    if (SIGNAL_NAME.test(word)) continue;
    // Short options may be joined: `-xf` sets both flags.
    if (word === '--full' || /^-(?=[a-z]*$).*f/.test(word)) matchesFullLine = true;
    if (word === '--exact' || /^-(?=[a-z]*$).*x/.test(word)) matchesWhole = true;
    // In `-u root node`, `root` must not be taken for a pattern.
    if (takesNextWord(word, PKILL_OPTIONS_WITH_VALUE)) index++;
  }
  const texts = matchesFullLine ? [getOwnCommandLine()] : getOwnNames();
  // The group keeps alternatives together: `^a|b$` would anchor each of them at one end only.
  return patterns.some(pattern => matchesAny(matchesWhole ? `^(?:${pattern})$` : pattern, texts));
}

/**
 * Needs a number or at least three capitals, so `-U` and `-G` remain options with a value.
 */
const SIGNAL_NAME = /^-(?:\d+|[A-Z][A-Z]{2,}\d*)$/;
const PKILL_OPTIONS_WITH_VALUE: ReadonlySet<string> = new Set(
  (
    '-d -F -g -G -P -q -r -s -t -u -U --signal --delimiter --pidfile --pgroup --group --parent ' +
    '--queue --runstates --session --terminal --euid --uid --ns --nslist --cgroup --env'
  ).split(' '),
);

function killTargetsSelf(words: readonly string[]): boolean {
  // A lone `-1` is a signal without a process; behind another word it means every process.
  const targets = words.slice(1).filter((word, index) => !isOptionToken(word) || index > 0);
  // In `kill -9 -1` the filter drops `-9` and keeps `-1`, while `kill -1 50` leaves just `50`. A
  // dash before an id means its process group, so it is removed before the comparison.
  return targets.some(word => word === '-1' || isOwnProcessId(word.replace(/^-/, '')));
}

function isOwnProcessId(id: string): boolean {
  return id === String(process.pid) || id === String(process.ppid);
}

/** What the system calls this process: its title, or the name of the runtime. */
function getOwnNames(): string[] {
  const runtime = basename(process.execPath).replace(/\.exe$/i, '');
  const title = basename(process.title.split(' ')[0] ?? '');
  // An empty title is dropped, and a title equal to the runtime's name counts once.
  return [...new Set([runtime, title, 'tarn'].filter(Boolean))];
}

function getOwnCommandLine(): string {
  // Node keeps its own options in `execArgv`, not in `argv`, and `argv[0]` would repeat the
  // program.
  return [process.execPath, ...process.execArgv, ...process.argv.slice(1)].join(' ');
}

/** As `pkill` does it; a pattern that we can't read matches only as text. */
function matchesAny(pattern: string, texts: readonly string[]): boolean {
  try {
    const expression = new RegExp(pattern);
    return runInTime(() => texts.some(text => expression.test(text)), MAX_MATCHING_MS);
  } catch {
    return texts.some(text => text.includes(pattern));
  }
}

/**
 * Nested repetition such as `(a+)+$` can backtrack almost without end on a long command line.
 */
const MAX_MATCHING_MS = 200;
