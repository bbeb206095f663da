import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { getNodeAssets } from '@opentui/core/node-assets';
import { build, initialize } from 'esbuild';
import {
  bundleOptions,
  bundleScript,
  filesBehind,
  packagesOutsideBundles,
  readManifest,
} from './bundle.mjs';
import { clientTypes, declareClient } from './clientTypes.mjs';
import { commonJsNames } from './commonJsNames.mjs';
import { bootstrap, libraries, pages, program, workers } from './entryPoints.mjs';
import { isFresh, projectRoot, recordFreshness, replaceFile } from './freshness.mjs';
import { buildHostAppWhenNeeded } from './hostApp.mjs';
import { bundleLazyLibraries } from './lazyLibraries.mjs';
import { listSources, makeProgramFiles } from './programFiles.mjs';
import {
  listShippedTexts,
  loadShippedFilesTable,
  readShippedTexts,
  shippedFilesTable,
} from './shippedTexts.mjs';
import { trimLibraries } from './trimLibraries.mjs';
import { buildWebShell } from './webShell.mjs';

/** What is published: this folder and nothing else. */
export const packageFolder = join(projectRoot, 'build', 'package');

/** The sources of the program's parts, by name. For `recordStart.ts`. */
export const chunkRecord = join(projectRoot, 'build', 'chunks.json');

/** The program itself is mounted into the container: the image has Node.js and git. */
const sandboxImageUri = 'node:22';

/** Programs of others, in `dist`. */
const vendorFolder = 'vendor';

/** Whose change calls for a new build. */
export const buildFiles = [
  'scripts/build/build.mjs',
  'scripts/build/clientTypes.mjs',
  'scripts/build/commonJsNames.mjs',
  'scripts/build/entryPoints.mjs',
  'scripts/build/helpIndex.mjs',
  'scripts/build/lazyLibraries.mjs',
  'scripts/build/programFiles.mjs',
  'scripts/build/shippedTexts.mjs',
  'scripts/build/startSources.json',
  'scripts/build/trimLibraries.mjs',
  'scripts/build/trims.mjs',
  shippedFilesTable,
];

/** Builds the published package if a source, a setting or the commit changed since the last time. */
export async function buildWhenNeeded() {
  const record = join(projectRoot, 'build', 'package.json');
  const { version } = readManifest('packages/cli/package.json');
  const commit = commitId();
  const channel = process.env.TARN_RELEASE_CHANNEL;
  const liveHostIdentity = process.env.TARN_LIVE_HOST_IDENTITY;
  const texts = await listShippedTexts();
  const reviewSources = await measureReviewSources();
  // A new text is noticed by its name.
  const names = texts.map(({ source }) => source);
  const settings = [version, commit, channel, liveHostIdentity, reviewSources, ...names].join(' ');
  if (isFresh(record, settings)) return;

  const startedAt = Date.now();
  const define = {
    'process.env.NODE_ENV': '"production"',
    TARN_BUILD_VERSION: JSON.stringify(version),
    TARN_BUILD_COMMIT: JSON.stringify(commit),
  };
  const common = { ...bundleOptions(), outdir: packageFolder, define };
  await startBundler();
  const [types, start, threads, browser, importable, shell, { chunks, libraries: lazy }] =
    await Promise.all([
      declareClient(packageFolder),
      build({
        ...common,
        entryPoints: bootstrap,
        format: 'cjs',
        banner: { js: "const scriptUrl = require('node:url').pathToFileURL(__filename).href;" },
        define: { ...define, 'import.meta.url': 'scriptUrl' },
      }),
      build({ ...common, entryPoints: workers, outExtension: { '.js': '.mjs' } }),
      build({ ...common, ...forBrowsers, entryPoints: pages, format: 'iife' }),
      build({
        ...common,
        ...forBrowsers,
        entryPoints: libraries,
        external: [],
        outExtension: { '.js': '.mjs' },
      }),
      buildWebShell({ ...common, ...forBrowsers }),
      buildChunks({ ...common, entryPoints: program }),
    ]);
  const outputs = [
    lazy,
    ...(await readShippedFiles()),
    ...readShippedTexts(texts).map(({ name, contents }) => ({
      path: join(packageFolder, 'dist', name),
      contents,
    })),
    ...threads.outputFiles,
    ...browser.outputFiles,
    ...importable.outputFiles,
    ...types.outputs,
    ...shell.outputFiles,
    ...(await makeProgramFiles(chunks)),
    ...start.outputFiles,
  ];
  const config = { sandboxImageUri, releaseChannel: channel, liveHostIdentity, reviewSources };
  writePackage(version, config, outputs);
  replaceFile(chunkRecord, JSON.stringify(listSources(chunks.metafile)));

  copyRipgrep();
  copyToolkitFiles();

  const metafiles = [start, threads, browser, importable, chunks].map(({ metafile }) => metafile);
  const inputs = [...metafiles, ...shell.metafiles].flatMap(filesBehind);
  const sources = texts.map(({ source }) => source);
  const files = [
    ...new Set([...inputs, ...types.sources, ...sources, ...shell.files, ...buildFiles]),
  ];
  recordFreshness(record, settings, files, startedAt);
}

/** The steps of a review say when they are older than these. */
async function measureReviewSources() {
  const script = await bundleScript('packages/cli/src/commands/review/lib/bundleStaleness.ts');
  const measuring = await import(pathToFileURL(script).href);
  return measuring.measureReviewSources(projectRoot).digest;
}
/** Without the banner, which loads a module of Node.js. */
const forBrowsers = /** @satisfies {import('esbuild').BuildOptions} */ ({
  banner: {},
  platform: 'browser',
  target: 'es2022',
  minify: true,
  charset: 'utf8',
});

/**
 * Bundles programs together with what they share, for `makeProgramFiles`.
 *
 * @param {ReturnType<typeof bundleOptions> & {
 *   entryPoints: Record<string, string>,
 *   outdir: string,
 *   define: Record<string, string>,
 * }} options
 */
export async function buildChunks(options) {
  const lazyLibraries = await bundleLazyLibraries(join(options.outdir, 'dist'));
  const chunks = await build({
    ...options,
    // The second interface's toolkit is bundled, too. Only the files that it reads by path stay in its package.
    external: options.external.filter(name => name !== '@opentui/core'),
    splitting: true,
    chunkNames: 'dist/[name]-[hash]',
    banner: {},
    plugins: [lazyLibraries.plugin, trimLibraries, commonJsNames],
  });
  return { chunks, libraries: lazyLibraries.file };
}

/**
 * Tidying its memory less often saves a tenth of the time. The setting is for the bundler alone, not
 * for what `npm start` runs afterwards.
 */
async function startBundler() {
  if (process.env.GOGC) return;
  process.env.GOGC = '400';
  await initialize({});
  delete process.env.GOGC;
}

/**
 * @param {string} version
 * @param {object} config with a `releaseChannel` for a release: "latest" or "nightly". Only such a
 *   program looks for newer versions.
 * @param {{ path: string, contents: Uint8Array }[]} outputs
 */
function writePackage(version, config, outputs) {
  const entryPaths = ['dist/cli.js', 'index.js'].map(name => join(packageFolder, name));
  // Entries last: whoever starts the program at this moment finds the chunks that they name.
  outputs.sort((a, b) => entryPaths.indexOf(a.path) - entryPaths.indexOf(b.path));
  for (const { path, contents } of outputs) {
    mkdirSync(dirname(path), { recursive: true });
    replaceFile(path, contents, entryPaths.includes(path) ? 0o755 : 0o644);
  }

  const files = outputs.map(({ path }) =>
    path.slice(packageFolder.length + 1).replaceAll('\\', '/'),
  );
  const manifest = {
    name: '@tarn-code/tarn-code',
    version,
    description: 'An AI coding agent for the terminal',
    type: 'commonjs',
    bin: { tarn: 'index.js' },
    exports: {
      './client': { types: clientTypes, default: './dist/client.mjs' },
      './package.json': './package.json',
    },
    files,
    engines: readManifest('package.json').engines,
    config,
    optionalDependencies: packagesOutsideBundles(),
  };
  replaceFile(join(packageFolder, 'package.json'), `${JSON.stringify(manifest, null, 2)}\n`);
  removeOldFiles(packageFolder, files);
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

/** The same for what the second interface's toolkit reads by path. */
function copyToolkitFiles() {
  let assets;
  try {
    const { platform, arch } = process;
    assets = getNodeAssets(/** @type {any} */ ({ platform, arch }));
  } catch {
    // There is no such interface for this platform.
    return;
  }
  const folder = join(packageFolder, 'dist', vendorFolder, 'nativeTui');
  for (const { key, source } of assets) {
    const target = join(folder, key);
    if (statSync(target, { throwIfNoEntry: false })?.size === statSync(source).size) continue;
    mkdirSync(dirname(target), { recursive: true });
    replaceFile(target, readFileSync(source));
  }
}

/**
 * A `tarn` that was started before this build still loads its own files, so they stay a day.
 *
 * @param {string} folder
 * @param {string[]} currentFiles
 */
export function removeOldFiles(folder, currentFiles) {
  // What running programs keep here of themselves fits one build only.
  rmSync(join(folder, 'dist', 'compiled'), { recursive: true, force: true });
  const current = new Set(currentFiles);
  for (const entry of readdirSync(join(folder, 'dist'), { recursive: true, encoding: 'utf8' })) {
    const name = entry.replaceAll('\\', '/');
    const path = join(folder, 'dist', name);
    if (name.startsWith(vendorFolder) || current.has(`dist/${name}`)) continue;
    // Another build at the same time may have removed it already.
    const status = statSync(path, { throwIfNoEntry: false });
    if (!status?.isFile()) continue;
    // An old skill must not be offered any more. An open page still loads parts of itself.
    const isText = name.includes('/') && !name.startsWith('webShell/assets/');
    if (isText || Date.now() - status.mtimeMs > DAY_MS) rmSync(path, { force: true });
  }
}

const DAY_MS = 24 * 60 * 60 * 1000;

async function readShippedFiles() {
  const { shippedFiles } = await loadShippedFilesTable();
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

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await buildWhenNeeded();
  await buildHostAppWhenNeeded();
}
