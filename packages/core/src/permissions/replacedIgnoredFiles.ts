/**
 * Git replaces a file that it ignores without a word: `git switch topic` overwrites the user's `.env` when that branch
 * has one of its own, and no commit gives it back.
 */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { findGitFolders } from '../git/gitFolders.ts';
import { enterGitFolders, namesRepository, readGitCall } from '../shell/lines/gitOptions.ts';
import {
  getPositionalArgs,
  LISTED_NAME,
  resolvePath,
  UNKNOWN_TEXT,
} from '../shell/lines/lineWords.ts';
import { readStartedPrograms } from '../shell/lines/startedPrograms.ts';
import { answerOnce } from './answerOnce.ts';
import { isMadeAnew } from './copiedFiles.ts';
import { someBelow } from './folderWalk.ts';
import { listGit } from './gitReadings.ts';
import { hasText } from './outputFiles.ts';

/** Absolute. Nothing when they can't be known. What a remote has got since the last `git fetch` does not count. */
export async function findReplacedIgnoredFiles(
  line: string,
  cwd: string,
): Promise<string[] | undefined> {
  const replaced: string[] = [];
  let mayHaveNewNames = false;
  for (const { name, words, place } of readStartedPrograms(line, cwd)) {
    if (name !== 'git') continue;
    const call = readGitCall(words.slice(1));
    const [subcommand = '', ...args] = words.slice(1 + call.subcommand);
    const revisions = readRevisions(subcommand, args);
    if (revisions.length > 0 && namesRepository(call)) return undefined;
    for (const folder of enterGitFolders(place, call).folders) {
      if (findGitFolders(folder).length === 0) continue;
      for (const revision of revisions) {
        const commits = await findCommits(folder, revision);
        const isNew = (subcommand === 'pull' || mayHaveNewNames) && !revision.startsWith('@');
        const isPath = existsSync(resolvePath(revision, folder));
        if (!commits || (commits.length === 0 && isNew && !isPath)) return undefined;
        const lost = await findLostFiles(folder, subcommand, commits);
        if (!lost) return undefined;
        replaced.push(...lost);
      }
    }
    mayHaveNewNames ||= NAMES_COMMITS.test(subcommand);
  }
  return [...new Set(replaced)];
}

/** Any other word may be an alias for one that changes files. */
const KEEPS_FILES =
  /^(?:(?:add|apply|archive|blame|branch|cat-file|clean|clone|commit|config|describe|diff|fetch|for-each-ref|format-patch|gc|grep|init|log|ls-\S+|merge-base|mv|notes|push|reflog|remote|rev-list|rev-parse|rm|shortlog|show|show-ref|status|submodule|tag|worktree)(?: |$)|restore(?=.* (?:-S|--staged)(?: |$))(?!.* -(?:\w*W|-w))|reset(?!.* --(?:h|k|me))|stash (?:clear|drop|list|show))/s;
/** In the same line, the next command may use a name that is not there yet. */
const NAMES_COMMITS = /^(?:branch|bundle|fetch|pull|remote|symbolic-ref|tag|update-ref)$/;

/** Among them may be other words, such as paths, which name no commit. */
function readRevisions(subcommand: string, args: readonly string[]): string[] {
  if (KEEPS_FILES.test([subcommand, ...args].join(' '))) return [];
  const end = args.indexOf('--') >>> 0;
  const words = args.slice(0, end);
  const attached = words.flatMap(
    word => /^(?:--(?:on|so)[a-z]*=|-s)([^-].*)$/s.exec(word)?.[1] ?? [],
  );
  const named = getPositionalArgs(words, new Set(WITH_VALUE[subcommand]?.split(' ')));
  // `-` is no option, but the branch before this one.
  const given = [...named, ...attached, ...(words.includes('-') ? ['@{-1}'] : [])];
  switch (subcommand) {
    case 'merge':
    case 'rebase':
      return given.length > 0 ? given : ['@{upstream}'];
    case 'pull':
      if (given.length > 1) return given.slice(1).map(it => it.replace(/^\+|:.*/gs, ''));
      // Of an address, nothing is known.
      return [/[/:]/.test(given[0] ?? '') ? UNKNOWN_TEXT : '@{upstream}'];
    case 'am':
      return words.some(it => /^-(?:\w*3|-3)/.test(it)) ? [UNKNOWN_TEXT] : [];
    case 'reset':
      return [...given, 'HEAD'];
    case 'stash': {
      if (!/^(?:apply|branch|pop)$/.test(given[0] ?? '')) return ['HEAD'];
      const entry = given[given[0] === 'branch' ? 2 : 1] ?? '0';
      return [/^\d+$/.test(entry) ? `stash@{${entry}}` : entry];
    }
    default:
      return given;
  }
}

const WITH_VALUE: Readonly<Record<string, string>> = {
  checkout: '-b -B --orphan',
  'cherry-pick': '-m -X --mainline --strategy --strategy-option',
  merge: '-m -F -s -X --file --message --strategy --strategy-option',
  pull: '-s -X --strategy --strategy-option',
  rebase: '-s -X -x --exec --strategy --strategy-option',
  revert: '-m -X --mainline --strategy --strategy-option',
  stash: '-m --message',
  switch: '-c -C --create --force-create --orphan',
};

/**
 * `git switch topic` also finds `origin/topic`. Of a range, the first commits have a `^` in front. Nothing for a
 * revision that only the shell knows.
 */
async function findCommits(
  folder: string,
  revision: string,
): Promise<readonly string[] | undefined> {
  if (revision.includes(UNKNOWN_TEXT) || revision.includes(LISTED_NAME)) return undefined;
  const remote = /[*?[]/.test(revision) ? [] : [`--remotes=*/${revision}`];
  const query = ['rev-parse', '--revs-only', ...remote, revision];
  const [output = ''] = (await listGit(folder, query)) ?? [];
  return [...new Set(output.split('\n').filter(Boolean))];
}

async function findLostFiles(
  folder: string,
  subcommand: string,
  commits: readonly string[],
): Promise<string[] | undefined> {
  const names = await listNames(folder, subcommand, commits);
  if (!names || names.length === 0) return names;
  const { workTree } = findGitFolders(folder)[0]!;
  const tracked = await listGit(folder, ['ls-files', '--full-name', '-z', ':/']);
  const known = new Set(tracked?.map(it => join(workTree, it)));
  return tracked && names.flatMap(it => findLostPath(workTree, it, known) ?? []);
}

/** Files that these commits have, but for most that the index has. Nothing when git does not tell them in a moment. */
async function listNames(
  folder: string,
  subcommand: string,
  commits: readonly string[],
): Promise<string[] | undefined> {
  const tops = commits.filter(it => !it.startsWith('^'));
  const queries = tops.map(it => ['diff-index', '--cached', '--diff-filter=D', it]);
  // On its way, git makes files that a later commit takes away again.
  if (tops.length > 0 && /^(?:cherry-pick|revert)$/.test(subcommand))
    queries.push(['log', '--no-walk', ...LOG, ...commits]);
  if (/^(?:pull|rebase)$/.test(subcommand))
    queries.push(...tops.map(it => ['log', ...LOG, `${it}..HEAD`]));
  const names: string[] = [];
  for (const [command = '', ...options] of queries) {
    const query = [command, '--name-only', '--no-renames', '-z', ...options];
    const found = await answerOnce([folder, query], () => listGit(folder, query));
    if (!found) return undefined;
    names.push(...found);
  }
  return names;
}

const LOG = ['--no-show-signature', '--format=', '-m'];

/** What has to give way: also a folder, or a file where git needs a folder. */
function findLostPath(
  workTree: string,
  name: string,
  tracked: ReadonlySet<string>,
): string | undefined {
  const wanted = join(workTree, name);
  if (isMadeAnew(wanted, workTree)) return undefined;
  let path = wanted;
  while (!existsSync(path) && path.length > workTree.length) path = dirname(path);
  const isWork = (it: string) => !tracked.has(it) && hasText(it);
  const hasWork =
    path === wanted && someBelow(path, (it, entry) => !entry.isDirectory() && isWork(it));
  return hasWork || isWork(path) ? path : undefined;
}
