import {
  getCommandRoot,
  isEnvAssignmentToken,
  readSimpleCommands,
} from '../shell/commands/commandSplitting.ts';
import { normalizeExecutableName } from '../shell/commands/commandWrappers.ts';
import { isReadingSedScript, readSedScripts } from '../shell/commands/scriptSafety.ts';
import { stripQuoting } from '../shell/commands/shellTokens.ts';
import { changesGitCommand } from './autoMode/hiddenGitCommands.ts';

/**
 * Whether a command makes its program start another one, by an option or a setting. Who allowed
 * `git fetch` or `tar` for good did not allow that.
 */
export function startsHiddenProgram(command: string): boolean {
  return startsHiddenProgramBy(readSimpleCommands(command)?.[0]?.words.map(stripQuoting) ?? []);
}

/** The same for words without quotes. */
export function startsHiddenProgramBy(words: readonly string[]): boolean {
  const first = words.findIndex(word => !isEnvAssignmentToken(word));
  const name = normalizeExecutableName(words[first] ?? '');
  // Blanks inside of a word, as in a message, begin no option.
  // `make` takes variables of the environment for its own.
  const args = (name === 'make' ? words.toSpliced(first, 1) : words.slice(first + 1)).map(word =>
    word.replaceAll('\n', ';').replace(/\s+/g, '\x1f'),
  );
  const line = ` ${args.join(' ')} `;
  // With `--no-index` it shows files of any place.
  if (name === 'git') return changesGitCommand(`git${line}`) || / --no-ind/.test(line);
  if (name === 'sed') return mayRunScriptCommand(words.slice(first + 1));
  return STARTING_OPTIONS.get(name)?.test(line) ?? false;
}

/** Whether the text that a line gives a program to read may hold a command for a shell, or a list of these. */
export function feedsHiddenProgram(command: string, line: string): boolean {
  const name = normalizeExecutableName(getCommandRoot(command) ?? '');
  if (name === 'make' || /^docker[ -]compose /.test(command)) {
    return /\s-\w*f\s*(?:-(?!\S)|\/dev\/)/.test(line);
  }
  return (
    /^(?:duckdb|mariadb|mysql|psql|sqlite3)$/.test(name) && startsHiddenProgramBy([name, line])
  );
}

/** Whether `find` deletes what it finds. */
export function deletesFoundFiles(command: string): boolean {
  const words = readSimpleCommands(command)?.[0]?.words.map(stripQuoting) ?? [];
  return (
    normalizeExecutableName(getCommandRoot(command) ?? '') === 'find' && words.includes('-delete')
  );
}

/** Whether a program has such options, wherever they stand. For `docker` and `gh` the first words decide. */
export function hasStartingOptions(words: readonly string[]): boolean {
  const name = normalizeExecutableName(words.find(word => !isEnvAssignmentToken(word)) ?? '');
  return (
    !/^(?:docker|gh)$/.test(name) && (/^(?:git|sed)$/.test(name) || STARTING_OPTIONS.has(name))
  );
}

/** All but the commands that show something. Between the words of an argument stands `\x1f`. */
const SQLITE_ESCAPE =
  /[ ;'"\x1f]\.(?!(?:bail|changes|databases|dbinfo|dump|echo|eqp|exit|explain|fullschema|headers?|help|indexes|indices|mode|nullvalue|parameter|print|prompt|quit|schema|separator|show|stats|tables|timeout|timer|version|width)(?!\w))[a-z]+(?![\w/.])|\b(?:load_extension|writefile|edit)\(/i;
const PSQL_ESCAPE =
  /`|\\(?:!|g\w*\x1f*\||(?:e[fv]?|gexec|include\w*|ir?|lo_\w+|o|out|s|setenv|w|write)(?=[\x1f ;|"']))|^(?=.*\\copy\b).*\bto\b|^(?=.*\bcopy\b).*\bprogram\b| (?:-\w*[oL] ?|--(?:ou|log)\S*[ =])\|/i;
const MYSQL_ESCAPE =
  /\\[!.PTe]|[ ;'"]\x1f*(?:edit|pager|source|system|tee)\x1f|\binto\x1f+(?:dump|out)file\b| --(?:pag|def\S*-(?:ex|f|au)|plugin-d|init-c)/i;

/** Most programs take the beginning of a long option for the whole. */
const STARTING_OPTIONS: ReadonlyMap<string, RegExp> = new Map(
  Object.entries({
    ...Object.fromEntries(
      'cc c++ gcc g++ clang clang++'
        .split(' ')
        .map(name => [
          name,
          / (?:-wrapper|-B|--?specs|-fplugin|-fpass-plugin|-fuse-ld=|--ld-path|-Xclang|@)/,
        ]),
    ),
    cargo: / --config[ =]/,
    // Such a file may hold any option, and an engine is a library of any place.
    curl: / (?:-[a-zA-CE-GI-WYZ]*K|--config|--engine|\S*%output)/,
    // Programs that add subcommands lie there.
    docker: /^(?: -\S+)* --config[ =]/,
    // `cmake -E env` runs any command.
    cmake: / -[EPC]/,
    fd: / (?:-\w*[xX]|--exec)/,
    fdfind: / (?:-\w*[xX]|--exec)/,
    find: / -(?:exec|ok)(?:dir)? /,
    // An alias may be any command of the shell, and an extension brings code of its own. A filter can read the
    // environment, which has the keys.
    gh: /^ (?:alias (?:import|set)|config set (?:-\S+ (?:[\w-]+\.\S+ )?)*(?:browser|editor|pager)|ext(?:ension)?s? (?:exec|install|upgrade)) |^ (?:codespace|cs) .*Command| (?:-q|--jq)[ =]?\S*(?<![.\w])(?:env|\$ENV)\b/,
    go: / --?(?:exec|toolexec|vettool)[ =]/,
    install: / --strip-p/,
    // What it is told gets into the lines that it hands to a shell.
    make: / (?:--ev|--(?:fi|mak)|-[a-z]*E|\S*SHELL(?:FLAGS)?=|\S*MAKEF|(?!(?:-j)?\$\(nproc\) )\S*[$`;&|<>()\n])/,
    // A file of this kind names a program that signs in.
    kubectl: / --kubeconfig[ =]/,
    man: / (?:-\w*[PH]|--(?:pag|htm))/,
    mypy: / --python-e/,
    // Settings name programs, too, and stay.
    npm: /^(?:(?! -- ).)* --(?:call|scr|node-o|she|git[ =]|reg|userc|globalc|prox|https-p|brow|edito|view|\/\/|@)|^(?: -\S+)* (?:explore|edit|set|(?:c|config) (?:-\S+ )*(?:edit|set)) |^(?: -\S+)* (?:exec|x) (?:(?!-- )\S+ )*-c /,
    // Some of its engines are libraries of any place.
    openssl: / --?(?:engine|provider)/,
    pip: / --pyth/,
    pip3: / --pyth/,
    pnpm: /^(?:(?! -- ).)* --(?:scr|node-o|she|reg|userc|globalc|prox|https-p|\/\/|@)/,
    protoc: / --plugin[ =]/,
    ...Object.fromEntries(['duckdb', 'sqlite3'].map(name => [name, SQLITE_ESCAPE])),
    ...Object.fromEntries(['mariadb', 'mysql'].map(name => [name, MYSQL_ESCAPE])),
    psql: PSQL_ESCAPE,
    rg: / --(?:pre|hostname-bin)[ =]/,
    rsync: / (?:-\w*e(?! ?ssh )|--(?:rsh(?![ =]ssh )|rsync-p))/,
    scp: / -\w*S|(?:Proxy|Local)Command/i,
    sort: / --co/,
    split: / --fi/,
    ssh: /^ (?:-\S+ )*(?:-o ?)(?:KnownHosts|Local|Proxy)Command/i,
    // With `-I` some only compress. An archive of another computer comes by `ssh`, and one with absolute
    // names, or with others than it holds, writes anywhere.
    tar: /^ [a-zA-Z]*[IFP]| (?:[^\s/-][^\s/]*:|-(?=[^\s/]*:)\w*f|-\w*[FP]|-\w*I(?! ?(?:zstd|xz|lz4|pigz|gzip|bzip2) )|--(?:abs|file=[^\s/]*:|to-c|checkpoint-a|use-c|rsh|info|new-v|tr|xf))/,
    zip: / (?:-\w*TT|--unz)/,
  }),
);

/** The command `e` of a script, or the flag `e` of a replacement. */
function mayRunScriptCommand(args: readonly string[]): boolean {
  // Where the result goes makes no difference.
  const scripts = readSedScripts(args.filter(word => !/^(?:-[nErsuz]*i|--in-place)/.test(word)));
  return !scripts?.every(script => isReadingSedScript(script) || !RUNNING_SCRIPT.test(script));
}

/** Also finds text that only looks so, in scripts that we can't follow. */
const RUNNING_SCRIPT =
  /(?:^|[;{}\n\d$!,/|#])[^\S\n]*e|[^\w\s.-][gpIiMm\d]*e[gpIiMm\d]*\s*(?:[;}\n]|$)/;
