/*
 * Puts together what the user is asked before a shell command runs: its programs, the rules that
 * could allow it from now on, and warnings about what it may bring, replace, reach or start.
 * `describeCommand` sends the line through separate checks and joins what they find. The rules go
 * through `readRules`, which narrows each one with `narrowRule` and gives an empty list when a
 * part of the line cannot be covered. An empty list in turn hides the choice to always allow.
 */
import { holdsHomeFolder } from '../../files/hiddenHomeFiles.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { findBroughtFiles } from '../../permissions/broughtFiles.ts';
import { findRunClone } from '../../permissions/clonedTests.ts';
import { findDiscardedChanges } from '../../permissions/discardedChanges.ts';
import {
  isForeignRepository,
  mayStartRepositoryPrograms,
  showsByForeignCode,
} from '../../permissions/foreignRepositories.ts';
import { findReviewedTree, mayRunFoundCode } from '../../permissions/foreignTrees.ts';
import { describeLinkedWrites } from '../../permissions/linkWarnings.ts';
import { writeTeeAsRedirection } from '../../permissions/loggedOutput.ts';
import { findReplacedIgnoredFiles } from '../../permissions/replacedIgnoredFiles.ts';
import { suggestAllowRule } from '../../permissions/ruleSuggestion.ts';
import { readShellLine } from '../../permissions/shellLine.ts';
import { dependsOnLine, readPlainForms, writeWithFolder } from '../../permissions/shellRules.ts';
import { isPlainRule, suggestUsualRule } from '../../permissions/usualCalls.ts';
import { extractCommandRules } from '../../shell/commands/commandRules.ts';
import { isShellCommandReadOnlyASTInDirectory } from '../../shell/commands/commandSafety.ts';
import { hasShellSubstitution, isGivenText } from '../../shell/commands/commandSafetyFallback.ts';
import { getCommandRoot, splitCommands } from '../../shell/commands/commandSplitting.ts';
import { getCommandSegments, unwrapWholeCommand } from '../../shell/commands/commandWrappers.ts';
import { isTooLongToJudge } from '../../shell/commands/longLines.ts';
import { findWorkingFolders } from '../../shell/lines/startedPrograms.ts';
import { tildeifyPath } from '../../utils/paths/paths.ts';
import { sanitizeLine } from '../../utils/text/sanitizeText.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import type { ExecConfirmationDetails } from '../base/toolTypes.ts';

interface AskedCommand {
  command: string;
  directory: string;
  isBackground: boolean;
  projectRoot: string;
  isTrusted: boolean;
  /** The user's answer for another folder. */
  readFolderTrust?: (folder: string) => boolean | undefined;
  /** Files outside of the workspace that it reaches, see `PermissionManager.findClosedReads`. */
  closedReads: ReadonlyArray<string | undefined>;
}

/** What the user is asked about a command line. */
export async function describeCommand(asked: AskedCommand): Promise<ExecConfirmationDetails> {
  const { command, directory, isBackground, isTrusted, closedReads } = asked;
  // Asked first, so that none of the checks below has to work through such a line. The user can
  // still agree, but only to this one run.
  if (isTooLongToJudge(command)) {
    return {
      type: 'exec',
      title: TITLE,
      command,
      directory,
      isBackground,
      rootCommand: getCommandRoot(command) ?? '',
      permissionRules: [],
      hideAlwaysAllow: true,
      warnings: [LENGTH_WARNING],
      onConfirm: async () => {},
    };
  }
  const roots = getCommandSegments(command).map(segment => getCommandRoot(segment));
  // Only the rules are read from the rewritten line; the other checks and the question itself keep
  // the line as it was given.
  const rules = await readRules({ ...asked, command: writeTeeAsRedirection(command) });
  const hasSubstitution =
    hasShellSubstitution(command, isGivenText) ||
    hasShellSubstitution(unwrapWholeCommand(command), isGivenText);
  // In a workspace without trust each folder counts as foreign, and no answer for a single folder
  // is looked up.
  const isForeign = (folder: string) =>
    !isTrusted || isForeignRepository(folder, asked.projectRoot, asked.readFolderTrust);
  // A command that only reads gets this warning just when `showsByForeignCode` holds for it, too.
  const startsPrograms =
    mayStartRepositoryPrograms(command, directory, isForeign) &&
    (!(await isShellCommandReadOnlyASTInDirectory(command, directory)) ||
      showsByForeignCode(command, directory));
  // Entries without a path cannot be named in the warning, but they still count in
  // `suggestReadRules`.
  const known = closedReads.flatMap(path => path ?? []);
  const reviewed =
    getCommandSegments(command).some(mayRunFoundCode) &&
    findReviewedTree(directory, asked.readFolderTrust);
  // Only the first clone that is found gets named, even when the line runs code of several.
  const clone = (await readShellLine(command)).commands
    .flatMap(readPlainForms)
    .map(({ text }) => findRunClone(text, directory, asked.readFolderTrust))
    .find(it => it !== undefined);
  const { steering, replaced: overwritten } = await findBroughtFiles(command, directory);
  const ignored = (await findReplacedIgnoredFiles(command, directory)) ?? [];
  const discarded = (await findDiscardedChanges(command, directory)) ?? [];
  // One file can be found by more than one of the three checks, and is named once.
  const replaced = [...new Set([...overwritten, ...ignored, ...discarded])];
  const warnings = [
    ...(steering.length > 0 ? [`${STEERING_WARNING} ${nameFiles(steering)}`] : []),
    ...(replaced.length > 0 ? [`${REPLACING_WARNING} ${nameFiles(replaced)}`] : []),
    ...describeLinkedWrites(command, directory),
    ...(startsPrograms ? [REPOSITORY_WARNING] : []),
    ...(hasSubstitution ? [SUBSTITUTION_WARNING] : []),
    ...(known.length > 0 ? [describeClosedReads(known)] : []),
    ...(reviewed ? [`${REVIEW_WARNING} ${tildeifyPath(reviewed)}`] : []),
    ...(clone ? [`${CLONE_WARNING} ${tildeifyPath(clone)}`] : []),
  ];
  // Equal roots are named once: `git`, `git` and `npm` become `git, npm`. `warnings` is left out
  // when there are none, instead of being an empty list.
  return {
    type: 'exec',
    title: TITLE,
    command,
    directory,
    isBackground,
    rootCommand: [...new Set(roots.filter(Boolean))].join(', '),
    permissionRules: rules,
    ...(rules.length === 0 && { hideAlwaysAllow: true }),
    ...(warnings.length > 0 && { warnings }),
    onConfirm: async () => {},
  };
}

/** Nothing where only a rule for exactly this command would do. */
async function readRules(asked: AskedCommand): Promise<string[]> {
  const { command, directory, closedReads } = asked;
  // When a check throws, no rule is offered: the user can still answer for this run, and nothing
  // lasting comes from a line that was not understood.
  try {
    const onlyReads = await isShellCommandReadOnlyASTInDirectory(command, directory);
    // Here the files are what needs leave, so the rules are for reading them and not for the shell
    // command.
    if (onlyReads && closedReads.length > 0) return suggestReadRules(asked);
    if (await onlyWritesByRedirection(command, directory)) return [];
    const rules = await extractCommandRules(command);
    // The rules of those segments that do more than read. Segments that only read need none, and
    // offering theirs would allow more than was asked.
    const needed = new Set<string>();
    // Rules are asked for what git does in another folder, although it only reads.
    const place = /^(?:cd|pushd)\s/.test(command) ? 'cd - && ' : '';
    for (const segment of splitCommands(command)) {
      // With a rule for `echo`, whatever it writes into a file would be allowed, too.
      if (await isShellCommandReadOnlyASTInDirectory(place + segment, directory)) continue;
      for (const rule of await extractCommandRules(segment)) needed.add(rule);
    }
    // When no segment has added a rule, all rules of the line are offered except those for
    // changing the folder.
    const isNeeded = (rule: string) =>
      needed.size > 0 ? needed.has(rule) : !/^(?:cd|pushd|popd)\b/.test(rule);
    const offered = await Promise.all(rules.filter(isNeeded).map(it => narrowRule(it, asked)));
    // One rule that cannot be narrowed voids the offer. The others would not cover the line, and
    // the user would be asked again in spite of having allowed it.
    if (offered.includes(undefined)) return [];
    const own = [...new Set(offered.flatMap(it => it ?? []))];
    const whole = suggestExactRule(asked);
    // The exact rule already covers the whole line, so any rule beside it would only allow more.
    return whole && own.includes(whole) ? [whole] : own;
  } catch (error) {
    log.warn('No permission rules for a command:', error);
    return [];
  }
}

/**
 * To let one script run is not to let all others run, nor is it for all hosts: then the rule is for
 * exactly these commands. Nothing when no rule can say that.
 */
async function narrowRule(rule: string, asked: AskedCommand): Promise<string[] | undefined> {
  const { command: line, directory, projectRoot } = asked;
  // What it works on stands in no rule.
  if (/^xargs\b/.test(rule)) return undefined;
  // Needs no look at the single commands of the line.
  if (isPlainRule(rule)) return [`${ToolDisplayNames.SHELL}(${rule})`];
  const own: string[] = [];
  // One folder other than the project root is enough, as for `cd sub && make` started in the root.
  const isElsewhere = findWorkingFolders(line, directory).some(folder => folder !== projectRoot);
  // Several commands of a line can lead to the same rule, and each adds a suggestion of its own.
  for (const command of (await readShellLine(line)).commands) {
    const { text } = command;
    if (!(await extractCommandRules(text)).includes(rule)) continue;
    const usual = suggestUsualRule(text, directory);
    const kept = usual
      ? `${ToolDisplayNames.SHELL}(${usual})`
      : suggestAllowRule({ toolName: ToolNames.SHELL, command: text });
    // A usual rule is kept as it is. Any other gives way to the exact rule when the command
    // depends on the rest of the line or on its folder.
    const isWhole = !usual && dependsOnLine(command, isElsewhere);
    const said = kept && isWhole ? suggestExactRule(asked) : kept;
    if (said === undefined) return undefined;
    own.push(said);
  }
  // Undefined and not an empty list, which `readRules` would take for a rule that needs nothing
  // more.
  return own.length > 0 ? own : undefined;
}

/** For the whole line, with the folder in which it runs. */
function suggestExactRule({ command, directory, projectRoot }: AskedCommand): string | undefined {
  const suggest = (line: string) =>
    suggestAllowRule({ toolName: ToolNames.SHELL, command: line.trim() });
  // The first call is only a test: when the bare line allows no rule, none is given for the line
  // with its folder either.
  return suggest(command) && suggest(writeWithFolder(command, directory, projectRoot));
}

/** A user who lets `echo a > b` run has agreed to this file, and not to all that `echo` can overwrite. */
async function onlyWritesByRedirection(line: string, directory: string): Promise<boolean> {
  const onlyReads = (text: string) => isShellCommandReadOnlyASTInDirectory(text, directory);
  for (const { text, fullText } of (await readShellLine(line)).commands) {
    // Counts a command that only reads as `text`, but no longer as `fullText`. Where the two are
    // equal there is nothing to compare, and the checks are spared.
    if (text !== fullText && (await onlyReads(text)) && !(await onlyReads(fullText))) return true;
  }
  return false;
}

/** The file tools and other commands may then read the same. */
function suggestReadRules({ closedReads, projectRoot }: AskedCommand): string[] {
  const rules = closedReads.flatMap(path => {
    const filePath = path?.replace(/\/\*\*$/, '');
    // `rg x ~` leaves out hidden files, and a rule for the folder would open `~/.ssh`.
    if (filePath !== undefined && holdsHomeFolder(filePath)) return [];
    const rule = suggestAllowRule({ toolName: ToolNames.READ_FILE, filePath, projectRoot });
    return (filePath === path ? rule : rule?.replace(/\)$/, '/**)')) ?? [];
  });
  // All or nothing: with three paths and rules for only two of them, the command would still be
  // asked about.
  return rules.length === closedReads.length ? rules : [];
}

function describeClosedReads(paths: readonly string[]): string {
  const names = paths.map(path => tildeifyPath(path.replace(/\/\*\*$/, '') || '/'));
  return `This command reaches outside of the workspace: ${names.join(', ')}`;
}

/** Those that stand in no word of the command. */
function nameFiles(paths: readonly string[]): string {
  const named = [...new Set(paths)].slice(0, 3).map(path => sanitizeLine(tildeifyPath(path)));
  // Counted without repeats: five different files give three names and ` and 2 more`.
  const others = new Set(paths).size - named.length;
  return `${named.join(', ')}${others > 0 ? ` and ${others} more` : ''}`;
}

const TITLE = 'Confirm Shell Command';
const LENGTH_WARNING =
  'This line has so many commands that it was not judged. It may do anything that you can do.';
const REPOSITORY_WARNING =
  'You have not trusted this repository, and its settings or hooks may have git run programs that lie in it.';
/**
 * Warnings that end in a colon have the files or the folder put after them by `describeCommand`.
 */
const STEERING_WARNING = 'This command brings files that the agent or other programs obey:';
const REPLACING_WARNING = 'This command replaces files that are there already:';
const REVIEW_WARNING = 'A change by others lies in this checkout, and tests or builds may run it:';
const CLONE_WARNING =
  'This also runs code of a repository that was cloned into this one, and that you have not trusted. To trust it, start tarn in it once:';
const SUBSTITUTION_WARNING =
  'This command holds a substitution: the shell runs the commands inside of it first, and their output becomes a part of the line.';
const log = createDebugLogger('SHELL');
