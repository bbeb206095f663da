/**
 * `git checkout .` and `git reset --hard` put the last commit in the place of what the user has written since, and
 * `git merge --abort` throws away how he has solved the conflicts.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { findGitFolders } from '../git/gitFolders.ts';
import { enterGitFolders, readGitCall } from '../shell/lines/gitOptions.ts';
import { getPositionalArgs, LISTED_NAME, UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';
import { readStartedPrograms } from '../shell/lines/startedPrograms.ts';
import { answerOnce } from './answerOnce.ts';
import { isMadeAnew } from './copiedFiles.ts';
import { listGit } from './gitReadings.ts';
import { hasText } from './outputFiles.ts';

/**
 * Absolute paths of files with changes that no commit has. Nothing when git does not tell them. `isMeant` says whether
 * the user has allowed just this subcommand.
 */
export async function findDiscardedChanges(
  line: string,
  cwd: string,
  isMeant: (subcommand: string) => boolean = () => false,
): Promise<string[] | undefined> {
  const discarded: string[] = [];
  for (const { name, words, place } of readStartedPrograms(line, cwd)) {
    if (name !== 'git') continue;
    const call = readGitCall(words.slice(1));
    const [subcommand = '', ...args] = words.slice(1 + call.subcommand);
    const paths = readDiscardedPaths(subcommand, args);
    if (paths.length === 0 || isMeant(subcommand)) continue;
    for (const folder of enterGitFolders(place, call).folders) {
      const [repository] = findGitFolders(folder);
      if (!repository) continue;
      // There git keeps what it has written itself, with the marks of the conflicts.
      const isMerged = GIVES_UP.has(subcommand) && existsSync(join(repository.path, 'AUTO_MERGE'));
      const base = isMerged ? 'AUTO_MERGE' : 'HEAD';
      const query = ['diff', '--name-only', '--no-renames', '-z', base, '--', ...paths];
      const names = await answerOnce([folder, query], () => listGit(folder, query));
      if (!names) return undefined;
      discarded.push(...names.map(it => join(repository.workTree, it)));
    }
  }
  return [...new Set(discarded)].filter(path => hasText(path) && !isMadeAnew(path, cwd));
}

/** As git reads them. Those words that name a branch or a commit match no file. */
function readDiscardedPaths(subcommand: string, args: readonly string[]): readonly string[] {
  const text = args.join(' ');
  switch (subcommand) {
    // As in `git diff | git apply -R`.
    case 'apply':
      return /(?:^| )(?:-\w*R|--rev)/.test(text) ? EVERYTHING : [];
    case 'reset':
      return /(?:^| )--h/.test(text) ? EVERYTHING : [];
    case 'restore':
      if (/(?:^| )(?:-\w*S|--st)/.test(text) && !/(?:^| )(?:-\w*W|--w)/.test(text)) return [];
      break;
    case 'checkout':
      if (/(?:^| )(?:-\w*f|--f)/.test(text)) return EVERYTHING;
      // With a new branch, it takes no paths.
      if (/(?:^| )(?:-\w*[bB]|--(?:det|or))/.test(text)) return [];
      break;
    default:
      return GIVES_UP.has(subcommand) && /(?:^| )--(?:ab|sk)/.test(text) ? EVERYTHING : [];
  }
  const named = getPositionalArgs(args, WITH_VALUE);
  const isComputed = (word: string) => word.includes(UNKNOWN_TEXT) || word.includes(LISTED_NAME);
  return named.some(isComputed) ? EVERYTHING : named;
}

const EVERYTHING = [':/'];
/** With `--abort` and `--skip`. */
const GIVES_UP: ReadonlySet<string> = new Set('am cherry-pick merge rebase revert'.split(' '));
const WITH_VALUE: ReadonlySet<string> = new Set('-s --source --conflict'.split(' '));
