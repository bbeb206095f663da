import { createHash } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { transform } from 'esbuild';

/**
 * Puts the modules that a build has written into the files that `scripts/chunkLoader.ts` reads. The
 * bundler makes a module, a chunk, of everything that some `import()`s have in common: hundreds of
 * small ones, which would take longer to open and compile than a short run lasts. So they share a few
 * files, by when they are needed. Large libraries keep files of their own.
 *
 * @param {import('esbuild').BuildResult<{ write: false, metafile: true }>} build
 */
export async function makeProgramFiles({ outputFiles, metafile }) {
  const fileOf = chooseFiles(metafile);
  const addresses = new Map(
    [...fileOf].map(([name, file]) => [`"./${name}.js"`, `"#${file}/${name}"`]),
  );
  /** @type {Map<string, string[]>} */
  const members = new Map();
  await Promise.all(
    outputFiles.map(async ({ path, text }) => {
      const name = basename(path, '.js');
      const addressed = text
        .replaceAll(CHUNK_NAME, name => addresses.get(name) ?? name)
        .replaceAll(DYNAMIC_IMPORT, 'importChunk(');
      const { code } = await transform(addressed, {
        format: 'cjs',
        platform: 'node',
        target: 'node20.19',
        define: { 'import.meta.url': 'programUrl' },
      });
      // A second object with the same names would only take time.
      const lean = code.replace(
        '__toCommonJS(stdin_exports)',
        'Object.defineProperty(stdin_exports, "__esModule", { value: true })',
      );
      const file = fileOf.get(name) ?? name;
      members.set(file, [...(members.get(file) ?? []), `${JSON.stringify(name)}: ${HEAD}${lean}}`]);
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
  return {
    id,
    files: contents.map(({ file, text }) => ({
      path: join(folder, `${file === ENGINE || file === INTERFACE ? `${file}-${id}` : file}.js`),
      contents: Buffer.from(text),
    })),
  };
}

/** As the bundler writes it in an import. */
const CHUNK_NAME = /"\.\/[\w.@-]+\.js"/g;

/** Not those in the comments of some libraries, which tell types. */
const DYNAMIC_IMPORT = /(?<!\{)\bimport\((?="[^"]+"\)|\w+\))/g;

/** What a chunk finds around itself. */
const HEAD = 'function (exports, require, module, importChunk, programUrl) { "use strict";\n';

const START = 'cli';
const ENGINE = 'engine';
const INTERFACE = 'interface';

/** Loaded by every run: by the parent that only waits, and by those that end after some words. */
const STARTING = [
  'packages/cli/src/cli.ts',
  'packages/cli/src/entry/defaultRoute.ts',
  'packages/core/src/runtime/exitCleanup.ts',
  'packages/cli/src/config/options/topLevelHelp.ts',
];

const LARGE_LIBRARY_BYTES = 64 * 1024;

/**
 * The file of each chunk.
 *
 * @param {import('esbuild').Metafile} metafile
 */
function chooseFiles({ outputs }) {
  const paths = Object.keys(outputs);
  const importsOf = (/** @type {string} */ path) =>
    (outputs[path]?.imports ?? [])
      .filter(({ kind, external }) => kind === 'import-statement' && !external)
      .map(target => target.path);

  const starting = new Set(
    paths.filter(path => STARTING.includes(outputs[path]?.entryPoint ?? '')),
  );
  // What is added meanwhile is visited, too.
  for (const path of starting) for (const target of importsOf(path)) starting.add(target);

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
    const { inputs = {}, bytes = 0 } = outputs[path] ?? {};
    const isLibrary = Object.keys(inputs).every(source => source.includes('node_modules/'));
    if (starting.has(path)) return START;
    if (draws(path)) return INTERFACE;
    return isLibrary && bytes > LARGE_LIBRARY_BYTES ? basename(path, '.js') : ENGINE;
  };
  return new Map(paths.map(path => [basename(path, '.js'), choose(path)]));
}
