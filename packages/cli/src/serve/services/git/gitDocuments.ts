/** What clients get of a repository. Each document says for which folder, and whether git could tell. */
import type { DiffHunk } from '@tarn-code/core/git/diffParser';
import type { GitDiff, GitFileDiff } from '@tarn-code/core/git/gitDiff';
import type { GitCommitDetail, GitLogPage } from '@tarn-code/core/git/gitLog';

/**
 * `startDocument` fills these three fields, and the builders below spread them first and add their
 * own.
 */
interface GitDocument {
  v: 1;
  workspaceCwd: string;
  available: boolean;
}

/**
 * The totals come from the stats of the diff, not from adding up `files`, so they also cover what
 * isn't listed.
 */
export interface DiffListDocument extends GitDocument {
  filesCount: number;
  linesAdded: number;
  linesRemoved: number;
  files: ChangedFile[];
  /** Files that are counted, but not listed. */
  hiddenCount: number;
}

export interface ChangedFile {
  path: string;
  oldPath?: string;
  added: number;
  removed: number;
  isBinary: boolean;
  isUntracked: boolean;
  isDeleted: boolean;
  truncated: boolean;
}

/**
 * A null diff gives an unavailable document with no files and zero totals. A diff without changes
 * looks the same, but is available.
 */
export function buildDiffList(workspaceCwd: string, diff: GitDiff | null): DiffListDocument {
  const files = [...(diff?.perFileStats ?? [])].map(([path, file]) => ({
    path,
    ...(file.oldPath !== undefined && { oldPath: file.oldPath }),
    added: file.added,
    removed: file.removed,
    isBinary: file.isBinary,
    isUntracked: file.isUntracked ?? false,
    isDeleted: file.isDeleted ?? false,
    truncated: file.truncated ?? false,
  }));
  const { filesCount, linesAdded, linesRemoved } = diff?.stats ?? NO_CHANGES;
  // With a `filesCount` of 60 and 50 listed files, `hiddenCount` is 10. The lower bound keeps it
  // from going negative when more are listed than counted.
  return {
    ...startDocument(workspaceCwd, diff !== null),
    filesCount,
    linesAdded,
    linesRemoved,
    files,
    hiddenCount: Math.max(0, filesCount - files.length),
  };
}

const NO_CHANGES = { filesCount: 0, linesAdded: 0, linesRemoved: 0 };

export interface FileHunksDocument extends GitDocument {
  path: string;
  hunks: DiffHunk[];
  truncated?: true;
}

/**
 * Unlike the other builders, this one goes by the hunks: a diff that has none is as unavailable as
 * a null one.
 */
export function buildFileHunks(
  workspaceCwd: string,
  path: string,
  diff: GitFileDiff | null,
): FileHunksDocument {
  const hunks = diff?.hunks ?? [];
  return {
    ...startDocument(workspaceCwd, hunks.length > 0),
    path,
    hunks,
    ...(diff?.truncated && { truncated: true }),
  };
}

export function buildLogList(workspaceCwd: string, page: GitLogPage | null) {
  return {
    ...startDocument(workspaceCwd, page !== null),
    entries: (page?.entries ?? []).map(withoutEmptyRefs),
    hasMore: page?.hasMore ?? false,
  };
}

/**
 * To spread null adds nothing, so without a commit only the common fields remain.
 */
export function buildCommitDetail(workspaceCwd: string, commit: GitCommitDetail | null) {
  return {
    ...startDocument(workspaceCwd, commit !== null),
    ...(commit && withoutEmptyRefs(commit)),
  };
}

function startDocument(workspaceCwd: string, available: boolean): GitDocument {
  return { v: 1, workspaceCwd, available };
}

/**
 * Builds a copy and leaves the entry it was given alone. To spread false adds no key, so `refs` is
 * then missing altogether instead of undefined.
 */
function withoutEmptyRefs<Entry extends { refs: string }>({ refs, ...entry }: Entry) {
  return { ...entry, ...(refs !== '' && { refs }) };
}
