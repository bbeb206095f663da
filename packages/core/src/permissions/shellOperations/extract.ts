/*
 * Turns a command line into a list of file and host operations by following its text step by step.
 * `extractFromLine` handles a line and `extractFromWords` a single command, and they call each
 * other for substitutions, wrappers such as `bash -c` and commands started by `find`, with a depth
 * that is raised on the way down and ends the recursion. A `Place` carries what is known at a
 * point: the possible folders, the names listed so far and what `git` may have stored. Two markers
 * stand in for words that the text doesn't give: `LISTED_NAME` for a name from a known listing,
 * `UNKNOWN_TEXT` for anything else.
 */
import { isDeepStrictEqual } from 'node:util';
import {
  groupIntoCommands,
  isEnvAssignmentToken,
  readSimpleCommands,
  type SimpleCommand,
} from '../../shell/commands/commandSplitting.ts';
import { normalizeExecutableName } from '../../shell/commands/commandWrappers.ts';
import { readShellText, readWordPieces } from '../../shell/commands/shellTokens.ts';
import { readLineSteps } from '../../shell/lines/lineSteps.ts';
import { findSetNames } from '../../shell/lines/lineVariables.ts';
import {
  getFlagValue,
  LISTED_NAME,
  type LineVariables,
  readWords,
  UNKNOWN_TEXT,
} from '../../shell/lines/lineWords.ts';
import { readFdCommand, readFindClauses, unwrapCommand } from '../../shell/lines/wrappers.ts';
import { getCommandHandler, tellsOnlyAbout } from './commandTable.ts';
import { readFileFilter } from './fileFilters.ts';
import { joinsNames, readChosenFiles, readListedNames, takesWholeNames } from './listedNames.ts';
import {
  fileOperations,
  type Listing,
  outputOperations,
  type Place,
  type ShellVirtualOp,
  type StoredFiles,
} from './operations.ts';
import { writeFilesOfOptions } from './writtenFiles.ts';

export type { ShellVirtualOp };

/**
 * What a command line does to files and hosts, as far as its text tells. Nothing is run, and no file
 * is looked at.
 */
export function extractShellOperationsAcrossCommand(
  command: string,
  cwd: string,
): ShellVirtualOp[] {
  return extractFromLine(command, { folders: [cwd], isUnknown: false, origin: cwd }, 0);
}

/** Deeper than anybody nests commands by hand. */
const MAX_DEPTH = 8;

/**
 * Goes through the steps in the order of the line, because folders, variables, listings and the
 * open pipeline at one command depend on those before it.
 */
function extractFromLine(line: string, start: Place, depth: number): ShellVirtualOp[] {
  // Giving up yields an unknown read and edit rather than an empty list, which would look like a
  // line that touches nothing.
  if (depth > MAX_DEPTH) return describeAnything(start);
  const operations: ShellVirtualOp[] = [];
  // Only a substitution, which has `outside` set, begins with the listing of the line around it.
  const listings: Listing[] = start.outside && start.listed ? [start.listed] : [];
  let pipeline: Array<readonly string[]> = [];
  const readsFiles = mayReplaceInput(line);
  const { origin } = start;
  // Names set by this line are added to those of the lines around it and handed on to whatever is
  // nested.
  const setNames = findSetNames(readSimpleCommands(line) ?? []).keys();
  const setOutside = new Set([...(start.setOutside ?? []), ...setNames]);
  // This callback is asked about single words. For a substitution that lists names it records the
  // listing and returns the marker, so `cat $(git ls-files)` can be tied to the listed folders
  // instead of to an unknown word.
  const steps = readLineSteps(line, start, (word, place) => {
    const names = readListedNames(readSubstitutedPipeline(word), inner =>
      extractFromWords(inner, { ...place, origin, setOutside }, depth + 1),
    );
    if (names) listings.push({ ...names, from: place.folders.join() });
    return names && LISTED_NAME;
  });
  let isUnchanged = depth === 0;
  let { storedFiles } = start;
  // The steps are advanced by hand because the final `next.value` is the generator's return value,
  // which `for...of` would throw away.
  let next = steps.next();
  for (; !next.done; next = steps.next()) {
    const step = next.value;
    const { command, words, substitutions, variables, assigned, possible } = step;
    // Describes the state ahead of this command. It is built before the two updates below, so a
    // command's own effect on the repository counts from the next one on.
    const before: Place = {
      ...step.place,
      origin,
      setOutside,
      listed: join(listings),
      isUnchanged,
      storedFiles,
    };
    isUnchanged &&= keepsRepository(words);
    // `ignored` is final, as a later plain `git add k` doesn't undo an earlier `git add -f`. A
    // command that stores nothing keeps the former value.
    if (storedFiles !== 'ignored') storedFiles = findStoredFiles(command.words) ?? storedFiles;
    const inside: Place = { ...before, outside: possible };
    // Substitutions come first, as the shell runs them before the command that uses their output.
    operations.push(...substitutions.flatMap(it => extractFromLine(it, inside, depth + 1)));
    // Names from the pipeline count only if nothing else may be the input and the command takes
    // each name whole. Otherwise `names` stays undefined and the input is treated as unknown.
    const names =
      readsFiles ||
      hasOwnInput(command) ||
      !takesWholeNames(words) ||
      (words.includes('read') && joinsNames(pipeline))
        ? undefined
        : readListedNames(pipeline, inner => extractFromWords(inner, before, depth + 1));
    // The listing is added before `place` is built, so that this command can already refer to it.
    // `step.input` hands the marker back to the generator, which is resumed only after this round.
    if (names) {
      listings.push({ ...names, from: before.folders.join() });
      step.input = LISTED_NAME;
    }
    const place: Place = { ...before, listed: join(listings) };
    // Without `names` the last argument is undefined, so the default `UNKNOWN_TEXT` applies.
    // Repeats are removed within the words of one command, not across the line. A redirection that
    // reads is resolved with the `possible` variables, one that only writes with `variables`.
    operations.push(
      ...withoutRepeated(extractFromWords(words, place, depth, names && LISTED_NAME)),
      ...command.redirects.flatMap(redirect =>
        extractRedirect(
          redirect,
          place,
          words,
          redirect.operator.startsWith('<') ? possible : variables,
          assigned,
        ),
      ),
    );
    // Without words it lists nothing: what it passes on is not from the pipeline.
    if (/^\|&?$/.test(command.endsWith)) pipeline.push(hasOwnInput(command) ? [] : words);
    else pipeline = [];
  }
  // Lines that are fed to a shell are read last, from the folder where this line ends, and without
  // the variables from outside.
  const { fedLines } = next.value;
  const place = { ...next.value.place, setOutside, outside: undefined };
  return [...operations, ...fedLines.flatMap(it => extractFromLine(it, place, depth + 1))];
}

/**
 * A redirection behind a loop, or one of `exec`, takes the place of what a pipeline gives to the commands of
 * the line. In `wc -l < "$f"` it is for this program alone.
 */
function mayReplaceInput(line: string): boolean {
  // Compares all input redirections of the line with those that belong to a simple reader. `wc -l
  // < a` gives 1 and 1, hence false; `while read f; do cat "$f"; done < a` gives 1 and 0, hence
  // true.
  const { tokens } = readShellText(line);
  const inputs = tokens.filter(({ kind, text }) => kind === 'redirect' && text.includes('<'));
  const own = groupIntoCommands(tokens)
    .filter(({ words }) => SINGLE_READERS.test(words[0] ?? ''))
    .flatMap(({ redirects }) => redirects.filter(({ operator }) => operator.includes('<')));
  return inputs.length > own.length;
}

const SINGLE_READERS = /^(?:cat|cut|grep|head|jq|sed|sort|tail|tr|uniq|wc)$/;

/**
 * Matches here-documents, here-strings and `<>` too, since each of them replaces the input from
 * the pipeline.
 */
function hasOwnInput({ redirects }: SimpleCommand): boolean {
  return redirects.some(({ operator }) => operator.includes('<'));
}

/**
 * A list of what is known to keep it; everything else counts as a change. That includes an empty
 * command, `/bin/cat` by its path, and `git -C d diff`, where the second word is `-C`.
 */
function keepsRepository([program = '', subcommand = '']: readonly string[]): boolean {
  return program === 'git'
    ? /^(?:blame|diff|log|ls-files|rev-parse|show|status)$/.test(subcommand)
    : /^(?:\[|cat|cd|cut|do|echo|for|grep|head|if|ls|printf|pwd|sort|tail|test|then|true|wc)$/.test(
        program,
      );
}

function findStoredFiles(words: readonly string[]): StoredFiles | undefined {
  // Joining and splitting again opens up words that hold a whole line, so `git add` is also found
  // in `bash -c 'git add k'`.
  const parts = words.join(' ').split(' ');
  const first = parts.findIndex(part => /(?:^|\W)git$/.test(part));
  const rest = first < 0 ? [] : parts.slice(first + 1);
  // Without a match the index is -1, `rest[-1]` is undefined and the function returns below.
  const at = rest.findIndex(part => STORING.test(part));
  const subcommand = rest[at];
  if (!subcommand) return undefined;
  if (/^(?:hash|update)-/.test(subcommand)) return 'ignored';
  // The leading space lets the patterns below demand one before each option, even the first. `git
  // add -Af k` gives ` -Af k`, which matches and means `ignored`; a name like `a-f` does not.
  const args = ` ${rest.slice(at + 1).join(' ')}`;
  const takesIgnored = subcommand === 'stash' ? / (?:-\w*a|--al)/ : / (?:-\w*f|--fo)/;
  return takesIgnored.test(args) ? 'ignored' : 'usual';
}

const STORING = /^(?:add|hash-object|stage|stash|update-index)$/;

/** What is nested so deeply may read and change any file. */
function describeAnything(place: Place): ShellVirtualOp[] {
  return (['read_file', 'edit'] as const).flatMap(tool =>
    fileOperations(tool, [UNKNOWN_TEXT], place).map(showContent),
  );
}

/** The words of what runs in `$(git ls-files | head)`. */
function readSubstitutedPipeline(word: string): string[][] {
  // The word must be one unquoted substitution and nothing more. With text around it, as in
  // `d/$(ls)`, the listed names are not the words that the command gets.
  const [piece, ...others] = readWordPieces(word);
  if (piece?.kind !== 'substitution' || piece.quoted || others.length > 0) return [];
  const commands = readSimpleCommands(piece.text.slice(2, -1)) ?? [];
  // Each command but the last must end with a plain `|`, and none may have a redirection. `a | b`
  // passes, while `a; b` and `a |& b` don't.
  const isPipeline = commands.every(
    ({ redirects, endsWith }, index) =>
      redirects.length === 0 && endsWith === (index < commands.length - 1 ? '|' : ''),
  );
  if (!piece.text.startsWith('$(') || !isPipeline) return [];
  // The empty map means that variables in the substitution have no known value here.
  const pipeline = commands.map(({ words }) => words.flatMap(it => readWords(it, new Map())));
  return joinsNames(pipeline) ? [] : pipeline;
}

function withoutRepeated(operations: readonly ShellVirtualOp[]): ShellVirtualOp[] {
  // The JSON text is the key, so operations that differ in a single field, such as `showsContent`,
  // are both kept.
  return [...new Map(operations.map(it => [JSON.stringify(it), it])).values()];
}

/** With several values it is unknown which one a variable holds. */
function join(listings: readonly Listing[]): Listing | undefined {
  // An empty list gives undefined. Listings that differ are merged into one with all their
  // folders, and `onlyFiles` is dropped because it may not hold for each of them.
  const [first, ...others] = listings;
  if (others.every(it => isDeepStrictEqual(it, first))) return first;
  return {
    folders: listings.flatMap(({ folders }) => folders),
    isFromGit: listings.some(({ isFromGit }) => isFromGit),
    from: '',
  };
}

/** `input` is what is known of the words that a command reads from the one before it. */
function extractFromWords(
  words: readonly string[],
  place: Place,
  depth: number,
  input = UNKNOWN_TEXT,
): ShellVirtualOp[] {
  // Assignments in front, as in `A=1 cat k`, are skipped. If nothing else is there, no program
  // runs.
  const first = words.findIndex(word => !isEnvAssignmentToken(word));
  if (first < 0) return [];
  if (depth > MAX_DEPTH) return describeAnything(place);
  const command = words.slice(first);
  if (command[0]?.includes(UNKNOWN_TEXT)) {
    // Any program, or none: then the next word names it.
    const args = command.slice(1);
    // For `$X cat k` this reads `cat` and `k` as arguments and then takes `cat k` as a command of
    // its own.
    return [
      ...fileOperations('read_file', args, place),
      ...extractFromWords(args, place, depth + 1),
    ];
  }
  const inner = unwrapCommand(command);
  if (inner) {
    // A wrapper gives either a line to be parsed anew, as `bash -c` does, or words that are
    // already split. What runs on another host touches no files here and yields nothing.
    if ('line' in inner) {
      // In there, a found name is a text like any other.
      const line = inner.line.replaceAll(LISTED_NAME, '$_');
      // A shell of its own has only the variables that are handed to it.
      const own = { ...place, outside: undefined };
      return inner.isRemote ? [] : extractFromLine(line, own, depth + 1);
    }
    // The folder that a wrapper such as `env -C d` changes to is not followed, so relative paths
    // are marked as uncertain.
    const innerPlace = inner.folders.length > 0 ? { ...place, isUnknown: true } : place;
    const readsWords = normalizeExecutableName(command[0]!) === 'xargs';
    const innerWords = readsWords ? feedWords(command, inner.words, input) : inner.words;
    // `input` is passed on, so `xargs` still gets it when it stands behind another wrapper, as in
    // `sudo xargs cat`.
    return extractFromWords(innerWords, innerPlace, depth + 1, input);
  }
  const name = normalizeExecutableName(command[0]!);
  const args = command.slice(1);
  if (name === 'find') return extractFind(args, place, depth);
  if (/^fd(?:find)?$/.test(name)) {
    // Without a command to start, `fd` adds no operation.
    const [started, ...rest] = readFdCommand(args);
    // Without a `{}` the name comes last.
    const found = [...rest, '{}'].map(word => word.replaceAll('{}', UNKNOWN_TEXT));
    return started ? extractFromWords([started, ...found], place, depth + 1) : [];
  }
  const operations = getCommandHandler(name)?.(args, place) ?? [];
  // Programs that only tell about a file don't count as showing its content. The options are
  // examined apart from the handler because they can name files that are no operands.
  return [
    ...(tellsOnlyAbout(name) ? operations : operations.map(showContent)),
    ...readFilesOfOptions(name, args, place),
    ...writeFilesOfOptions(name, args, place),
  ];
}

/**
 * `diff --to-file=x` shows `x`, and `wc --files0-from=x`, `xzcat --files=x` and `hexdump -fx` complain about
 * its lines. A word that the shell puts in, or `xargs`, may be such an option.
 */
function readFilesOfOptions(name: string, args: readonly string[], place: Place): ShellVirtualOp[] {
  if (!/^(?:diff|du|hexdump|wc|xzcat)$/.test(name)) return [];
  // The pattern takes any long option that begins with `--f` or `--to-` and has a value, so
  // `--from-file=x` and `--files0-from=x` both give `x`.
  const named = args.flatMap(word => /^--(?:f|to-)[\w-]*=(.*)$/s.exec(word)?.[1] ?? []);
  const format = name === 'hexdump' && getFlagValue(args, '-f', '--format-file', HEXDUMP_VALUES);
  if (format) named.push(format);
  // If a word may turn out to be a listing option, each operand is also reported as read with its
  // content shown.
  const mayList = name !== 'diff' && args.some(word => MAY_BE_LISTING_OPTION.test(word));
  const operands = mayList ? args.filter(word => !word.startsWith('-')) : [];
  return fileOperations('read_file', [...named, ...operands], place).map(showContent);
}

/**
 * Options of `hexdump` whose value may be the next word.
 */
const HEXDUMP_VALUES: ReadonlySet<string> = new Set(['-e', '-f', '-n', '-s']);
const MAY_BE_LISTING_OPTION = new RegExp(`^(?:--f|[${UNKNOWN_TEXT}${LISTED_NAME}*?[])`);

/** `xargs` puts what it reads behind the last word, or with `-I` in the place of a sign. */
function feedWords(
  command: readonly string[],
  innerWords: readonly string[],
  input: string,
): string[] {
  // The last inner word gives way to `input`. What remains also tells how long the part with the
  // options of `xargs` is: for `xargs -I F cat F.txt` two words remain, so `options` is `xargs -I
  // F`.
  const words = innerWords.slice(0, -1);
  const options = command.slice(0, command.length - words.length);
  const index = options.findIndex(word => /^(?:-[0rtx]*[IJi]|--replace)/.test(word));
  if (index < 0) return [...words, input];
  // The sign may be attached, as in `-I{}` or `--replace=F`. `-I` and `-J` can also take it from
  // the next word, but `-i` can't and falls back to `{}`. With `-I F`, `F.txt` becomes the input
  // followed by `.txt`.
  const [, letter, attached] = /^-(?:-replace=?|[0rtx]*([IJi]))(.*)$/s.exec(options[index]!) ?? [];
  const needsValue = letter === 'I' || letter === 'J';
  const sign = attached || (needsValue && options[index + 1]) || '{}';
  return words.map(word => word.replaceAll(sign, input));
}

/**
 * Returns a marked copy. A listing counts as well if it reaches below its folder; writes and edits
 * stay as they are.
 */
function showContent(operation: ShellVirtualOp): ShellVirtualOp {
  const isRead = operation.virtualTool === 'read_file' || operation.reachesBelow;
  return isRead ? { ...operation, showsContent: true } : operation;
}

function extractRedirect(
  { operator, target }: SimpleCommand['redirects'][number],
  place: Place,
  [program = '']: readonly string[],
  variables: LineVariables,
  assigned: LineVariables,
): ShellVirtualOp[] {
  // Behind `<<` and `<<<` stands text or an end word, not a file.
  if (target === undefined || operator.startsWith('<<')) return [];
  // Only to programs does a dash alone mean their input.
  const words = readWords(target, variables).map(word => (word === '-' ? './-' : word));
  // These name a descriptor.
  if (/&$/.test(operator) && words.every(word => /^(?:\d+-?|-)$/.test(word))) return [];
  // The two tests are independent, so `<>` gives both a read and a write.
  const read = operator.startsWith('<') ? fileOperations('read_file', words, place) : [];
  const shown = tellsOnlyAbout(program) ? read : read.map(showContent);
  if (!operator.includes('>')) return shown;
  // In the merged map `variables` win over `assigned`. Only files that `readChosenFiles` returns
  // are marked as output; the remaining words become ordinary writes.
  const chosen = readChosenFiles(target, new Map([...assigned, ...variables]));
  const others = words.filter(word => !chosen.includes(word));
  const outputs = fileOperations('write_file', chosen, place);
  return [
    ...shown,
    ...fileOperations('write_file', others, place),
    ...outputs.map(operation => ({ ...operation, isOutput: true })),
  ];
}

function extractFind(args: readonly string[], place: Place, depth: number): ShellVirtualOp[] {
  // If all arguments are such options, the index is -1 and the slice keeps the last one. It begins
  // with a dash, so `starts` is empty and `.` is used.
  const operands = args.slice(args.findIndex(word => !/^-(?:[HLP]|O\d)$/.test(word)));
  const firstExpression = operands.findIndex(word => /^[-(),!]/.test(word));
  const starts = firstExpression < 0 ? operands : operands.slice(0, firstExpression);
  const listing = fileOperations('list_directory', starts.length > 0 ? starts : ['.'], place);
  // Where links are followed, names may lead anywhere.
  const isKnown =
    !args.some(word => /^-(?:L|follow)$/.test(word)) &&
    listing.every(({ cwdUnknown }) => !cwdUnknown);
  const listed: Listing = {
    folders: listing.flatMap(({ filePath }) => filePath ?? []),
    onlyFiles: readFileFilter('find', args),
    from: place.folders.join(),
  };
  // The listing describes found names only if they stay below known folders. Otherwise they are as
  // unknown as any other word.
  const found = isKnown ? LISTED_NAME : UNKNOWN_TEXT;
  // Takes the word behind `-fprint`, `-fprint0`, `-fprintf` or `-fls`, which is the file that
  // `find` writes to.
  const outputs = args.filter((_, index) => /^-f(?:print[0f]?|ls)$/.test(args[index - 1] ?? ''));
  // `-delete` is treated as `rm` on what was found. Without it the empty command yields nothing.
  const deletion = args.includes('-delete') ? ['rm', found] : [];
  return [
    ...listing,
    ...outputs.flatMap(file => outputOperations(file, place)),
    ...extractFromWords(deletion, { ...place, listed }, depth + 1),
    ...extractFindExecOps(args, { ...place, listed }, found, depth),
  ];
}

/** The commands that `find` runs for what it has found. */
function extractFindExecOps(
  args: readonly string[],
  place: Place,
  found: string,
  depth: number,
): ShellVirtualOp[] {
  // `{}` is replaced wherever it occurs in a word, so `{}.bak` keeps its ending. With `-execdir`
  // the command runs in the folder of the found file, hence the unknown place.
  return readFindClauses(args).flatMap(({ words, changesFolder }) => {
    const command = words.map(word => word.replaceAll('{}', found));
    const innerPlace = changesFolder ? { ...place, isUnknown: true } : place;
    return extractFromWords(command, innerPlace, depth + 1);
  });
}
