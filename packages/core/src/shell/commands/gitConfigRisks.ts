import { homedir } from 'node:os';
import { basename, resolve } from 'node:path';
import { findRepositoryPrograms } from '../../git/repositoryPrograms.ts';
import type { SimpleCommand } from './commandSplitting.ts';
import { readShellWord } from './shellWord.ts';

/** Whether a line that else only reads would start a program that the repository names. */
export function localGitConfigMakesCommandUnsafe(
  commands: readonly SimpleCommand[],
  directory: string,
): boolean {
  // A `cd` may fail, so the folder before it counts as well.
  const directories: (string | undefined)[] = [directory];
  return commands.some(({ words }) => {
    const [program = '', ...args] = words.map(word => readShellWord(word).value);
    const name = basename(program);
    if (name === 'cd' || name === 'pushd') {
      const next = followChange(directories.at(-1), args);
      // Many lines begin with a `cd` to where they run anyway. Behind a link, `..` leads elsewhere.
      const stays = next !== undefined && next === directories.at(-1);
      if (!stays || args.some(word => word.includes('..'))) directories.push(next);
    }
    if (name !== 'git') return false;

    const subcommand = args.find(word => word !== '--no-pager') ?? '';
    const showsChanges = /^(?:diff|log|show|blame|stash|reflog)$/.test(subcommand);
    const readsFiles = /^(?:status|diff|blame|grep|ls-files|describe)$/.test(subcommand);
    if (directories.length > 1 && /^(?:diff|status)$/.test(subcommand)) return true;
    return directories.some(folder => {
      if (folder === undefined) return true;
      const programs = findRepositoryPrograms(folder);
      if (programs.fetchingObjects) return true;
      return (showsChanges && programs.showingChanges) || (readsFiles && programs.readingFiles);
    });
  });
}

/** Nothing when only the shell knows where it leads. */
function followChange(from: string | undefined, args: readonly string[]): string | undefined {
  const target = args.filter(word => !/^-[LPe-]+$/.test(word)).at(-1) ?? homedir();
  if (from === undefined || target === '-' || target.includes('\0')) return undefined;
  return resolve(from, target.replace(/^~(?=\/|$)/, homedir()));
}
