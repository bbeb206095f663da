/** Which memories a finished batch of tool calls has written to. */
import { resolve } from 'node:path';
import { getFileArgument } from '../../engine/client/completedTools.ts';
import type { Part } from '../../engine/content/contentTypes.ts';
import type { CompletedToolCall } from '../../engine/scheduler/toolCallRecords.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import { getAllMemoryFilenames } from '../contextFiles/contextFileNames.ts';
import { isManagedMemoryPath, isTeamAutoMemPath } from '../store/memoryPaths.ts';
import { isAllowedMemoryPath } from './memoryPathDecisions.ts';

export interface WriteCandidate {
  args: Record<string, unknown>;
  isSuccessfulWrite: boolean;
}

/**
 * Also tells createSkillScopedConfig which calls are writes, so a tool added here changes how that
 * agent's permissions are merged.
 */
export const MEMORY_WRITE_TOOLS: ReadonlySet<string> = new Set([
  ToolNames.EDIT,
  ToolNames.WRITE_FILE,
]);

/**
 * A failed call or one of another tool still becomes a candidate, but with a false flag, for which
 * getWrittenPath then gives nothing.
 */
export function toWriteCandidate({ request, status }: CompletedToolCall): WriteCandidate {
  const isSuccessfulWrite = status === 'success' && MEMORY_WRITE_TOOLS.has(request.name);
  return { args: request.args, isSuccessfulWrite };
}

/** The absolute path that was written; nothing for any other call. */
export function getWrittenPath(
  { args, isSuccessfulWrite }: WriteCandidate,
  projectRoot: string,
): string | undefined {
  const path = getFileArgument(args);
  // A relative path counts from the project root, so that the callers can compare absolute paths.
  return isSuccessfulWrite && path ? resolvePath(projectRoot, path) : undefined;
}

export function classifyWrittenMemoryScope(
  candidate: WriteCandidate,
  projectRoot: string,
): 'project' | 'user' | undefined {
  const path = getWrittenPath(candidate, projectRoot);
  if (!path || !isAllowedMemoryPath(path, projectRoot)) return undefined;
  // The path has already passed the wider check that includes the user's memory. If it fails the
  // same check without it, it can only lie there, hence `user`.
  const isProject = isAllowedMemoryPath(path, projectRoot, { includeUserMemory: false });
  return isProject ? 'project' : 'user';
}

/** The project's instructions have changed, such as `TARN.md`. */
export function didWriteProjectContextFile(
  candidates: readonly WriteCandidate[],
  projectRoot: string,
): boolean {
  // Made absolute to match what getWrittenPath returns. With the root `/p`, the name `TARN.md`
  // stands for `/p/TARN.md`, and a file of that name in a subfolder isn't meant.
  const contextFiles = new Set(getAllMemoryFilenames().map(name => resolve(projectRoot, name)));
  return candidates.some(candidate =>
    contextFiles.has(getWrittenPath(candidate, projectRoot) ?? ''),
  );
}

export function didWriteTeamMemory(
  candidates: readonly WriteCandidate[],
  projectRoot: string,
): boolean {
  return candidates.some(candidate => {
    const path = getWrittenPath(candidate, projectRoot);
    // A candidate without a written path must be sorted out before the path is judged.
    return path !== undefined && isTeamAutoMemPath(path, projectRoot);
  });
}

/** The model has written something down by itself, so nothing is left to be extracted. */
export function partWritesToMemory({ functionCall }: Part, projectRoot: string): boolean {
  // Reads the call as the model made it and knows nothing of its outcome, unlike toWriteCandidate,
  // which goes by the status.
  if (!functionCall || !MEMORY_WRITE_TOOLS.has(functionCall.name ?? '')) return false;
  const path = getFileArgument(functionCall.args);
  return path !== undefined && isManagedMemoryPath(resolvePath(projectRoot, path), projectRoot);
}
