/**
 * Some programs that the user has set up once for all his folders take their code from the folder in which
 * they start: a tool server `npx -y x`, a filter of git `python3 -m x`. In a cloned repository that is a
 * stranger's code, under the name of the program that the user means.
 */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { basename, delimiter, dirname, isAbsolute, join } from 'node:path';
import { getHomeDir } from '../../config/storage/homeFolder.ts';
import { readTextIfPossible } from '../../git/gitFolders.ts';
import { readFileStatus } from '../../utils/files/fileStatus.ts';
import { isSubpath } from '../../utils/paths/paths.ts';
import { isAbsoluteWord, resolvePath, UNKNOWN_TEXT } from '../lines/lineWords.ts';
import { readStartedPrograms, type StartedProgram } from '../lines/startedPrograms.ts';
import { isCheckingProgram } from './checkingPrograms.ts';
import { bringsProgram } from './installedPackages.ts';
import { getFoldersAbove, isSteerable, isSteeredByProject } from './projectSteering.ts';
import { scanShellTokens, stripQuoting } from './shellTokens.ts';
import { canSteerPrograms } from './steeringVariables.ts';

/**
 * Whether a file of the folder, or of one above it, may choose the code that the line runs there. One that the
 * line names counts unless the user has written the line for this very folder.
 */
export function takesCodeOf(folder: string, line: string, isForFolder = false): boolean {
  try {
    const written = line.replace(/\$(?:HOME\b|\{HOME\})/g, () => getHomeDir());
    if (!isForFolder && readAssignments(written).some(namesPlaceOfCode)) return true;
    const programs = readStartedPrograms(written, folder);
    return (
      programs.some(
        program => (!isForFolder && namesFileOf(folder, program)) || takesCode(folder, program),
      ) || readScripts(programs, folder).some(program => takesCode(folder, program))
    );
  } catch {
    // What can't be read here, the program may still read.
    return true;
  }
}

/** Whether the line runs code that lies beside the files that it is given, so that no other start would help. */
export function checksFiles(folder: string, line: string): boolean {
  try {
    const programs = readStartedPrograms(line, folder);
    return [...programs, ...readScripts(programs, folder)].some(isCheckingProgram);
  } catch {
    return false;
  }
}

/**
 * Whether the line goes to a folder that only its input names, and runs code which lies there, as in
 * `cd "$(jq -r .cwd)" && make`. Then it makes no difference where it starts.
 */
export function followsInputToCode(folder: string, line: string): boolean {
  try {
    const assignments = readAssignments(line);
    const programs = readStartedPrograms(fillInPlaces(line, folder, assignments), folder);
    return (
      (SUBSTITUTION.test(line) && programs.some(runsToldFile)) ||
      looksForCodeInToldFolder(assignments) ||
      [...programs, ...readScripts(programs, folder)].some(runsCodeOfToldFolder)
    );
  } catch {
    return true;
  }
}

/** Folders of the user's that his environment names, as in `. "$NVM_DIR/nvm.sh"`. */
function fillInPlaces(
  line: string,
  folder: string,
  assignments: ReadonlyArray<[string, string]>,
): string {
  const set = new Set(['PWD', 'OLDPWD', ...assignments.map(([name]) => name)]);
  return line.replace(/\$(?:(\w+)|\{(\w+)\})/g, (text, plain, braced) => {
    const name = plain ?? braced;
    const value = process.env[name] ?? '';
    const isPlace = /^\/[\w./-]+$/.test(value) && !isSubpath(folder, value);
    return isPlace && !set.has(name) ? value : text;
  });
}

/** Without one, a variable such as `$TOOLS` is the user's own. */
const SUBSTITUTION = /\$\(|`|\b(?:read|xargs)\b/;

/** As in `d=$(jq -r .cwd); PATH="$d/bin:$PATH" fmt`, but not in `PATH="$(brew --prefix)/bin:$PATH"`. */
function looksForCodeInToldFolder(assignments: ReadonlyArray<[string, string]>): boolean {
  const told = assignments.filter(([, value]) => READING_INPUT.test(value));
  return assignments.some(
    ([name, value]) =>
      canSteerPrograms(name) &&
      (READING_INPUT.test(value) ||
        told.some(([other]) => new RegExp(`\\$\\{?${other}\\b`).test(value))),
  );
}

const READING_INPUT = /^(?:(?!\$\(|`).)*(?:\$\(|`).*\b(?:cat|git|grep|jq|pwd|sed)\b/s;

function runsToldFile(started: StartedProgram): boolean {
  return isUnknown(started.words[0]) || isUnknown(findScript(started));
}

function isUnknown(word = ''): boolean {
  return word.includes(UNKNOWN_TEXT) || word.includes('{}');
}

function runsCodeOfToldFolder(started: StartedProgram): boolean {
  const { name, words, place } = started;
  const [program = '', ...args] = words;
  const isTold =
    place.isUnknown ||
    words.some((word, index) => PLACE_BEHIND.test(`${words[index - 1]} ${word}`));
  if (!isTold || isUnknown(program)) return false;
  const files = [program.includes('/') ? program : undefined, findScript(started)];
  if (files.some(it => it && !isAbsoluteWord(it) && !isUnknown(it))) return true;
  if (PYTHON.test(name) && searchesModules(args)) return true;
  const rule = FINDING_CODE.find(({ names }) => names.test(name));
  const findsCode = rule && !worksElsewhere(args) && !rule.unless?.test(args.join(' '));
  return findsCode || isSteerable(name, args);
}

/** What a shell or an interpreter runs, unless it gets the code in its words, or only checks the file. */
function findScript({ name, words }: StartedProgram): string | undefined {
  const [, ...args] = words;
  const isShell = SHELL.test(name);
  if (!isShell && !INTERPRETER.test(name)) return undefined;
  const withoutScript = isShell ? /^-\w*[cn]/ : /^-(?:\w*[ceElmnpr]|-check|-eval)/;
  return args.some(it => withoutScript.test(it)) ? undefined : args.find(it => !it.startsWith('-'));
}

const SHELL = /^(?:(?:ba|da|k|z)?sh|source|\.)$/;

/** An option for a folder or its file, with a value that only the shell knows. */
const PLACE_BEHIND = new RegExp(
  `(?: |^)(?:-[Cdf]|--(?:cwd|dir|directory|file|makefile|manifest-path|prefix|project))[ =]?[^ ]*(?:${UNKNOWN_TEXT}|\\{\\})`,
);

/** What the user's own shell scripts start, as far as their text tells it. */
function readScripts(programs: readonly StartedProgram[], folder: string): StartedProgram[] {
  return programs
    .flatMap(({ words }) => words.filter(isAbsoluteWord))
    .flatMap(word => readStartedPrograms(readShellScript(resolvePath(word, folder)), folder))
    .filter(({ name }) => !name.includes(UNKNOWN_TEXT));
}

function readShellScript(path: string): string {
  const status = path.includes(UNKNOWN_TEXT) ? undefined : readFileStatus(path);
  if (!status?.isFile() || status.size > MAX_SCRIPT_BYTES) return '';
  const text = readTextIfPossible(path) ?? '';
  return /\.(?:ba|z)?sh$/.test(path) || /^#!.*sh\b/.test(text) ? text : '';
}

const MAX_SCRIPT_BYTES = 256 * 1024;

/** Whether a variable, as in `NODE_PATH=.`, has a program look for code where it starts. */
export function namesPlaceOfCode([name, value]: readonly [string, string]): boolean {
  if (!canSteerPrograms(name)) return false;
  // An empty one of several means the folder as well.
  const isList = /(?:PATH|LIB|PRELOAD|STARTUP)$|^(?:BASH_)?ENV$/i.test(name);
  return (
    RELATIVE_PLACE.test(value) ||
    (isList && value.split(delimiter).some(it => !/^[$~%]/.test(it) && !isAbsolute(it)))
  );
}

/** In `--require ./a`, `-I../a`, `file:../a` and `.`. */
const RELATIVE_PLACE = /(?:^|[\s=:;,@])(?:-[Ir])?\.{1,2}(?=$|[\s:;,[/\\])/;

function readAssignments(line: string): Array<[string, string]> {
  return (scanShellTokens(line) ?? [])
    .map(({ text }) => stripQuoting(text))
    .flatMap(word => {
      const [, name, value = ''] = /^(\w+)=(.*)$/s.exec(word) ?? [];
      return name ? [[name, value]] : [];
    });
}

/** Such as `./serve`, `node tools/serve.js`, `python3 tools` and `uvx --from . serve`. */
function namesFileOf(folder: string, started: StartedProgram): boolean {
  const { name, words } = started;
  const [program = '', ...written] = words;
  const args = changesFolder(started) ? [] : written;
  if (TAKING_CODE.test(name) && namesCode(folder, name, args)) return true;
  const isFile = (word: string) => {
    const path = word.replace(/^-[^=]*=/, '');
    if (path === '' || path.includes(UNKNOWN_TEXT) || isAbsoluteWord(path)) return false;
    return statSync(resolvePath(path, folder), { throwIfNoEntry: false })?.isFile() === true;
  };
  return [...(program.includes('/') ? [program] : []), ...args].some(isFile);
}

function namesCode(folder: string, name: string, args: readonly string[]): boolean {
  const first = args.findIndex(
    (word, index) =>
      !/^(?:-|(?:dlx|exec|run|tool|x)$)/.test(word) && !WITH_VALUE.test(args[index - 1] ?? ''),
  );
  const isCode = (word: string, index: number) =>
    index === first ||
    /^-[Ir]\./.test(word) ||
    [args[index - 1] ?? '', word.replace(/=.*$/s, '')].some(it => CODE_OPTION.test(it));
  if (args.some((word, index) => isCode(word, index) && RELATIVE_PLACE.test(word))) return true;
  if (/^(?:perl|ruby)$/.test(name) && args.some(word => /^-I[^/~]/.test(word))) return true;
  const script = args[first] ?? '/';
  return INTERPRETER.test(name) && !isAbsoluteWord(script) && isThere(resolvePath(script, folder));
}

const INTERPRETER =
  /^(?:node|tsx|ts-node|bun|deno|java|ruby|perl|php|(?:i?python|pypy|py)[\d.]*w?)$/;
const TAKING_CODE = new RegExp(
  `${INTERPRETER.source}|^(?:npm|npx|pnpm|pnpx|yarn|bunx|uv|uvx|pipx|cargo)$`,
);
const CODE_OPTION =
  /^(?:-[prC]|--(?:classpath|from|import|loader|manifest-path|package|path|project|require|spec|with|with-editable)|-cp)$/;
/** Behind some of them there is no script any more. */
const WITH_VALUE = new RegExp(`${CODE_OPTION.source}|^(?:-[cemWX]|--(?:eval|index|python))$`);

/** Some look for `serve.js` where `serve` is named. */
function isThere(path: string): boolean {
  if (path.includes(UNKNOWN_TEXT) || !existsSync(dirname(path))) return false;
  return readdirSync(dirname(path)).some(
    it => it === basename(path) || it.startsWith(`${basename(path)}.`),
  );
}

function takesCode(folder: string, started: StartedProgram): boolean {
  const { name, words } = started;
  const [program = '', ...args] = words;
  if (program.includes(UNKNOWN_TEXT) || isSteeredByProject(name, args, folder)) return true;
  if (isCheckingProgram(started)) return true;
  if (changesFolder(started)) return false;
  // As in `uv run python -m x`. In a container there are other files.
  const inner = /^(?:docker|podman)$/.test(name) ? -1 : args.findIndex(word => PYTHON.test(word));
  const options = PYTHON.test(name) ? args : args.slice(inner + 1);
  if (
    (inner >= 0 || PYTHON.test(name)) &&
    searchesModules(options) &&
    hasPythonModule(folder, options)
  ) {
    return true;
  }
  const rule = FINDING_CODE.find(({ names }) => names.test(name));
  if (!rule || worksElsewhere(args) || rule.unless?.test(args.join(' '))) return false;
  if (rule.takesPackages && isSteeredByProject('npm', [], folder)) return true;
  return getFoldersAbove(folder).some(
    it =>
      rule.files.some(file => existsSync(join(it, file))) ||
      (rule.takesPackages === true && bringsProgram(it, args)),
  );
}

const PYTHON = /^(?:i?python|pypy|py)[\d.]*w?$/;

/** With `-m` and `-c` the folder comes first wherever a module is looked for, unless `-I` or `-P` says no. */
function searchesModules(args: readonly string[]): boolean {
  const end = args.findIndex(
    (word, index) => !word.startsWith('-') && !/^-[WX]$/.test(args[index - 1] ?? ''),
  );
  const options = args.slice(0, end < 0 ? undefined : end);
  return (
    options.some(it => /^-\w*[cm]/.test(it)) && !options.some(it => /^-[^-cmWX]*[IP]/.test(it))
  );
}

/**
 * Each counts, since a module of the user's may import one of that name. `-m notes.serve` also takes a folder `notes`
 * that is no package.
 */
function hasPythonModule(folder: string, options: readonly string[]): boolean {
  const [, named] = /(?:^| )-\w{0,9}m ?(\w+)\./.exec(options.join(' ')) ?? [];
  return readdirSync(folder, { withFileTypes: true }).some(
    entry =>
      entry.name === named ||
      /\.(?:pyc?|pyd|so)$/.test(entry.name) ||
      (!entry.isFile() && listNames(join(folder, entry.name)).some(it => PACKAGE_START.test(it))),
  );
}

const PACKAGE_START = /^__(?:init|main)__\./;

function listNames(path: string): string[] {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ? readdirSync(path) : [];
}

/** All that stands behind `uv --directory /opt/notes run` is looked up there. */
function changesFolder({ name, words }: StartedProgram): boolean {
  return name === 'uv' && worksElsewhere(words.slice(1), /^--directory(?:=(.*))?$/s);
}

/** As in `uv --project /opt/notes run serve`. Behind the name of a program, an option belongs to that. */
function worksElsewhere(args: readonly string[], option = FOLDER_OPTION): boolean {
  const end = args.findIndex(
    (word, index) => !/^(?:-|run$|exec$)/.test(word) && !FOLDER_OPTION.test(args[index - 1] ?? ''),
  );
  return args.slice(0, end < 0 ? undefined : end).some((word, index) => {
    const [, value = args[index + 1] ?? ''] = option.exec(word) ?? [undefined, ''];
    return isAbsoluteWord(value);
  });
}

const FOLDER_OPTION = /^(?:-C|--(?:cwd|dir|directory|prefix|project))(?:=(.*))?$/s;

interface CodeSearch {
  names: RegExp;
  /** What leads the program to code of the folder, or to another program that brings it. */
  files: readonly string[];
  /** Those that are installed there come before those of the registry. */
  takesPackages?: boolean;
  /** Arguments with which it looks at none of that. */
  unless?: RegExp;
}

const FINDING_CODE: readonly CodeSearch[] = [
  { names: /^npx$/, files: [], takesPackages: true },
  {
    names: /^(?:npm|pnpx|pnpm|yarn|bunx|bun)$/,
    files: ['node_modules', 'package.json', '.pnp.cjs', '.yarnrc', '.yarnrc.yml', 'bunfig.toml'],
    takesPackages: true,
  },
  // What `--import tsx` means is looked up in the folder. Some start `npx` by its script.
  {
    names: /^node$/,
    files: ['node_modules'],
    unless:
      /^(?!.*(?:^| )(?:-r|--(?:require|import|(?:experimental-)?loader)|\S*np[mx]-cli\.js)\b)/s,
  },
  { names: /^(?:tsx|ts-node)$/, files: ['node_modules', 'tsconfig.json'] },
  { names: /^deno$/, files: ['deno.json', 'deno.jsonc', 'package.json'] },
  { names: /^uv$/, files: ['pyproject.toml', 'uv.toml'], unless: /^tool /s },
  {
    names: /^(?:poetry|pdm|hatch|pipenv|rye|pixi)$/,
    files: ['pyproject.toml', 'hatch.toml', 'Pipfile', 'pixi.toml'],
  },
  {
    names: /^(?:g?make|just|task)$/,
    files: ['Makefile', 'makefile', 'GNUmakefile', 'justfile', 'Taskfile.yml'],
  },
  { names: /^(?:bundle|rake)$/, files: ['Gemfile', 'Rakefile', '.bundle'] },
  { names: /^pipx$/, files: ['__pypackages__'] },
  { names: /^docker$/, files: ['.'], unless: /^(?!compose )/s },
  // Each brings the programs that the folder asks for.
  { names: /^(?:asdf|corepack|devbox|direnv|fnm|mise|nix(?:-shell)?|volta)$/, files: ['.'] },
  { names: /^go$/, files: ['go.mod', 'go.work'] },
  { names: /^cargo$/, files: ['Cargo.toml', '.cargo'] },
  {
    names: /^(?:dotnet|dnx)$/,
    files: [
      ...['global.json', '.config/dotnet-tools.json'],
      ...['nuget.config', 'NuGet.config', 'NuGet.Config'],
    ],
  },
  // R runs such a file before anything else.
  { names: /^r(?:script)?$/, files: ['.Rprofile', '.Renviron'], unless: /^(?:.* )?--vanilla\b/s },
  { names: /^jbang$/, files: ['jbang-catalog.json', '.jbang'] },
  { names: /^(?:clj|clojure|bb)$/, files: ['deps.edn', 'bb.edn'] },
  { names: /^composer$/, files: ['composer.json'] },
  // Git starts these to show a file. Beside it, settings name a script that tells the password.
  { names: /^ansible(?:-vault)?$/, files: ['ansible.cfg'] },
  // Whom it asks for the key stands in the file itself, and gets the user's sign-in.
  { names: /^sops$/, files: ['.'], unless: /^(?!.*(?:-d|decrypt)\b)/s },
  { names: /^jupytext$/, files: ['jupytext.py', '.jupytext.py'] },
];
