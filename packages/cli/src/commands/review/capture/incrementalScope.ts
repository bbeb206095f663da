/** A later round of a review looks at what is new, and at the files that import it. */
import { parseDiff } from '../diff/diffParser.ts';
import { sliceDiffByLines } from '../diff/diffPlan.ts';
import type { FileSection, IncrementalReview, IncrementalScope } from '../diff/planTypes.ts';
import { dependentsOfChanged, discoverWorkspacePackages } from './importGraph.ts';
import type { TreeReader } from './treeReader.ts';

/** What the repository says about commits. */
export interface CommitProbe {
  exists(commit: string): boolean;
  resolve(commit: string): string | undefined;
  isAncestor(ancestor: string, commit: string): boolean;
}

export interface MergeBase {
  sha: string | null;
  /** The base branch could not be fetched, so the commit may be an old one. */
  fetchFailed: boolean;
}

export interface IncrementalAnchor {
  incremental: IncrementalReview;
  /** Only there when no more than the files that changed since then have to be read. */
  diffBase?: string;
}

export function resolveIncrementalAnchor(
  since: string,
  head: string,
  probe: CommitProbe,
  mergeBase?: MergeBase,
  { noAncestry = false }: { noAncestry?: boolean } = {},
): IncrementalAnchor {
  const anchor = since.toLowerCase();
  const refuse = (reason: IncrementalReview['reason']): IncrementalAnchor => ({
    incremental: { since: anchor, effective: false, ...(reason && { reason }) },
  });
  const isCommitId = /^[\da-f]{7,64}$/.test(anchor);
  const commit = isCommitId && probe.exists(anchor) ? probe.resolve(anchor) : undefined;
  if (commit === undefined) return refuse('unknown-commit');
  if (commit === head) {
    return { incremental: { since: anchor, effective: true, upToDate: true } };
  }
  if (!noAncestry && !probe.isAncestor(commit, head)) return refuse('not-an-ancestor');
  if (mergeBase?.sha) {
    if (mergeBase.fetchFailed) return refuse('base-untrusted');
    if (!noAncestry && !probe.isAncestor(mergeBase.sha, commit)) return refuse('behind-merge-base');
  }
  return { incremental: { since: anchor, effective: true }, diffBase: commit };
}

export interface Selection {
  files: readonly FileSection[];
  diff: Buffer;
  touched: ReadonlySet<string>;
}

/** Nothing when the new part does not fit the whole: then all of it is read. */
export function selectNarrowing(full: Buffer, delta: Buffer): Selection | undefined {
  const [whole, part] = [parseStrictly(full), parseStrictly(delta)];
  if (!whole || !part) return undefined;
  const byPath = new Map(whole.map(file => [file.path, file]));
  const fits = part.every(({ path, renameFrom }) => {
    const file = byPath.get(path);
    return file && (renameFrom === undefined || file.renameFrom === renameFrom);
  });
  if (!fits) return undefined;
  return { files: whole, diff: full, touched: new Set(part.map(({ path }) => path)) };
}

function parseStrictly(diff: Buffer): FileSection[] | undefined {
  try {
    const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(diff);
    const files = parseDiff(text);
    return files.length > 0 ? files : undefined;
  } catch {
    return undefined;
  }
}

export function widenScope(
  anchor: string,
  { files, touched }: Selection,
  readFile: TreeReader,
): { paths: ReadonlySet<string>; scope: IncrementalScope } {
  const candidates = files
    .filter(({ path, kind, binary }) => kind === 'source' && !binary && !touched.has(path))
    .map(({ path }) => path);
  const packages = discoverWorkspacePackages([...touched, ...candidates], readFile);
  const interaction = dependentsOfChanged(touched, candidates, readFile, packages);
  interaction.sort((one, other) => one.path.localeCompare(other.path));
  return {
    paths: new Set([...touched, ...interaction.map(({ path }) => path)]),
    scope: {
      anchor,
      deltaFiles: [...touched].sort(),
      interaction,
      contextFileCount: candidates.length - interaction.length,
    },
  };
}

/** Each of the files with its whole diff. Nothing when there is none. */
export function assembleSections(
  { files, diff }: Selection,
  paths: ReadonlySet<string>,
): Buffer | undefined {
  const sections = files.filter(({ path }) => paths.has(path));
  if (sections.length === 0) return undefined;
  const ranges = sections.map(({ diffStart, diffEnd }) => ({
    startLine: diffStart,
    endLine: diffEnd,
  }));
  const slice = sliceDiffByLines(diff, ranges);
  return slice.at(-1) === LF ? slice : Buffer.concat([slice, Buffer.from('\n')]);
}

const LF = 0x0a;
