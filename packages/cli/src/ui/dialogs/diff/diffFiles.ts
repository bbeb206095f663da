/** What the diff dialog shows, without the screen: one kind of row for changes of git and of prompts. */
import type { DiffHunk } from '@tarn-code/core/git/diffParser';
import type { TurnChanges, TurnFileChange } from '@tarn-code/core/sessions/fileHistory/turnDiffs';
import { t } from '../../../i18n/translate.ts';
import {
  describeCleanTree,
  describeMissingDiff,
  describeRow,
  type FileDiffStatistics,
  type GitDiffStatistics,
  sanitizeFilenameForDisplay,
} from '../../../text/diffSummary.ts';

export interface UnifiedDiffFile {
  path: string;
  /** The path without anything that acts on the terminal, like the next one. */
  displayPath: string;
  /** Before the file was renamed. */
  oldDisplayPath?: string;
  added: number;
  removed: number;
  isBinary: boolean;
  /** Git does not know the file, so nobody can bring it back. */
  isUntracked: boolean;
  isDeleted: boolean;
  /** The file came with the prompt. */
  isNewFile: boolean;
  truncated: boolean;
  oversized: boolean;
  hasHunks: boolean;
}

export interface DiffSource {
  kind: 'current' | 'turn';
  label: string;
  files: readonly UnifiedDiffFile[];
  getHunks: (path: string) => readonly DiffHunk[];
}

export function perFileToUnified(
  path: string,
  stats: FileDiffStatistics,
  hunks: ReadonlyMap<string, readonly DiffHunk[]>,
): UnifiedDiffFile {
  const { added = 0, removed = 0, oldPath, isUntracked = false } = stats;
  return {
    path,
    displayPath: sanitizeFilenameForDisplay(path),
    ...(oldPath !== undefined && { oldDisplayPath: sanitizeFilenameForDisplay(oldPath) }),
    added,
    removed: isUntracked ? 0 : removed,
    isBinary: stats.isBinary ?? false,
    isUntracked,
    isDeleted: stats.isDeleted ?? false,
    isNewFile: false,
    truncated: stats.truncated ?? false,
    oversized: false,
    hasHunks: (hunks.get(path)?.length ?? 0) > 0,
  };
}

export function turnFileToUnified(file: TurnFileChange): UnifiedDiffFile {
  const { filePath, linesAdded, linesRemoved, isBinary, isDeleted, isNewFile, oversized } = file;
  return {
    path: filePath,
    displayPath: sanitizeFilenameForDisplay(filePath),
    added: linesAdded,
    removed: linesRemoved,
    isBinary,
    isDeleted,
    isNewFile,
    oversized,
    isUntracked: false,
    truncated: false,
    hasHunks: file.hunks.length > 0,
  };
}

export function createCurrentSource(
  result: GitDiffStatistics | undefined,
  hunks: ReadonlyMap<string, readonly DiffHunk[]>,
): DiffSource {
  const files = [...(result?.perFileStats ?? [])].map(([path, stats]) =>
    perFileToUnified(path, stats, hunks),
  );
  return {
    kind: 'current',
    label: t('Since the last commit'),
    files,
    getHunks: path => hunks.get(path) ?? [],
  };
}

/** The newest first. The texts are those of the prompts that the files were kept for, oldest first. */
export function createTurnSources(
  turns: readonly TurnChanges[],
  prompts: readonly string[],
): DiffSource[] {
  const offset = prompts.length - turns.length;
  return turns
    .map(({ files, timestamp }, index): DiffSource => {
      const time = timestamp.toTimeString().slice(0, 5);
      return {
        kind: 'turn',
        label: getFirstWords(prompts[offset + index] ?? '') || time,
        files: files.map(turnFileToUnified),
        getHunks: path => files.find(({ filePath }) => filePath === path)?.hunks ?? [],
      };
    })
    .reverse();
}

function getFirstWords(prompt: string): string {
  const words = sanitizeFilenameForDisplay(prompt.trim().replace(/\s+/g, ' ')).split(' ');
  let label = '';
  for (const word of words) {
    if (label !== '' && label.length + word.length >= MAX_LABEL_LENGTH) return `${label}…`;
    label = label === '' ? word.slice(0, MAX_LABEL_LENGTH) : `${label} ${word}`;
  }
  return label;
}

const MAX_LABEL_LENGTH = 20;

/** The text that the detail view draws, of one file. */
export function hunksToUnifiedDiff(filePath: string, hunks: readonly DiffHunk[]): string {
  if (hunks.length === 0) return '';
  const path = sanitizeFilenameForDisplay(filePath);
  return [
    `--- a/${path}`,
    `+++ b/${path}`,
    ...hunks.flatMap(({ oldStart, oldLines, newStart, newLines, lines }) => [
      `@@ -${oldStart},${oldLines} +${newStart},${newLines} @@`,
      ...lines,
    ]),
  ].join('\n');
}

/** Why there is no list. */
export function emptyMessage(
  activeSource: Pick<DiffSource, 'kind'> | undefined,
  currentResult: GitDiffStatistics | undefined,
  fileCheckpointingEnabled: boolean,
): string {
  if (!activeSource) {
    return fileCheckpointingEnabled
      ? t('No diff data yet.')
      : t('Per-turn diffs are unavailable because file checkpointing is disabled.');
  }
  if (activeSource.kind !== 'current') return t('No file changes were captured in this turn.');
  if (!currentResult) return describeMissingDiff();
  const { filesCount, linesAdded, linesRemoved } = currentResult.stats;
  if (filesCount === 0) return describeCleanTree();
  return t(
    '{{count}} files changed but the diff is too large to list per-file (+{{added}} / -{{removed}}). Use `git diff` for details.',
    { count: String(filesCount), added: String(linesAdded), removed: String(linesRemoved) },
  );
}

/** Why a file can't be opened; nothing when it can. */
export function refuseDetail(file: UnifiedDiffFile): string | undefined {
  if (file.isBinary) return t('Binary file — no diff to view.');
  if (file.oversized) return t('Oversized file — diff omitted. Use `git diff` to inspect.');
  return file.hasHunks ? undefined : t('No diff content available for this file.');
}

/** A part of the list around the chosen file. */
export function getVisibleWindow(
  total: number,
  selectedIndex: number,
  windowSize: number,
): { start: number; end: number } {
  if (total <= windowSize) return { start: 0, end: total };
  const start = Math.max(0, selectedIndex - Math.floor(windowSize / 2));
  const end = Math.min(total, start + windowSize);
  return { start: Math.max(0, end - windowSize), end };
}

/** What stands behind the path: how much has changed, and what is special about the file. */
export function describeFile(file: UnifiedDiffFile): string {
  const tags = describeRow({
    isUntracked: file.isUntracked || file.isNewFile,
    isDeleted: file.isDeleted,
    isBinary: file.isBinary,
    truncated: file.truncated,
  });
  const counts = file.isBinary || file.oversized ? '' : `+${file.added} -${file.removed}`;
  return [counts, tags].filter(Boolean).join(' ');
}
