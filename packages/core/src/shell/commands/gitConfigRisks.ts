import { homedir } from 'node:os';
import { basename, resolve } from 'node:path';
import { findRepositoryPrograms } from '../../git/repositoryPrograms.ts';
import { isEnvAssignmentToken, type SimpleCommand } from './commandSplitting.ts';
import { isSteerable, isSteeredByProject } from './projectSteering.ts';
import { readShellWord } from './shellWord.ts';
import { skipGitPlace } from './simpleCommandSafety.ts';

/** Whether a line that else only reads would start a program that the repository names. */
export function localGitConfigMakesCommandUnsafe(
  commands: readonly SimpleCommand[],
  directory: string,
): boolean {
  return readPlaces(commands, directory).some(({ program, args, folders }) => {
    if (program !== 'git') return false;
    const start = skipGitPlace(args);
    const subcommand = args[start] ?? '';
    const showsChanges = /^(?:diff|diff-tree|cherry|log|show|blame|stash|reflog)$/.test(subcommand);
    const readsFiles = /^(?:status|diff|blame|grep|ls-files|describe)$/.test(subcommand);
    if (folders.length > 1 && /^(?:diff|status)$/.test(subcommand)) return true;
    return folders.some(folder => {
      const place = followGitPlace(folder, args.slice(0, start));
      if (place === undefined) return true;
      const programs = findRepositoryPrograms(place);
      if (programs.fetchingObjects) return true;
      return (showsChanges && programs.showingChanges) || (readsFiles && programs.readingFiles);
    });
  });
}

/** The same for other programs that the project's files steer. */
export function projectMakesCommandUnsafe(
  commands: readonly SimpleCommand[],
  directory: string,
): boolean {
  return readPlaces(commands, directory).some(({ program, args, folders }) =>
    folders.some(folder =>
      folder === undefined ? isSteerable(program) : isSteeredByProject(program, args, folder),
    ),
  );
}

/** Whether a command of the line looks into a repository of its own choice. */
export function choosesRepository(commands: readonly SimpleCommand[]): boolean {
  return readPlaces(commands, '/').some(
    ({ program, args }) => program === 'git' && args.slice(0, skipGitPlace(args)).includes('-C'),
  );
}

interface PlacedCommand {
  program: string;
  args: string[];
  /** Where it may run; nothing for a folder that only the shell knows. */
  folders: (string | undefined)[];
}

function readPlaces(commands: readonly SimpleCommand[], directory: string): PlacedCommand[] {
  // A `cd` may fail, so the folder before it counts as well.
  const folders: (string | undefined)[] = [directory];
  return commands.map(({ words }) => {
    const start = words.findIndex((word, index) => !isInFront(word, index));
    const [program = '', ...args] = words.slice(start).map(word => readShellWord(word).value);
    const name = basename(program);
    if (name === 'cd' || name === 'pushd') {
      const next = followChange(folders.at(-1), args);
      // Many lines begin with a `cd` to where they run anyway. Behind a link, `..` leads elsewhere.
      const stays = next !== undefined && next === folders.at(-1);
      if (!stays || args.some(word => word.includes('..'))) folders.push(next);
    }
    return { program: name, args, folders: [...folders] };
  });
}

/** `time -p` and settings for the one command. */
function isInFront(word: string, index: number): boolean {
  return word === 'time' || (word === '-p' && index > 0) || isEnvAssignmentToken(word);
}

/** Where `git -C` looks. */
function followGitPlace(from: string | undefined, args: readonly string[]): string | undefined {
  return args
    .filter((_, index) => args[index - 1] === '-C')
    .reduce<string | undefined>((folder, next) => followChange(folder, [next]), from);
}

/** Nothing when only the shell knows where it leads. */
function followChange(from: string | undefined, args: readonly string[]): string | undefined {
  const target = args.filter(word => !/^-[LPe-]+$/.test(word)).at(-1) ?? homedir();
  if (from === undefined || target === '-' || target.includes('\0')) return undefined;
  return resolve(from, target.replace(/^~(?=\/|$)/, homedir()));
}
