/**
 * `git checkout .` and `git reset --hard` put the last commit in the place of what the user has written since, and
 * `git merge --abort` drops the conflicts that are solved already.
 */
import { join } from 'node:path';
import { findGitFolders } from '../git/gitFolders.ts';
import { enterGitFolders, readGitCall } from '../shell/lines/gitOptions.ts';
import { getPositionalArgs, LISTED_NAME, UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';
import { readStartedPrograms } from '../shell/lines/startedPrograms.ts';
import { answerOnce } from './answerOnce.ts';
import { isMadeAnew } from './copiedFiles.ts';
import { listAddedFiles, listGit } from './gitReadings.ts';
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
  let mayAddFiles = false;
  for (const { name, words, place } of readStartedPrograms(line, cwd)) {
    if (name !== 'git') continue;
    const call = readGitCall(words.slice(1));
    const [subcommand = '', ...args] = words.slice(1 + call.subcommand);
    mayAddFiles ||= subcommand === 'add';
    const isEnd = endsHalfDoneWork(subcommand, args);
    const paths = isEnd ? EVERYTHING : readDiscardedPaths(subcommand, args);
    if (paths.length === 0 || isMeant(subcommand)) continue;
    // Git deletes a new file as soon as it has been added: `git add . && git reset --hard`.
    if (mayAddFiles && (paths === EVERYTHING || subcommand === 'restore')) {
      const added = await listAddedFiles(line, cwd);
      if (!added) return undefined;
      discarded.push(...added);
    }
    for (const folder of enterGitFolders(place, call).folders) {
      const [repository] = findGitFolders(folder);
      if (!repository) continue;
      const list = (base: string) => {
        const query = ['diff', '--name-only', '--no-renames', '-z', base, '--', ...paths];
        return answerOnce([folder, query], () => listGit(folder, query));
      };
      // There git keeps the files as it has left them, with the marks of the conflicts.
      const names = (isEnd && (await list('AUTO_MERGE'))) || (await list('HEAD'));
      if (!names) return undefined;
      discarded.push(...names.map(it => join(repository.workTree, it)));
    }
  }
  return [...new Set(discarded)].filter(path => hasText(path) && !isMadeAnew(path, cwd));
}

function endsHalfDoneWork(subcommand: string, args: readonly string[]): boolean {
  return (
    /^(?:am|cherry-pick|merge|rebase|revert)$/.test(subcommand) &&
    args.some(word => /^--(?:ab|sk)/.test(word))
  );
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
      return [];
  }
  const named = getPositionalArgs(args, WITH_VALUE);
  const isComputed = (word: string) => word.includes(UNKNOWN_TEXT) || word.includes(LISTED_NAME);
  return named.some(isComputed) ? EVERYTHING : named;
}

const EVERYTHING = [':/'];
const WITH_VALUE: ReadonlySet<string> = new Set('-s --source --conflict'.split(' '));
