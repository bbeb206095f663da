/** What a worktree was like when its work began. It vanishes together with the worktree. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { createGitClient, type GitClient } from '../gitClient.ts';
import { copyIndex } from '../indexCopy.ts';
import { stageAll } from '../stageAll.ts';

const BASELINE_REF = 'refs/worktree/tarn-baseline';

/**
 * Gives a new worktree the state in which the user has the files of its source, also what he has not
 * committed. He notices nothing: his index is not touched.
 */
export async function copyUncommittedState(
  sourcePath: string,
  worktreePath: string,
): Promise<void> {
  const source = createGitClient(sourcePath);
  const worktree = createGitClient(worktreePath);
  const head = (await worktree.raw(['rev-parse', 'HEAD'])).trim();
  const sourceHead = await source.raw(['rev-parse', '--verify', 'HEAD']).catch(() => '');
  let baseline = head;
  // On top of another commit his changes would mean something else.
  if (sourceHead.trim() === head) {
    const tree = await writeTreeOfFiles(source);
    const committed = (await source.raw(['rev-parse', 'HEAD^{tree}'])).trim();
    if (tree !== committed) {
      baseline = (
        await source.raw([...AS_TARN, 'commit-tree', tree, '-p', head, '-m', 'Baseline'])
      ).trim();
      await withTemporaryIndex(worktree, async variables => {
        const change = ['read-tree', '-m', '-u', head, baseline];
        // He may have new files outside of the folders that he has checked out.
        await worktree.raw(['-c', 'core.sparseCheckout=false', ...change], variables);
      });
    }
  }
  await worktree.raw(['update-ref', BASELINE_REF, baseline]);
}

/** Nothing when the worktree was made without one. */
export async function findBaseline(worktree: GitClient): Promise<string | undefined> {
  const query = ['rev-parse', '--verify', '--quiet', `${BASELINE_REF}^{commit}`];
  return (await worktree.raw(query).catch(() => '')).trim() || undefined;
}

/** Runs something while all files of a worktree are staged, in an index of its own. */
export async function withAllStaged<Result>(
  client: GitClient,
  run: (variables: Record<string, string>) => Promise<Result>,
): Promise<Result> {
  return withTemporaryIndex(client, async variables => {
    await stageAll(client, variables);
    return run(variables);
  });
}

function writeTreeOfFiles(client: GitClient): Promise<string> {
  return withAllStaged(client, async variables =>
    (await client.raw(['write-tree'], variables)).trim(),
  );
}

/** Starts as a copy: git then reads only the files that have changed since. */
async function withTemporaryIndex<Result>(
  client: GitClient,
  run: (variables: Record<string, string>) => Promise<Result>,
): Promise<Result> {
  const folder = await mkdtemp(join(tmpdir(), 'tarn-index-'));
  try {
    const index = join(folder, 'index');
    const path = (await client.raw(['rev-parse', '--git-path', 'index'])).replace(/\n$/, '');
    // A repository without a commit may have none.
    await copyIndex(resolve(client.folder, path), index).catch(() => {});
    return await run({ GIT_INDEX_FILE: index });
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Needs no name of the user, who may not have told git his. */
const AS_TARN = ['-c', 'user.name=Tarn Code', '-c', 'user.email=noreply@tarn-code.invalid'];
