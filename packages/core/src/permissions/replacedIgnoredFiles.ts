/**
 * Git replaces a file that it ignores without a word: `git switch topic` overwrites the user's `.env` when that branch
 * has one of its own, and no commit gives it back.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import {
  CHANGES,
  findFilesInTheWay,
  listComingFiles,
  type UpdateKind,
} from '../git/filesInTheWay.ts';
import { findGitFolders } from '../git/gitFolders.ts';
import { startGit } from '../git/gitRunner.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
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
import { listGit } from './gitReadings.ts';
import { hasText } from './outputFiles.ts';

/**
 * Absolute. Nothing when they can't be known. With `mayFetch`, git asks the remotes ahead of a `git pull` or `git fetch`
 * what these would bring; without it, only what was fetched before counts.
 */
export async function findReplacedIgnoredFiles(
  line: string,
  cwd: string,
  { mayFetch = false }: { mayFetch?: boolean } = {},
): Promise<string[] | undefined> {
  const replaced: string[] = [];
  let mayHaveNewNames = false;
  let isFetched = true;
  const fetches: Array<() => Promise<boolean>> = [];
  for (const { name, words, place } of readStartedPrograms(line, cwd)) {
    if (name !== 'git') continue;
    const call = readGitCall(words.slice(1));
    const [subcommand = '', ...args] = words.slice(1 + call.subcommand);
    const revisions = readRevisions(subcommand, args);
    if (revisions.length > 0 && namesRepository(call)) return undefined;
    const folders: string[] = [];
    for (const folder of enterGitFolders(place, call).folders) {
      if (findGitFolders(folder).length > 0 && (await hasUnknownWork(folder))) folders.push(folder);
    }
    const fetched = mayFetch && readFetched(subcommand, args);
    if (fetched) fetches.push(...folders.map(folder => () => fetchAhead(folder, fetched)));
    if (revisions.length > 0) {
      for (const fetch of fetches.splice(0)) isFetched &&= await fetch();
      if (!isFetched) return undefined;
    }
    for (const folder of folders) {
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

/**
 * Whether there is anything to replace. New files count as well: the first of two commands may bring a `.gitignore` that
 * names them.
 */
async function hasUnknownWork(folder: string): Promise<boolean> {
  const { workTree } = findGitFolders(folder)[0]!;
  const query = ['ls-files', '--others', '--directory', '-z'];
  const names = await answerOnce([workTree, query], () => listGit(workTree, query));
  return names?.some(name => !isMadeAnew(join(workTree, name), workTree)) ?? true;
}

/** The words behind `git fetch` that bring the same. */
function readFetched(subcommand: string, args: readonly string[]): readonly string[] | undefined {
  if (subcommand === 'remote') return args.includes('update') ? ['--all'] : undefined;
  return /^(?:fetch|pull)$/.test(subcommand) ? args : undefined;
}

/** Only what the command itself is about to fetch. False when the remote does not answer, or may be any. */
async function fetchAhead(folder: string, args: readonly string[]): Promise<boolean> {
  const named = getPositionalArgs(args, FETCH_VALUES);
  if (!named.every(it => /^\w[\w./-]*$/.test(it))) return false;
  const all = args.includes('--all') ? ['--all'] : [];
  const query = ['fetch', '--quiet', '--no-recurse-submodules', ...all, ...named];
  try {
    await answerOnce([folder, query], () => startGit(folder, query, { timeoutMs: FETCH_MS }));
    return true;
  } catch (error) {
    log.debug(`What a remote of ${folder} would bring is not known:`, error);
    return false;
  }
}

const FETCH_VALUES: ReadonlySet<string> = new Set(
  '-j -s -X --deepen --depth --jobs --shallow-since --strategy --strategy-option'.split(' '),
);
/** The user waits for the verdict. */
const FETCH_MS = 60_000;

/** Any other word may be an alias for one that changes files. */
const KEEPS_FILES =
  /^(?:(?:add|apply|archive|blame|branch|cat-file|clean|clone|commit|config|describe|diff|fetch|for-each-ref|format-patch|gc|grep|init|lfs|log|ls-\S+|merge-base|mv|notes|push|reflog|remote|rev-list|rev-parse|rm|shortlog|show|show-ref|status|submodule|tag|worktree)(?: |$)|restore(?=.* (?:-S|--staged)(?: |$))(?!.* -(?:\w*W|-w))|reset(?!.* --(?:h|k|me))|stash (?:clear|drop|list|show))/s;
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
  const { workTree } = findGitFolders(folder)[0]!;
  const list = async (...query: string[]) => {
    const found = await answerOnce([workTree, query], () => listGit(workTree, query));
    if (!found) throw new Error(`No answer from git ${query[0]}`);
    return found;
  };
  const kind = UPDATE_KINDS[subcommand] ?? 'checkout';
  try {
    const names: string[] = [];
    const tops = commits.filter(it => !it.startsWith('^'));
    for (const top of tops) names.push(...(await listComingFiles(top, kind, list)));
    if (tops.length > 0 && /^(?:cherry-pick|revert)$/.test(subcommand))
      names.push(...(await list('log', '--no-walk', ...CHANGES, ...commits)));
    const found = await findFilesInTheWay(workTree, names, list);
    // What lies in another repository is only named by its folder.
    return found
      .map(name => join(workTree, name))
      .filter(path => !isMadeAnew(path, workTree) && (path.endsWith('/') || hasText(path)));
  } catch (error) {
    log.debug(`What git would replace in ${folder} is not known:`, error);
    return undefined;
  }
}

/** A pull may be a merge or a rebase. */
const UPDATE_KINDS: Readonly<Record<string, UpdateKind>> = {
  merge: 'merge',
  pull: 'rebase',
  rebase: 'rebase',
};

const log = createDebugLogger('PERMISSIONS');
