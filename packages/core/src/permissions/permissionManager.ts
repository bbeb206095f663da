import { mayRunProjectCode } from '../config/trustVerdict.ts';
import type { SessionValues } from '../config/values.ts';
import type { PermissionRuleType } from '../config/valueTypes.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { isShellCommandReadOnlyASTInDirectory } from '../shell/commands/commandSafety.ts';
import { isToolEnabled } from '../tools/base/toolEnablement.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import { isAutoModeProtectedWritePath } from './autoMode/protectedWrites.ts';
import { getCommandForms, getCommandPieces } from './commandForms.ts';
import { findClosedFiles, type PlaceOwner } from './openPlaces.ts';
import { liesBelow, mayExpandIntoPattern, type PathMatchMode } from './pathPatterns.ts';
import {
  coversTool,
  matchesRule,
  type PathContext,
  type PermissionCheckContext,
} from './ruleMatchers.ts';
import {
  DECISION_PRIORITY,
  getSpecifierKind,
  type PermissionDecision,
  type PermissionRule,
  SHELL_LIKE_TOOLS,
} from './ruleParser.ts';
import { type ListedRule, SessionRules } from './sessionRules.ts';
import { readShellLine, type ShellCommand } from './shellLine.ts';
import {
  extractShellOperationsAcrossCommand,
  type ShellVirtualOp,
} from './shellOperations/extract.ts';
import { allowsCommand, allowsWholeLine, restrictsCommand, restrictsLine } from './shellRules.ts';
import { expandWildcards } from './wildcardExpansion.ts';

export interface PermissionManagerHost
  extends PlaceOwner,
    Pick<
      SessionValues,
      'getPermissionsAsk' | 'getCoreTools' | 'getVisibleTools' | 'getProjectRoot' | 'getCwd'
    > {
  getPermissionsAllow(): readonly string[];
  getPermissionsDeny(): readonly string[];
  isTrustedFolder(): boolean | undefined;
}

/** Says what the rules of a session mean for its tools and their calls. */
export class PermissionManager {
  static readonly PLAN_LIFECYCLE_TOOLS: ReadonlySet<string> = new Set([
    ToolNames.ENTER_PLAN_MODE,
    ToolNames.EXIT_PLAN_MODE,
  ]);

  private readonly config: PermissionManagerHost;
  private readonly rules: SessionRules;

  constructor(config: PermissionManagerHost) {
    this.config = config;
    this.rules = new SessionRules(
      {
        allow: config.getPermissionsAllow(),
        ask: config.getPermissionsAsk(),
        deny: config.getPermissionsDeny(),
      },
      () => mayRunProjectCode(config.isTrustedFolder()),
    );
  }

  // What the rules say of a call

  async evaluate(context: PermissionCheckContext): Promise<PermissionDecision> {
    const { toolName, command } = context;
    if (!SHELL_LIKE_TOOLS.has(toolName) || command === undefined) return this.judge(context);
    const verdict = await this.evaluateCommand(context, command);
    if (verdict === 'deny') return verdict;
    const cwd = this.getPathContext(context).cwd;
    const operations = extractShellOperationsAcrossCommand(command, cwd);
    const raised = this.evaluateShellVirtualOps(operations, context);
    // What a command does to files can only hold it back.
    return raised === 'ask' || raised === 'deny' ? mostRestrictive([verdict, raised]) : verdict;
  }

  /** Whether these rules, kept beside the others, would let the call run unasked. */
  async wouldAllow(rules: readonly string[], context: PermissionCheckContext): Promise<boolean> {
    const trial: PermissionManager = Object.create(this, {
      rules: { value: this.rules.withAllowed(rules) },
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
  findClosedReads(
    command: string,
    cwd: string,
    owner: PlaceOwner = this.config,
  ): Array<string | undefined> {
    const closed = extractShellOperationsAcrossCommand(command, cwd).flatMap(operation =>
      findClosedFiles(owner, operation),
    );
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
      if (isOpen && this.mayBeRestricted(operation, context)) {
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
    const directory = cwd ?? this.config.getCwd();
    const isOpen =
      (await this.onlyReads(command, directory)) &&
      this.findClosedReads(command, directory, owner).length === 0;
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
    options?: { trustGated?: boolean },
  ): PermissionRule {
    return this.rules.addForSession(raw, type, options);
  }

  forgetSessionRules(): void {
    this.rules.forgetSession();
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

  /** Looks at the disk only when a rule could be about what lies there. */
  private expand(operation: ShellVirtualOp): ShellVirtualOp[] {
    if (!operation.hasWildcards || operation.reachesBelow) return [operation];
    const context = toContext(operation, undefined, undefined);
    const isRestricted = this.getRestrictions().some(rule => coversTool(rule, context));
    return (isRestricted && expandWildcards(operation)) || [operation];
  }

  private getRestrictions(): PermissionRule[] {
    return [...this.rules.get('deny'), ...this.rules.get('ask')];
  }

  private async evaluateCommand(
    context: PermissionCheckContext,
    line: string,
  ): Promise<PermissionDecision> {
    const { commands, mayBeAllowed } = await readShellLine(line);
    const texts = commands.map(command => command.text);
    for (const type of ['deny', 'ask'] as const) {
      if (this.findCommandRule(type, context, line, texts)) return type;
    }

    const allowing = this.rules.get('allow').filter(rule => coversTool(rule, context));
    const isAllowed = (command: ShellCommand) =>
      mayBeAllowed && allowing.some(rule => allowsCommand(rule, command));
    if (mayBeAllowed && allowing.some(rule => allowsWholeLine(rule, line))) return 'allow';
    const others = commands.filter(command => !isAllowed(command));
    if (others.length === commands.length) return 'default';
    const { cwd } = this.getPathContext(context);
    for (const { fullText, steersOthers } of others) {
      if (steersOthers || !(await this.onlyReads(fullText, cwd))) return 'ask';
    }
    // Only the whole line tells what a pipeline reads, and where.
    const { owner } = context;
    const closed = others.length > 0 ? this.findClosedReads(line, cwd, owner) : [];
    if (closed.length > 0) {
      const readAlone = (them: readonly ShellCommand[]) =>
        them.flatMap(it => this.findClosedReads(it.fullText, cwd, owner));
      const approved = new Set(readAlone(commands.filter(isAllowed)));
      const left = new Set(readAlone(others));
      if (closed.some(path => !approved.has(path) || left.has(path))) return 'ask';
    }
    return !allowing.some(coversEveryCall) && fillsProtectedFile(line, cwd) ? 'ask' : 'allow';
  }

  /** The verdict of the rules on a call that is no command line. */
  private judge(context: PermissionCheckContext): PermissionDecision {
    for (const type of ['deny', 'ask', 'allow'] as const) {
      const mode = type === 'allow' ? 'canonical-only' : 'canonical';
      if (this.rules.get(type).some(rule => this.matches(rule, context, mode))) return type;
    }
    return 'default';
  }

  private findRestriction(
    type: 'ask' | 'deny',
    context: PermissionCheckContext,
  ): PermissionRule | undefined {
    const { toolName, command } = context;
    if (!SHELL_LIKE_TOOLS.has(toolName) || command === undefined) {
      return this.rules.get(type).find(rule => this.matches(rule, context, 'canonical'));
    }
    const { cwd } = this.getPathContext(context);
    const operations = extractShellOperationsAcrossCommand(command, cwd)
      .flatMap(operation => this.expand(operation))
      .map(operation => toContext(operation, cwd, context.projectRoot));
    return (
      this.findCommandRule(type, context, command) ??
      this.rules
        .get(type)
        .find(rule => operations.some(operation => this.matches(rule, operation, 'canonical')))
    );
  }

  private findCommandRule(
    type: 'ask' | 'deny',
    context: PermissionCheckContext,
    line: string,
    furtherCommands: readonly string[] = [],
  ): PermissionRule | undefined {
    const rules = this.rules.get(type).filter(rule => coversTool(rule, context));
    if (rules.length === 0) return undefined;
    const commands = new Set([...getCommandPieces(line), ...furtherCommands]);
    const forms = [...commands].map(getCommandForms);
    return rules.find(
      rule => restrictsLine(rule, line) || forms.some(it => restrictsCommand(rule, it)),
    );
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
  private mayBeRestricted(operation: ShellVirtualOp, context: PermissionCheckContext): boolean {
    const { cwdUnknown, pathMayDependOnCwd, hasWildcards, reachesBelow, filePath = '' } = operation;
    const isUnknown = cwdUnknown && pathMayDependOnCwd;
    if (!isUnknown && !hasWildcards && !reachesBelow) return false;
    const places = this.getRestrictedPlaces(context);
    const mayMean = ({ specifier = '//**' }: PermissionRule) =>
      places.some(
        ({ projectRoot, cwd }) =>
          (hasWildcards && mayExpandIntoPattern(filePath, specifier, projectRoot, cwd)) ||
          (reachesBelow && liesBelow(specifier, filePath, projectRoot, cwd)),
      );
    return this.getRestrictions().some(
      rule => coversTool(rule, context) && (isUnknown || mayMean(rule)),
    );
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
      cwd: cwd || this.config.getCwd(),
    };
  }
}

/** Who allowed `git log` did not allow to fill `~/.bashrc` with what it prints. */
function fillsProtectedFile(line: string, cwd: string): boolean {
  return extractShellOperationsAcrossCommand(line, cwd)
    .filter(({ isOutput }) => isOutput)
    .flatMap(operation => expandWildcards(operation) ?? [operation])
    .some(
      ({ filePath = '', hasWildcards }) =>
        isAutoModeProtectedWritePath(filePath) || (hasWildcards && COMPUTED_NAME.test(filePath)),
    );
}

/** The line may make `.profile` of it. With an ending such as `.log`, it is nothing of that kind. */
const COMPUTED_NAME = /\/(?:\*|\.[^/]*\*)[^/.]*$/;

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

function coversEveryCall({ specifier, toolName }: PermissionRule): boolean {
  return specifier === undefined || (specifier === '*' && getSpecifierKind(toolName) === 'command');
}

const log = createDebugLogger('PERMISSIONS');
