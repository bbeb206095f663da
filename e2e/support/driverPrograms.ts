/**
 * Builds the programs of this folder, which drive parts of the engine in a process of their own. They
 * share their files and keep them compiled, as the published program does: each by itself would be a
 * bundle of many megabytes, made anew after every change and compiled anew at every start.
 */
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { build } from 'esbuild';
import { buildChunks, buildFiles, removeOldFiles } from '../../scripts/build/build.mjs';
import { bundleOptions, filesBehind } from '../../scripts/build/bundle.mjs';
import {
  isFresh,
  projectRoot,
  recordFreshness,
  replaceFile,
} from '../../scripts/build/freshness.mjs';
import { addressChunks, makeProgramFiles } from '../../scripts/build/programFiles.mjs';

const SUPPORT = 'e2e/support';
const folder = join(projectRoot, 'build', 'drivers');

/** Runs before the first scenario. */
export async function buildDriversWhenNeeded(): Promise<void> {
  const record = join(projectRoot, 'build', 'drivers.json');
  const drivers = readdirSync(join(projectRoot, SUPPORT)).filter(isDriver);
  if (isFresh(record, drivers.join())) return;

  const startedAt = Date.now();
  const common = { ...bundleOptions(), outdir: folder };
  const sources = drivers.map(file => [`dist/${driverName(file)}`, `${SUPPORT}/${file}`]);
  const [loader, { chunks, libraries }] = await Promise.all([
    build({
      ...common,
      entryPoints: ['scripts/build/chunkLoader.ts'],
      outExtension: { '.js': '.mjs' },
    }),
    buildChunks({
      ...common,
      define: { 'process.env.NODE_ENV': '"production"' },
      entryPoints: { ...Object.fromEntries(sources), 'dist/start': START },
    }),
  ]);

  const names = new Set(drivers.map(driverName));
  const [programs, shared] = ['programs', 'shared'].map(kind =>
    chunks.outputFiles.filter(
      ({ path }) => names.has(basename(path, '.js')) === (kind === 'programs'),
    ),
  );
  const address = addressChunks(chunks.metafile);
  const outputs = [
    ...loader.outputFiles,
    libraries,
    ...(await makeProgramFiles({ ...chunks, outputFiles: shared ?? [] })),
    ...(programs ?? []).map(({ path, text }) => ({
      path: driverPath(basename(path)),
      contents: toModule(address(text)),
    })),
  ];
  mkdirSync(join(folder, 'dist'), { recursive: true });
  for (const { path, contents } of outputs) replaceFile(path, contents);
  removeOldFiles(
    folder,
    outputs.map(({ path }) => `dist/${basename(path)}`),
  );
  const inputs = [loader, chunks].flatMap(({ metafile }) => filesBehind(metafile));
  const files = new Set([...inputs, ...buildFiles, `${SUPPORT}/driverPrograms.ts`]);
  recordFreshness(record, drivers.join(), [...files], startedAt);
}

/** Where the built form of `e2e/support/<file>` lies. */
export function driverPath(file: string): string {
  return join(folder, `${driverName(file)}.mjs`);
}

/** Decides which build the other files are read from, so it comes first. */
const START = 'packages/core/src/runtime/exitCleanup.ts';

/** What exports more than types is there for tests to import. */
function isDriver(file: string): boolean {
  const text = readFileSync(join(projectRoot, SUPPORT, file), 'utf8');
  return !/^export (?!interface|type)/m.test(text);
}

function driverName(file: string): string {
  return basename(file).replace(/\.\w+$/, '');
}

/** A driver waits at its top level, which only a module can do. It takes the rest from the shared files. */
function toModule(text: string): string {
  const body = text
    .replaceAll(/^import \{([^}]*)\} from ("#.*");$/gm, (_, names: string, chunk: string) => {
      const members = names.replaceAll(' as ', ': ');
      return `const {${members}} = loadChunk(${chunk});`;
    })
    // The bundler has a program import all that it may ever need: megabytes, of which most starts use nothing.
    .replaceAll(/^import "#.*";$/gm, '')
    .replaceAll(/\bimport\((?="#)/g, 'importChunk(');
  return `import { loadChunk } from './chunkLoader.mjs';
const importChunk = async name => loadChunk(name);
loadChunk('#cli/start');
${body}`;
}
