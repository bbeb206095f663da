import { isEnvAssignmentToken, readSimpleCommands } from '../shell/commands/commandSplitting.ts';
import { normalizeExecutableName } from '../shell/commands/commandWrappers.ts';
import { readGitCall } from '../shell/lines/gitOptions.ts';
import { getFlagValue, readWord, resolvePath, UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';
import { withoutLastSlash } from '../shell/lines/workingFolders.ts';

/**
 * The folders or files that a command names by an option as the place of its project: `make -C ../x`
 * does what `cd ../x && make` does, and `tar -C ~` may put anything there. Nothing stands for one that
 * can't be known.
 */
export function findNamedPlaces(command: string, cwd: string): Array<string | undefined> {
  const words = readSimpleCommands(command)?.[0]?.words.map(word => readWord(word)) ?? [];
  const first = words.findIndex(word => !isEnvAssignmentToken(word));
  const name = normalizeExecutableName(words[first] ?? '');
  const args = words.slice(first + 1);
  // Behind the subcommand, git has other uses for the letter.
  const end = name === 'git' ? readGitCall(args).subcommand : args.length;
  // `tar xfC a.tar ..` has its values in the order of the letters.
  if (name === 'tar' && /^\w*C/.test(args[0] ?? '')) return [undefined];
  return (PLACE_OPTIONS.get(name) ?? []).flatMap(([short, long]) => {
    // Each of several counts: `make -C a -C ../..`.
    const values = args.slice(0, end).flatMap((word, index) => {
      return word.startsWith('-') ? (getFlagValue(args.slice(index, end), short, long) ?? []) : [];
    });
    return [...new Set(values)].map(value =>
      value.includes(UNKNOWN_TEXT) ? undefined : withoutLastSlash(resolvePath(value, cwd)),
    );
  });
}

const PLACE_OPTIONS: ReadonlyMap<string, ReadonlyArray<readonly [string, string]>> = new Map([
  ['7z', [['-o', '-o']]],
  ['bsdtar', [['-C', '--directory']]],
  ['cargo', [['-C', '--manifest-path']]],
  ['git', [['-C', '--git-dir']]],
  ['go', [['-C', '-C']]],
  [
    'make',
    [
      ['-C', '--directory'],
      ['-f', '--file'],
      ['-f', '--makefile'],
    ],
  ],
  ['npm', [['-C', '--prefix']]],
  ['pnpm', [['-C', '--dir']]],
  ['cpio', [['-D', '--directory']]],
  [
    'tar',
    [
      ['-C', '--directory'],
      ['-C', '--one-top-level'],
    ],
  ],
  ['unzip', [['-d', '-d']]],
  ['yarn', [['--cwd', '--cwd']]],
]);
