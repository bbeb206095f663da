/** Trees in which reviewers and probes may change, build and run what they like. */
import { lstatSync, mkdirSync, readdirSync, realpathSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { findGitRoot } from '@tarn-code/core/git/gitFolders';
import { filterBlankEnv, listFilterKeys, readGit } from '@tarn-code/core/git/strictGit';
import { SCRATCH_INFIX } from '@tarn-code/core/git/worktrees/reviewTrees';
import { discardWorktree, redirectedAncestor } from '@tarn-code/core/git/worktrees/worktreeRemoval';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readRegularFile } from '@tarn-code/core/utils/files/regularFile';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { sliceDiffByLines } from '../diff/diffPlan.ts';
import type { PlanReport } from '../diff/planTypes.ts';
import { readPlan } from '../lib/planFile.ts';
import { findReviewRoot, getRunFolder, scratchWorktreePath } from '../lib/reviewPaths.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { type LinkFarm, linkDependencies, removeUnownedNodeModules } from './dependencyLinks.ts';

const OPTIONS = { plan: { type: 'string' }, remove: { type: 'boolean' } } as const;

/** Makes or finds a tree, by a name that the caller has chosen. */
export async function runScratchTree(stepArguments: string[]) {
  const { values, positionals } = readStepArguments(stepArguments, OPTIONS, 1);
  const [label] = positionals;
  if (!values.plan) throw new ArgumentError('--plan must name the plan of the review');
  if (!label) throw new ArgumentError('name the tree, such as "locking"');
  const plan = readPlan(values.plan);
  const path = scratchPathFor(plan, label);
  if (values.remove) {
    await discardWorktree(findReviewRoot(), path);
    return { removed: path };
  }
  // Since lstat does not follow links, a dangling link counts as present too. A tree that exists
  // is handed back as it stands, without being reset or linked again.
  if (lstatSync(path, { throwIfNoEntry: false })) return { path, note: 'It was there already.' };
  const { farm, unclean } = await createScratchTree(plan, path);
  const foreign =
    unclean > 0
      ? ` The change leads to folders outside of the tree in ${unclean} place(s), where packages of its own may lie.`
      : '';
  // The note about dependencies starts with a space, which is trimmed here, while the part about
  // foreign folders keeps its own as the separator.
  return { path, standalone: true, note: `${dependencyNote(farm).trim()}${foreign}` };
}

export function scratchPathFor(plan: PlanReport, label: string): string {
  return scratchWorktreePath(treeNameOf(plan), label);
}

/** Local changes have no worktree of their own, but their scratch trees are called alike. */
export function treeNameOf({ worktreePath, target }: Pick<PlanReport, 'worktreePath' | 'target'>) {
  // Cleanup derives its search from the same name, so a change here has to suit both. A local
  // target `x` gives `review-x` in the run folder.
  return worktreePath ?? join(getRunFolder(), `review-${target}`);
}

/** The tree that reviewers read. */
export function readTreeOf({ worktreePath, mode }: Pick<PlanReport, 'worktreePath' | 'mode'>) {
  // Only a local review may fall back to the repository around the current folder. In other modes
  // a plan without a worktree throws, as that repository need not hold the change.
  const tree = worktreePath ?? (mode === 'local' ? findGitRoot(process.cwd()) : undefined);
  if (tree !== undefined) return tree;
  throw new Error('there is nothing but the diff, so nothing can be built or tried');
}

/** The change as it is reviewed, or another commit. */
export async function createScratchTree(
  plan: PlanReport,
  path: string,
  commit?: string,
): Promise<{ farm: LinkFarm | undefined; unclean: number }> {
  const source = readTreeOf(plan);
  const { headSha, mode, diffPathAbsolute } = plan;
  // An explicit commit wins over the head of the plan, and also skips the uncommitted changes
  // below, which belong to the reviewed state alone.
  const wanted = commit ?? headSha;
  if (!wanted) throw new Error('the plan names no commit from which a tree could be made');
  try {
    buildStandaloneTree(source, path, wanted);
    // What the user has not committed yet is only in the diff.
    if (mode === 'local' && commit === undefined) {
      // A diff holds no contents of binary files.
      const texts = plan.files.filter(({ binary }) => !binary);
      // Cuts the sections of the text files out of the diff by their recorded line ranges, so
      // binary files stay as they are in the commit.
      const ranges = texts.map(file => ({ startLine: file.diffStart, endLine: file.diffEnd }));
      const input = sliceDiffByLines(readRegularFile(diffPathAbsolute), ranges);
      const apply = ['apply', '--index', '--whitespace=nowarn', '-'];
      // Git refuses an empty patch, which is what remains when the change touches binary files
      // only. `--index` stages the result, and the commit below relies on that.
      if (input.length > 0) readGit(path, apply, { input });
      // So that the tree can be put back to what is reviewed.
      const author = ['-c', 'user.name=review', '-c', 'user.email=review@localhost'];
      // The identity is passed along because the user may have none configured, and
      // `--allow-empty` covers the case in which no patch was applied.
      readGit(path, [...author, 'commit', '--quiet', '--allow-empty', '--message', 'Reviewed']);
    }
    const tally = { failed: 0 };
    // No folder is listed as owned, so each `node_modules` found in the tree is to go. This has to
    // happen before the linking, or the fresh links would be removed with the rest.
    removeUnownedNodeModules(path, [], tally);
    return { farm: linkDependencies(source, path), unclean: tally.failed };
  } catch (error) {
    // A tree that is half built must not stay, since the next call would find it and take it for
    // finished. An error of the removal is swallowed so that the first one reaches the caller.
    await discardWorktree(findReviewRoot(), path).catch(() => {});
    throw error;
  }
}

/** A repository of its own, which only borrows the objects: nothing that is done in it reaches another tree. */
export function buildStandaloneTree(worktree: string, path: string, commit: string): void {
  const ask = (...query: string[]) => gitOut2(worktree, 'rev-parse', ...query);
  // In a linked worktree the objects lie in the main repository, and git resolves that here. The
  // path must be absolute because it is written into another repository.
  const objects = realpathSync.native(ask('--path-format=absolute', '--git-path', 'objects'));
  // Both repositories need the same hash format, or the borrowed objects could not be read.
  const format = ask('--show-object-format');
  // Not recursive on purpose: it throws when the path exists already, so no other folder is built
  // over.
  mkdirSync(path);
  // The empty template keeps hooks from the user's git templates out of the tree.
  gitOut2(path, 'init', '--quiet', '--template=', `--object-format=${format}`);
  mkdirSync(join(path, '.git/objects/info'), { recursive: true });
  // Must be written before the checkout, because the new repository has no objects of its own and
  // could not find the commit.
  writeFileSync(join(path, '.git/objects/info/alternates'), `${objects}\n`);
  readGit(path, ['checkout', '--quiet', '--force', '--detach', commit], {
    variables: filterBlankEnv(listFilterKeys(path)),
  });
}

function gitOut2(directory: string, ...gitArguments: string[]): string {
  return readGit(directory, gitArguments).toString('utf8').trim();
}

/**
 * Each variant starts with a space so that it can follow another sentence. No farm means that the
 * source had no package folders, and a farm of 0 and 0 that they held nothing to link. With 3
 * linked and 1 failed it reads "3 dependencies linked in, 1 could not be", followed by the warning
 * about writing through links.
 */
export function dependencyNote(farm: LinkFarm | undefined): string {
  const install =
    'so a JS unit harness will not start here — install in the SCRATCH tree if you need one, never in the review worktree.';
  if (!farm) {
    return ' The review worktree has no `node_modules`, so nothing was linked in and a JS unit harness will not start here — install in the SCRATCH tree if you need one, never in the review worktree.';
  }
  const { linked, failed } = farm;
  if (linked === 0 && failed === 0) {
    return ` The review worktree's \`node_modules\` held nothing linkable, ${install}`;
  }
  const missing =
    failed === 0
      ? '.'
      : `, ${failed} could not be${linked === 0 ? ' — so a JS unit harness may not start here' : ''}: a harness that cannot resolve a package is an environment gap, not a finding, and never a reason to probe in the review worktree instead.`;
  const warning =
    linked === 0
      ? ''
      : ' The links point back at the review worktree — a write THROUGH one of them (a rebuild, an install script, a patch) lands in the tree every other agent is reading; replace the link with a copy before modifying a dependency.';
  return ` ${linked} dependencies linked in${missing}${warning}`;
}

/** All that lie beside a worktree. */
export function scratchWorktreesOf(worktree: string): { paths: string[]; failed: boolean } {
  // The infix is part of the prefix, so the worktree itself is not among the matches.
  const prefix = `${resolve(worktree)}${SCRATCH_INFIX}`;
  const parent = dirname(prefix);
  let names: string[];
  try {
    names = readdirSync(parent);
  } catch (error) {
    // Without the parent folder there can be no trees, which is an answer and not a failure. Other
    // errors are reported as failed, so that an empty list is not mistaken for "none".
    if (hasErrorCode(error, 'ENOENT')) return { paths: [], failed: false };
    writeStderrLine(`Failed to read ${parent} for scratch worktrees: ${getErrorMessage(error)}`);
    return { paths: [], failed: true };
  }
  // The paths are meant for removal, so none are returned when the parent is reached through a
  // redirected folder.
  if (redirectedAncestor(parent)) return { paths: [], failed: true };
  const paths = names.map(name => join(parent, name)).filter(path => path.startsWith(prefix));
  return { paths: paths.sort(), failed: false };
}
