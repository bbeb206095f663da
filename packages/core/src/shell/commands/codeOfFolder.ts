/**
 * Some programs that the user has set up once for all his folders take their code from the folder in which
 * they start: a tool server `npx -y x`, a filter of git `python3 -m x`. In a cloned repository that is a
 * stranger's code, under the name of the program that the user means.
 */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { getHomeDir } from '../../config/storage/homeFolder.ts';
import { isAbsoluteWord, resolvePath, UNKNOWN_TEXT } from '../lines/lineWords.ts';
import { readStartedPrograms, type StartedProgram } from '../lines/startedPrograms.ts';
import { bringsProgram } from './installedPackages.ts';
import { getFoldersAbove, isSteeredByProject } from './projectSteering.ts';

/**
 * Whether a file of the folder, or of one above it, may choose the code that the line runs there. One that the
 * line names counts unless the user has written the line for this very folder.
 */
export function takesCodeOf(folder: string, line: string, isForFolder = false): boolean {
  try {
    const written = line.replace(/\$(?:HOME\b|\{HOME\})/g, () => getHomeDir());
    return readStartedPrograms(written, folder).some(
      program => (!isForFolder && namesFileOf(folder, program)) || takesCode(folder, program),
    );
  } catch {
    // What can't be read here, the program may still read.
    return true;
  }
}

/** Such as `./serve` and `node tools/serve.js`. */
function namesFileOf(folder: string, { words: [program = '', ...args] }: StartedProgram): boolean {
  const isFile = (word: string) => {
    const path = word.replace(/^-[^=]*=/, '');
    if (path === '' || path.includes(UNKNOWN_TEXT) || isAbsoluteWord(path)) return false;
    return statSync(resolvePath(path, folder), { throwIfNoEntry: false })?.isFile() === true;
  };
  return [...(program.includes('/') ? [program] : []), ...args].some(isFile);
}

function takesCode(folder: string, { name, words: [program = '', ...args] }: StartedProgram) {
  if (program.includes(UNKNOWN_TEXT) || isSteeredByProject(name, args, folder)) return true;
  // As in `uv run python -m x`. In a container there are other files.
  const inner = /^(?:docker|podman)$/.test(name) ? -1 : args.findIndex(word => PYTHON.test(word));
  const options = PYTHON.test(name) ? args : args.slice(inner + 1);
  if ((inner >= 0 || PYTHON.test(name)) && searchesModules(options) && hasPythonModule(folder)) {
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

/** Each counts, since a module of the user's may import one of that name. */
function hasPythonModule(folder: string): boolean {
  return readdirSync(folder, { withFileTypes: true }).some(
    entry =>
      /\.(?:pyc?|pyd|so)$/.test(entry.name) ||
      (!entry.isFile() && listNames(join(folder, entry.name)).some(it => PACKAGE_START.test(it))),
  );
}

const PACKAGE_START = /^__(?:init|main)__\./;

function listNames(path: string): string[] {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ? readdirSync(path) : [];
}

/** As in `uv --directory /opt/notes run serve`. Behind the name of a program, an option belongs to that. */
function worksElsewhere(args: readonly string[]): boolean {
  const end = args.findIndex(
    (word, index) => !/^(?:-|run$|exec$)/.test(word) && !FOLDER_OPTION.test(args[index - 1] ?? ''),
  );
  return args.slice(0, end < 0 ? undefined : end).some((word, index) => {
    const [, value = args[index + 1] ?? ''] = FOLDER_OPTION.exec(word) ?? [undefined, ''];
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
  { names: /^dotnet$/, files: ['global.json', 'nuget.config', '.config/dotnet-tools.json'] },
  // Git starts these to show a file. Beside it, settings name a script that tells the password.
  { names: /^ansible(?:-vault)?$/, files: ['ansible.cfg'] },
  // Whom it asks for the key stands in the file itself, and gets the user's sign-in.
  { names: /^sops$/, files: ['.'], unless: /^(?!.*(?:-d|decrypt)\b)/s },
  { names: /^jupytext$/, files: ['jupytext.py', '.jupytext.py'] },
];
