/**
 * Command lines for which the user has rules that allow something. What a rule says of a command is only the
 * beginning: where it works, what it writes and reads, and whose code it starts, decide with it.
 */
import { ApprovalMode } from '../config/approvalMode.ts';
import { mayRunProjectCode } from '../config/trustVerdict.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import {
  describeFileNames,
  isShellCommandReadOnlyASTInDirectory,
} from '../shell/commands/commandSafety.ts';
import {
  countRunnerWords,
  getCommandRoot,
  isEnvAssignmentToken,
  leaveOutTime,
  readSimpleCommands,
} from '../shell/commands/commandSplitting.ts';
import { normalizeExecutableName } from '../shell/commands/commandWrappers.ts';
import { mayDisguiseKeys, mayReachKeys } from '../shell/commands/disguisedKeys.ts';
import { givesKeyOn } from '../shell/commands/keyAccess.ts';
import { readLineVariables } from '../shell/commands/shellWord.ts';
import { readLineSteps } from '../shell/lines/lineSteps.ts';
import { readWord, resolvePath } from '../shell/lines/lineWords.ts';
import { findWorkingFolders } from '../shell/lines/startedPrograms.ts';
import { isSubpath } from '../utils/paths/paths.ts';
import { findBroughtFiles } from './broughtFiles.ts';
import { usesCheckedOutFiles } from './checkedOutFiles.ts';
import { findRunClone } from './clonedTests.ts';
import { createOptionJudge } from './computedOptions.ts';
import { putsWorkAway } from './copiedFiles.ts';
import { isDangerousAllowRule } from './dangerousRules.ts';
import { findDiscardedChanges } from './discardedChanges.ts';
import {
  fetchesFromFolder,
  isForeignRepository,
  mayStartRepositoryPrograms,
  showsByForeignCode,
} from './foreignRepositories.ts';
import {
  findReviewedTree,
  holdsOtherProject,
  leadsToForeignTree,
  mayRunFoundCode,
} from './foreignTrees.ts';
import {
  coversAllOfGit,
  fillInNames,
  hasOnlyPlainNames,
  readPlainValues,
  writeListedAddAsUpdate,
} from './gitCalls.ts';
import { listAddedFiles } from './gitReadings.ts';
import { handsOnClosedFile, sendsFiles, sendsKeyFile } from './handedOnFiles.ts';
import { feedsHiddenProgram, startsHiddenProgram } from './hiddenPrograms.ts';
import { isKeptAnswer, isMadeText, writesText } from './keptAnswers.ts';
import { handsOnKeyFiles, holdsUsedKey, isNamedLikeKeys, mayDisguiseKeyFiles } from './keyFiles.ts';
import { describeLinkedWrites } from './linkWarnings.ts';
import { writeTeeAsRedirection } from './loggedOutput.ts';
import { findNamedPlaces } from './namedPlaces.ts';
import { isInWorkspace, isOpen, namesClosedFile, type PlaceOwner } from './openPlaces.ts';
import {
  fillsProtectedFile,
  isFreeLog,
  reachesElsewhere,
  replacesTexts,
  replacesWork,
  unpacksThroughLinks,
} from './outputFiles.ts';
import type { PermissionManagerHost } from './permissionManager.ts';
import { findReplacedIgnoredFiles } from './replacedIgnoredFiles.ts';
import type { PermissionDecision, PermissionRule } from './ruleParser.ts';
import { readShellLine, type ShellCommand } from './shellLine.ts';
import {
  allowsAnyCommand,
  allowsWholeLine,
  coversForeignTrees,
  findAllowingRules,
  readPlainForms,
  writeWithFolder,
} from './shellRules.ts';
import { runsOtherScripts } from './startedScripts.ts';

export interface LineAccess {
  config: PermissionManagerHost;
  owner: PlaceOwner;
  /** Rules are only tried for a question that the user has not answered yet. */
  isTrial: boolean;
  cwd: string;
  /** The folder of the project, for which rules are given. */
  home: string;
  /** Those that allow commands. */
  rules: readonly PermissionRule[];
  /** Whether any rule closes files. */
  restrictsReading: boolean;
  judgeRead(filePath: string, cwd: string): PermissionDecision;
  /** Whether any rule closes files to changes. */
  restrictsEditing: boolean;
  judgeEdit(filePath: string, cwd: string): PermissionDecision;
  findClosedReads(line: string, cwd: string): Promise<Array<string | undefined>>;
}

export class AllowedLineJudge {
  private readonly access: LineAccess;

  constructor(access: LineAccess) {
    this.access = access;
  }

  async judge(line: string, commands: readonly ShellCommand[]): Promise<PermissionDecision> {
    const decision = await this.judgeWithLog(line, commands);
    if (decision !== 'allow' || this.access.rules.some(allowsAnyCommand)) return decision;
    if ((await this.startsForeignPrograms(line)) || (await this.discardsChanges(line)))
      return 'ask';
    const { config, cwd, isTrial, rules } = this.access;
    const mayFetch = !isTrial && config.getApprovalMode() !== ApprovalMode.PLAN;
    let replaced = await findReplacedIgnoredFiles(line, cwd, { mayFetch });
    // Where only the user can sign in, his `Bash(git pull)` would never count.
    if (!replaced && mayFetch && rules.some(rule => allowsWholeLine(rule, line)))
      replaced = await findReplacedIgnoredFiles(line, cwd);
    return replaced?.length === 0 ? decision : 'ask';
  }

  private async judgeWithLog(
    line: string,
    commands: readonly ShellCommand[],
  ): Promise<PermissionDecision> {
    const decision = await this.judgeCommands(line, commands);
    const plain = writeListedAddAsUpdate(writeTeeAsRedirection(line));
    if (decision === 'allow' || plain === line) return decision;
    const read = await readShellLine(plain);
    const isOpen =
      read.mayBeAllowed && (await this.judgeCommands(plain, read.commands)) === 'allow';
    return isOpen ? 'allow' : decision;
  }

  private async judgeCommands(
    line: string,
    commands: readonly ShellCommand[],
  ): Promise<PermissionDecision> {
    const { owner, cwd, home } = this.access;
    const isRefused = this.access.config.isTrustedFolder() === false;
    const given = this.access.rules;
    // What a skill brings no user has approved, and its programs may tell or send what they are given.
    const isOpenToSkills = !given.some(it => it.fromSkill) || !mayReachKeys(line, cwd);
    const isForeign = (place: string | undefined) =>
      place !== undefined && leadsToForeignTree(place, this.access.config.getTargetDir());
    const runsForeignCode = isForeign(cwd) || (await this.mayRunReviewedCode(commands));
    const rules = given.filter(
      it => (!it.fromSkill || isOpenToSkills) && (!runsForeignCode || coversForeignTrees(it)),
    );
    const isOfOthers = (place: string | undefined) =>
      place !== undefined && holdsOtherProject(place, this.access.config.getTargetDir());
    const startsOthers = isOfOthers(cwd) && commands.some(({ text }) => mayRunFoundCode(text));
    const placed = writeWithFolder(line, cwd, home);
    const isWhole = rules.some(rule => allowsWholeLine(rule, placed));
    if (isWhole && isInWorkspace(owner, cwd) && !startsOthers) {
      // The line is the same, and the archive that it unpacks, or the link that it writes to, perhaps another.
      const { steering } = await findBroughtFiles(line, cwd);
      const isChanged = steering.length > 0 || describeLinkedWrites(line, cwd).length > 0;
      return isChanged ? 'ask' : 'allow';
    }

    const folders = findWorkingFolders(line, cwd);
    const areInside = (places: ReadonlyArray<string | undefined>) =>
      places.every(place => place !== undefined && isInWorkspace(owner, place));
    const isInside = areInside(folders);
    const isMoving = folders.some(folder => folder !== cwd);
    const entersForeign = folders.some(isForeign);
    const places = folders.filter(folder => folder !== undefined);
    const isKnown = isMoving && isInside && (await this.leavesAsTheyAre(places, commands));
    const onlyReads = ({ fullText }: ShellCommand) => {
      // What programs such as git do depends on the folder, and a variable runs nothing.
      if (!isMoving || /^\w+\+?=/.test(fullText)) return lineOnlyReads(fullText, cwd);
      return isKnown
        ? this.onlyReadsIn(places, fullText)
        : lineOnlyReads(`cd - && ${fullText}`, cwd);
    };

    const mayComputeOption = createOptionJudge(line, cwd);
    const directory = isMoving ? undefined : cwd;
    const hasPlainNames = await hasOnlyPlainNames(line, folders);
    const named = hasPlainNames ? fillInNames(line) : line;
    const parts = readSimpleCommands(named) ?? [];
    const variables = readLineVariables(parts, describeFileNames(parts, directory));
    const values = readPlainValues(named);
    const surroundings = { directory, variables, hasPlainNames, values };
    const allowed: ShellCommand[] = [];
    const others: ShellCommand[] = [];
    let coversOtherPlaces = true;
    const used: PermissionRule[] = [];
    let isKeptCall = false;
    let mayPublish = false;
    let mayTakeCode = false;
    for (const command of commands) {
      const forms = readPlainForms(command);
      const named = forms.flatMap(({ text }) => findNamedPlaces(text, cwd));
      const staysAtHome = !entersForeign && !named.some(isForeign);
      const runsOthers =
        mayRunFoundCode(command.text) && [...folders, ...named].some(place => isOfOthers(place));
      const isElsewhere = isMoving || placed !== line;
      // The other forms leave out the folder of `git -C sub push`.
      const leadsElsewhere = isElsewhere || named.some(place => place !== cwd);
      const found = forms.map((form, index) =>
        findAllowingRules(rules, form, surroundings, index === 0 ? isElsewhere : leadsElsewhere),
      );
      const matching = found.find(them => them.length > 0) ?? [];
      const runsClone = matching.some(isKeptAnswer) && this.runsClone(forms, places);
      const meant = matching.filter(
        rule =>
          (staysAtHome || coversForeignTrees(rule)) &&
          (!runsOthers ||
            allowsAnyCode(rule) ||
            findNamedPlaces(rule.specifier ?? '', cwd).some(isOfOthers)) &&
          // A clone of a stranger's project has other tests than the user's own.
          (!isKeptAnswer(rule) || !(runsClone || (isRefused && mayRunFoundCode(command.text)))),
      );
      const isMade = writesText(owner, meant, command.fullText, isMoving ? places : [cwd]);
      const covering = isMade ? [] : meant;
      // In the folder of another project, `npm test` runs other code.
      const isHere = isInside && areInside(named);
      const namesPlace = ({ specifier = '' }: PermissionRule) =>
        isInside && findNamedPlaces(specifier, cwd).length > 0;
      const isMeant = isHere || covering.some(rule => allowsAnyCommand(rule) || namesPlace(rule));
      const isAllowed = covering.length > 0 && (isMeant || (await onlyReads(command)));
      const startsAny = (rule: PermissionRule) =>
        allowsAnyCommand(rule) || startsHiddenProgram(rule.specifier ?? '');
      // Computed words of git count as long as they can't be options.
      const isJudgedGit = getCommandRoot(command.text) === 'git' && !covering.every(isKeptAnswer);
      const mayStartOthers =
        isAllowed &&
        !covering.some(startsAny) &&
        ((!isJudgedGit && mayComputeOption(command.text)) ||
          (command.isFed && feedsHiddenProgram(command.text, line))) &&
        !(await onlyReads(command));
      if (mayStartOthers) return 'ask';
      coversOtherPlaces &&=
        !isAllowed || covering.some(rule => allowsAnyCommand(rule) || namesOtherPlace(rule));
      if (isAllowed) used.push(...covering);
      isKeptCall ||= isAllowed && covering.every(isKeptAnswer);
      // Kept answers such as `git commit …` add nothing to `git *`.
      mayPublish ||=
        isAllowed &&
        covering.some(coversAnyGit) &&
        covering.every(rule => coversAnyGit(rule) || isKeptAnswer(rule));
      // Who allowed any code at all is not asked where it lies.
      const isOpenToAny = (rule: PermissionRule) => allowsAnyCode(rule) || coversForeignTrees(rule);
      mayTakeCode ||= isAllowed && mayRunFoundCode(command.text) && !covering.some(isOpenToAny);
      (isAllowed ? allowed : others).push(command);
    }
    if (allowed.length === 0) return 'default';
    for (const command of others) {
      if (command.steersOthers || !(await onlyReads(command))) return 'ask';
    }
    // Each reads only, but `env | rev` shows keys in a form in which they are not found.
    const simple = commands.flatMap(({ fullText }) => readSimpleCommands(fullText) ?? []);
    if (others.length > 0 && mayDisguiseKeys(simple, line, cwd)) return 'ask';
    if (!rules.some(allowsAnyCommand) && allowed.some(it => printsPartOfKey(it, cwd))) return 'ask';
    if (await this.showsClosedFiles(line, allowed, others)) return 'ask';
    // What is only read beside another command goes to the model alone.
    const isGivenText = TAKES_TEXTS.test(line) || allowed.some(({ isFed }) => isFed);
    const handsOn = () => givesKeyOn(line) || (isGivenText && handsOnKeyFiles(line, cwd));
    if (isKeptCall && handsOn()) return 'ask';
    const isSent = allowed.some(
      ({ text, isFed }) =>
        sendsFiles(text) && (isFed || (TAKES_TEXTS.test(line) && /[$`<]/.test(text))),
    );
    const isGivenAway = () =>
      sendsKeyFile(line, cwd, path => this.isNamed(path, used)) ||
      (isSent && handsOnKeyFiles(line, cwd));
    if (!used.some(allowsAnyCommand) && isGivenAway()) return 'ask';
    // What gets into a commit, the next push sends.
    if (mayPublish && !(await lineOnlyReads(line, cwd))) {
      const isClosed = (path: string) => this.isClosedToOthers(path);
      if (handsOn() || handsOnClosedFile(line, cwd, isClosed)) return 'ask';
      if (await this.addsClosedFiles(line)) return 'ask';
    }
    const isClosedToModel = (path: string) => this.mayNotRead(path) && !this.isNamed(path, used);
    if (this.access.restrictsReading && handsOnClosedFile(line, cwd, isClosedToModel)) return 'ask';
    if (!coversOtherPlaces) {
      const isClosed = (path: string) =>
        !isOpen(owner, path) ||
        (mayTakeCode && isOfOthers(path)) ||
        ((isKeptCall || mayTakeCode) && isMadeText(owner, path)) ||
        (isKeptCall && this.isClosedToOthers(path));
      if (await this.worksElsewhere(line, isClosed)) return 'ask';
      if (reachesElsewhere(owner, line, cwd) || unpacksThroughLinks(owner, line, cwd)) return 'ask';
    }
    const isOpenToAny = rules.some(allowsAnyCommand);
    if ((!isOpenToAny || this.access.restrictsReading) && usesCheckedOutFiles(commands, cwd)) {
      return 'ask';
    }
    if (isOpenToAny) return 'allow';
    const mayReplace = this.access.config.getApprovalMode() === ApprovalMode.AUTO_EDIT;
    if ((!mayReplace && replacesWork(owner, line, cwd)) || fillsProtectedFile(line, cwd))
      return 'ask';
    const { steering, replaced, brought, mayBringAny } = await findBroughtFiles(line, cwd);
    if (steering.length > 0 || mayBringAny) return 'ask';
    const { restrictsEditing, restrictsReading } = this.access;
    // A patch may also copy a file to where it can be read.
    const isClosedFile = (path: string) =>
      (restrictsEditing && /^(?:ask|deny)$/.test(this.access.judgeEdit(path, cwd))) ||
      (restrictsReading && /^(?:ask|deny)$/.test(this.access.judgeRead(path, cwd)));
    if (
      (restrictsEditing || restrictsReading) &&
      (brought.length > MAX_JUDGED_FILES || brought.some(isClosedFile))
    ) {
      return 'ask';
    }
    if (!isKeptCall) return 'allow';
    const isUnusual =
      putsWorkAway(owner, line, cwd) ||
      runsOtherScripts(line, cwd, home) ||
      fetchesFromFolder(line, cwd) ||
      (await replacesTexts(line, cwd)) ||
      (await this.addsClosedFiles(line)) ||
      (!mayReplace && replaced.length > 0) ||
      // Without the rule, `gzip -c .env | base64` would be asked about.
      (allowed.some(({ text }) => getCommandRoot(text) !== 'git') &&
        (await mayDisguiseKeyFiles(line, cwd)));
    return isUnusual ? 'ask' : 'allow';
  }

  /** Only the whole line tells what a pipeline reads, and where. */
  private async showsClosedFiles(
    line: string,
    allowed: readonly ShellCommand[],
    others: readonly ShellCommand[],
  ): Promise<boolean> {
    const { cwd, findClosedReads } = this.access;
    const closed = others.length > 0 ? await findClosedReads(line, cwd) : [];
    if (closed.length === 0) return false;
    const readAlone = async (them: readonly ShellCommand[]) => {
      const reads = them.map(it => findClosedReads(it.fullText, cwd));
      return new Set((await Promise.all(reads)).flat());
    };
    const approved = await readAlone(allowed);
    const left = await readAlone(others);
    return closed.some(path => !approved.has(path) || left.has(path));
  }

  /** Until the line has gone to its last folder. `tar xf a.tar && cd a && git log` may fill that one. */
  private async leavesAsTheyAre(
    folders: readonly string[],
    commands: readonly ShellCommand[],
  ): Promise<boolean> {
    if (folders.length > MAX_JUDGED_FOLDERS) return false;
    const lastMove = commands.findLastIndex(({ text }) => /\b(?:cd|pushd|popd)\b/.test(text));
    for (const { fullText } of commands.slice(0, Math.max(lastMove, 0))) {
      if (!(await this.onlyReadsIn(folders, fullText))) return false;
    }
    return true;
  }

  private async onlyReadsIn(folders: readonly string[], command: string): Promise<boolean> {
    for (const folder of folders) if (!(await lineOnlyReads(command, folder))) return false;
    return true;
  }

  private async mayRunReviewedCode(commands: readonly ShellCommand[]): Promise<boolean> {
    const { cwd, config } = this.access;
    if (findReviewedTree(cwd, config.readFolderTrust) === undefined) return false;
    for (const { text, fullText } of commands) {
      if (mayRunFoundCode(text) && !(await lineOnlyReads(fullText, cwd))) return true;
    }
    return false;
  }

  private runsClone(forms: readonly ShellCommand[], folders: readonly string[]): boolean {
    const { readFolderTrust } = this.access.config;
    return folders.some(folder =>
      forms.some(({ text }) => findRunClone(text, folder, readFolderTrust) !== undefined),
    );
  }

  /** A rule for `git commit` was not given for `git commit -F ~/.ssh/id_rsa`, whatever the option is called. */
  private async worksElsewhere(
    line: string,
    isClosedPath: (path: string) => boolean,
  ): Promise<boolean> {
    const { owner, cwd } = this.access;
    const written = new Set<string>();
    for (const { command, words, place } of readLineSteps(line, {
      folders: [cwd],
      isUnknown: false,
    })) {
      const redirects = command.redirects.flatMap(({ operator, target }) =>
        operator.startsWith('<<') || target === undefined
          ? []
          : { file: readWord(target), isOutput: !operator.includes('<') },
      );
      const targets = redirects.map(({ file }) => file);
      // What a variable gets here, another command may use.
      const isAssignment = words.every(isEnvAssignmentToken);
      // The program itself may lie anywhere, also behind `timeout 60`.
      const started = leaveOutTime(words);
      const args = isAssignment ? words : started.slice(countRunnerWords(started) + 1);
      const resolveAll = (files: readonly string[]) =>
        place.folders.flatMap(folder => files.map(file => resolvePath(file, folder)));
      const isLog = (file: string) => resolveAll([file]).every(it => isFreeLog(owner, it));
      const opened = redirects.filter(({ file, isOutput }) => !isOutput || !isLog(file));
      const named = [...args, ...opened.map(({ file }) => file)];
      const isClosed =
        // The home folder of a user by name, perhaps of this one.
        command.words.some(word => /^~\w/.test(word)) ||
        // A file that only the line itself makes: `npm test > /tmp/a.js; cp /tmp/a.js .`.
        resolveAll(args).some(
          path => [...written].some(file => isSubpath(path, file)) && isClosedPath(path),
        ) ||
        place.folders.some(folder => namesClosedFile(isClosedPath, named, folder));
      for (const path of resolveAll(targets)) written.add(path);
      // `git diff` compares any two files, and who allowed it meant those of the repository.
      const isGit = normalizeExecutableName(started[countRunnerWords(started)] ?? '') === 'git';
      const text = line.slice(command.start, command.end);
      if (isClosed && (isAssignment || isGit || !(await lineOnlyReads(text, cwd)))) return true;
    }
    return false;
  }

  /** `Bash(gh secret set -f .env)` was given for this very file, and `Bash(gh *)` for none. */
  private isNamed(path: string, rules: readonly PermissionRule[]): boolean {
    const words = rules
      .flatMap(({ specifier = '' }) => specifier.split(/\s+/))
      .filter(word => !/^\*+$/.test(word));
    return namesClosedFile(it => it === path, words, this.access.cwd);
  }

  private isClosedToOthers(path: string): boolean {
    return isNamedLikeKeys(path) || holdsUsedKey(path) || this.mayNotRead(path);
  }

  /** `git add .` names none of them, and the next push sends them. */
  private async addsClosedFiles(line: string): Promise<boolean> {
    const added = await listAddedFiles(line, this.access.cwd);
    if (!added) return true;
    const { restrictsReading } = this.access;
    return added.some(path => isNamedLikeKeys(path) || (restrictsReading && this.mayNotRead(path)));
  }

  /** A linter shows the lines of a file as well as `cat` does. Of a folder it counts what is right in it. */
  private mayNotRead(filePath: string): boolean {
    return [filePath, `${filePath}/x`].some(it => {
      const decision = this.access.judgeRead(it, this.access.cwd);
      return decision === 'deny' || decision === 'ask';
    });
  }

  /** Who allowed `git *` did not give away what he has not committed yet. `Bash(git restore *)` says so. */
  private async discardsChanges(line: string): Promise<boolean> {
    const { config, cwd, rules } = this.access;
    if (config.getApprovalMode() === ApprovalMode.AUTO_EDIT) return false;
    const isMeant = (subcommand: string) =>
      rules.some(
        ({ specifier = '', isUsualOnly }) =>
          !isUsualOnly && new RegExp(`\\bgit\\b.* ${subcommand}\\b`, 's').test(specifier),
      );
    return (await findDiscardedChanges(line, cwd, isMeant))?.length !== 0;
  }

  /** A rule for git was given with the user's own repositories in mind. */
  private async startsForeignPrograms(line: string): Promise<boolean> {
    const { config, cwd, rules } = this.access;
    const isTrusted = mayRunProjectCode(config.isTrustedFolder());
    const isForeign = (folder: string) =>
      isForeignRepository(folder, config.getTargetDir(), config.readFolderTrust);
    const isMeant = isTrusted ? isForeign : undefined;
    if (isTrusted && rules.some(rule => allowsWholeLine(rule, line))) return false;
    if (!mayStartRepositoryPrograms(line, cwd, isMeant)) return false;
    return !(await lineOnlyReads(line, cwd)) || showsByForeignCode(line, cwd);
  }
}

function coversAnyGit({ specifier }: PermissionRule): boolean {
  return coversAllOfGit(specifier);
}

export async function lineOnlyReads(command: string, directory: string): Promise<boolean> {
  try {
    return await isShellCommandReadOnlyASTInDirectory(command, directory);
  } catch (error) {
    log.warn('AST read-only check failed, falling back to ask:', error);
    return false;
  }
}

/** `Bash(npx *)`, but not `Bash(npx vitest …)`, which is there for the project's own tests. */
function allowsAnyCode(rule: PermissionRule): boolean {
  return !rule.isUsualOnly && isDangerousAllowRule(rule);
}

/** `echo ${TOKEN#ghp_}`: who allowed `echo` meant texts. Another command may well need the whole key. */
function printsPartOfKey({ text }: ShellCommand, cwd: string): boolean {
  if (!/^(?:echo|printf)$/.test(getCommandRoot(text) ?? '')) return false;
  // What goes into a file is not shown.
  const printed = (readSimpleCommands(text) ?? []).map(({ words }) => words.join(' ')).join('; ');
  return mayDisguiseKeys(readSimpleCommands(printed) ?? [], printed, cwd);
}

/** Into a word or a variable of the line. */
const TAKES_TEXTS = /`|[$<]\(|\b(?:mapfile|read|readarray)\b/;

/** A long line with a `cd` in each step would be judged for minutes. */
const MAX_JUDGED_FOLDERS = 8;
/** So many take a second. */
const MAX_JUDGED_FILES = 2_000;

/** As in `Bash(cp ~/notes/* .)`. */
function namesOtherPlace({ specifier = '' }: PermissionRule): boolean {
  return /(?:^|[\s='"])(?:~|\/|\.\.)/.test(specifier);
}

const log = createDebugLogger('PERMISSIONS');
