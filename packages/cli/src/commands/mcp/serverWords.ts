import { TOP_LEVEL_GLOBAL_OPTIONS } from '../../config/options/topLevelOptions.ts';
import { ADD_OPTIONS } from './addOptions.ts';

/**
 * `mcp add files npx -y some-server`, as servers tell it in their instructions: from the first option on
 * that is none of ours, all belongs to the program of the server. Puts the dashes there that say so.
 */
export function separateServerWords(argv: readonly string[]): readonly string[] {
  if (argv[1] !== 'add' || argv.includes('--')) return argv;
  let names = 0;
  for (let index = 2; index < argv.length; index++) {
    const word = argv[index] ?? '';
    if (!word.startsWith('-')) {
      names++;
      continue;
    }
    const [flag = ''] = word.split('=', 1);
    // `node -e "…"` runs a script: of ours, only a variable with its value can follow.
    const isScript = word === '-e' && !/^\w+=/.test(argv[index + 1] ?? '');
    const takesValue = isScript ? undefined : OWN_OPTIONS.get(flag);
    // Without a program there is nobody else whose option it could be.
    if (takesValue === undefined && names >= 2) return argv.toSpliced(index, 0, '--');
    if (takesValue && flag === word) index++;
  }
  return argv;
}

/** Whether each takes a value. */
const OWN_OPTIONS: ReadonlyMap<string, boolean> = new Map([
  ['--help', false],
  ['-h', false],
  ...Object.entries({ ...ADD_OPTIONS, ...TOP_LEVEL_GLOBAL_OPTIONS }).flatMap(([name, option]) => {
    const takesValue = option.type !== 'boolean';
    const flags = [`--${name}`, ...('alias' in option ? [`-${option.alias}`] : [])];
    return flags.map((flag): [string, boolean] => [flag, takesValue]);
  }),
]);
