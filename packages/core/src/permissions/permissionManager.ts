import { mayRunProjectCode } from '../config/trustVerdict.ts';
import type { SessionValues } from '../config/values.ts';
import type { PermissionRuleType } from '../config/valueTypes.ts';
import { findGitRoot } from '../git/gitFolders.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import type { MCPServerConfig } from '../mcp/mcpServerConfig.ts';
import { getServerPart } from '../mcp/tools/mcpToolNames.ts';
import { worksForChat } from '../sessions/worksForChat.ts';
import { isTooLongToJudge } from '../shell/commands/longLines.ts';
import { isToolEnabled } from '../tools/base/toolEnablement.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import { getRealPath, isSubpath } from '../utils/paths/paths.ts';
import { AllowedLineJudge, lineOnlyReads } from './allowedLineJudge.ts';
import { isAutoModeProtectedWritePath } from './autoMode/protectedWrites.ts';
import { canonicalizePath } from './canonicalPaths.ts';
import { getLineForms } from './commandForms.ts';
import { findNewOutputs, isCommandOutput } from './commandOutputs.ts';
import { showsByForeignCode } from './foreignRepositories.ts';
import { withGitNames } from './gitNames.ts';
import { listFilesOfGit } from './gitReadings.ts';
import { extractNamedFiles, extractShownFiles, mayDisguiseKeyFiles } from './keyFiles.ts';
import { findClosedFiles, isInWorkspace, type PlaceOwner, showsHomeFolder } from './openPlaces.ts';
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
import { readShellLine } from './shellLine.ts';
import {
  extractShellOperationsAcrossCommand,
  type ShellVirtualOp,
} from './shellOperations/extract.ts';
import {
  allowsAnyCommand,
  mayRestrictCommand,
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
  readFolderTrust?: (folder: string) => boolean | undefined;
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
    return this.findMatchingAskRule(context) !== undefined;
  }

  findMatchingAskRule(context: PermissionCheckContext): string | undefined {
    return this.findRestriction('ask', context)?.raw;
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
    const commandRule = findPossibleCommandRule(
      restrictions,
      context,
      withGitNames(getLineForms(command), cwd),
    );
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
      (await lineOnlyReads(command, directory)) &&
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
      const { cwd } = this.getPathContext(context);
      const forms = withGitNames(getLineForms(line, texts), cwd);
      for (const type of ['deny', 'ask'] as const) {
        if (this.findCommandRule(type, context, line, forms)) return type;
      }
      if (findPossibleCommandRule(this.getRestrictions(), context, forms)) return 'ask';
    }
    if (mayBeAllowed) {
      return this.createLineJudge(context).judge(line, commands);
    }
    // A rule for all commands needs to know them only where others are restricted.
    const isOpen = this.rules
      .get('allow')
      .some(rule => coversTool(rule, context) && allowsAnyCommand(rule));
    return isOpen && this.getRestrictions().length === 0 ? 'allow' : 'default';
  }

  private createLineJudge(context: PermissionCheckContext): AllowedLineJudge {
    const { owner = this.config } = context;
    const { cwd, projectRoot } = this.getPathContext(context);
    return new AllowedLineJudge({
      config: this.config,
      owner,
      isTrial: this.triedRules.length > 0,
      cwd,
      home: projectRoot,
      rules: this.rules.get('allow').filter(rule => coversTool(rule, context)),
      restrictsReading: this.getRestrictions().some(it =>
        coversTool(it, { toolName: ToolNames.READ_FILE }),
      ),
      judgeRead: (filePath, cwd) => this.judge({ toolName: ToolNames.READ_FILE, cwd, filePath }),
      restrictsEditing: this.getRestrictions().some(it =>
        coversTool(it, { toolName: ToolNames.EDIT }),
      ),
      judgeEdit: (filePath, cwd) => this.judge({ toolName: ToolNames.EDIT, cwd, filePath }),
      findClosedReads: (line, cwd) => this.findClosedReads(line, cwd, owner),
    });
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
      this.findCommandRule(type, context, command, withGitNames(getLineForms(command), cwd)) ??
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
    const places = this.getRestrictedPlaces(context, [filePath, ...(operation.namesFrom ?? [])]);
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
  private getRestrictedPlaces(
    context: PermissionCheckContext,
    files: readonly string[] = context.filePath === undefined ? [] : [context.filePath],
  ): PathContext[] {
    const place = this.getPathContext(context);
    const outer = files.flatMap(file => this.findOuterRoots(file));
    const roots = new Set([place.projectRoot, this.config.getProjectRoot(), ...outer]);
    const others = [...roots].map(root => ({ projectRoot: root, cwd: root }));
    const isKnown = others.some(({ cwd }) => cwd === place.cwd);
    return isKnown ? others : [place, ...others];
  }

  /**
   * `Read(.env)` also closes that of a folder which was added to the workspace, and that of the repository in which the
   * project is one folder of many. There a rule counts as it would in a session of that folder.
   */
  private findOuterRoots(filePath: string): readonly string[] {
    const outer = this.listOuterFolders();
    if (outer.folders.length === 0) return [];
    const known = outer.rootsOf.get(filePath);
    if (known) return known;
    const file = canonicalizePath(filePath) ?? filePath;
    const roots = isSubpath(outer.project, file)
      ? []
      : outer.folders.filter(folder => isSubpath(folder, file) || isSubpath(file, folder));
    outer.rootsOf.set(filePath, roots);
    return roots;
  }

  /** Asked for each rule and file, and the same for all that is judged at once. */
  private listOuterFolders(): OuterFolders {
    const root = this.config.getProjectRoot();
    if (this.outerFolders?.root === root) return this.outerFolders;
    const project = getRealPath(root);
    const top = findGitRoot(project);
    const all = [...this.config.getWorkspaceContext().getDirectories(), ...(top ? [top] : [])];
    const folders = [...new Set(all.map(getRealPath))].filter(folder => folder !== project);
    this.outerFolders = { root, project, folders, rootsOf: new Map() };
    queueMicrotask(() => {
      this.outerFolders = undefined;
    });
    return this.outerFolders;
  }

  private outerFolders: OuterFolders | undefined;

  private getPathContext({ cwd, projectRoot }: PermissionCheckContext): PathContext {
    return {
      projectRoot: projectRoot || this.config.getProjectRoot(),
      cwd: cwd || this.config.getTargetDir(),
    };
  }
}

interface OuterFolders {
  root: string;
  project: string;
  folders: readonly string[];
  /** Those that have to do with a file, by its path. */
  rootsOf: Map<string, readonly string[]>;
}

/**
 * The members of a chat may ask about the project, but its passwords are the owner's. On GitHub, everybody reads the
 * answer, and the words of a stranger may have asked for them.
 */
const ASKED_FOR_CHATS: readonly string[] = [
  'Read(.env)',
  'Read(.env.!(dist|example|sample|template))',
  'Read({.envrc,.git-credentials,.netrc,.npmrc,.pgpass,.pypirc})',
  'Read(id_{rsa,dsa,ecdsa,ed25519})',
  'Read(*.{env,jks,key,keystore,p12,pem,pfx,tfstate})',
  'Read({credentials,secrets,service-account}.json)',
  'Read({.dev.vars,.htpasswd,secrets.toml,secrets.yaml,secrets.yml})',
];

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
