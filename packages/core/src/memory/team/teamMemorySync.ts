/**
 * Keeps the memory of a team in step with its repository: brings in what others have written when the
 * session starts, and hands on what is written here. Only ever forwards, only this folder, and only
 * where the user has said that he trusts the repository.
 */
import { readFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { resolvePushTarget, tryGit } from '../../git/gitProbe.ts';
import { getCachedGitBranch } from '../../git/repository.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { findSecret } from '../../utils/text/secretPatterns.ts';
import { findGitRoot, getTeamAutoMemoryRoot } from '../store/memoryPaths.ts';
import { listMarkdownFiles } from '../store/topicDocuments.ts';
import { getTeamMemoryShareabilityWarning } from '../teamMemorySharing.ts';

export interface TeamMemoryOwner {
  /** Texts for the user. */
  warnings: string[];
  getProjectRoot(): string;
  getTeamMemoryEnabled(): boolean;
  getTeamMemorySyncEnabled(): boolean;
  isManagedMemoryAvailable(): boolean;
  isTrustedFolder(): boolean | undefined;
}

/** True when something has come in. */
export async function pullTeamMemory(config: TeamMemoryOwner): Promise<boolean> {
  if (!config.getTeamMemoryEnabled() || !config.isManagedMemoryAvailable()) return false;
  const warning = await getTeamMemoryShareabilityWarning(config.getProjectRoot());
  if (warning) config.warnings.push(warning);
  const place = warning ? undefined : await findPlace(config);
  if (!place) return false;
  const { git, upstream } = place;
  if (!(await fetch(place))) return false;
  const before = await git('rev-parse', 'HEAD');
  if (await isAncestor(place, upstream, 'HEAD')) return false;
  if (!(await isAncestor(place, 'HEAD', upstream))) {
    config.warnings.push(DIVERGED);
    return false;
  }
  await git('merge', '--ff-only', '--no-overwrite-ignore', '--quiet', upstream);
  return (await git('rev-parse', 'HEAD')) !== before;
}

/** One after the other: each commit has to see the one before. */
export function pushTeamMemory(config: TeamMemoryOwner): Promise<void> {
  lastPush = lastPush
    .then(() => push(config))
    .catch(error => {
      logger.warn('The memory of the team could not be handed on:', error);
    });
  return lastPush;
}

let lastPush: Promise<void> = Promise.resolve();

async function push(config: TeamMemoryOwner): Promise<void> {
  const place = await findPlace(config);
  if (!place) return;
  const { git, folder, target, upstream } = place;
  // Nothing else that lies there, such as a file with settings, has been looked at.
  const notes = `:(glob)${folder}/**/*.md`;
  const secret = await findSharedSecret(config.getProjectRoot());
  if (secret) {
    config.warnings.push(`The memory of the team is not shared: ${secret}`);
    return;
  }
  await git('add', '--all', '--', notes);
  const isChanged = (await git('diff', '--cached', '--name-only', '--', notes))?.trim();
  if (!isChanged) return;
  // Only this folder, whatever else the user has staged.
  const message = 'Update the memory of the team';
  const committed = await git('commit', '--quiet', '--only', '-m', message, '--', notes);
  if (committed === undefined || !(await fetch(place))) {
    const reason = committed === undefined ? 'be committed' : 'reach the others';
    config.warnings.push(`The memory of the team has changed, but could not ${reason}.`);
    return;
  }
  if (!(await isAncestor(place, upstream, 'HEAD'))) {
    config.warnings.push(DIVERGED);
    return;
  }
  // Whatever else waits there to be pushed is for the user to push.
  const files = await git('diff', '--name-only', `${upstream}..HEAD`);
  const others = files?.split('\n').filter(file => file && !file.startsWith(`${folder}/`));
  if (!others || others.length > 0) {
    config.warnings.push(
      'The memory of the team was committed, and reaches the others with your next push: the branch has other commits that are not pushed yet.',
    );
    return;
  }
  const pushed = await git('push', '--quiet', target.remote, `HEAD:${target.mergeRef}`);
  if (pushed === undefined) {
    config.warnings.push('The memory of the team was committed, but could not be pushed.');
  }
}

const DIVERGED =
  'The memory of the team is not in step, because your branch and that of the others have gone different ways.';

interface Place {
  git: (...gitArguments: string[]) => Promise<string | undefined>;
  /** Of the memory, as git names it. */
  folder: string;
  target: { remote: string; mergeRef: string };
  /** What the others have, as far as it was fetched. */
  upstream: string;
}

/** Nothing where the user has not asked for this, or where there is no remote to share by. */
async function findPlace(config: TeamMemoryOwner): Promise<Place | undefined> {
  const projectRoot = config.getProjectRoot();
  const isWanted = config.getTeamMemoryEnabled() && config.getTeamMemorySyncEnabled();
  if (!isWanted || config.isTrustedFolder() !== true) return undefined;
  const root = findGitRoot(projectRoot);
  const branch = root && getCachedGitBranch(root);
  if (!root || !branch) return undefined;
  const target = await resolvePushTarget(root, branch);
  if (!target) return undefined;
  const folder = relative(root, getTeamAutoMemoryRoot(projectRoot)).replaceAll('\\', '/');
  // The user has not typed these commands, so none of them may start what the repository names.
  const options = ['-c', 'core.hooksPath=/dev/null', '-c', 'commit.gpgSign=false'];
  return {
    git: (...gitArguments) => tryGit(root, [...options, ...gitArguments]),
    folder,
    target,
    upstream: 'refs/tarn/team-memory',
  };
}

async function fetch({ git, target, upstream }: Place): Promise<boolean> {
  const { remote, mergeRef } = target;
  const output = await git('fetch', '--quiet', '--no-tags', remote, `+${mergeRef}:${upstream}`);
  return output !== undefined;
}

async function isAncestor({ git }: Place, one: string, other: string): Promise<boolean> {
  return (await git('merge-base', '--is-ancestor', one, other)) !== undefined;
}

/** People write there without the agent too. */
async function findSharedSecret(projectRoot: string): Promise<string | undefined> {
  const root = getTeamAutoMemoryRoot(projectRoot);
  for (const path of await listMarkdownFiles(root)) {
    const secret = findSecret(await readFile(join(root, path), 'utf8'));
    if (secret) return `line ${secret.line} of ${path} looks like ${secret.kind}.`;
  }
  return undefined;
}

const logger = createDebugLogger('MEMORY');
