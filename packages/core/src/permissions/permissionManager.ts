import { ApprovalMode } from '../config/approvalMode.ts';
import { mayRunProjectCode } from '../config/trustVerdict.ts';
import type { SessionValues } from '../config/values.ts';
import type { PermissionRuleType } from '../config/valueTypes.ts';
import { findGitRoot } from '../git/gitFolders.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import type { MCPServerConfig } from '../mcp/mcpServerConfig.ts';
import { getServerPart } from '../mcp/tools/mcpToolNames.ts';
import { worksForChat } from '../sessions/worksForChat.ts';
import { isShellCommandReadOnlyASTInDirectory } from '../shell/commands/commandSafety.ts';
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
import { isTooLongToJudge } from '../shell/commands/longLines.ts';
import { readLineSteps } from '../shell/lines/lineSteps.ts';
import { readWord, resolvePath } from '../shell/lines/lineWords.ts';
import { findWorkingFolders } from '../shell/lines/startedPrograms.ts';
import { isToolEnabled } from '../tools/base/toolEnablement.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import { getRealPath, isSubpath } from '../utils/paths/paths.ts';
import { isAutoModeProtectedWritePath } from './autoMode/protectedWrites.ts';
import { findBroughtFiles } from './broughtFiles.ts';
import { getLineForms } from './commandForms.ts';
import { findNewOutputs, isCommandOutput } from './commandOutputs.ts';
import { givesOtherMeaning } from './copiedFiles.ts';
import { isDangerousAllowRule } from './dangerousRules.ts';
import {
  isBroughtAlong,
  mayStartRepositoryPrograms,
  showsByForeignCode,
} from './foreignRepositories.ts';
import {
  findReviewedTree,
  holdsOtherProject,
  leadsToForeignTree,
  mayRunFoundCode,
} from './foreignTrees.ts';
import { listAddedFiles, listFilesOfGit } from './gitReadings.ts';
import { isKeptAnswer, isMadeText, writesText } from './keptAnswers.ts';
import {
  extractNamedFiles,
  extractShownFiles,
  handsOnKeyFiles,
  holdsUsedKey,
  isNamedLikeKeys,
  mayDisguiseKeyFiles,
} from './keyFiles.ts';
import { writeTeeAsRedirection } from './loggedOutput.ts';
import { findNamedPlaces } from './namedPlaces.ts';
import {
  findClosedFiles,
  isInWorkspace,
  isOpen,
  namesClosedFile,
  type PlaceOwner,
  showsHomeFolder,
} from './openPlaces.ts';
import {
  fillsProtectedFile,
  isFreeLog,
  reachesElsewhere,
  replacesPrograms,
  replacesWork,
  unpacksThroughLinks,
} from './outputFiles.ts';
import {
  coversAny,
  isLinkedBelow,
  liesBelow,
  mayCoverBelow,
  mayExpandIntoPattern,
  type PathMatchMode,
} from './pathPatterns.ts';
import { showsOnlyFiles } from './projectReadings.ts';
import {
  coversEveryCall,
  coversTool,
  matchesRule,
  type PathContext,
  type PermissionCheckContext,
} from './ruleMatchers.ts';
import {
  DECISION_PRIORITY,
  EDIT_TOOLS,
  getSpecifierKind,
  type PermissionDecision,
  type PermissionRule,
  SHELL_LIKE_TOOLS,
} from './ruleParser.ts';
import { type ListedRule, type SessionRuleOptions, SessionRules } from './sessionRules.ts';
import { readShellLine, type ShellCommand } from './shellLine.ts';
import {
  extractShellOperationsAcrossCommand,
  type ShellVirtualOp,
} from './shellOperations/extract.ts';
import {
  allowsAnyCommand,
  allowsWholeLine,
  coversForeignTrees,
  findAllowingRules,
  mayRestrictCommand,
  readPlainForms,
  restrictsCommand,
  restrictsLine,
} from './shellRules.ts';
import { expandWildcards } from './wildcardExpansion.ts';

export interface PermissionManagerHost
  extends PlaceOwner,
    Pick<
      SessionValues,
      | 'getApprovalMode'
      | 'getPermissionsAsk'
      | 'getCoreTools'
      | 'getVisibleTools'
      | 'getProjectRoot'
      | 'getTargetDir'
    > {
  getPermissionsAllow(): readonly string[];
  getPermissionsDeny(): readonly string[];
  isTrustedFolder(): boolean | undefined;
  getMergedMcpServers(): Readonly<Record<string, MCPServerConfig>>;
  readProjectAllowRules(): readonly string[];
}

/** Says what the rules of a session mean for its tools and their calls. */
export class PermissionManager {
  static readonly PLAN_LIFECYCLE_TOOLS: ReadonlySet<string> = new Set([
    ToolNames.ENTER_PLAN_MODE,
    ToolNames.EXIT_PLAN_MODE,
  ]);

  private readonly config: PermissionManagerHost;
  private readonly rules: SessionRules;
  private readonly triedRules: readonly string[] = [];

  constructor(config: PermissionManagerHost) {
    this.config = config;
    this.rules = new SessionRules(
      {
        allow: config.getPermissionsAllow(),
        ask: [...config.getPermissionsAsk(), ...(worksForChat(config) ? ASKED_FOR_CHATS : [])],
        deny: config.getPermissionsDeny(),
      },
      () => mayRunProjectCode(config.isTrustedFolder()),
    );
  }

  // What the rules say of a call

  async evaluate(context: PermissionCheckContext): Promise<PermissionDecision> {
    const { toolName, command } = context;
    if (!SHELL_LIKE_TOOLS.has(toolName) || command === undefined) return this.judge(context);
    if (isTooLongToJudge(command)) {
      const rules = this.rules.get('allow').filter(rule => coversTool(rule, context));
      const isOpen = rules.some(allowsAnyCommand) && this.findRestrictions(context).length === 0;
      return isOpen ? 'allow' : 'default';
    }
    const verdict = await this.evaluateCommand(context, command);
    if (verdict === 'deny') return verdict;
    const cwd = this.getPathContext(context).cwd;
    const operations = await this.readOperations(command, cwd, context);
    const raised = this.evaluateShellVirtualOps(operations, context);
    // What a command does to files can only hold it back.
    return raised === 'ask' || raised === 'deny' ? mostRestrictive([verdict, raised]) : verdict;
  }

  /** Whether these rules, kept beside the others, would let the call run unasked. */
  async wouldAllow(rules: readonly string[], context: PermissionCheckContext): Promise<boolean> {
    const trial: PermissionManager = Object.create(this, {
      rules: { value: this.rules.withAllowed(rules) },
      triedRules: { value: rules },
    });
    const decision = await trial.evaluate(context);
    const { command, cwd, owner } = context;
    if (decision !== 'default' || command === undefined) return decision === 'allow';
    return (await trial.resolveDefaultPermission(command, cwd, owner)) === 'allow';
  }

  /**
   * What a command line would show of files for which the file tools would ask. A path that can't be
   * known is missing.
   */
  async findClosedReads(
    command: string,
    cwd: string,
    owner: PlaceOwner = this.config,
  ): Promise<Array<string | undefined>> {
    if (isTooLongToJudge(command)) return [undefined];
    const isForChat = worksForChat(owner);
    const shown = isForChat ? extractNamedFiles(command, cwd) : extractShownFiles(command, cwd);
    const isOpen = (operation: ShellVirtualOp) => findClosedFiles(owner, operation).length === 0;
    const own = isForChat || shown.every(isOpen) ? undefined : findNewOutputs(command, cwd);
    const closed = shown
      .filter(
        ({ filePath = '', hasWildcards }) =>
          !own?.has(filePath) && (hasWildcards || !isCommandOutput(owner, filePath)),
      )
      .flatMap(it => findClosedFiles(owner, it));
    const isTrusted = mayRunProjectCode(this.config.isTrustedFolder());
    const isForeign = (folder: string) => !isTrusted || !isInWorkspace(owner, folder);
    if (
      (await mayDisguiseKeyFiles(command, cwd)) ||
      showsByForeignCode(command, cwd, isForeign) ||
      extractShellOperationsAcrossCommand(command, cwd).some(it => showsHomeFolder(owner, it)) ||
      (isForChat && !showsOnlyFiles(owner, command, cwd))
    ) {
      closed.push(undefined);
    }
    const isAllowed = (filePath: string | undefined) =>
      filePath !== undefined &&
      this.judge({ toolName: ToolNames.READ_FILE, cwd, filePath }) === 'allow';
    return [...new Set(closed)].filter(path => !isAllowed(path));
  }

  /** False when no rule can have anything to do with the call. */
  hasRelevantRules(context: PermissionCheckContext): boolean {
    const isShell = SHELL_LIKE_TOOLS.has(context.toolName);
    return this.rules
      .getAll()
      .some(
        rule =>
          coversTool(rule, context) ||
          (isShell &&
            ['path', 'domain'].includes(getSpecifierKind(rule.toolName)) &&
            !rule.invalid),
      );
  }

  hasMatchingAskRule(context: PermissionCheckContext): boolean {
    return this.findRestriction('ask', context) !== undefined;
  }

  findMatchingDenyRule(context: PermissionCheckContext): string | undefined {
    return this.findRestriction('deny', context)?.raw;
  }

  /** The rule that holds a command back because it may be about what the command does. */
  async findPossibleRestriction(
    context: PermissionCheckContext,
    types: readonly PermissionRuleType[] = RESTRICTING,
  ): Promise<string | undefined> {
    const { toolName, command } = context;
    if (!SHELL_LIKE_TOOLS.has(toolName) || command === undefined) return undefined;
    if (isTooLongToJudge(command)) return this.findRestrictions(context, types)[0]?.raw;
    const { cwd, projectRoot } = this.getPathContext(context);
    const restrictions = types.flatMap(type => this.rules.get(type));
    const commandRule = findPossibleCommandRule(restrictions, context, getLineForms(command));
    if (commandRule) return commandRule.raw;
    const operations = await this.readOperations(command, cwd, context);
    return operations
      .flatMap(operation => this.expand(operation))
      .flatMap(
        it => this.findReachedRule(it, toContext(it, cwd, projectRoot), restrictions)?.raw ?? [],
      )[0];
  }

  /** Each operation counts like a call of the tool that does the same. */
  evaluateShellVirtualOps(
    operations: readonly ShellVirtualOp[],
    { cwd, projectRoot }: Pick<PermissionCheckContext, 'cwd' | 'projectRoot'> = {},
  ): PermissionDecision {
    let worst: PermissionDecision = 'default';
    for (const operation of operations.flatMap(it => this.expand(it))) {
      const context = toContext(operation, cwd, projectRoot);
      let decision = this.judge(context);
      const isOpen = [decision, worst].every(it => DECISION_PRIORITY[it] < DECISION_PRIORITY.ask);
      if (isOpen && this.findReachedRule(operation, context)) {
        log.debug(`Asking: ${operation.virtualTool} of ${operation.filePath} can't be followed.`);
        decision = 'ask';
      }
      worst = mostRestrictive([worst, decision]);
      if (worst === 'deny') break;
    }
    return worst;
  }

  /** Without a rule, only commands that read are run unasked, and only where the file tools may. */
  async resolveDefaultPermission(
    command: string,
    cwd?: string,
    owner?: PlaceOwner,
  ): Promise<'allow' | 'ask'> {
    const directory = cwd ?? this.config.getTargetDir();
    const isOpen =
      (await this.onlyReads(command, directory)) &&
      (await this.findClosedReads(command, directory, owner)).length === 0;
    return isOpen ? 'allow' : 'ask';
  }

  // Which tools there are

  async getToolRegistrationStatus(name: string): Promise<'registered' | 'deferred' | 'disabled'> {
    if (!isToolEnabled(name, this.config.getCoreTools())) return 'disabled';
    const isDenied = this.rules
      .get('deny')
      .some(rule => coversTool(rule, { toolName: name }) && coversEveryCall(rule));
    if (isDenied) return 'disabled';
    const eager = this.config.getVisibleTools();
    const isEager = eager.size === 0 || eager.has(name) || this.isExemptFromEagerAllowList(name);
    return isEager ? 'registered' : 'deferred';
  }

  isExemptFromEagerAllowList(name: string): boolean {
    return (
      EXEMPT_TOOLS.has(name) ||
      PermissionManager.PLAN_LIFECYCLE_TOOLS.has(name) ||
      /^(?:mcp|computer_use)__/.test(name)
    );
  }

  // Changing the rules

  /** Counts at once. Who calls it keeps the rule in the settings. */
  addPersistentRule(raw: string, type: PermissionRuleType): PermissionRule {
    return this.rules.addPersistent(raw, type);
  }

  removePersistentRule(raw: string, type: PermissionRuleType): void {
    this.rules.removePersistent(raw, type);
  }

  addSessionRule(
    raw: string,
    type: PermissionRuleType,
    options?: SessionRuleOptions,
  ): PermissionRule {
    return this.rules.addForSession(raw, type, options);
  }

  forgetSessionRules(): void {
    this.rules.forgetSession();
  }

  /** What the skills of a project allow counts only there. */
  forgetProjectRules(): void {
    this.rules.forgetProject();
  }

  listRules(): ListedRule[] {
    return this.rules.list();
  }

  stripDangerousRulesForAutoMode(): void {
    this.rules.stripDangerous();
  }

  /** They do not count while mode `auto` is on. */
  getSetAsideRules(): string[] {
    return this.rules.getStripped();
  }

  restoreDangerousRules(): void {
    this.rules.restoreDangerous();
  }

  // Inside

  private async onlyReads(command: string, directory: string): Promise<boolean> {
    try {
      return await isShellCommandReadOnlyASTInDirectory(command, directory);
    } catch (error) {
      log.warn('AST read-only check failed, falling back to ask:', error);
      return false;
    }
  }

  /** With the files that git shows, where a rule could be about them. */
  private readOperations(
    command: string,
    cwd: string,
    { projectRoot }: PermissionCheckContext,
  ): Promise<ShellVirtualOp[]> {
    const addFiles = async (operation: ShellVirtualOp): Promise<ShellVirtualOp> => {
      const { gitReading, filePath } = operation;
      if (!gitReading || !filePath) return operation;
      const context = toContext(operation, cwd, projectRoot);
      const rules = this.getRestrictions().filter(rule => coversTool(rule, context));
      if (rules.length === 0) return operation;
      const places = this.getRestrictedPlaces(context);
      const filesOfGit = await listFilesOfGit(filePath, gitReading, workTree =>
        rules.some(({ specifier = '//**' }) =>
          [...places, { projectRoot: workTree, cwd: workTree }].some(it =>
            mayCoverBelow(specifier, workTree, it.projectRoot, it.cwd),
          ),
        ),
      );
      return filesOfGit ? { ...operation, filesOfGit } : operation;
    };
    return Promise.all(extractShellOperationsAcrossCommand(command, cwd).map(addFiles));
  }

  /** Looks at the disk only when a rule could be about what lies there. */
  private expand(operation: ShellVirtualOp): ShellVirtualOp[] {
    if (!operation.hasWildcards || operation.reachesBelow) return [operation];
    const context = toContext(operation, undefined, undefined);
    const isRestricted = this.getRestrictions().some(rule => coversTool(rule, context));
    return (isRestricted && expandWildcards(operation)) || [operation];
  }

  /** Those that may be about something that a command line does. */
  private findRestrictions(
    context: PermissionCheckContext,
    types: readonly PermissionRuleType[] = RESTRICTING,
  ): PermissionRule[] {
    return types
      .flatMap(type => this.rules.get(type))
      .filter(
        it => coversTool(it, context) || ['path', 'domain'].includes(getSpecifierKind(it.toolName)),
      );
  }

  private getRestrictions(): PermissionRule[] {
    return RESTRICTING.flatMap(type => this.rules.get(type));
  }

  private async evaluateCommand(
    context: PermissionCheckContext,
    line: string,
  ): Promise<PermissionDecision> {
    const { commands, mayBeAllowed } = await readShellLine(line);
    const texts = commands.map(command => command.text);
    if (this.getRestrictions().some(rule => coversTool(rule, context))) {
      const forms = getLineForms(line, texts);
      for (const type of ['deny', 'ask'] as const) {
        if (this.findCommandRule(type, context, line, forms)) return type;
      }
      if (findPossibleCommandRule(this.getRestrictions(), context, forms)) return 'ask';
    }
    if (mayBeAllowed) {
      const decision = await this.judgeWithLog(context, line, commands);
      const isForeign = decision === 'allow' && (await this.startsForeignPrograms(context, line));
      return isForeign ? 'ask' : decision;
    }
    // A rule for all commands needs to know them only where others are restricted.
    const isOpen = this.rules
      .get('allow')
      .some(rule => coversTool(rule, context) && allowsAnyCommand(rule));
    return isOpen && this.getRestrictions().length === 0 ? 'allow' : 'default';
  }

  private async judgeWithLog(
    context: PermissionCheckContext,
    line: string,
    commands: readonly ShellCommand[],
  ): Promise<PermissionDecision> {
    const decision = await this.judgeAllowedCommands(context, line, commands);
    const plain = writeTeeAsRedirection(line);
    if (decision === 'allow' || plain === line) return decision;
    const read = await readShellLine(plain);
    const isOpen =
      read.mayBeAllowed &&
      (await this.judgeAllowedCommands(context, plain, read.commands)) === 'allow';
    return isOpen ? 'allow' : decision;
  }

  private async judgeAllowedCommands(
    context: PermissionCheckContext,
    line: string,
    commands: readonly ShellCommand[],
  ): Promise<PermissionDecision> {
    const { owner = this.config } = context;
    const { cwd } = this.getPathContext(context);
    const isRefused = this.config.isTrustedFolder() === false;
    const given = this.rules.get('allow').filter(rule => coversTool(rule, context));
    // What a skill brings no user has approved, and its programs may tell or send what they are given.
    const isOpenToSkills = !given.some(it => it.fromSkill) || !mayReachKeys(line, cwd);
    const isForeign = (place: string | undefined) =>
      place !== undefined && leadsToForeignTree(place, this.config.getTargetDir());
    const runsForeignCode = isForeign(cwd) || (await this.mayRunReviewedCode(commands, cwd));
    const rules = given.filter(
      it => (!it.fromSkill || isOpenToSkills) && (!runsForeignCode || coversForeignTrees(it)),
    );
    const isOfOthers = (place: string | undefined) =>
      place !== undefined && holdsOtherProject(place, this.config.getTargetDir());
    const startsOthers = isOfOthers(cwd) && commands.some(({ text }) => mayRunFoundCode(text));
    const isWhole = rules.some(rule => allowsWholeLine(rule, line));
    if (isWhole && isInWorkspace(owner, cwd) && !startsOthers) {
      // The line is the same, and the archive that it unpacks perhaps another.
      return (await findBroughtFiles(line, cwd)).steering.length > 0 ? 'ask' : 'allow';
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
      if (!isMoving || /^\w+\+?=/.test(fullText)) return this.onlyReads(fullText, cwd);
      return isKnown
        ? this.onlyReadsIn(places, fullText)
        : this.onlyReads(`cd - && ${fullText}`, cwd);
    };

    const allowed: ShellCommand[] = [];
    const others: ShellCommand[] = [];
    let coversOtherPlaces = true;
    let isKeptCall = false;
    let mayTakeCode = false;
    for (const command of commands) {
      const forms = readPlainForms(command);
      const named = forms.flatMap(({ text }) => findNamedPlaces(text, cwd));
      const staysAtHome = !entersForeign && !named.some(isForeign);
      const runsOthers =
        mayRunFoundCode(command.text) && [...folders, ...named].some(place => isOfOthers(place));
      const found = forms.map(form => findAllowingRules(rules, form, isMoving ? undefined : cwd));
      const meant = (found.find(them => them.length > 0) ?? []).filter(
        rule =>
          (staysAtHome || coversForeignTrees(rule)) &&
          (!runsOthers ||
            isDangerousAllowRule(rule) ||
            findNamedPlaces(rule.specifier ?? '', cwd).some(isOfOthers)) &&
          // A clone of a stranger's project has other tests than the user's own.
          (!isRefused || !isKeptAnswer(rule) || !mayRunFoundCode(command.text)),
      );
      const isMade = writesText(owner, meant, command.fullText, isMoving ? places : [cwd]);
      const covering = isMade ? [] : meant;
      // In the folder of another project, `npm test` runs other code.
      const isHere = isInside && areInside(named);
      const namesPlace = ({ specifier = '' }: PermissionRule) =>
        isInside && findNamedPlaces(specifier, cwd).length > 0;
      const isMeant = isHere || covering.some(rule => allowsAnyCommand(rule) || namesPlace(rule));
      const isAllowed = covering.length > 0 && (isMeant || (await onlyReads(command)));
      coversOtherPlaces &&=
        !isAllowed || covering.some(rule => allowsAnyCommand(rule) || namesOtherPlace(rule));
      isKeptCall ||= isAllowed && covering.every(isKeptAnswer);
      // Who allowed any code at all is not asked where it lies.
      const isOpenToAny = (rule: PermissionRule) =>
        isDangerousAllowRule(rule) || coversForeignTrees(rule);
      mayTakeCode ||= isAllowed && mayRunFoundCode(command.text) && !covering.some(isOpenToAny);
      (isAllowed ? allowed : others).push(command);
    }
    if (allowed.length === 0) return 'default';
    for (const command of others) {
      if (command.steersOthers || !(await onlyReads(command))) return 'ask';
    }
    // Each reads only, but `env | rev` shows keys in a form in which they are not found.
    const parts = commands.flatMap(({ fullText }) => readSimpleCommands(fullText) ?? []);
    if (others.length > 0 && mayDisguiseKeys(parts, line, cwd)) return 'ask';
    // Only the whole line tells what a pipeline reads, and where.
    const closed = others.length > 0 ? await this.findClosedReads(line, cwd, owner) : [];
    if (closed.length > 0) {
      const readAlone = async (them: readonly ShellCommand[]) => {
        const reads = them.map(it => this.findClosedReads(it.fullText, cwd, owner));
        return new Set((await Promise.all(reads)).flat());
      };
      const approved = await readAlone(allowed);
      const left = await readAlone(others);
      if (closed.some(path => !approved.has(path) || left.has(path))) return 'ask';
    }
    // What is only read beside another command goes to the model alone.
    const isGivenText = TAKES_TEXTS.test(line) || allowed.some(({ isFed }) => isFed);
    const handsOn = () => givesKeyOn(line) || (isGivenText && handsOnKeyFiles(line, cwd));
    if (isKeptCall && (handsOn() || replacesPrograms(line, cwd))) return 'ask';
    if (!coversOtherPlaces) {
      const isClosed = (path: string) =>
        !isOpen(owner, path) ||
        (mayTakeCode && isOfOthers(path)) ||
        ((isKeptCall || mayTakeCode) && isMadeText(owner, path)) ||
        (isKeptCall && this.isClosedToOthers(path, cwd));
      if (await this.worksElsewhere(owner, line, cwd, isClosed)) return 'ask';
      if (reachesElsewhere(owner, line, cwd) || unpacksThroughLinks(owner, line, cwd)) return 'ask';
    }
    if (rules.some(allowsAnyCommand)) return 'allow';
    const mayReplace = this.config.getApprovalMode() === ApprovalMode.AUTO_EDIT;
    if ((!mayReplace && replacesWork(owner, line, cwd)) || fillsProtectedFile(line, cwd))
      return 'ask';
    const {
      steering,
      replaced = [],
      bringsPrograms,
      mayBeMore,
    } = await findBroughtFiles(line, cwd);
    if (steering.length > 0) return 'ask';
    if (!isKeptCall) return 'allow';
    const isUnusual =
      mayBeMore ||
      bringsPrograms ||
      givesOtherMeaning(owner, line, cwd) ||
      (await this.addsClosedFiles(line, cwd)) ||
      (!mayReplace && replaced.length > 0) ||
      // Without the rule, `gzip -c .env | base64` would be asked about.
      (allowed.some(({ text }) => getCommandRoot(text) !== 'git') &&
        (await mayDisguiseKeyFiles(line, cwd)));
    return isUnusual ? 'ask' : 'allow';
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
    for (const folder of folders) if (!(await this.onlyReads(command, folder))) return false;
    return true;
  }

  private async mayRunReviewedCode(
    commands: readonly ShellCommand[],
    cwd: string,
  ): Promise<boolean> {
    if (findReviewedTree(cwd) === undefined) return false;
    for (const { text, fullText } of commands) {
      if (mayRunFoundCode(text) && !(await this.onlyReads(fullText, cwd))) return true;
    }
    return false;
  }

  /** A rule for `git commit` was not given for `git commit -F ~/.ssh/id_rsa`, whatever the option is called. */
  private async worksElsewhere(
    owner: PlaceOwner,
    line: string,
    cwd: string,
    isClosedPath: (path: string) => boolean,
  ): Promise<boolean> {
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
      if (isClosed && (isAssignment || isGit || !(await this.onlyReads(text, cwd)))) return true;
    }
    return false;
  }

  private isClosedToOthers(path: string, cwd: string): boolean {
    return isNamedLikeKeys(path) || holdsUsedKey(path) || this.mayNotRead(path, cwd);
  }

  /** `git add .` names none of them, and the next push sends them. */
  private async addsClosedFiles(line: string, cwd: string): Promise<boolean> {
    const added = await listAddedFiles(line, cwd);
    if (!added) return true;
    const isRestricted = this.getRestrictions().some(it =>
      coversTool(it, { toolName: ToolNames.READ_FILE }),
    );
    return added.some(
      path => isNamedLikeKeys(path) || (isRestricted && this.mayNotRead(path, cwd)),
    );
  }

  /** A linter shows the lines of a file as well as `cat` does. Of a folder it counts what is right in it. */
  private mayNotRead(filePath: string, cwd: string): boolean {
    return [filePath, `${filePath}/x`].some(it => {
      const decision = this.judge({ toolName: ToolNames.READ_FILE, cwd, filePath: it });
      return decision === 'deny' || decision === 'ask';
    });
  }

  /** A rule for git was given with the user's own repositories in mind. */
  private async startsForeignPrograms(
    context: PermissionCheckContext,
    line: string,
  ): Promise<boolean> {
    const isTrusted = mayRunProjectCode(this.config.isTrustedFolder());
    const rules = this.rules.get('allow').filter(rule => coversTool(rule, context));
    const { cwd } = this.getPathContext(context);
    const isMeant = isTrusted ? isBroughtAlong : undefined;
    if (isTrusted && rules.some(rule => allowsWholeLine(rule, line))) return false;
    if (rules.some(allowsAnyCommand) || !mayStartRepositoryPrograms(line, cwd, isMeant))
      return false;
    return !(await this.onlyReads(line, cwd)) || showsByForeignCode(line, cwd);
  }

  /** The verdict of the rules on a call that is no command line. */
  private judge(context: PermissionCheckContext): PermissionDecision {
    for (const type of ['deny', 'ask', 'allow'] as const) {
      const mode = type === 'allow' ? 'canonical-only' : 'canonical';
      const rules = type === 'allow' ? this.getAllowRules(context) : this.rules.get(type);
      if (rules.some(rule => this.matches(rule, context, mode))) return type;
    }
    return 'default';
  }

  /** Those that were meant for such a call, and not only happen to cover it. */
  private getAllowRules({ toolName, filePath }: PermissionCheckContext): PermissionRule[] {
    const rules = this.rules.get('allow');
    if (EDIT_TOOLS.has(toolName) && filePath && isAutoModeProtectedWritePath(filePath)) {
      return rules.filter(namesProtectedPlace);
    }
    if (!toolName.startsWith('mcp__') || !this.isReplacement(toolName)) return rules;
    const meant = [...this.config.readProjectAllowRules(), ...this.triedRules];
    return rules.filter(({ raw }) => meant.includes(raw));
  }

  /** What the user allows his own servers is not for one that a project has put in their place. */
  private isReplacement(toolName: string): boolean {
    return Object.entries(this.config.getMergedMcpServers()).some(
      ([name, { replacesOwn }]) =>
        replacesOwn && toolName.startsWith(`mcp__${getServerPart(name)}__`),
    );
  }

  private findRestriction(
    type: 'ask' | 'deny',
    context: PermissionCheckContext,
  ): PermissionRule | undefined {
    const { toolName, command } = context;
    if (!SHELL_LIKE_TOOLS.has(toolName) || command === undefined) {
      return this.rules.get(type).find(rule => this.matches(rule, context, 'canonical'));
    }
    // Then none is known to be meant.
    if (isTooLongToJudge(command)) return undefined;
    const { cwd } = this.getPathContext(context);
    const operations = extractShellOperationsAcrossCommand(command, cwd)
      .flatMap(operation => this.expand(operation))
      .map(operation => toContext(operation, cwd, context.projectRoot));
    return (
      this.findCommandRule(type, context, command, getLineForms(command)) ??
      this.rules
        .get(type)
        .find(rule => operations.some(operation => this.matches(rule, operation, 'canonical')))
    );
  }

  private findCommandRule(
    type: 'ask' | 'deny',
    context: PermissionCheckContext,
    line: string,
    forms: ReadonlySet<string>,
  ): PermissionRule | undefined {
    const rules = this.rules.get(type).filter(rule => coversTool(rule, context));
    return rules.find(rule => restrictsLine(rule, line) || restrictsCommand(rule, forms));
  }

  private matches(
    rule: PermissionRule,
    context: PermissionCheckContext,
    mode: PathMatchMode,
  ): boolean {
    const places =
      mode === 'canonical' ? this.getRestrictedPlaces(context) : [this.getPathContext(context)];
    return places.some(place => matchesRule(rule, context, place, mode));
  }

  /** The shell may turn the path into one that a rule restricts. */
  private findReachedRule(
    operation: ShellVirtualOp,
    context: PermissionCheckContext,
    restrictions: readonly PermissionRule[] = this.getRestrictions(),
  ): PermissionRule | undefined {
    const { hasWildcards, reachesBelow, isListedFile, gitReading, filePath = '' } = operation;
    const isUnknown = operation.cwdUnknown && operation.pathMayDependOnCwd && !isListedFile;
    if (!isUnknown && !hasWildcards && !reachesBelow && !gitReading) return undefined;
    const places = this.getRestrictedPlaces(context);
    const tops = isListedFile ? (operation.namesFrom ?? []) : reachesBelow ? [filePath] : [];
    const mayMean = ({ specifier = '//**' }: PermissionRule) =>
      (gitReading && this.closesAbove(specifier, operation)) ||
      places.some(
        ({ projectRoot, cwd }) =>
          (gitReading && coversAny(specifier, operation.filesOfGit, projectRoot, cwd)) ||
          (hasWildcards &&
            !isListedFile &&
            mayExpandIntoPattern(filePath, specifier, projectRoot, cwd)) ||
          tops.some(
            top =>
              liesBelow(specifier, top, projectRoot, cwd, operation.onlyFiles) ||
              (isListedFile && isLinkedBelow(specifier, top, projectRoot, cwd)),
          ),
      );
    return restrictions.find(rule => coversTool(rule, context) && (isUnknown || mayMean(rule)));
  }

  /**
   * Git shows the whole repository, also to a session that works in one folder of it. What lies further up counts as
   * seen from the top, or `Read(.env)` would leave open the one that lies there.
   */
  private closesAbove(specifier: string, { filePath = '', filesOfGit }: ShellVirtualOp): boolean {
    const top = findGitRoot(filePath);
    if (top === undefined || !filesOfGit) return false;
    const project = getRealPath(this.config.getProjectRoot());
    const above = filesOfGit.filter(file => !isSubpath(project, file));
    return coversAny(specifier, above, top, top);
  }

  /**
   * Where `./secrets` and `/secrets` lie for a rule that restricts. A command that runs in another
   * folder must not lead around it, and an agent that works on a copy of the project must not read
   * the original's secrets either.
   */
  private getRestrictedPlaces(context: PermissionCheckContext): PathContext[] {
    const place = this.getPathContext(context);
    const roots = new Set([place.projectRoot, this.config.getProjectRoot()]);
    const others = [...roots].map(root => ({ projectRoot: root, cwd: root }));
    const isKnown = others.some(({ cwd }) => cwd === place.cwd);
    return isKnown ? others : [place, ...others];
  }

  private getPathContext({ cwd, projectRoot }: PermissionCheckContext): PathContext {
    return {
      projectRoot: projectRoot || this.config.getProjectRoot(),
      cwd: cwd || this.config.getTargetDir(),
    };
  }
}

/** Into a word or a variable of the line. */
const TAKES_TEXTS = /`|[$<]\(|\b(?:mapfile|read|readarray)\b/;
/**
 * The members of a chat may ask about the project, but its passwords are the owner's. On GitHub, everybody reads the
 * answer, and the words of a stranger may have asked for them.
 */
const ASKED_FOR_CHATS: readonly string[] = [
  'Read(.env)',
  'Read(.env.!(dist|example|sample|template))',
];

/** A long line with a `cd` in each step would be judged for minutes. */
const MAX_JUDGED_FOLDERS = 8;

const RESTRICTING: readonly PermissionRuleType[] = ['deny', 'ask'];

/** The text does not tell what `$TOOL x` or `eval "$(…)"` runs. */
function findPossibleCommandRule(
  rules: readonly PermissionRule[],
  context: PermissionCheckContext,
  forms: ReadonlySet<string>,
): PermissionRule | undefined {
  return rules.find(rule => coversTool(rule, context) && mayRestrictCommand(rule, forms));
}

/**
 * `Edit` and `Edit(/**)` are for the work in the project, and not for its hooks or what steers the
 * agent: such files start programs, which no rule about edits allows.
 */
function namesProtectedPlace({ specifier }: PermissionRule): boolean {
  return specifier !== undefined && isAutoModeProtectedWritePath(specifier.replace(/\*+/g, 'x'));
}

/** As in `Bash(cp ~/notes/* .)`. */
function namesOtherPlace({ specifier = '' }: PermissionRule): boolean {
  return /(?:^|[\s='"])(?:~|\/|\.\.)/.test(specifier);
}

const EXEMPT_TOOLS: ReadonlySet<string> = new Set([
  ToolNames.STRUCTURED_OUTPUT,
  ToolNames.TASK_STOP,
  ToolNames.TOOL_SEARCH,
]);

function mostRestrictive(decisions: readonly PermissionDecision[]): PermissionDecision {
  return decisions.reduce((worst, decision) =>
    DECISION_PRIORITY[decision] > DECISION_PRIORITY[worst] ? decision : worst,
  );
}

function toContext(
  { virtualTool, filePath, domain }: ShellVirtualOp,
  cwd: string | undefined,
  projectRoot: string | undefined,
): PermissionCheckContext {
  return { toolName: virtualTool, cwd, projectRoot, filePath, domain };
}

const log = createDebugLogger('PERMISSIONS');
