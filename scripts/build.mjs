import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import {
  bundleOptions,
  bundleScript,
  filesBehind,
  packagesOutsideBundles,
  readManifest,
} from './bundle.mjs';
import { commonJsNames } from './commonJsNames.mjs';
import { isFresh, projectRoot, recordFreshness, replaceFile } from './freshness.mjs';
import { bundleLazyLibraries } from './lazyLibraries.mjs';
import { lighterInterface } from './lighterInterface.mjs';
import { lighterLibraries } from './lighterLibraries.mjs';
import { sessionModules } from './sessionModules.mjs';
import { startStages } from './startStages.mjs';

/** What is published: this folder and nothing else. */
const packageFolder = join(projectRoot, 'build', 'package');

/** Program files that are started by path, by their place in the package. */
const entryPoints = {
  index: 'scripts/cli-entry.ts',
  'dist/cli': 'packages/cli/src/cli.ts',
  // Threads of their own.
  'dist/fuzzyWorker': 'packages/core/src/files/search/fuzzyWorker.ts',
  'dist/fallbackGrepWorker': 'packages/core/src/tools/search/fallbackGrepWorker.ts',
};

/** Programs of others, in `dist`. */
const vendorFolder = 'vendor';

const shippedFilesTable = 'packages/core/src/runtime/shippedFiles.ts';
const buildFiles = [
  'scripts/build.mjs',
  'scripts/commonJsNames.mjs',
  'scripts/lazyLibraries.mjs',
  'scripts/lighterInterface.mjs',
  'scripts/lighterLibraries.mjs',
  'scripts/sessionModules.mjs',
  'scripts/startStages.mjs',
  shippedFilesTable,
];

/** Builds the published package if a source, a setting or the commit changed since the last time. */
export async function buildWhenNeeded() {
  const record = join(projectRoot, 'build', 'package.json');
  const { version } = readManifest('packages/cli/package.json');
  const commit = commitId();
  const settings = `${version} ${commit}`;
  if (isFresh(record, settings)) return;

  const startedAt = Date.now();
  const lazyLibraries = await bundleLazyLibraries(join(packageFolder, 'dist'));
  const program = await build({
    ...bundleOptions(),
    entryPoints,
    outdir: packageFolder,
    splitting: true,
    plugins: [
      lazyLibraries.plugin,
      lighterInterface,
      lighterLibraries,
      sessionModules,
      await startStages(),
      commonJsNames,
    ],
    chunkNames: 'dist/[name]-[hash]',
    define: {
      'process.env.NODE_ENV': '"production"',
      TARN_BUILD_VERSION: JSON.stringify(version),
      TARN_BUILD_COMMIT: JSON.stringify(commit),
    },
  });
  const outputs = [lazyLibraries.file, ...(await readShippedFiles()), ...program.outputFiles];
  writePackage(version, outputs);

  copyRipgrep();

  const files = [...filesBehind(program.metafile), ...buildFiles];
  recordFreshness(record, settings, files, startedAt);
}

/**
 * @param {string} version
 * @param {{ path: string, contents: Uint8Array }[]} outputs
 */
function writePackage(version, outputs) {
  mkdirSync(join(packageFolder, 'dist'), { recursive: true });
  const entryPaths = Object.keys(entryPoints).map(name => join(packageFolder, `${name}.js`));
  // Entries last: whoever starts the program at this moment finds the chunks that they name.
  outputs.sort((a, b) => entryPaths.indexOf(a.path) - entryPaths.indexOf(b.path));
  for (const { path, contents } of outputs) {
    replaceFile(path, contents, entryPaths.includes(path) ? 0o755 : 0o644);
  }

  const files = outputs.map(({ path }) =>
    path.slice(packageFolder.length + 1).replaceAll('\\', '/'),
  );
  const manifest = {
    name: 'tarn-code',
    version,
    description: 'An AI coding agent for the terminal',
    type: 'module',
    bin: { tarn: 'index.js' },
    files,
    engines: readManifest('package.json').engines,
    optionalDependencies: packagesOutsideBundles(),
  };
  replaceFile(join(packageFolder, 'package.json'), `${JSON.stringify(manifest, null, 2)}\n`);
  removeOldChunks(files);
}

/**
 * Lies beside the program but is not published: it fits this machine only, and others get theirs as
 * an optional library.
 */
function copyRipgrep() {
  const { arch, platform } = process;
  const name = platform === 'win32' ? 'rg.exe' : 'rg';
  let binary;
  try {
    const core = createRequire(join(projectRoot, 'packages', 'core', 'package.json'));
    const library = createRequire(core.resolve('@vscode/ripgrep'));
    binary = readFileSync(library.resolve(`@vscode/ripgrep-${platform}-${arch}/bin/${name}`));
  } catch {
    // There is none for this platform, or optional libraries were left out.
    return;
  }
  const folder = join(packageFolder, 'dist', vendorFolder, 'ripgrep', `${arch}-${platform}`);
  mkdirSync(folder, { recursive: true });
  replaceFile(join(folder, name), binary, 0o755);
}

/** A `tarn` that was started before this build still loads its own chunks, so they stay a day. */
function removeOldChunks(/** @type {string[]} */ currentFiles) {
  for (const name of readdirSync(join(packageFolder, 'dist'))) {
    const path = join(packageFolder, 'dist', name);
    if (name === vendorFolder || currentFiles.includes(`dist/${name}`)) continue;
    // Another build at the same time may have removed it already.
    const writtenAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
    if (Date.now() - writtenAt > DAY_MS) rmSync(path, { force: true });
  }
}

const DAY_MS = 24 * 60 * 60 * 1000;

async function readShippedFiles() {
  /** @type {typeof import('../packages/core/src/runtime/shippedFiles.ts')} */
  const { shippedFiles } = await import(pathToFileURL(await bundleScript(shippedFilesTable)).href);
  const { resolve } = createRequire(join(projectRoot, 'packages', 'core', 'package.json'));
  return Object.entries(shippedFiles).map(([name, source]) => ({
    path: join(packageFolder, 'dist', name),
    contents: readFileSync(resolve(source)),
  }));
}

/** Empty when the sources lie outside of a repository, as in an unpacked archive. */
function commitId() {
  try {
    const command = ['rev-parse', '--short=10', 'HEAD'];
    return execFileSync('git', command, {
      cwd: projectRoot,
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
    }).trim();
  } catch {
    return '';
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildWhenNeeded();
