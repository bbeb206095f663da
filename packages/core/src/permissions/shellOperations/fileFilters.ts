import { basename } from 'node:path/posix';
import { createGlobMatcher } from '../../utils/globs/globMatcher.ts';

/** Which of the files below a folder a command looks at. */
export interface FileFilter {
  /** Their names fit one of these. */
  names?: readonly string[];
  /** None whose path below the folder has a name that begins with a dot. */
  skipsHidden?: boolean;
  /** Only those that git knows. */
  areTracked?: boolean;
}

/** Nothing when it may be any file. */
export function readFileFilter(program: string, args: readonly string[]): FileFilter | undefined {
  const read = FILTERS.get(program);
  const { names = [], skipsHidden, areTracked } = read?.(args) ?? {};
  const isKnown = names.length > 0 && names.every(isPlainPattern);
  if (!isKnown && !skipsHidden && !areTracked) return undefined;
  return {
    ...(isKnown && { names }),
    ...(skipsHidden && { skipsHidden }),
    ...(areTracked && { areTracked }),
  };
}

export function passesFilter({ names, skipsHidden }: FileFilter, path: string): boolean {
  if (skipsHidden && /(?:^|\/)\.[^/]/.test(path)) return false;
  return !names || createGlobMatcher(names, { dot: true, nocase: true })(basename(path));
}

/** As in `*.{ts,tsx}` and `[a-z]*.md`. Of the signs left out here, each program makes something else. */
function isPlainPattern(pattern: string): boolean {
  const groups = pattern.match(PLAIN_GROUP)?.length ?? 0;
  const rest = pattern.replace(PLAIN_SET, '').replace(PLAIN_GROUP, '');
  return (
    pattern !== '' && groups <= MAX_GROUPS && /^[\p{L}\p{M}\p{N} *?.,:;=_~#%&@+'-]*$/u.test(rest)
  );
}

const PLAIN_SET = /\[[!^]?[\w.,@%+-]+\]/g;
const PLAIN_GROUP = /\{[\w.,*-]+\}/g;
const MAX_GROUPS = 4;

/** Whether our matcher reads the sets of a pattern as shells and programs do: `[a-z_]`, but not `[[=a=]]`. */
export function hasPlainSets(pattern: string): boolean {
  return !/[[\]]/.test(pattern.replace(PLAIN_SET, ''));
}

function readGrep(args: readonly string[]): FileFilter {
  return { names: getValues(args, /^--include(?:=(.*))?$/s) };
}

/** It leaves out hidden files, unless it is told not to, perhaps by the user's own settings. */
function readRipgrep(args: readonly string[]): FileFilter {
  const globs = getValues(args, /^(?:-g|--i?glob(?:=|$))(.*)$/s);
  return {
    names: globs.filter(glob => !glob.startsWith('!')),
    skipsHidden:
      !process.env['RIPGREP_CONFIG_PATH'] &&
      !args.some(word => /^(?:-\w*[u.]|--(?:hidden|unrestricted)$)/.test(word)),
  };
}

const FILTERS: ReadonlyMap<string, (args: readonly string[]) => FileFilter> = new Map([
  [
    'find',
    args => {
      const isChoice = args.some(word => /^(?:-o|-or|,)$/.test(word));
      const names = args.filter(
        (_, index) =>
          /^-i?name$/.test(args[index - 1] ?? '') && !/^(?:!|-not)$/.test(args[index - 2] ?? ''),
      );
      // All of them must fit, so the first one says enough.
      return { names: isChoice ? [] : names.slice(0, 1) };
    },
  ],
  [
    'git',
    ([subcommand, ...args]) => {
      const paths = args.filter(word => !word.startsWith('-'));
      const areNames = subcommand === 'ls-files' && paths.every(path => path.startsWith('*'));
      const showsOthers = args.some(word => /^-\w*o|^--(?:others|untracked|no-index)$/.test(word));
      return { names: areNames ? paths : [], areTracked: subcommand !== 'grep' && !showsOthers };
    },
  ],
  [
    'git grep',
    args => {
      const end = args.indexOf('--');
      const paths = end < 0 ? [] : args.slice(end + 1);
      return {
        names: paths.every(path => path.startsWith('*')) ? paths : [],
        areTracked: !args.some(word => /^--(?:untracked|no-index)$/.test(word)),
      };
    },
  ],
  ['grep', readGrep],
  ['egrep', readGrep],
  ['fgrep', readGrep],
  ['ls', args => ({ skipsHidden: !args.some(word => /^(?:-\w*[aAf]|--al)/.test(word)) })],
  ['rg', readRipgrep],
]);

/** The values of an option, in the same word or in the next one. */
function getValues(args: readonly string[], option: RegExp): string[] {
  return args.flatMap((word, index) => {
    const found = option.exec(word);
    return found ? [found[1] || (args[index + 1] ?? '')] : [];
  });
}
