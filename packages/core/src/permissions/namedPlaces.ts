import { isEnvAssignmentToken, readSimpleCommands } from '../shell/commands/commandSplitting.ts';
import { normalizeExecutableName } from '../shell/commands/commandWrappers.ts';
import { readGitCall } from '../shell/lines/gitOptions.ts';
import { getFlagValue, readWord, resolvePath, UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';

/**
 * The folders or files that a command names by an option as the place of its project: `make -C ../x`
 * does what `cd ../x && make` does. Nothing stands for one that can't be known.
 */
export function findNamedPlaces(command: string, cwd: string): Array<string | undefined> {
  const words = readSimpleCommands(command)?.[0]?.words.map(word => readWord(word)) ?? [];
  const first = words.findIndex(word => !isEnvAssignmentToken(word));
  const name = normalizeExecutableName(words[first] ?? '');
  const args = words.slice(first + 1);
  // Behind the subcommand, git has other uses for the letter.
  const end = name === 'git' ? readGitCall(args).subcommand : args.length;
  return (PLACE_OPTIONS.get(name) ?? []).flatMap(([short, long]) => {
    const value = getFlagValue(args.slice(0, end), short, long);
    if (value === undefined) return [];
    return value.includes(UNKNOWN_TEXT) ? [undefined] : resolvePath(value, cwd);
  });
}

const PLACE_OPTIONS: ReadonlyMap<string, ReadonlyArray<readonly [string, string]>> = new Map([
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
  ['yarn', [['--cwd', '--cwd']]],
]);
