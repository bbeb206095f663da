/** Adds to the plan what the repository says about the places that the change touches. */
import {
  closeSync,
  fsyncSync,
  futimesSync,
  openSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  writeFileSync,
} from 'node:fs';
import { fetchOpts, gitProbe, listGit, readGit } from '@tarn-code/core/git/strictGit';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { PlanReport } from '../diff/planTypes.ts';
import { noteOwnPlan } from '../lib/ownPlans.ts';
import { readPlan, stringifyPlanReport } from '../lib/planFile.ts';
import { findReviewRoot } from '../lib/reviewPaths.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { isSafeRepositoryRelativePath } from '../lib/validators.ts';
import { CONTEXT_MANIFEST, selectContext } from './contextManifest.ts';

/**
 * Reads the manifest out of a commit from before the change, selects what concerns the changed
 * paths and rewrites the plan file with it. trustedMergeBase picks the commit, and identityReader
 * reads from git's objects, not from the working tree, so edits of the manifest within the change
 * have no effect. The plan's file status is taken before its contents are read;
 * commitPlanPreservingEpoch needs that order to notice a plan that was replaced in the meantime.
 */
export function runRepoContext(stepArguments: string[]) {
  const { values } = readStepArguments(stepArguments, { plan: { type: 'string' } });
  const { plan: planPath } = values;
  if (!planPath) throw new ArgumentError('--plan must name the plan of the review');
  const epoch = statSync(planPath);
  const plan = readPlan(planPath);
  const root = findReviewRoot();
  const base = trustedMergeBase(plan, root);
  if (!base) {
    writeStderrLine(
      'NOTE: the repository context was left out: no merge base is known that the change could not have altered.',
    );
    return { label: null };
  }
  const manifest = identityReader(root, base)(CONTEXT_MANIFEST);
  const context = manifest === undefined ? undefined : selectContext(manifest, changedPaths(plan));
  // An earlier context is dropped first, so a second run that finds no match removes it from the
  // plan.
  const { repositoryContext: _, ...rest } = plan;
  const enriched = context ? { ...rest, repositoryContext: context } : rest;
  // With nothing to add and nothing to remove, the file is left untouched.
  if (context || plan.repositoryContext) {
    const text = stringifyPlanReport(enriched);
    noteOwnPlan(planPath, text);
    commitPlanPreservingEpoch(planPath, text, epoch);
  }
  return { label: context?.label ?? null, domains: context?.domains ?? [] };
}

function changedPaths({ files }: Pick<PlanReport, 'files'>): string[] {
  return [...new Set(files.map(({ path }) => path).filter(isSafeRepositoryRelativePath))].sort();
}

/** The commit before the change. Of local changes it is the last one. */
function trustedMergeBase(plan: PlanReport, root: string): string | undefined {
  const { mergeBaseSha, baseFetchFailed, mode, headSha } = plan;
  const commit = mode === 'local' ? headSha : mergeBaseSha;
  // An unknown base only leads to a note in the caller; a commit that is malformed or cannot be
  // found throws below.
  if (baseFetchFailed || !commit) return undefined;
  // Only full ids of 40 or 64 hex digits reach git, so neither a branch name nor an option can
  // take their place.
  if (!/^(?:[\da-f]{40}|[\da-f]{64})$/i.test(commit)) {
    throw new Error('repo-context: plan.mergeBaseSha is invalid');
  }
  // The suffix makes git insist on a commit; the id of a tree or a blob fails.
  if (gitProbe(root, ['cat-file', '-e', `${commit}^{commit}`]).status === 0) return commit;
  throw new Error('repo-context: plan.mergeBaseSha cannot be resolved');
}

/** Reads files as a commit has them, also through links within it. */
export function identityReader(root: string, commit: string): (path: string) => string | undefined {
  return path => {
    const named = JSON.stringify(path);
    if (!isSafeRepositoryRelativePath(path)) {
      throw new Error(`repo-context: identity path is unsafe: ${named}`);
    }
    let [current, mustBeFolder] = [path, false];
    // Hop 0 looks up the path itself, so a chain of eight links still reaches its file at hop 8,
    // and a ninth link ends in the error below. Links that form a circle end there too.
    for (let hop = 0; hop <= MAX_HOPS; hop++) {
      const [, mode, type, id = ''] = readTreeEntry(root, commit, current) ?? [];
      // A missing entry, a folder and a submodule all count as no file.
      if (type !== 'blob') return undefined;
      // 120000 is git's mode for a symbolic link, whose blob holds the target path.
      if (mode !== '120000') return mustBeFolder ? undefined : readBlob(root, id, named);
      const target = readGit(root, ['cat-file', 'blob', id], fetchOpts()).toString('utf8');
      // A target such as `docs/` or `..` can only mean a folder. resolveLink drops that ending, so
      // it is remembered here over all further hops, and a plain file found there does not count.
      mustBeFolder ||= /(?:^|\/)\.{0,2}$/.test(target);
      const resolved = resolveLink(current, target);
      if (resolved === undefined) {
        throw new Error(`repo-context: identity path escapes the worktree: ${named}`);
      }
      if (resolved === '') return undefined;
      current = resolved;
    }
    throw new Error(`repo-context: identity symlink chain is too deep: ${named}`);
  };
}

const MAX_HOPS = 8;
const MAX_IDENTITY_BYTES = 256 * 1_024;

function readTreeEntry(root: string, commit: string, path: string) {
  // Literal pathspecs keep a `*` in a name from acting as a pattern, and -z leaves unusual names
  // unquoted. An entry begins like `100644 blob`, then the id and a tab.
  const [entry = ''] =
    listGit(root, ['--literal-pathspecs', 'ls-tree', '-z', '--full-tree', commit, '--', path]) ??
    [];
  return /^(\d+) (\w+) ([\da-f]+)\t/.exec(entry) ?? undefined;
}

function readBlob(root: string, id: string, named: string): string {
  const size = Number(gitProbe(root, ['cat-file', '-s', id], fetchOpts()).out);
  // Written as a negation so that NaN, the result when git reports no size, is refused as well.
  // The check comes before the read, so an oversized blob is not loaded.
  if (!(size <= MAX_IDENTITY_BYTES)) {
    throw new Error(`repo-context: identity read exceeds the size limit: ${named}`);
  }
  const text = readGit(root, ['cat-file', 'blob', id], fetchOpts()).toString('utf8');
  // JSON.parse refuses a leading byte order mark, so it is removed.
  return text.replace(/^\uFEFF/, '').replaceAll('\r\n', '\n');
}

/** Nothing for a link that leads out of the repository; empty for one that leads to its root. */
function resolveLink(link: string, target: string): string | undefined {
  if (/^(?:\/|[A-Za-z]:)/.test(target)) return undefined;
  // A target is relative to the folder of its link, so the link's own name goes first: `a/b/link`
  // to `../c.json` gives `a/c.json`.
  const segments = link.split('/').slice(0, -1);
  for (const segment of target.split('/')) {
    if (segment === '' || segment === '.') continue;
    if (segment !== '..') segments.push(segment);
    else if (segments.pop() === undefined) return undefined;
  }
  return segments.join('/');
}

/** By the time of its change the plan tells when the run began, and another run may have written it anew. */
export function commitPlanPreservingEpoch(path: string, text: string, epoch: Stats): void {
  // It lies beside the plan, since a rename replaces a file in one step only within one file
  // system.
  const temporary = `${path}.${process.pid}.enrich-tmp`;
  // A leftover under the same process id would make the exclusive open below fail.
  rmSync(temporary, { force: true });
  const file = openSync(temporary, 'wx', 0o644);
  try {
    try {
      writeFileSync(file, text);
      // Set after the write, which would otherwise leave a new modification time.
      futimesSync(file, epoch.atime, epoch.mtime);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    const now = statSync(path);
    // The inode reveals a plan that was replaced by a file with the same time; differences of up
    // to 1 ms are let pass.
    if (Math.abs(now.mtimeMs - epoch.mtimeMs) > 1 || now.ino !== epoch.ino) {
      throw new Error(
        `repo-context: the plan at ${path} changed while repository context was being committed (another run captured it); aborting rather than overwriting its capture with stale contents.`,
      );
    }
    renameSync(temporary, path);
  } catch (error) {
    // On any failure up to the rename the old plan stays in place and only the temporary file
    // goes.
    rmSync(temporary, { force: true });
    throw error;
  }
}
