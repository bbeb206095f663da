import { existsSync, lstatSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, dirname, isAbsolute, join, resolve } from 'node:path';
import { findGitRoot, readTextIfPossible } from '../../git/gitFolders.ts';
import { readFileStatus } from '../../utils/files/fileStatus.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { getRealPath, isSubpath } from '../../utils/paths/paths.ts';
import { findExecutable, isExecutableFile } from '../../utils/process/findExecutable.ts';

/**
 * Whether files of the project choose what a program runs or whom it asks, also when it is only to
 * report something. Those of the user's home folder are the user's own.
 */
export function isSteeredByProject(
  program: string,
  args: readonly string[],
  folder: string,
): boolean {
  if (isProgramOfProject(program, args, folder)) return true;
  const judge = STEERED.get(program);
  const mayBeChosen = startsChosenVersion([program, ...args]);
  if (!judge && !mayBeChosen) return false;
  try {
    // Some programs go by the way that led to the folder, most by the place where it lies.
    const folders = new Set([folder, getRealPath(folder)].flatMap(getFoldersAbove));
    return [...folders].some(it => judge?.(it, args) || (mayBeChosen && choosesVersionByPath(it)));
  } catch {
    // A file that can't be read as text may still be read by the program.
    return true;
  }
}

/**
 * Version managers put a small program of each name into the path. It starts the version that a file of
 * the project names, and `jq path:./evil` is one as well. Others, such as `xargs`, start it in turn.
 */
function startsChosenVersion(words: readonly string[]): boolean {
  if (!CHOOSING_FOLDER.test(process.env['PATH'] ?? '')) return false;
  const names = words.filter(word => /^[\w.+-]+$/.test(word));
  return names.some(name => CHOOSING_FOLDER.test(dirname(findExecutable(name) ?? '')));
}

const CHOOSING_FOLDER = /[\\/](?:shims|\.volta[\\/]bin)(?=[\\/:;]|$)/;

function choosesVersionByPath(folder: string): boolean {
  const files = [...VERSION_FILES, ...listMiseFiles(folder)].map(name => join(folder, name));
  return (
    files.some(isLink) ||
    files.some(file => VERSION_BY_PATH.test(readFileOrNothing(file))) ||
    // These commands say where a version comes from.
    existsSync(join(folder, '.volta/hooks.json')) ||
    // Another folder may have such a file as well.
    namesFurtherFolder(JSON.parse(readFileOrNothing(join(folder, 'package.json')) || 'null'))
  );
}

function namesFurtherFolder(manifest: unknown): boolean {
  return isRecord(manifest) && isRecord(manifest['volta']) && 'extends' in manifest['volta'];
}

const VERSION_FILES = [
  '.tool-versions',
  '.nvmrc',
  '.prototools',
  ...'go java node perl php python ruby'.split(' ').map(name => `.${name}-version`),
];
/**
 * Also what brings a manager for programs of its own. A backslash may write any letter as a number, and in quotes a
 * hash begins no comment.
 */
const VERSION_BY_PATH = /^(?![^\S\r\n]*#).*(?:\bpath:|\.\.[\\/]|\bplugins\b|\\)/m;

/** There may be one for each environment, such as `mise.ci.toml`, and any number in `conf.d`. */
function listMiseFiles(folder: string): string[] {
  return MISE_FOLDERS.flatMap(({ path, names }) => {
    const place = join(folder, path);
    // One that leads elsewhere may hold any of them.
    if (path && isLink(place)) return [path];
    if (!readFileStatus(place)?.isDirectory()) return [];
    return readdirSync(place)
      .filter(name => names.test(name))
      .map(name => join(path, name));
  });
}

const MISE_FOLDERS = [
  { path: '', names: /^\.?(?:mise|rtx)(?:\..*)?\.toml$/ },
  { path: '.config', names: /^(?:mise|rtx)(?:\..*)?\.toml$/ },
  ...['mise', '.mise', '.config/mise'].flatMap(path => [
    { path, names: /\.toml$/ },
    { path: `${path}/conf.d`, names: /\.toml$/ },
  ]),
];

/** Whether there may be a folder in which files do so. */
export function isSteerable(program: string, args: readonly string[]): boolean {
  return (
    STEERED.has(program) ||
    startsChosenVersion([program, ...args]) ||
    getSearchPath().some(it => !isAbsolute(it))
  );
}

/**
 * Many have `./bin` on their search path, and `npx` puts `node_modules/.bin` there: a project may hold a
 * `jq` of its own, or even the shell.
 */
function isProgramOfProject(program: string, args: readonly string[], folder: string): boolean {
  const root = findGitRoot(folder);
  // Who keeps his whole home folder in a repository has his own programs there.
  const isInside = (place: string) =>
    root
      ? isSubpath(root, place) && !isSubpath(root, homedir())
      : isSubpath(folder, place) && place.includes('node_modules');
  const places = getSearchPath().map(it => ({
    path: resolve(folder, it),
    isOwn: !isAbsolute(it) || isInside(it),
  }));
  if (!places.some(({ isOwn }) => isOwn)) return false;
  // These start a program also where the shell has a command of that name.
  const others = /^(?:find|nice|stdbuf|timeout|xargs)$/.test(program) ? args : [];
  return ['bash', ...(SHELL_BUILTINS.has(program) ? [] : [program]), ...others]
    .filter(name => /^[\w.+-]+$/.test(name))
    .some(name => places.find(({ path }) => isExecutableFile(join(path, name)))?.isOwn);
}

function getSearchPath(): string[] {
  return (process.env['PATH'] ?? '').split(delimiter);
}

/** Of the commands that run unasked, those for which the shell looks nowhere. */
const SHELL_BUILTINS: ReadonlySet<string> = new Set(
  (
    'break cd command continue dirs echo exit false history jobs kill popd printf pushd pwd read ' +
    'set test true type ulimit umask wait'
  ).split(' '),
);

type Judge = (folder: string, args: readonly string[]) => boolean;

const RUST_FILES = ['.cargo/config', '.cargo/config.toml', 'rust-toolchain', 'rust-toolchain.toml'];

const STEERED: ReadonlyMap<string, Judge> = new Map<string, Judge>([
  // All of them are the same program, which starts the compiler that such a file names.
  ...'cargo cargo-clippy cargo-fmt clippy-driver rust-analyzer rustc rustdoc rustfmt rustup'
    .split(' ')
    .map((name): [string, Judge] => [name, hasRustFile]),
  // Now and then it asks the registry for its own newest version, and it writes a log.
  // Where another program brings `npm`, such a file says from which server.
  [
    'npm',
    folder =>
      existsSync(join(folder, '.corepack.env')) ||
      isLink(join(folder, 'package.json')) ||
      !readFileOrNothing(join(folder, '.npmrc'))
        .split(/[\r\n]+/)
        .every(isPlainNpmSetting),
  ],
  ['go', (folder, args) => isSteeringGo(folder, args) || hasMercurialSettings(folder)],
  ...['pip', 'pip3'].map((name): [string, Judge] => [
    name,
    folder => hasMercurialSettings(folder) || isOnPythonPath(folder),
  ]),
  ['meson', isOnPythonPath],
  ['pytest', folder => isOnPythonPath(folder) || bringsPytestPlugins(folder)],
  ['yarn', folder => isYarnOfCorepack() || YARN_FILES.some(it => existsSync(join(folder, it)))],
]);

/** Before version 9 it loads these even to tell its version. */
function bringsPytestPlugins(folder: string): boolean {
  const names = readdirSync(folder, { withFileTypes: true })
    .filter(entry => !entry.isFile() && entry.name.startsWith('test'))
    .map(({ name }) => name);
  return (
    ['.', ...names].some(name => existsSync(join(folder, name, 'conftest.py'))) ||
    PYTEST_FILES.some(name => existsSync(join(folder, name))) ||
    ['pyproject.toml', 'tox.ini', 'setup.cfg'].some(name =>
      // Letters may be written as numbers.
      /pytest|\\[ux]/i.test(readFileOrNothing(join(folder, name))),
    )
  );
}

const PYTEST_FILES = ['pytest.ini', '.pytest.ini', 'pytest.toml', '.pytest.toml'];

/** They name the script that runs in its place. */
const YARN_FILES = ['.yarnrc', '.yarnrc.yml'];

/** That one loads the version which the project names, or writes its own choice into `package.json`. */
function isYarnOfCorepack(): boolean {
  const program = findExecutable('yarn');
  if (program === undefined) return false;
  const path = getRealPath(program);
  return /corepack/.test(path) || /corepack/.test(readFileOrNothing(path));
}

/** Programs written in Python load a `sitecustomize.py` from there. */
function isOnPythonPath(folder: string): boolean {
  const { PYTHONPATH: places = '' } = process.env;
  const root = findGitRoot(folder);
  const isInProject = (place: string) => root !== undefined && isSubpath(root, place);
  return !!places && places.split(delimiter).some(it => !isAbsolute(it) || isInProject(it));
}

/**
 * It must be what it looks like: npm reads `"\\u0072egistry"` as `registry` and puts the user's keys in
 * the place of `${KEY}`. Some settings name files with further settings.
 */
function isPlainNpmSetting(line: string): boolean {
  if (/^\s*(?:[#;]|$)/.test(line)) return true;
  const [, name = ''] = /^\s*([a-z][\w-]*)(?:\[\])?\s*(?:=[^\\$]*)?$/i.exec(line) ?? [];
  return PLAIN_NPM_SETTING.test(name);
}

/** What an installation does. Others name servers, folders, and in old versions a script to load. */
const PLAIN_NPM_SETTING =
  /^(?:audit|color|engine-strict|fund|ignore-scripts|lockfile|loglevel|node-linker|omit(?:-lockfile-registry-resolved)?|package-lock|progress|save|save-(?:exact|prefix))$|^(?=[\w-]*$).*(?:hoist|peer|workspace)/;

/** Who asks for a version asks `hg` as well, and that loads what such a file names. */
function hasMercurialSettings(folder: string): boolean {
  const settings = ['hgrc', 'hgrc-not-shared'].map(it =>
    readFileOrNothing(join(folder, '.hg', it)),
  );
  return (
    settings.some(it => /^[^\S\r\n\u2028\u2029]*(?:\[(?!paths\])|%)/m.test(it)) ||
    existsSync(join(folder, '.hg/sharedpath'))
  );
}

function hasRustFile(folder: string): boolean {
  return RUST_FILES.some(name => existsSync(join(folder, name)));
}

/** It loads the version of itself that the module wants, and for a list the modules that it needs. */
function isSteeringGo(folder: string, args: readonly string[]): boolean {
  if (['go.mod', 'go.work', 'go.sum'].some(name => isLink(join(folder, name)))) return true;
  const module = ['go.mod', 'go.work']
    .map(name => readFileOrNothing(join(folder, name)))
    .join('\n');
  const wanted = [
    ...module.matchAll(
      /^[^\S\r\n\u2028\u2029]*(?:go|toolchain)\s+(?:go)?(\d+)\.(\d+)(?:\.(\d+))?/gm,
    ),
  ];
  if (wanted.some(([, ...version]) => isNewerThanGo(version.map(Number)))) return true;
  const listsOnlyItself = args.includes('-m') && args.length === 2;
  if (args[0] !== 'list' || listsOnlyItself) return false;
  // Older modules, and those that name no version, do without the copies.
  const usesCopies =
    wanted.length > 0 &&
    !wanted.some(([, major, minor]) => Number(major) === 1 && Number(minor) < 14);
  const isAtHand = usesCopies && existsSync(join(folder, 'vendor', 'modules.txt'));
  // Its modules lie in other folders.
  return (
    existsSync(join(folder, 'go.work')) ||
    (/^[^\S\r\n\u2028\u2029]*require\b/m.test(module) && !isAtHand)
  );
}

/** Those before 1.21 never load another, and all later ones understand a module that is older. */
function isNewerThanGo([major = 0, minor = 0, patch]: readonly number[]): boolean {
  if (major === 1 && minor < 21) return false;
  const program = findExecutable('go');
  const file = program && join(dirname(dirname(getRealPath(program))), 'VERSION');
  const [, ...own] = /^go(\d+)\.(\d+)(?:\.(\d+))?/.exec(file ? readFileOrNothing(file) : '') ?? [];
  const [ownMajor = 0, ownMinor = 0, ownPatch] = own.map(Number);
  if (ownMajor === 1 && ownMinor < 21) return false;
  if (major !== ownMajor) return major > ownMajor;
  return minor === ownMinor ? (patch || 0) > (ownPatch || 0) : minor > ownMinor;
}

export function getFoldersAbove(folder: string): string[] {
  const home = homedir();
  const folders: string[] = [];
  for (let current = folder; current !== home; current = dirname(current)) {
    folders.push(current);
    if (dirname(current) === current) break;
  }
  return folders;
}

/** It may lead to a key, and the program quotes what it can't use: `npm pkg get` shows all of the file. */
function isLink(file: string): boolean {
  return lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink() === true;
}

function readFileOrNothing(file: string): string {
  return readTextIfPossible(file) ?? '';
}
