import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { transform, version } from 'esbuild';
import { projectRoot, replaceFile } from './freshness.mjs';

/**
 * Puts the modules that a build has written into the files that `scripts/build/chunkLoader.ts` reads. The
 * bundler makes a module, a chunk, of everything that some `import()`s have in common: hundreds of
 * small ones, which would take longer to open and compile than a short run lasts. So they share a few
 * files, by when they are needed. What is large and loaded by itself keeps a file of its own.
 *
 * @param {import('esbuild').BuildResult<{ write: false, metafile: true }>} build
 */
export async function makeProgramFiles({ outputFiles, metafile }) {
  const fileOf = chooseFiles(metafile);
  const address = addressChunks(metafile);
  const importLate = createLateImports(metafile);
  /** @type {Map<string, string[]>} */
  const members = new Map();
  await Promise.all(
    outputFiles.map(async ({ path, text }) => {
      const name = basename(path, '.js');
      const addressed = importLate(shareCopies(address(text)));
      const script = addressed.replaceAll(DYNAMIC_IMPORT, 'importChunk(');
      const file = fileOf.get(name) ?? name;
      const code = await (file === name ? libraryToScript(script) : toScript(script));
      const late = shareHelpers(code).replaceAll(LATE_MODULE, name => `later:${name}`);
      members.set(file, [...(members.get(file) ?? []), toChunk(name, late)]);
    }),
  );

  const contents = [...members].map(([file, functions]) => ({
    file,
    text: `({${functions.sort().join(',\n')}})`,
  }));
  contents.sort((a, b) => (a.file < b.file ? -1 : 1));
  const hash = createHash('sha256');
  for (const { text } of contents) hash.update(text);
  const id = hash.digest('hex').slice(0, 8);
  const folder = dirname(outputFiles[0]?.path ?? '');
  return contents.map(({ file, text }) => ({
    path: join(folder, `${SHARED.test(file) ? `${file}-${id}` : file}.js`),
    contents: Buffer.from(file === START ? `/*${id}*/${text}` : text),
  }));
}

/**
 * Gives a function that names chunks as `scripts/build/chunkLoader.ts` knows them, in what the bundler wrote.
 *
 * @param {import('esbuild').Metafile} metafile
 */
export function addressChunks(metafile) {
  const addresses = new Map(
    [...chooseFiles(metafile)].map(([name, file]) => [`"./${name}.js"`, `"#${file}/${name}"`]),
  );
  return (/** @type {string} */ text) =>
    text.replaceAll(CHUNK_NAME, name => addresses.get(name) ?? name);
}

/**
 * Our own sources do nothing when they are loaded, so a chunk of them runs only when another one uses something
 * of it: half of what a run imports it never uses. Libraries run where they are imported.
 *
 * @param {import('esbuild').Metafile} metafile
 */
function createLateImports({ outputs }) {
  const own = new Set(
    Object.entries(outputs).flatMap(([path, { inputs }]) =>
      Object.keys(inputs).some(source => source.includes('node_modules/'))
        ? []
        : basename(path, '.js'),
    ),
  );
  return (/** @type {string} */ text) =>
    text
      .replaceAll(BARE_IMPORT, (all, name) => (own.has(basename(name)) ? '' : all))
      .replaceAll(NAMED_IMPORT, (all, names, name) =>
        own.has(basename(name)) ? `${names}"later:${name}"` : all,
      );
}

/** The bundler has an entry import all that it may ever need. */
const BARE_IMPORT = /^import "(#[^"]+)";\n/gm;
const NAMED_IMPORT = /^((?:import|export) \{[^{}]*\} from )"(#[^"]+)"(?=;$)/gm;

/** @satisfies {import('esbuild').TransformOptions} */
const SCRIPT = {
  format: 'cjs',
  platform: 'node',
  target: 'node20.19',
  define: { 'import.meta.url': 'programUrl' },
  // Less to read and to compile at each start. Names stay: somebody has to make sense of a stack.
  minifyWhitespace: true,
  minifySyntax: true,
};

/**
 * Each chunk gets helpers for its exports from the bundler, and names them twice: a fifth of all text, which
 * every start would read and run. Those of the loader do for all chunks.
 */
function shareHelpers(/** @type {string} */ code) {
  const lean = code
    .replace(UNUSED_NAMES, '')
    .replace(OWN_HELPERS, (_all, getters) => `defineExports(exports,${getters});`);
  if (!/\bstdin_exports\b|\b__(?:defProp|copyProps|export)\b/.test(lean)) return lean;
  // A second object with the same names would only take time.
  return code.replace(
    '__toCommonJS(stdin_exports)',
    'Object.defineProperty(stdin_exports, "__esModule", { value: true })',
  );
}

const OWN_HELPERS =
  /^var __defProp=.*?;var stdin_exports=\{\};__export\(stdin_exports,(\{[^{}]*\})\);module\.exports=__toCommonJS\(stdin_exports\);/;
/** For readers of the text that don't run it, such as the module loader of Node.js. */
const UNUSED_NAMES = /0&&\(module\.exports=\{[^{}]*\}\);\n$/;

/**
 * Whoever imports a library in the older form gets a copy of its exports from the bundler: a hundred parts of
 * the interface each one of React's. One serves them all, unless the library has got more exports since.
 */
function shareCopies(/** @type {string} */ text) {
  const shared = `var __toESM = (${keepCopies})((...given) => copyExports(...given));`;
  return text.replace(/^var __toESM = (?=\()/m, () => `${shared}\nvar copyExports = `);
}

/** Runs in the program, and knows nothing of this file. */
function keepCopies(/** @type {(library: object, isNodeMode?: number) => object} */ copyExports) {
  const copies = [new WeakMap(), new WeakMap()];
  return (/** @type {object} */ library, /** @type {number | undefined} */ isNodeMode) => {
    if (Object(library) !== library) return copyExports(library, isNodeMode);
    const known = copies[isNodeMode ? 1 : 0]?.get(library);
    const { length } = Object.getOwnPropertyNames(library);
    if (known?.length === length) return known.copy;
    const copy = copyExports(library, isNodeMode);
    copies[isNodeMode ? 1 : 0]?.set(library, { copy, length });
    return copy;
  };
}

async function toScript(/** @type {string} */ text) {
  const { code } = await transform(text, SCRIPT);
  return code;
}

/** Most builds find the large libraries unchanged, and they are most of the text. */
async function libraryToScript(/** @type {string} */ text) {
  const hash = createHash('sha256').update(version).update(JSON.stringify(SCRIPT)).update(text);
  const folder = join(projectRoot, 'build', 'libraries');
  const path = join(folder, hash.digest('hex'));
  try {
    return readFileSync(path, 'utf8');
  } catch {
    const code = await toScript(text);
    mkdirSync(folder, { recursive: true });
    removeOld(folder);
    replaceFile(path, code);
    return code;
  }
}

/** What is still needed is made again. */
function removeOld(/** @type {string} */ folder) {
  for (const name of readdirSync(folder)) {
    const path = join(folder, name);
    const writtenAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
    if (Date.now() - writtenAt > HOUR_MS) rmSync(path, { force: true });
  }
}

const HOUR_MS = 60 * 60 * 1000;

/** As the bundler writes it in an import. */
const CHUNK_NAME = /"\.\/[\w.@-]+\.js"/g;

/**
 * Of a chunk, or where an expression can begin: not those in texts, nor in the comments of some
 * libraries, which tell types.
 */
const DYNAMIC_IMPORT =
  /\bimport\((?="#)|(?<=(?:^|\b(?:await|return|void)|=>|[=(,?:|&[]) *)\bimport\(/gm;

/**
 * Modules of Node.js that a start may never call, as the bundler writes their import. Those that
 * Node.js has loaded by itself, or that are called all the time, are no part of it.
 */
const LATE_MODULE =
  /(?<=\bimport_\w+ ?= ?require\(")node:(?:child_process|crypto|dns|http|https|inspector|readline|tls|v8|worker_threads|zlib|\w+\/promises)(?="\))/g;

/** What a chunk finds around itself. */
const HEAD =
  'function (exports, require, module, importChunk, programUrl, defineExports) { "use strict";\n';

/** The bundler leaves other letters in patterns, and only ASCII is read in no time. */
export function toChunk(/** @type {string} */ name, /** @type {string} */ code) {
  const plain = code.replaceAll(
    /[\u0080-\uFFFF]/g,
    letter => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
  return `${JSON.stringify(name)}: ${HEAD}${plain}}`;
}

/** With the name that stands before it. */
export const CHUNK_HEAD = new RegExp(`"([^"\\n]+)": ${HEAD.replace(/[(){}]/g, '\\$&')}`, 'g');

const START = 'cli';
/** What short commands need, such as `tarn sessions list`: little of all that there is. Sessions need it, too. */
const BASICS = 'basics';
/** Needed by such commands alone. */
const COMMANDS = 'commands';
const ENGINE = 'engine';
const INTERFACE = 'interface';
const TELEMETRY = 'telemetry';
/** The second interface with its toolkit. */
const NATIVE = 'native';
/** What no start needs of them: half of all that there is. */
const REST = { [ENGINE]: 'engineRest', [INTERFACE]: 'interfaceRest' };
/** What a single answer does without: the tools, and what an interface asks of the engine. */
const WORK = 'engineWork';

/** Their names differ from build to build. */
const SHARED = /^(?:basics|commands|engine|interface|native|telemetry)(?:Rest|Work)?\d*$/;

/**
 * They are read into the same memory one after the other. New memory for all of the engine at once would cost a
 * start more than some files more do.
 */
const PART_BYTES = 2 * 1024 * 1024;

/** Loaded by every run: by the parent that only waits, and by those that end after some words. */
const STARTING = [
  'packages/cli/src/cli.ts',
  'packages/cli/src/entry/defaultRoute.ts',
  'packages/cli/src/entry/childWatch.ts',
  'packages/core/src/runtime/exitCleanup.ts',
  'packages/core/src/runtime/endWithOwner.ts',
  'packages/cli/src/acpAgent/earlyAnswer.ts',
  'packages/cli/src/config/options/topLevelHelp.ts',
];

/**
 * The sources that a single answer has run, what other sessions run beside them, and short commands. See
 * `recordStart.ts`.
 *
 * @typedef {{ answers: string[], sessions: string[], commands: string[] }} StartRecord
 */
export const startRecord = join(projectRoot, 'scripts', 'build', 'startSources.json');

const LARGE_BYTES = 64 * 1024;
const OF_NATIVE = /\/@opentui\/|\/ui\/nativeTui\//;

/**
 * The sources of each chunk, by its name.
 *
 * @param {import('esbuild').Metafile} metafile
 */
export function listSources({ outputs }) {
  return Object.fromEntries(
    Object.entries(outputs).map(([path, { inputs, entryPoint = [] }]) => [
      basename(path, '.js'),
      // Some chunks only lead to the one that holds their source. What a plug-in has made is named by where it
      // lies on this machine.
      [...new Set(Object.keys(inputs).concat(entryPoint))].filter(it => !it.includes(':')),
    ]),
  );
}

/**
 * The file of each chunk.
 *
 * @param {import('esbuild').Metafile} metafile
 */
function chooseFiles(metafile) {
  const { outputs } = metafile;
  const paths = Object.keys(outputs);
  const importsOf = (/** @type {string} */ path) =>
    (outputs[path]?.imports ?? [])
      .filter(({ kind, external }) => kind === 'import-statement' && !external)
      .map(target => target.path);

  const findLoaded = (/** @type {string[]} */ sources) => {
    const loaded = new Set(paths.filter(path => sources.includes(outputs[path]?.entryPoint ?? '')));
    // What is added meanwhile is visited, too.
    for (const path of loaded) for (const target of importsOf(path)) loaded.add(target);
    return loaded;
  };
  const starting = findLoaded(STARTING);
  /** @type {StartRecord} */
  const recorded = JSON.parse(readFileSync(startRecord, 'utf8'));
  const sourcesOf = listSources(metafile);
  const findRun = (/** @type {string[]} */ recordedSources) => {
    const ran = new Set(recordedSources);
    return new Set(
      paths.filter(path => {
        const sources = sourcesOf[basename(path, '.js')] ?? [];
        // What has no name is very small.
        return sources.length === 0 || sources.some(source => ran.has(source));
      }),
    );
  };
  const inAnswers = findRun(recorded.answers);
  const early = findRun([...recorded.answers, ...recorded.sessions]);
  const inCommands = findRun(recorded.commands);

  /** @type {Map<string, boolean>} */
  const drawing = new Map();
  const draws = (/** @type {string} */ path) => {
    if (!drawing.has(path)) {
      drawing.set(path, 'node_modules/react/index.js' in (outputs[path]?.inputs ?? {}));
      if (importsOf(path).some(draws)) drawing.set(path, true);
    }
    return drawing.get(path);
  };

  const choose = (/** @type {string} */ path) => {
    const { inputs = {}, bytes = 0, entryPoint } = outputs[path] ?? {};
    const isLibrary = Object.keys(inputs).every(source => source.includes('node_modules/'));
    if (starting.has(path)) return START;
    const inPart = (/** @type {keyof typeof REST} */ file) => (early.has(path) ? file : REST[file]);
    if (Object.keys(inputs).some(source => OF_NATIVE.test(source))) return NATIVE;
    if (draws(path)) return inPart(INTERFACE);
    const isLarge = bytes > LARGE_BYTES;
    // Most users have no collector, so this is kept apart, also where files of ours belong to it.
    const isExport = Object.keys(inputs).some(source => source.includes('/@opentelemetry/'));
    if (isExport && !isLarge) return TELEMETRY;
    // Of the texts in nine languages a start needs one.
    const isApart = isLibrary || isExport || entryPoint !== undefined;
    if (isApart && isLarge) return basename(path, '.js');
    if (inCommands.has(path)) return early.has(path) ? BASICS : COMMANDS;
    return early.has(path) && !inAnswers.has(path) ? WORK : inPart(ENGINE);
  };
  /** @type {Map<string, number>} */
  const sizes = new Map();
  const choosePart = (/** @type {string} */ path) => {
    const file = choose(path);
    if (!SHARED.test(file)) return file;
    const before = sizes.get(file) ?? 0;
    sizes.set(file, before + (outputs[path]?.bytes ?? 0));
    return `${file}${Math.floor(before / PART_BYTES) || ''}`;
  };
  return new Map(paths.map(path => [basename(path, '.js'), choosePart(path)]));
}
