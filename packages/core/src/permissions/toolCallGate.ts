import { ApprovalMode } from '../config/approvalMode.ts';
import { mayRunProjectCode } from '../config/trustVerdict.ts';
import type { SessionValues } from '../config/values.ts';
import type { ToolFailureKind } from '../engine/scheduler/toolSpans.ts';
import { isHiddenInHome } from '../files/hiddenHomeFiles.ts';
import type { WorkspaceContext } from '../files/workspaceContext.ts';
import { isShellCommandReadOnlyASTInDirectory } from '../shell/commands/commandSafety.ts';
import { StructuredToolError, type ToolInvocation } from '../tools/base/toolBase.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import { Kind, type ToolCallConfirmationDetails, ToolErrorType } from '../tools/base/toolTypes.ts';
import { isAutoModeProtectedWritePath } from './autoMode/protectedWrites.ts';
import { mayStartRepositoryPrograms } from './foreignRepositories.ts';
import { holdsUsedKey } from './keyFiles.ts';
import { describeLinksOutside } from './linkWarnings.ts';
import { getModePause } from './modes/modePause.ts';
import type { PermissionFlowConfig } from './permissionFlow.ts';
import {
  evaluatePermissionFlow,
  needsConfirmation,
  type PermissionFlowResult,
} from './permissionFlow.ts';
import { PermissionManager } from './permissionManager.ts';
import type { PermissionHookConfig } from './permissionRequestHook.ts';
import { askPermissionHooks } from './permissionRequestHook.ts';
import type { PlanModeConfig } from './planModeShell.ts';
import {
  decidePlanModeShell,
  decoratePlanModeShellConfirmation,
  describePlanModeEnd,
  type PlanModeShellDecision,
} from './planModeShell.ts';
import type { PermissionCheckContext } from './ruleMatchers.ts';
import { SHELL_LIKE_TOOLS } from './ruleParser.ts';
import { suggestAllowRule } from './ruleSuggestion.ts';

type Refusal = {
  kind: 'refuse';
  message: string;
  errorType: ToolErrorType;
  /** Which of the places that can refuse a call has done so. */
  failureKind: ToolFailureKind;
  /** The reason of the judge of mode `auto`. */
  deniedByAutoMode?: string;
};

export type ToolCallVerdict =
  | {
      kind: 'run';
      /** A hook approved the call with these arguments instead of its own. */
      updatedInput?: Record<string, unknown>;
    }
  | Refusal
  | {
      kind: 'ask';
      details: ToolCallConfirmationDetails;
      /** There for a shell command in plan mode: the answer must fit exactly what was shown. */
      planDecision?: PlanModeShellDecision;
    };

/** The verdict before anything was prepared for the user. */
export type ToolCallJudgement =
  | { kind: 'run' }
  | Refusal
  | {
      kind: 'ask';
      planDecision?: PlanModeShellDecision;
      /** Why the judge of mode `auto` leaves the call to the user. */
      fallback?: { reason: string; message: string };
      /** An ask rule stands above any rule that an answer could save. */
      isForcedByRule: boolean;
      /** What rules can say of the call. */
      context: PermissionCheckContext;
    };

/** Decides in the user's place in mode `auto`. */
export type AutoModeJudge = (
  call: { name: string; args: Record<string, unknown>; invocation: ToolInvocation },
  flow: PermissionFlowResult,
  signal: AbortSignal,
) => Promise<
  | { kind: 'run' }
  | { kind: 'refuse'; message: string; deniedByAutoMode?: string }
  /** A warning only when the judge could not decide. */
  | { kind: 'ask'; fallback?: { reason: string; message: string } }
>;

/** What the gate asks of a session. */
export interface GateConfig
  extends PermissionFlowConfig,
    PermissionHookConfig,
    PlanModeConfig,
    Pick<
      SessionValues,
      | 'isInteractive'
      | 'getExperimentalZedIntegration'
      | 'getInputFormat'
      | 'getShouldAvoidPermissionPrompts'
    > {
  getWorkspaceContext(): WorkspaceContext;
  isTrustedFolder(): boolean | undefined;
  createAutoModeJudge(): AutoModeJudge;
}

/**
 * Decides for every front end whether a call runs, whether the user is asked, or neither. What is
 * judged is the invocation that will run: new arguments need a new verdict.
 */
export async function decideToolCall(
  config: GateConfig,
  invocation: ToolInvocation,
  name: string,
  args: Record<string, unknown>,
  signal: AbortSignal,
  approval: { isApproved?: boolean } = {},
): Promise<ToolCallVerdict> {
  const judgement = await judgeToolCall(config, invocation, name, args, signal, approval);
  if (judgement.kind !== 'ask') return judgement;
  const { planDecision, fallback, isForcedByRule, context } = judgement;
  try {
    const proposed = await offerUsefulRules(
      config,
      await invocation.getConfirmationDetails(signal),
      context,
    );
    const details = planDecision
      ? decoratePlanModeShellConfirmation(planDecision, proposed)
      : proposed;
    const escapes = describeLinksOutside(
      config,
      invocation.toolLocations().map(({ path }) => path),
    );
    const reached =
      !isForcedByRule && (await config.getPermissionManager()?.findPossibleRestriction(context));
    const warnings = [
      ...(details.warnings ?? []),
      ...escapes,
      ...(reached ? [describeReachedRule(reached)] : []),
    ];
    const shown = {
      ...details,
      ...(warnings.length > 0 && { warnings }),
      ...(fallback && { autoModeFallback: fallback }),
      ...((isForcedByRule || acceptsEdits(config, details)) && { hideAlwaysAllow: true }),
    };
    const answer = await askPermissionHooks(config, name, args, shown, signal);
    if (answer?.behavior === 'deny') {
      return createRefusal(answer.message ?? DENIED_BY_HOOK, 'permission_hook_denied');
    }
    // Hooks speak for the user, but what only a person can say, no hook says.
    const needsPerson = invocation.requiresUserInteraction() || planDecision !== undefined;
    if (answer?.behavior === 'allow' && !needsPerson) {
      const { updatedInput } = answer;
      return { kind: 'run', ...(updatedInput && { updatedInput }) };
    }
    return { kind: 'ask', details: shown, ...(planDecision && { planDecision }) };
  } catch (error) {
    if (error instanceof StructuredToolError) return refuseUnusable(error);
    throw error;
  }
}

/**
 * A user who allows a call for good must not be asked about the same call again. Where the usual rules
 * don't achieve that, one for exactly this call may, and if not, nothing of that kind is offered.
 */
async function offerUsefulRules(
  config: GateConfig,
  details: ToolCallConfirmationDetails,
  context: PermissionCheckContext,
): Promise<ToolCallConfirmationDetails> {
  const manager = config.getPermissionManager();
  const { type } = details;
  const keepsRules = type === 'exec' || type === 'info' || type === 'mcp';
  if (!manager || !keepsRules || (type === 'info' && details.hideAlwaysAllow)) return details;
  const { permissionRules = [] } = details;
  if (permissionRules.length > 0 && (await manager.wouldAllow(permissionRules, context))) {
    return details;
  }
  const { filePath } = context;
  // Then the call asks for another reason than its path.
  const isOpenPath = filePath && config.getWorkspaceContext().isPathWithinWorkspace(filePath);
  const exactRule = isOpenPath ? undefined : suggestAllowRule(context);
  if (exactRule === undefined || !(await manager.wouldAllow([exactRule], context))) {
    return { ...details, hideAlwaysAllow: true };
  }
  return { ...details, permissionRules: [exactRule], hideAlwaysAllow: false };
}

/** What is still asked about then is so in every mode but `yolo`. */
function acceptsEdits(config: GateConfig, { type }: ToolCallConfirmationDetails): boolean {
  return type === 'edit' && config.getApprovalMode() === ApprovalMode.AUTO_EDIT;
}

const DENIED_BY_HOOK = 'A hook of the user refuses this call.';

/**
 * Only decides: no hook runs, and nothing is prepared for the user. What he has approved himself is
 * held against the rules, and not judged by a model once more.
 */
export async function judgeToolCall(
  config: GateConfig,
  invocation: ToolInvocation,
  name: string,
  args: Record<string, unknown>,
  signal: AbortSignal,
  { isApproved = false }: { isApproved?: boolean } = {},
): Promise<ToolCallJudgement> {
  await getModePause(config).wait();
  const flow = await evaluatePermissionFlow(config, invocation, name, args);
  if (flow.denyMessage !== undefined) return createRefusal(flow.denyMessage);

  const mode = config.getApprovalMode();
  if (mode === ApprovalMode.YOLO && flow.finalPermission === 'ask') {
    // This mode never asks, so what may be denied is not run.
    const denied = await config
      .getPermissionManager()
      ?.findPossibleRestriction(flow.pmCtx, ['deny']);
    if (denied)
      return createRefusal(
        `Tool "${name}" was not run. ${describeReachedRule(denied)} ${NAMES_HELP}`,
      );
  }
  const kind = config.getToolRegistry()?.getTool(name)?.kind;
  let planDecision: PlanModeShellDecision | undefined;
  if (mode === ApprovalMode.PLAN && SHELL_LIKE_TOOLS.has(name)) {
    planDecision = await decidePlanModeShell(config, name, args);
    if (planDecision.classification === 'write') {
      return createRefusal(planDecision.noApprovalMessage, 'plan_mode_blocked');
    }
  } else if (mode === ApprovalMode.PLAN && !isOpenInPlanMode(name, kind, flow)) {
    return createRefusal(describePlanMode(config, name), 'plan_mode_blocked');
  }

  if (mode === ApprovalMode.AUTO_EDIT && mayEditUnasked(config, invocation, flow)) {
    if (kind === Kind.Edit) return { kind: 'run' };
    const edited = name === ToolNames.SHELL && (await judgeSedEdit(invocation, signal));
    if (edited) return edited;
  }
  let fallback: { reason: string; message: string } | undefined;
  if (mode === ApprovalMode.AUTO && !flow.requiresUserInteraction && !isApproved) {
    const verdict = await config.createAutoModeJudge()({ name, args, invocation }, flow, signal);
    // Meanwhile the user may have taken it over himself.
    if (config.getApprovalMode() !== mode) {
      return judgeToolCall(config, invocation, name, args, signal);
    }
    if (verdict.kind === 'run') return verdict;
    if (verdict.kind === 'refuse') {
      const { message, deniedByAutoMode } = verdict;
      return { ...createRefusal(message), ...(deniedByAutoMode && { deniedByAutoMode }) };
    }
    fallback = verdict.fallback;
  }

  const isOpen = flow.finalPermission === 'allow' && invocation.canAutoApproveOnAllow();
  const permission = isOpen ? 'allow' : 'ask';
  const isAsked =
    fallback !== undefined ||
    planDecision?.classification === 'unknown' ||
    needsConfirmation(permission, mode, name, flow.requiresUserInteraction);
  if (!isAsked) return { kind: 'run' };
  if (!sessionCanPrompt(config)) {
    const problem = await describeNobodyThere(config, invocation, name, flow, planDecision, signal);
    const message = fallback ? `${fallback.message} ${problem}` : problem;
    return createRefusal(message, getMissingPromptKind(config));
  }
  return {
    kind: 'ask',
    isForcedByRule: flow.pmForcedAsk,
    context: flow.pmCtx,
    ...(fallback && { fallback }),
    ...(planDecision && { planDecision }),
  };
}

/** Whether a user or an editor can answer a question. A run without one must not hang. */
export function sessionCanPrompt(
  config: Pick<
    SessionValues,
    | 'isInteractive'
    | 'getExperimentalZedIntegration'
    | 'getInputFormat'
    | 'getShouldAvoidPermissionPrompts'
  >,
): boolean {
  if (config.getShouldAvoidPermissionPrompts()) return false;
  return (
    config.isInteractive() ||
    config.getExperimentalZedIntegration() ||
    config.getInputFormat() === 'stream-json'
  );
}

/** An agent in the background has no user to ask even where the session has one. */
export function getMissingPromptKind(
  config: Pick<SessionValues, 'getShouldAvoidPermissionPrompts'>,
): ToolFailureKind {
  return config.getShouldAvoidPermissionPrompts()
    ? 'background_agent_denied'
    : 'non_interactive_denied';
}

/** Of what is neither known to change something nor known to be harmless, the tool's word counts. */
function isOpenInPlanMode(
  name: string,
  kind: Kind | undefined,
  { defaultPermission }: PermissionFlowResult,
): boolean {
  if (PermissionManager.PLAN_LIFECYCLE_TOOLS.has(name)) return true;
  if (kind && CHANGING_KINDS.has(kind)) return false;
  return (kind && HARMLESS_KINDS.has(kind)) || defaultPermission === 'allow';
}

const CHANGING_KINDS: ReadonlySet<Kind> = new Set([Kind.Edit, Kind.Delete, Kind.Move]);
const HARMLESS_KINDS: ReadonlySet<Kind> = new Set([Kind.Read, Kind.Search, Kind.Fetch, Kind.Think]);

/** Edits inside of the workspace, but not of what steers the agent. */
function mayEditUnasked(
  config: GateConfig,
  invocation: ToolInvocation,
  flow: PermissionFlowResult,
) {
  if (flow.finalPermission !== 'ask' || flow.pmForcedAsk || flow.requiresUserInteraction) {
    return false;
  }
  const workspace = config.getWorkspaceContext();
  const locations = invocation.toolLocations();
  return (
    locations.length > 0 &&
    locations.every(
      ({ path }) =>
        workspace.isPathWithinWorkspace(path) &&
        !isAutoModeProtectedWritePath(path) &&
        // A change can take a key apart, and then it is shown.
        !holdsUsedKey(path) &&
        !isHiddenInHome(workspace, path),
    )
  );
}

/**
 * A `sed` command that changes one file is shown and done like any other edit. Nothing when only the
 * real `sed` can do it.
 */
async function judgeSedEdit(
  invocation: ToolInvocation,
  signal: AbortSignal,
): Promise<{ kind: 'run' } | Refusal | undefined> {
  try {
    const { type } = await invocation.getConfirmationDetails(signal);
    return type === 'edit' ? { kind: 'run' } : undefined;
  } catch (error) {
    if (error instanceof StructuredToolError) return refuseUnusable(error);
    throw error;
  }
}

function describePlanMode(config: GateConfig, name: string): string {
  return `Tool "${name}" was not run: plan mode is on, and it may change something. ${describePlanModeEnd(config)}`;
}

/** Whether a call was refused because there was no user to ask, and not by a rule or a hook. */
export function isMissingApproval(message: string | undefined): boolean {
  return message?.includes(NOBODY_THERE) ?? false;
}

const NOBODY_THERE = 'and nobody can give it in this session';

/** For the model, and for the user who reads why a run without anybody present did not get on. */
async function describeNobodyThere(
  config: GateConfig,
  invocation: ToolInvocation,
  name: string,
  { pmForcedAsk, requiresUserInteraction, pmCtx }: PermissionFlowResult,
  planDecision: PlanModeShellDecision | undefined,
  signal: AbortSignal,
): Promise<string> {
  const problem = `Tool "${name}" needs the user's approval, ${NOBODY_THERE}. The call was not run.`;
  if (requiresUserInteraction || planDecision?.classification === 'unknown') return problem;
  if (pmForcedAsk) return `${problem} A rule in permissions.ask holds it back.`;
  const reached = await config.getPermissionManager()?.findPossibleRestriction(pmCtx);
  if (reached) {
    return `${problem} ${describeReachedRule(reached)} ${NAMES_HELP}`;
  }
  const { command = '', cwd = config.getTargetDir() } = pmCtx;
  const explained = (await onlyWritesFiles(command, cwd)) ? `${problem} ${ONLY_WRITES}` : problem;
  const rules = await findUsefulRules(config, invocation, pmCtx, signal);
  if (rules.length > 0) {
    const named = rules.map(rule => `\`${rule}\``).join(', ');
    return `${explained} The user can allow it in the settings, with ${named} in \`permissions.allow\`.`;
  }
  const awaitsTrust =
    !mayRunProjectCode(config.isTrustedFolder()) && mayStartRepositoryPrograms(command, cwd);
  return awaitsTrust ? `${explained} ${AWAITS_TRUST}` : explained;
}

/** Models often keep in a file what the next command could have from a pipe. */
async function onlyWritesFiles(command: string, cwd: string): Promise<boolean> {
  const withoutFiles = command.replace(INTO_FILE, '');
  return withoutFiles !== command && isShellCommandReadOnlyASTInDirectory(withoutFiles, cwd);
}

/** As in `sort a.txt > b.txt`, but not `2>&1` and `2>/dev/null`. */
const INTO_FILE = /(?<!\d)\d*>>?\s*(?![&>\s]|\/dev\/null)[^\s;|&()]+/g;
const ONLY_WRITES = 'It would need none if it wrote into no file: use a pipe instead.';

/** What a user who is there would be offered, or else the rule for exactly this call. */
async function findUsefulRules(
  config: GateConfig,
  invocation: ToolInvocation,
  context: PermissionCheckContext,
  signal: AbortSignal,
): Promise<readonly string[]> {
  if (SHELL_LIKE_TOOLS.has(context.toolName)) {
    // Of a `sed` command that it can't use, the tool says so by an error.
    const details = await invocation.getConfirmationDetails(signal).catch(() => undefined);
    const offered = details?.type === 'exec' && (await offerUsefulRules(config, details, context));
    if (offered && offered.type === 'exec' && !offered.hideAlwaysAllow) {
      return offered.permissionRules ?? [];
    }
  }
  const rule = suggestAllowRule(context);
  return rule && (await config.getPermissionManager()?.wouldAllow([rule], context)) ? [rule] : [];
}

const AWAITS_TRUST =
  'The user has not trusted this folder, and git may run programs or hooks of its repository. To decide, start tarn in it once in a terminal.';
const NAMES_HELP = 'Write the names of the programs, files and folders that you need into it.';

function describeReachedRule(rule: string): string {
  return `This command may do what the rule "${rule}" restricts.`;
}

function createRefusal(
  message: string,
  failureKind: ToolFailureKind = 'permission_denied',
): Refusal {
  return { kind: 'refuse', message, errorType: ToolErrorType.EXECUTION_DENIED, failureKind };
}

/** The tool can't even say what it would do with such arguments. */
function refuseUnusable({ message, type: errorType }: StructuredToolError): Refusal {
  return { kind: 'refuse', message, errorType, failureKind: 'tool_error' };
}
