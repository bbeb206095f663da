/**
 * What the capture finds out about a change. Every later step reads it from the plan, a JSON file
 * beside the diff. Lines are counted from 1, those of the diff in the diff file.
 */

export type FileKind = 'source' | 'test' | 'generated' | 'docs';

export interface DiffHunk {
  /** The line of its `@@` header. */
  diffStart: number;
  diffEnd: number;
  oldStart: number;
  oldCount: number;
  newStart: number;
  newCount: number;
}

/** What the diff says about one file. */
export interface FileSection {
  /** In the repository, after the change. */
  path: string;
  kind: FileKind;
  diffStart: number;
  diffEnd: number;
  binary: boolean;
  renameFrom?: string;
  /** It passes calls on to another thing of the same interface: easily one is forgotten. */
  wrapperSignal?: true;
  hunks: DiffHunk[];
  /** After the change, where they could be counted. */
  fileLines?: number;
  /** Which part of the file has changed. */
  rewriteRatio?: number;
  /** So much has changed that the whole file has to be read. */
  heavy?: boolean;
}

/** The share of one reader. Together all chunks hold each line of the diff exactly once. */
export interface DiffChunk {
  id: number;
  startLine: number;
  endLine: number;
  lines: number;
  chars: number;
  files: ChunkFile[];
}

export interface ChunkFile {
  path: string;
  /** Lines of the new file that the chunk shows. Both are 0 when it shows none. */
  newStart: number;
  newEnd: number;
}

export interface DiffPlan {
  diffLines: number;
  diffChars: number;
  srcDiffLines: number;
  testDiffLines: number;
  generatedDiffLines: number;
  docsDiffLines: number;
  wrapperSignal: boolean;
  files: FileSection[];
  chunks: DiffChunk[];
}

export type ReviewEffort = 'low' | 'medium' | 'high';

/** What a later round of a review looks at. */
export interface IncrementalReview {
  /** The commit that the round before has seen. */
  since: string;
  effective: boolean;
  /** Why all of the change is reviewed again. */
  reason?: 'unknown-commit' | 'not-an-ancestor' | 'base-untrusted' | 'behind-merge-base';
  upToDate?: true;
  scope?: IncrementalScope;
}

export interface IncrementalScope {
  anchor: string;
  deltaFiles: string[];
  interaction: Array<{ path: string; importsChanged: string[] }>;
  contextFileCount: number;
  /** Files that an earlier round has looked at, and that the change does not touch any more. */
  supersededPaths?: string[];
}

export interface PlanReport extends DiffPlan {
  /** `pr-worktree` has the whole repository at the head, `diff-only` has nothing but the diff. */
  mode: 'pr-worktree' | 'local' | 'diff-only';
  /** New with each capture. */
  runId: string;
  target: string;
  diffPathAbsolute: string;
  effort?: ReviewEffort;
  nothingToReview?: { reason: string };
  worktreePath?: string;
  headSha?: string;
  /** Null when the head and the base branch have none in common. */
  mergeBaseSha?: string | null;
  baseRef?: string;
  /** The last commit of the base branch, as far as it is known here. */
  baseSha?: string;
  /** The merge base may be an old one. */
  baseFetchFailed?: boolean;
  incremental?: IncrementalReview;
  prNumber?: number;
  /** With all groups, where a platform has groups in groups. */
  ownerRepo?: string;
  host?: string;
  author?: string;
  prDescriptionHasHan?: boolean;
  additions?: number;
  deletions?: number;
  changedFiles?: number;
  /** What earlier rounds over local changes have found. */
  cachePath?: string;
  /** What each captured file was, for the next round. Missing when that can't be certified. */
  identities?: Record<string, string>;
  /** Files that have changed, or may have, and are not in the diff. */
  notSeen?: Array<{ path: string; reason: string }>;
  /** What the repository itself says about the places that the change touches. */
  repositoryContext?: RepositoryContext;
}

export interface RepositoryContext {
  label: string;
  domains: string[];
  relatedPaths: string[];
  recommendedTests: string[];
  requiredConfigurations: string[];
  /** What no test of the repository can prove. */
  unverifiedDimensions: string[];
  verificationNotes: string[];
}
