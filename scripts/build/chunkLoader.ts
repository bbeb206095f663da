// Loads the program's own files, the chunks in `dist`. Node.js would find them one after another and
// compile each one anew at every start, which takes longer than all that a short run does. Here they
// are plain scripts, and what V8 has made of them is kept for the next start.
import {
  accessSync,
  closeSync,
  existsSync,
  constants as fileConstants,
  fstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { cachedDataVersionTag, setFlagsFromString } from 'node:v8';
import { Script } from 'node:vm';
import { crc32 } from 'node:zlib';
import { resolveTarnHome } from '../../packages/core/src/config/storage/homeFolder.ts';

/** Puts together what the chunk exports. */
type ChunkFunction = (
  exports: object,
  require: (name: string) => unknown,
  module: { exports: object },
  importChunk: (name: string) => Promise<unknown>,
  programUrl: string,
  defineExports: (exports: object, getters: Record<string, () => unknown>) => void,
) => void;

/** Made by `scripts/build/programFiles.mjs`. */
interface ProgramFile {
  name: string;
  script: Script;
  chunks: Record<string, ChunkFunction>;
  /** How many of its chunks have run, and how many had when its compiled form was kept. */
  used: number;
  usedWhenKept: number;
  /** Nothing had been kept. Such a start is slow: the next one gets further, and keeps it anew. */
  isFirst: boolean;
}

const V8_VERSION = Number.parseInt(process.versions.v8, 10);
/** Options of V8 that would make everything worthless that was kept, if they were set later. */
const OPTIONS = [
  // The parsers of the HTTP client and of shell commands are WebAssembly. V8 begins to optimise the first one after
  // an answer, and a program that is done by then has to wait a whole tenth of a second for that before it may end.
  // The other one costs more than a second of the processor, which few sessions get back. Each turn of a loop takes
  // as much of the budget as its function is long, and that of the grammar is so long that 100 MB are gone after a
  // few commands.
  {
    name: '--wasm-tiering-budget',
    ours: 2_000_000_000,
    usual: V8_VERSION < 13 ? 1_800_000 : 13_000_000,
  },
  // So does much of the code that runs only while the program starts. Optimised later, it costs an eighth
  // less in all. Newer versions of V8 decide in another way, and know no such option.
  ...(V8_VERSION === 11 ? [{ name: '--interrupt-budget', ours: 1_000_000, usual: 67_584 }] : []),
];
type OptionKind = 'ours' | 'usual';
let inForce: OptionKind = 'usual';
setOptions('ours');

function setOptions(kind: OptionKind): void {
  if (kind === inForce) return;
  inForce = kind;
  for (const option of OPTIONS) setFlagsFromString(`${option.name}=${option[kind]}`);
}

/**
 * Node.js brings its own modules in compiled form, which V8 takes only while its options are the usual ones. Where
 * they are others than here, these modules load as before, only slower.
 */
function withOptions<Result>(kind: OptionKind, act: () => Result): Result {
  const before = inForce;
  setOptions(kind);
  try {
    return act();
  } finally {
    setOptions(before);
  }
}

const folder = join(dirname(fileURLToPath(import.meta.url)), 'dist');
const programPath = join(folder, 'cli.js');
const programUrl = pathToFileURL(programPath).href;
const requireOther = createRequire(programPath);

/** Stands at the head of the first file, and in the names of those that it loads. */
let buildId = '';

const files = new Map<string, ProgramFile>();
const modules = new Map<string, { exports: object }>();

/** Runs a chunk, unless that has happened, and gives what it exports. Its name is "#file/chunk". */
export function loadChunk(name: string): unknown {
  if (name.startsWith(LATER)) return requireLater(name.slice(LATER.length));
  if (!name.startsWith('#')) return loadOther(name);
  const module = findModule(name);
  const { exports } = module;
  if (!unused.has(exports)) return exports;

  const [fileName = '', chunkName = ''] = name.slice(1).split('/');
  const file = files.get(fileName) ?? readProgramFile(fileName);
  const run = file.chunks[chunkName];
  if (!run) throw new ReplacedProgramError();
  unused.delete(exports);
  const start = () => run(exports, loadChunk, module, importChunk, programUrl, defineExports);
  try {
    // What large libraries look up when they start, such as `ReadableStream`, Node.js has not loaded before.
    if (chunkName === fileName) withOptions('usual', start);
    else start();
  } catch (error) {
    // The next one who uses it tries again.
    for (const key of Object.keys(exports)) Reflect.deleteProperty(exports, key);
    module.exports = exports;
    unused.set(exports, name);
    throw error;
  }
  file.used++;
  // Others may have the first object already.
  if (module.exports !== exports) {
    Object.defineProperties(exports, Object.getOwnPropertyDescriptors(module.exports));
  }
  return module.exports;
}

/** A module of Node.js or a library with native code. */
function loadOther(name: string): unknown {
  if (!others.has(name)) {
    others.set(
      name,
      withOptions('usual', () => requireOther(name)),
    );
  }
  return others.get(name);
}

const others = new Map<string, unknown>();

function findModule(name: string): { exports: object } {
  const known = modules.get(name);
  if (known) return known;
  const module = { exports: Object.create(firstUse) };
  modules.set(name, module);
  unused.set(module.exports, name);
  return module;
}

/** Chunks that others import and that have not run yet, by what they will export. */
const unused = new Map<object, string>();

/**
 * The prototype of what they export: whatever is not there yet is looked for here, and the chunk runs. From then
 * on everything is found before.
 */
const firstUse = new Proxy(Object.prototype, {
  get(target, key, exports) {
    const name = unused.get(exports);
    if (name === undefined) return Reflect.get(target, key);
    loadChunk(name);
    return Reflect.get(exports, key);
  },
});

/** What a chunk exports may get its value later, so it is asked for each time. */
function defineExports(exports: object, getters: Record<string, () => unknown>): void {
  Object.defineProperty(exports, '__esModule', { value: true });
  for (const [name, get] of Object.entries(getters)) {
    Object.defineProperty(exports, name, { get, enumerable: true, configurable: true });
  }
}

/** Stands before what is loaded when something of it is used: our own chunks, some libraries, modules of Node.js. */
const LATER = 'later:';

function requireLater(name: string): object {
  if (name.startsWith('#')) return findModule(name).exports;
  return new Proxy({}, { get: (_, key) => Reflect.get(Object(loadChunk(name)), key) });
}

/** Whatever is no chunk comes from outside of the program. */
async function importChunk(name: string): Promise<unknown> {
  return name.startsWith('#') ? loadChunk(name) : import(name);
}

function readProgramFile(name: string): ProgramFile {
  const path = getPath(name);
  const source = sourcesReadAhead.get(name) ?? readSource(path);
  sourcesReadAhead.delete(name);
  buildId ||= source.slice('/*'.length, source.indexOf('*/'));
  const kept = readKept(name);
  const script = withOptions('ours', () => {
    return new Script(source, { filename: path, cachedData: kept?.data });
  });
  const isFirst = !kept || script.cachedDataRejected === true;
  const file = {
    name,
    script,
    chunks: script.runInThisContext(),
    used: 0,
    usedWhenKept: isFirst ? 0 : kept.used,
    isFirst,
  };
  files.set(name, file);
  // Every session needs it, and standard input that is a file would bring it in under our options.
  if (name === 'engine') loadOther('node:fs/promises');
  if (unchecked.length === 0) {
    keepSoon();
    setTimeout(readAhead, READ_AHEAD_MS).unref();
  }
  unchecked.push(file);
  return file;
}

function getPath(name: string): string {
  const isShared = /^(?:basics|commands|engine|interface|native|telemetry)(?:Rest|Work)?\d*$/.test(
    name,
  );
  return join(folder, isShared ? `${name}-${buildId}.js` : `${name}.js`);
}

/**
 * An update may take away files that a running program has not read yet. What a chunk imports must be there
 * whenever it is used, even at the very end.
 */
function readAhead(): void {
  for (const chunk of unused.values()) {
    const [name = ''] = chunk.slice(1).split('/');
    if (files.has(name) || sourcesReadAhead.has(name)) continue;
    try {
      sourcesReadAhead.set(name, readSource(getPath(name)));
    } catch {
      // Whoever needs it is told.
    }
  }
  room = Buffer.alloc(0);
}

const sourcesReadAhead = new Map<string, string>();
/** By then even a slow machine has drawn its prompt. */
const READ_AHEAD_MS = 5000;

function readSource(path: string): string {
  try {
    return readBytes(path).toString('latin1');
  } catch {
    throw new ReplacedProgramError();
  }
}

/** Holds until the next call. New memory costs a start more than reading into what there is. */
function readBytes(path: string): Buffer {
  const file = openSync(path, 'r');
  try {
    const { size } = fstatSync(file);
    if (room.length < size) room = Buffer.allocUnsafeSlow(Math.max(size, USUAL_ROOM));
    let length = 0;
    while (length < size) {
      const added = readSync(file, room, length, size - length, null);
      if (added === 0) break;
      length += added;
    }
    return room.subarray(0, length);
  } finally {
    closeSync(file);
  }
}

let room = Buffer.alloc(0);
/** Enough for most files. What isn't touched costs nothing. */
const USUAL_ROOM = 4 * 1024 * 1024;

/** An update has taken away what this process still needs. By the code, a daemon knows it. */
class ReplacedProgramError extends Error {
  readonly code = 'ERR_PROGRAM_REPLACED';

  constructor() {
    super(
      'Tarn Code was updated in the background and needs to be restarted.\nPlease exit and restart Tarn Code.',
    );
  }
}

/** Loaded a short time ago. */
let unchecked: ProgramFile[] = [];

/**
 * The compiled form holds every function that was called by then: those that a start needs, and few
 * others. When a start needs more than the ones before, it is kept anew.
 */
function keepSoon(): void {
  const timer = setTimeout(keep, isSingleAnswer ? ANSWER_MS : 1000).unref();
  process.once('exit', keep);

  function keep(): void {
    clearTimeout(timer);
    process.off('exit', keep);
    room = Buffer.alloc(0);
    const changed = unchecked.filter(({ used, usedWhenKept }) => used > usedWhenKept);
    unchecked = [];
    if (changed.length === 0) return;
    try {
      mkdirSync(keptFolder(), { recursive: true, mode: 0o755 });
      removeOld();
      changed.forEach(writeKept);
    } catch {
      // No room, or no right to write: the next start takes as long as this one.
    }
  }
}

/** A single answer needs much less than an interface, and mostly ends after it. */
const isSingleAnswer = process.argv.includes('-p') || process.argv.includes('--prompt');
const ANSWER_MS = 5000;

interface Kept {
  data: Buffer;
  used: number;
}

function readKept(name: string): Kept | undefined {
  let content: Buffer;
  try {
    content = readBytes(keptPath(name));
  } catch {
    return undefined;
  }
  const length = content.length - TRAILER_LENGTH;
  // V8 itself would crash over a file that a power failure has left incomplete.
  if (length <= 0 || content.readUInt32LE(length + 4) !== crc32(content.subarray(0, length + 4))) {
    return undefined;
  }
  return { data: content.subarray(0, length), used: content.readUInt32LE(length) };
}

function writeKept({ name, script, used, isFirst }: ProgramFile): void {
  const data = script.createCachedData();
  const trailer = Buffer.alloc(TRAILER_LENGTH);
  trailer.writeUInt32LE(isFirst ? 0 : used);
  trailer.writeUInt32LE(crc32(trailer.subarray(0, 4), crc32(data)), 4);
  const temporary = `${keptPath(name)}.${process.pid}`;
  try {
    writeFileSync(temporary, Buffer.concat([data, trailer]), { mode: 0o600 });
    renameSync(temporary, keptPath(name));
  } catch (error) {
    // On a full disk every start would leave another piece.
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** The number of chunks and a checksum. */
const TRAILER_LENGTH = 8;

/**
 * V8 recognises a source by its length alone. Other options of Node.js need files of their own, and so
 * does another folder, or errors would go on naming the former one. A single answer would have to load
 * what only an interface needs.
 */
function keptPath(name: string): string {
  versionTag ??= crc32(`${isSingleAnswer} ${folder}`, cachedDataVersionTag());
  return join(keptFolder(), `${name}.${buildId}.${versionTag}`);
}

let versionTag: number | undefined;

/** Only where this user could change the program itself: whoever writes there decides what runs. */
function keptFolder(): string {
  if (keptFolderPath === undefined) {
    keptFolderPath = join(folder, 'compiled');
    // One run by `sudo` may have made it for another user.
    const decisive = existsSync(keptFolderPath) ? keptFolderPath : folder;
    if (!isWritable(decisive)) keptFolderPath = join(resolveTarnHome(), 'compiled');
  }
  return keptFolderPath;
}

let keptFolderPath: string | undefined;

function isWritable(path: string): boolean {
  try {
    accessSync(path, fileConstants.W_OK);
    return true;
  } catch {
    return false;
  }
}

/** Left by earlier versions. What is still in use is made again at once. */
function removeOld(): void {
  for (const name of readdirSync(keptFolder())) {
    const path = join(keptFolder(), name);
    const isOld = Date.now() - statSync(path).mtimeMs > MONTH_MS;
    if (isOld) rmSync(path, { recursive: true, force: true });
  }
}

const MONTH_MS = 30 * 24 * 60 * 60 * 1000;
