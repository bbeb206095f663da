/**
 * What commands may tell the members of a chat unasked. For the owner of the machine, `env`, `ps aux` and
 * `git config --list` only read; for everybody else they tell of him.
 */
import { enterGitFolders, namesRepository, readGitCall } from '../shell/lines/gitOptions.ts';
import { UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';
import { readStartedPrograms, type StartedProgram } from '../shell/lines/startedPrograms.ts';
import { isInWorkspace, isOpen, namesClosedFile, type PlaceOwner } from './openPlaces.ts';
import { getCommandHandler } from './shellOperations/commandTable.ts';

/** Whether the line shows no more than the files that it names, and what git knows of the project. */
export function showsOnlyFiles(owner: PlaceOwner, line: string, cwd: string): boolean {
  const programs = readStartedPrograms(line, cwd);
  return !mayShowVariables(line) && programs.every(program => isFileReader(owner, program));
}

/** The text is searched as it is written: what stands in quotes may still be read by the shell. */
function mayShowVariables(line: string): boolean {
  const text = line.replaceAll('\\\n', '');
  if (showsComputedVariable(text) || /\bGH_\w+=/.test(text)) return true;
  const names = [...text.matchAll(/\$\{?#?([A-Za-z_]\w*)/g)].map(([, name = '']) => name);
  return names.some(name => !HARMLESS_VARIABLES.has(name) && isFromOutside(name));
}

/** `${!name}`, `${name@P}`, `$((name))`: which variable is shown does not stand there. */
function showsComputedVariable(text: string): boolean {
  const isComputed = (expansion: string) => /^\$\{!|[@[]/.test(expansion);
  return /\$\[|\(\(/.test(text) || (text.match(/\$\{[^}]*/g) ?? []).some(isComputed);
}

const HARMLESS_VARIABLES: ReadonlySet<string> = new Set(['PWD', 'OLDPWD']);

/** The shell gets further ones of this system. */
function isFromOutside(name: string): boolean {
  return name in process.env || /^(?:TARN|BASH|HOST|HOME)/.test(name);
}

function isFileReader(owner: PlaceOwner, program: StartedProgram): boolean {
  const { name, words, place } = program;
  const args = words.slice(1);
  if (args.length === 1 && VERSION.test(`${name} ${args[0]}`)) return true;
  if (name === 'git') {
    const call = readGitCall(args);
    const { folders, isUnknown } = enterGitFolders(place, call);
    const isHere = !isUnknown && folders.every(folder => isInWorkspace(owner, folder));
    return isHere && !namesRepository(call) && GIT_READERS.has(args[call.subcommand] ?? '');
  }
  const isHere = !place.isUnknown && place.folders.every(it => isInWorkspace(owner, it));
  if (name === 'gh') {
    return isHere && OWN_THREADS.test(args.join(' ')) && !args.some(it => OTHER_THREADS.test(it));
  }
  if (name === 'npm') return isHere && PACKAGES_OF_PROJECT.test(args.join(' '));
  // Without options it shows all variables.
  if (name === 'set') return /^[-+]/.test(args[0] ?? '');
  const showsVariable = args.some(word => VARIABLES_OF.get(name)?.test(word));
  return FILE_READERS.has(name) && !showsVariable && !showsOtherNames(owner, program);
}

/** `echo ~/*` and `test -f ~/.npmrc` open no file, so that nothing else looks at their words. */
function showsOtherNames(owner: PlaceOwner, { name, words, place }: StartedProgram): boolean {
  if (getCommandHandler(name)) return false;
  const named = words.slice(1).filter(word => word !== '/');
  const patterns = named.map(word => word.replaceAll(UNKNOWN_TEXT, '*'));
  return (
    patterns.some(word => /^[^*]*\*[^/]*\/.*\*/s.test(word)) ||
    place.folders.some(folder => namesClosedFile(path => !isOpen(owner, path), patterns, folder))
  );
}

/** What stands on the page of the project. The account of the owner may see others, too. */
const OWN_THREADS = /^(?:issue|pr) (?:checks|diff|list|view)(?: |$)/;
const OTHER_THREADS = /^-\w*R|^--r|:\/\/|\0/;

/** With `-g` and `--prefix` it would list those of the owner. */
const PACKAGES_OF_PROJECT = /^(?:ls|list)(?: --(?:all|depth[ =]\d+|json)| @?\w[\w./-]*)*$/;

const VERSION = /^(?:\S+ --version|(?:node|npm|pnpm|yarn) -v)$/;

/** How their own arguments can show a variable, without the shell. */
const VARIABLES_OF: ReadonlyMap<string, RegExp> = new Map([
  ['awk', /ENVIRON|SYMTAB|PROCINFO/],
  ['jq', /\benv\b/i],
  // It works out what stands beside them, and a failure tells the value.
  ['[[', /^-(?:eq|ne|[gl][et])$/],
]);

const FILE_READERS: ReadonlySet<string> = new Set(
  (
    ': [ [[ awk base64 basename break case cat cd cksum cmp column comm continue cut date diff dirname du echo ' +
    'egrep exit expr false fd fdfind fgrep file find fold for grep head hexdump iconv join jq ls md5sum nl nm ' +
    'objdump od paste popd printf pushd pwd read readelf readlink realpath rev rg sed seq sha1sum sha256sum ' +
    'sha512sum shasum shuf sleep sort stat strings tac tail tee test tr tree true type uniq wc which xxd zcat'
  ).split(' '),
);

const GIT_READERS: ReadonlySet<string> = new Set(
  (
    'blame branch cat-file describe diff diff-tree for-each-ref grep log ls-files ls-tree merge-base name-rev ' +
    'reflog rev-list rev-parse shortlog show show-ref stash status tag'
  ).split(' '),
);
