/** What an agent that only looks after memories may do, call by call. */
import { resolve } from 'node:path';
import { canonicalizePath } from '../../permissions/canonicalPaths.ts';
import type { PermissionCheckContext } from '../../permissions/ruleMatchers.ts';
import { DECISION_PRIORITY, type PermissionDecision } from '../../permissions/ruleParser.ts';
import { isShellCommandReadOnlyASTInDirectory } from '../../shell/commands/commandSafety.ts';
import { unwrapWholeCommand } from '../../shell/commands/commandWrappers.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { isResolvedPathWithinDirectory, isSubpath } from '../../utils/paths/paths.ts';
import {
  getAutoMemoryRoot,
  getAutoMemoryTrustedAnchor,
  getUserAutoMemoryRoot,
  PINNED_DIRNAME,
} from '../store/memoryPaths.ts';
import { realpathOrResolved, resolveTrustedMemoryRoot } from '../store/trustedRoots.ts';

export interface IncludedMemories {
  /** On unless said otherwise, like the next one. */
  includeProjectMemory?: boolean;
  includeUserMemory?: boolean;
}

export interface MemoryScopeOptions extends IncludedMemories {
  /** Commands that only read may run. */
  allowShell?: boolean;
  restrictReadsToMemoryPaths?: boolean;
  protectPinnedMemory?: boolean;
  /** What the scope allows needs no question, even if the user's rules want one. */
  bypassBaseAskForScopedPaths?: boolean;
}

export interface PinnedMemoryRoot {
  literalPath: string;
  resolvedPath?: string;
}

/** "default": the scope has no opinion. */
export async function evaluateScopedDecision(
  { toolName, command, cwd, filePath }: PermissionCheckContext,
  projectRoot: string,
  options: MemoryScopeOptions,
  pinnedRoots: readonly PinnedMemoryRoot[],
): Promise<PermissionDecision> {
  switch (toolName) {
    case ToolNames.SHELL: {
      if (!options.allowShell || !command) return 'deny';
      const line = unwrapWholeCommand(command);
      const onlyReads = await isShellCommandReadOnlyASTInDirectory(line, cwd ?? projectRoot);
      return onlyReads ? 'allow' : 'deny';
    }
    case ToolNames.READ_FILE:
    case ToolNames.GREP_SEARCH:
    case ToolNames.LIST_DIRECTORY:
      if (!options.restrictReadsToMemoryPaths) return 'default';
      return isAllowedMemoryPath(filePath, projectRoot, options) ? 'allow' : 'deny';
    case ToolNames.EDIT:
    case ToolNames.WRITE_FILE: {
      const target = filePath && canonicalizePath(resolve(filePath));
      const isPinned =
        options.protectPinnedMemory && isProtectedPinnedMemoryPath(filePath, pinnedRoots, target);
      return !isPinned && isAllowedResolvedMemoryPath(target, projectRoot, options)
        ? 'allow'
        : 'deny';
    }
    default:
      return 'default';
  }
}

/** The stricter one counts. */
export function mergePermissionDecision(
  scoped: PermissionDecision,
  parent: PermissionDecision,
  { bypassBaseAskForScopedPaths }: Pick<MemoryScopeOptions, 'bypassBaseAskForScopedPaths'> = {},
): PermissionDecision {
  if (bypassBaseAskForScopedPaths && scoped === 'allow' && parent === 'ask') return 'allow';
  return DECISION_PRIORITY[parent] > DECISION_PRIORITY[scoped] ? parent : scoped;
}

/** For a path as it was written. */
export function isAllowedMemoryPath(
  path: string | undefined,
  projectRoot: string,
  included?: IncludedMemories,
): boolean {
  const target = path && canonicalizePath(resolve(path));
  return isAllowedResolvedMemoryPath(target, projectRoot, included);
}

/** For a path without links. The team's memory is never meant. */
export function isAllowedResolvedMemoryPath(
  path: string | undefined,
  projectRoot: string,
  { includeProjectMemory = true, includeUserMemory = true }: IncludedMemories = {},
): boolean {
  if (!path) return false;
  const projectMemory = resolveTrustedMemoryRoot(
    getAutoMemoryRoot(projectRoot),
    getAutoMemoryTrustedAnchor(projectRoot),
  );
  const userMemory = realpathOrResolved(getUserAutoMemoryRoot());
  return (
    (includeProjectMemory && isResolvedPathWithinDirectory(path, projectMemory)) ||
    (includeUserMemory && isResolvedPathWithinDirectory(path, userMemory))
  );
}

/** Worked out once for a run, and valid too when such a folder is only made later. */
export function createPinnedMemoryRoots(
  projectRoot: string,
  includeProject: boolean,
  includeUser: boolean,
): PinnedMemoryRoot[] {
  const roots = [
    ...(includeProject ? [getAutoMemoryRoot(projectRoot)] : []),
    ...(includeUser ? [getUserAutoMemoryRoot()] : []),
  ];
  return roots.map(root => {
    const literalPath = resolve(root, PINNED_DIRNAME);
    return { literalPath, resolvedPath: canonicalizePath(literalPath) };
  });
}

/** Letter case never counts: on some systems `Pinned` is the same folder. */
export function isProtectedPinnedMemoryPath(
  filePath: string | undefined,
  pinnedRoots: readonly PinnedMemoryRoot[],
  resolvedCandidate?: string,
): boolean {
  if (!filePath) return false;
  const lies = (path: string, root: string) => isSubpath(root.toLowerCase(), path.toLowerCase());
  return pinnedRoots.some(
    ({ literalPath, resolvedPath }) =>
      lies(resolve(filePath), literalPath) ||
      (resolvedCandidate && resolvedPath && lies(resolvedCandidate, resolvedPath)),
  );
}
