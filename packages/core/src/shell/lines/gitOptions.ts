import type { ReadOption } from './options.ts';
import { enterFolders, type WorkingPlace } from './workingFolders.ts';

/** What stands between `git` and its subcommand, as in `git -C src --no-pager log`. */
export interface GitCall {
  options: readonly ReadOption[];
  /** Where the subcommand stands among the words. */
  subcommand: number;
}

/** `words` are those behind `git`. */
export function readGitCall(words: readonly string[]): GitCall {
  const options: ReadOption[] = [];
  let index = 0;
  for (; words[index]?.startsWith('-'); index++) {
    const word = words[index]!;
    // Git reads no letters of one word one by one: `-Csrc` is an error.
    const [, name = word, attached] = /^(--[^=]+)=(.*)$/s.exec(word) ?? [];
    const value = attached ?? (WITH_VALUE.has(name) ? words[++index] : undefined);
    options.push({ name, index, ...(value !== undefined && { value }) });
  }
  return { options, subcommand: Math.min(index, words.length) };
}

const WITH_VALUE: ReadonlySet<string> = new Set([
  '-C',
  '-c',
  '--attr-source',
  '--config-env',
  '--git-dir',
  '--namespace',
  '--super-prefix',
  '--work-tree',
]);

/** Where git begins to look for its repository. */
export function enterGitFolders<P extends WorkingPlace>(place: P, { options }: GitCall): P {
  const folders = options.filter(({ name }) => name === '-C').map(({ value = '' }) => value);
  return enterFolders(place, folders);
}

/** Whether it may work with another repository than that of its folder. */
export function namesRepository({ options }: GitCall): boolean {
  return options.some(({ name }) => name === '--git-dir' || name === '--work-tree');
}

/** `git -C src -c a=b reset` is `git reset` in `src`. Takes the words of a command joined by blanks. */
export function readGitText(command: string): { text: string; folder: string } {
  const [program = '', ...args] = command.split(/\s+/);
  if (program !== 'git') return { text: command, folder: '.' };
  const call = readGitCall(args);
  const [folder = '.'] = enterGitFolders({ folders: ['.'], isUnknown: false }, call).folders;
  return { text: ['git', ...args.slice(call.subcommand)].join(' '), folder };
}
