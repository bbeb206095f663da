/**
 * An answer may create a file with one call and change it with the next. Such a change can't be judged,
 * nor shown to the user, before the first call has run. And a command that only reads may do more
 * behind a call that brings a link, or settings of a repository. By then a tool server may offer a prompt by
 * the name of a skill.
 */
import type { FileReadCache } from '../../files/fileReadCache.ts';
import { canonicalizePath } from '../../permissions/canonicalPaths.ts';
import {
  evaluatePermissionFlow,
  type PermissionFlowConfig,
} from '../../permissions/permissionFlow.ts';
import { SHELL_LIKE_TOOLS } from '../../permissions/ruleParser.ts';
import type { DeclarativeTool, ToolInvocation } from '../../tools/base/toolBase.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { Kind, ToolErrorType } from '../../tools/base/toolTypes.ts';
import { readExactStatus } from '../../utils/files/fileStatus.ts';
import type { CallEntry } from './callEntry.ts';
import { getRunningArguments } from './invocationBuilding.ts';

/**
 * Whether a command would run unasked by what is on the disk now, or a call changes a file that is
 * other than the agent knows it.
 */
export async function needsEarlierCalls(
  config: PermissionFlowConfig & { getFileReadCache(): FileReadCache },
  tool: DeclarativeTool,
  invocation: ToolInvocation,
): Promise<boolean> {
  if (SHELL_LIKE_TOOLS.has(tool.name) || tool.name === ToolNames.SKILL) {
    const args = getRunningArguments(invocation);
    const flow = await evaluatePermissionFlow(config, invocation, tool.name, args);
    return flow.finalPermission === 'allow';
  }
  if (tool.kind !== Kind.Edit) return false;
  const cache = config.getFileReadCache();
  return invocation.toolLocations().some(({ path }) => isUnknownText(cache, path));
}

function isUnknownText(cache: FileReadCache, path: string): boolean {
  try {
    const status = readExactStatus(path);
    const state = status && cache.check(status).state;
    return state === 'unknown' || state === 'stale';
  } catch {
    // The tool says what is wrong with the place.
    return false;
  }
}

/** Whether a file is changed once more: what is shown of the second change has the first one in it. */
export function changesSamePlace(
  earlier: readonly CallEntry[],
  tool: DeclarativeTool,
  invocation: ToolInvocation,
): boolean {
  if (tool.kind !== Kind.Edit) return false;
  const places = new Set(readPlaces(invocation));
  return earlier.some(({ judgedPlaces = [] }) => judgedPlaces.some(place => places.has(place)));
}

/** Whether a change was refused for the text it met, and not because it is forbidden. */
export function isAboutText(tool: DeclarativeTool, reason: ToolErrorType): boolean {
  return tool.kind === Kind.Edit && reason !== ToolErrorType.EXECUTION_DENIED;
}

/** Where the paths of a call really lead. */
export function readPlaces(invocation: ToolInvocation): string[] {
  const paths = invocation.toolLocations().map(({ path }) => path);
  return [...paths, ...(invocation.reachedPaths?.() ?? [])].map(it => canonicalizePath(it) ?? it);
}
