import { basename } from 'node:path';
import { findRepositoryPrograms } from '../../git/repositoryPrograms.ts';
import { enterGitFolders, readGitCall } from '../lines/gitOptions.ts';
import { fillTopFolder } from '../lines/topFolder.ts';
import { FollowedPlace } from '../lines/workingFolders.ts';
import { countRunnerWords, isEnvAssignmentToken, type SimpleCommand } from './commandSplitting.ts';
import { isSteerable, isSteeredByProject } from './projectSteering.ts';
import { stripQuoting } from './shellTokens.ts';
import { readShellWord } from './shellWord.ts';

/**
 * Whether a line that else only reads would start a program that the repository names, or in a folder of
 * strangers one of the user's own with their code.
 */
export function localGitConfigMakesCommandUnsafe(
  commands: readonly SimpleCommand[],
  directory: string,
  isForeign?: (folder: string) => boolean,
): boolean {
  return readPlaces(commands, directory).some(({ program, args: words, folders }) => {
    const args = program === 'git' ? words : readGitCallOf(program, words);
    if (!args) return false;
    const call = readGitCall(args);
    const subcommand = args[call.subcommand] ?? '';
    // The repository's settings say what a format with a name of its own shows, also who has signed.
    const showsChanges =
      !WITHOUT_CHANGES.test(subcommand) ||
      args.some(word => /^--(?:format|pretty)=[^%]+$/.test(word));
    // `:a.txt` is what the index has of that file.
    const readsFiles = !WITHOUT_INDEX.test(subcommand) || args.some(word => /(?:^|\W):/.test(word));
    // Who asks about the code of strangers wants to know of each folder, and may have a rule for the line.
    if (!isForeign && folders.length > 1 && /^(?:diff|status)$/.test(subcommand)) return true;
    return folders.some(folder => {
      if (folder === undefined) return true;
      const place = enterGitFolders({ folders: [folder], isUnknown: false }, call);
      if (place.isUnknown) return true;
      const [target = folder] = place.folders;
      const programs = findRepositoryPrograms(target, isForeign?.(target));
      if (programs.fetchingObjects) return true;
      if (programs.lacksObjects && !WITHOUT_OBJECTS.test(subcommand)) return true;
      if (programs.borrowsObjects && args.slice(call.subcommand + 1).some(mayGuessObject))
        return true;
      return (showsChanges && programs.showingChanges) || (readsFiles && programs.readingFiles);
    });
  });
}

/** `1a2b`, `v1-g1a2b`, `HEAD..1a2b`, and words that the shell computes. */
function mayGuessObject(word: string): boolean {
  return (
    /(?:^|\.\.|\^|-g)[\da-f]{4,}(?=$|\.\.|[:^~@])/i.test(word) || /[\0*?[]|(?<![@^])\{/.test(word)
  );
}

/** Of a program that asks git: `go list` wants to know whether all changes are committed. */
function readGitCallOf(program: string, [subcommand]: readonly string[]): string[] | undefined {
  return program === 'go' && subcommand === 'list' ? ['ls-files'] : undefined;
}

const REFERENCES =
  'branch|config|count-objects|for-each-ref|ls-tree|merge-base|name-rev|remote|rev-list|rev-parse|' +
  'shortlog|show-ref|symbolic-ref|tag|var|worktree';
const WITHOUT_CHANGES = new RegExp(`^(?:${REFERENCES}|status|ls-files)?$`);
/** Who reads the index also starts the program that watches the files. */
const WITHOUT_INDEX = new RegExp(`^(?:${REFERENCES}|cat-file|log|reflog|show)?$`);
const WITHOUT_OBJECTS = /^(?:check-ignore|config|remote|symbolic-ref|worktree)?$/;

/** The same for other programs that the project's files steer. */
export function projectMakesCommandUnsafe(
  commands: readonly SimpleCommand[],
  directory: string,
): boolean {
  return readPlaces(commands, directory).some(
    ({ program, args, folders }) =>
      // It reads what its folder belongs to, and that may be another repository.
      (program === 'gh' && folders.length > 1) ||
      folders.some(folder =>
        folder === undefined
          ? isSteerable(program, args)
          : isSteeredByProject(program, args, folder),
      ),
  );
}

/** Whether a command of the line looks into a repository of its own choice. */
export function choosesRepository(commands: readonly SimpleCommand[]): boolean {
  return readPlaces(commands, '/').some(
    ({ program, args }) =>
      program === 'git' && readGitCall(args).options.some(({ name }) => name === '-C'),
  );
}

/** Whether git may look into another repository than that of the folder. */
export function mayLookOutside(commands: readonly SimpleCommand[], directory: string): boolean {
  return (
    choosesRepository(commands) ||
    readPlaces(commands, directory).some(({ folders }) => folders.length > 1)
  );
}

interface PlacedCommand {
  program: string;
  args: string[];
  /** Where it may run; nothing for a folder that only the shell knows. */
  folders: (string | undefined)[];
}

function readPlaces(commands: readonly SimpleCommand[], directory: string): PlacedCommand[] {
  const loop = commands.findIndex(it => it.beginsLoop || it.words.some(word => LOOP.test(word)));
  // Its second round begins where the first one has ended.
  const isUnknown = loop >= 0 && commands.slice(loop).some(it => it.words.some(mayMove));
  const followed = new FollowedPlace({ folders: [directory], isUnknown });
  // A subshell may have ended since, so each folder counts for all that follows.
  const folders = new Set<string | undefined>([directory, ...(isUnknown ? [undefined] : [])]);
  return commands.flatMap(command => {
    const start = command.words.findIndex((word, index) => !isInFront(word, index));
    const words = command.words.slice(start);
    const runnerWords = countRunnerWords(words);
    const [program = '', ...args] = words
      .slice(runnerWords)
      .map(it => readShellWord(fillTopFolder(it, followed.current)).value);
    const name = basename(program);
    // Behind such words, `cd` is a program, which changes no folder but its own.
    followed.pass(runnerWords > 0 ? [] : [name, ...args], command);
    const { current } = followed;
    for (const folder of current.folders) folders.add(folder);
    if (current.isUnknown) folders.add(undefined);
    // A line with more of them could keep us busy for hours.
    const isTooMuch = folders.size > MAX_FOLDERS;
    const started = {
      program: name,
      args,
      folders: isTooMuch ? [undefined, undefined] : [...folders],
    };
    // Such a program may be the project's own as well, and looks for the other one by itself.
    const [runner = '', ...others] = words.slice(0, runnerWords);
    return runner
      ? [{ ...started, program: runner, args: [...others, program] }, started]
      : [started];
  });
}

const MAX_FOLDERS = 8;
const LOOP = /^(?:for|select|until|while)$/;

function mayMove(word: string): boolean {
  return /^(?:cd|pushd|popd)$/.test(stripQuoting(word));
}

/** `time -p` and settings for the one command. */
function isInFront(word: string, index: number): boolean {
  return word === 'time' || (word === '-p' && index > 0) || isEnvAssignmentToken(word);
}
