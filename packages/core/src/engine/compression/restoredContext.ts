/**
 * What stands beside a summary, because a summary loses it: the mode, work in the background, files
 * and images. All of it together keeps to a share of the context, or the next prompt would have to be
 * compressed again.
 */

import type { BackgroundTaskList } from '../../agents/background/taskList.ts';
import type { SessionValues } from '../../config/values.ts';
import type { FileStatus } from '../../files/fileReadCache.ts';
import { isHiddenInHome } from '../../files/hiddenHomeFiles.ts';
import type { WorkspaceContext } from '../../files/workspaceContext.ts';
import { findReadDenial, isReadAsked } from '../../permissions/deniedReads.ts';
import type { PermissionManager } from '../../permissions/permissionManager.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import { escapeSystemReminderTags } from '../content/systemReminderTags.ts';
import { estimateContentTokens } from '../content/tokenEstimates.ts';
import {
  buildSubagentSnapshotPart,
  collectActiveSubagents,
  type SubagentSnapshot,
} from './activeSubagents.ts';
import { extractRecentFilePaths, isInsideWorkspace, readFileSizeAdaptive } from './recentFiles.ts';
import { buildImageRestorationBlock, extractRecentImages } from './recentImages.ts';

export interface RestoringConfig extends Pick<SessionValues, 'getApprovalMode' | 'getTargetDir'> {
  getBackgroundTaskRegistry(): BackgroundTaskList | undefined;
  getPermissionManager(): PermissionManager | undefined;
  getWorkspaceContext(): WorkspaceContext;
}

export interface RestorationLimits {
  maxTokens: number;
  maxFiles: number;
  /** Otherwise they are only named. */
  mayEmbedFiles: boolean;
  maxImages: number;
}

export interface RestoredContext {
  /** At most one entry. */
  contents: Content[];
  embeddedFiles: EmbeddedFile[];
}

export interface EmbeddedFile {
  path: string;
  status: FileStatus;
}

/** `older` is what the summary replaces, `kept` what stays word for word behind it. */
export async function buildRestoredContext(
  config: RestoringConfig,
  { older, kept }: { older: readonly Content[]; kept: readonly Content[] },
  { maxTokens, maxFiles, mayEmbedFiles, maxImages }: RestorationLimits,
  signal?: AbortSignal,
): Promise<RestoredContext> {
  const state = buildStateReminderParts({
    planModeActive: config.getApprovalMode() === 'plan',
    runningSubagents: collectActiveSubagents(config),
  });
  const room = maxTokens - estimateParts(state);
  const images = fitImages(older, maxImages, room / 2);
  const paths = findRestorablePaths(config, older, kept).slice(0, maxFiles);
  const fileRoom = mayEmbedFiles ? room - estimateParts(images) : 0;
  // The user's yes was for the text of that moment.
  const isOpen = (path: string) =>
    !isReadAsked(config, path) && !isHiddenInHome(config.getWorkspaceContext(), path);
  const files = await restoreFiles(paths, isOpen, fileRoom, signal);
  const parts = [...state, ...files.parts, ...images];
  return {
    contents: parts.length > 0 ? [{ role: 'user', parts }] : [],
    embeddedFiles: files.embedded,
  };
}

export function buildStateReminderParts({
  planModeActive,
  runningSubagents = [],
}: {
  planModeActive: boolean;
  runningSubagents?: readonly SubagentSnapshot[];
}): Part[] {
  const subagents = buildSubagentSnapshotPart(runningSubagents);
  return [...(planModeActive ? [{ text: PLAN_MODE }] : []), ...(subagents ? [subagents] : [])];
}

const PLAN_MODE = `<plan-mode-active>
Plan mode is still on: the user wants a plan, not changes. Read and find out, but do not edit, create, move or delete files, and run only commands that read. When the plan is finished, hand it over with \`${ToolNames.EXIT_PLAN_MODE}\`, if you have that tool.
</plan-mode-active>`;

/** The newest that fit. */
function fitImages(history: readonly Content[], maxCount: number, maxTokens: number): Part[] {
  for (let count = maxCount; count > 0; count--) {
    const images = extractRecentImages(history, count);
    const parts = buildImageRestorationBlock(images)?.parts ?? [];
    if (estimateParts(parts) <= maxTokens) return parts;
    count = Math.min(count, images.length);
  }
  return [];
}

/** Files that the agent may not read, or has no business with, are not even named. */
function findRestorablePaths(
  config: RestoringConfig,
  older: readonly Content[],
  kept: readonly Content[],
): string[] {
  const resolve = (path: string) => resolvePath(config.getTargetDir(), path);
  const stillShown = new Set(kept.flatMap(findShownPaths).map(resolve));
  const touched = extractRecentFilePaths([...older, ...kept], Number.POSITIVE_INFINITY);
  return [...new Set(touched.map(resolve))].filter(
    filePath =>
      !stillShown.has(filePath) &&
      isInsideWorkspace(filePath, config.getWorkspaceContext()) &&
      !findReadDenial(config, filePath),
  );
}

/** Files whose text or last change can still be seen. */
function findShownPaths({ parts = [] }: Content): string[] {
  return parts.flatMap(({ functionCall }) => {
    const path = functionCall?.args?.['file_path'];
    return typeof path === 'string' ? path : [];
  });
}

async function restoreFiles(
  paths: readonly string[],
  isOpen: (path: string) => boolean,
  maxTokens: number,
  signal: AbortSignal | undefined,
): Promise<{ parts: Part[]; embedded: EmbeddedFile[] }> {
  const parts: Part[] = [];
  const embedded: EmbeddedFile[] = [];
  const named: string[] = [];
  let room = maxTokens;
  for (const path of paths) {
    const budget = isOpen(path) ? Math.max(0, Math.min(MAX_FILE_TOKENS, room)) : 0;
    const file = await readFileSizeAdaptive(path, budget, signal);
    if (file.kind === 'missing') continue;
    const part = file.kind === 'embed' && { text: `${EMBEDDED_FILE} ${path}\n\n${file.content}` };
    const tokens = part ? estimateParts([part]) : 0;
    if (part && tokens <= budget && !hasReminderTags(part.text)) {
      parts.push(part);
      embedded.push({ path, status: file.status });
      room -= tokens;
    } else named.push(path);
  }
  const list = { text: [NAMED_FILES, ...named.map(path => `- ${path}`)].join('\n') };
  return { parts: named.length > 0 ? [list, ...parts] : parts, embedded };
}

const MAX_FILE_TOKENS = 5_000;
const EMBEDDED_FILE = 'Recently accessed file (full current content embedded):';
const NAMED_FILES =
  'The following files were recently accessed before context was compacted. Read them again if you need their content.';

/** Here, unlike in a tool's result, the text of a file could pass for one of the engine's. */
function hasReminderTags(text: string): boolean {
  return escapeSystemReminderTags(text) !== text;
}

function estimateParts(parts: Part[]): number {
  return estimateContentTokens([{ role: 'user', parts }]);
}
