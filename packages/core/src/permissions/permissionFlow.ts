/*
 * Decides for one tool call whether it may run, is refused or waits for an answer, by joining what
 * the tool says of itself with what the rules say. The call's arguments are first reduced to a
 * context holding a command, a path, a host or a literal subject. The manager judges that context,
 * and a call that needs the user is then raised to a question. The approval mode plays no part
 * until needsConfirmation, which takes the final permission as its input.
 */
import { isAbsolute } from 'node:path';
import { ApprovalMode } from '../config/approvalMode.ts';
import type { SessionValues } from '../config/values.ts';
import type { ToolInvocation } from '../tools/base/toolBase.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import { expandTilde, resolvePath } from '../utils/paths/paths.ts';
import type { PlaceOwner } from './openPlaces.ts';
import type { PermissionManager } from './permissionManager.ts';
import type { PermissionCheckContext } from './ruleMatchers.ts';
import { getSpecifierKind, type PermissionDecision } from './ruleParser.ts';
import { readHost } from './shellOperations/operations.ts';

export interface PermissionFlowResult {
  /** What the tool itself says. */
  defaultPermission: PermissionDecision;
  /** After the rules. */
  finalPermission: PermissionDecision;
  /** An ask rule holds the call back. */
  pmForcedAsk: boolean;
  pmCtx: PermissionCheckContext;
  /** The call can't do its work without the user. */
  requiresUserInteraction: boolean;
  /** Only for a call that is refused. */
  denyMessage?: string;
}

export interface PermissionFlowConfig
  extends PlaceOwner,
    Pick<SessionValues, 'getTargetDir' | 'getProjectRoot'> {
  getPermissionManager(): PermissionManager | undefined;
}

/** What the tool and the rules say about one call, whatever the approval mode. */
export async function evaluatePermissionFlow(
  config: PermissionFlowConfig,
  invocation: ToolInvocation,
  toolName: string,
  toolParams: Record<string, unknown>,
): Promise<PermissionFlowResult> {
  const defaultPermission = await invocation.getDefaultPermission();
  const manager = config.getPermissionManager();
  const pmCtx: PermissionCheckContext = {
    ...buildPermissionCheckContext(
      toolName,
      toolParams,
      config.getTargetDir(),
      invocation.permissionAliases,
    ),
    projectRoot: config.getProjectRoot(),
    owner: config,
  };
  const ruled = await evaluatePermissionRules(manager, defaultPermission, pmCtx);
  const requiresUserInteraction = invocation.requiresUserInteraction();
  const flow = { ...ruled, defaultPermission, pmCtx, requiresUserInteraction };
  // A refusal is settled before the user's part is looked at, so a denied call stays denied even
  // when requiresUserInteraction is true.
  if (ruled.finalPermission === 'deny') {
    return { ...flow, denyMessage: describeDenial(toolName, defaultPermission, manager, pmCtx) };
  }
  return requiresUserInteraction ? { ...flow, finalPermission: 'ask' } : flow;
}

/** No rule lifts a tool's own refusal. */
export async function evaluatePermissionRules(
  manager: PermissionManager | undefined,
  defaultPermission: PermissionDecision,
  context: PermissionCheckContext,
): Promise<Pick<PermissionFlowResult, 'finalPermission' | 'pmForcedAsk'>> {
  const unchanged = { finalPermission: defaultPermission, pmForcedAsk: false };
  if (!manager || defaultPermission === 'deny' || !manager.hasRelevantRules(context)) {
    return unchanged;
  }
  const decision = await manager.evaluate(context);
  // With `default` the rules have no opinion and the tool's own answer stands. A tool's `ask` can
  // thus become `allow` through a rule, while its `deny` has already left above.
  if (decision === 'default') return unchanged;
  // The decision alone does not tell that an ask rule caused it, hence the second question to the
  // manager.
  const pmForcedAsk = decision === 'ask' && manager.hasMatchingAskRule(context);
  return { finalPermission: decision, pmForcedAsk };
}

export function needsConfirmation(
  finalPermission: PermissionDecision,
  approvalMode: ApprovalMode,
  toolName: string,
  requiresUserInteraction = false,
): boolean {
  // The order counts: a refused call is no question, and a call that needs the user is confirmed
  // even under YOLO. There, an `ask` for another tool than the user question gives false.
  if (finalPermission === 'deny') return false;
  if (requiresUserInteraction) return true;
  if (approvalMode === ApprovalMode.YOLO) return toolName === ToolNames.ASK_USER_QUESTION;
  return finalPermission !== 'allow';
}

/** Reads out of a call's arguments what rules can speak of. */
export function buildPermissionCheckContext(
  toolName: string,
  toolParams: Record<string, unknown>,
  targetDir: string,
  toolAliases?: readonly string[],
): PermissionCheckContext {
  // Takes the first name that holds a non-empty text: `{ file_path: '', path: 'a' }` gives `a`,
  // and a number is passed over.
  const readText = (...names: string[]) =>
    names.map(name => toolParams[name]).find(value => typeof value === 'string' && value !== '') as
      | string
      | undefined;
  const context = { toolName, toolAliases, toolParams, cwd: targetDir };
  switch (getSpecifierKind(toolName)) {
    case 'command': {
      const directory = readText('directory');
      const cwd = directory ? resolvePath(targetDir, directory) : targetDir;
      return { ...context, cwd, command: readText('command') };
    }
    case 'path': {
      // A call without a path is about the target folder itself, which then reads
      // `${targetDir}/.`.
      const path = expandTilde(readText('file_path', 'notebook_path', 'path') ?? '.');
      // Not resolved: `..` behind a link is for the matchers to understand.
      return { ...context, filePath: isAbsolute(path) ? path : `${targetDir}/${path}` };
    }
    case 'domain':
      return { ...context, domain: readHost(readText('url') ?? '') };
    case 'literal':
      // A tool without an entry in SUBJECTS passes no names, so its specifier is undefined.
      return { ...context, specifier: readText(...(SUBJECTS[toolName] ?? [])) };
  }
}

const SUBJECTS: Readonly<Record<string, readonly string[]>> = {
  [ToolNames.SKILL]: ['skill'],
  [ToolNames.AGENT]: ['subagent_type'],
  [ToolNames.READ_MCP_RESOURCE]: ['server'],
};

function describeDenial(
  toolName: string,
  defaultPermission: PermissionDecision,
  manager: PermissionManager | undefined,
  context: PermissionCheckContext,
): string {
  // The rules were not evaluated in this case, so none of them may be named as the reason.
  if (defaultPermission === 'deny') {
    return `Tool "${toolName}" is denied: the tool's default permission is 'deny'.`;
  }
  const rule = manager?.findMatchingDenyRule(context);
  const reason = rule === undefined ? '' : ` Matching deny rule: "${rule}".`;
  return `Tool "${toolName}" is denied by permission rules.${reason}`;
}
