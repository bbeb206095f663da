import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { build } from 'esbuild';
import { listPackages } from '../packages.mjs';
import { replacedLibraries } from './entryPoints.mjs';
import { isFresh, projectRoot, recordFreshness, replaceFile } from './freshness.mjs';

/**
 * What our packages name as optional stays outside of every bundle: it holds native code, and the
 * program must start without it.
 *
 * @returns {Record<string, string>} versions by name
 */
export function packagesOutsideBundles() {
  const optional = listPackages(projectRoot).map(
    ({ folder }) => readManifest(`${folder}/package.json`).optionalDependencies,
  );
  return Object.assign({}, ...optional);
}

/**
 * @param {string} path
 * @returns {{ version: string, engines: object, optionalDependencies?: Record<string, string> }}
 */
export function readManifest(path) {
  return JSON.parse(readFileSync(join(projectRoot, path), 'utf8'));
}

/** How everything of ours is bundled, the published program and the scripts of this folder. */
export function bundleOptions() {
  return /** @satisfies {import('esbuild').BuildOptions} */ ({
    absWorkingDir: projectRoot,
    bundle: true,
    platform: 'node',
    target: 'node20.19',
    format: 'esm',
    // Some packages publish their CommonJS in a form that can't be bundled.
    mainFields: ['module', 'main'],
    external: [...Object.keys(packagesOutsideBundles()), 'esbuild'],
    alias: replacedLibraries,
    // Bundled CommonJS packages load the modules of Node.js by `require`. As a constant of the file
    // it would clash with sources that make their own.
    banner: {
      js: "import { createRequire as createBundleRequire } from 'node:module';\nglobalThis.require ??= createBundleRequire(import.meta.url);",
    },
    write: false,
    metafile: true,
    logLevel: 'warning',
  });
}

/**
 * Makes one runnable file of a TypeScript program and gives its path. Costs next to nothing when
 * nothing changed, and several processes may ask for the same program at once.
 *
 * @param {string} file relative to the project folder, or absolute
 * @param {{ minify?: boolean }} [options] `minify` for a program that is started again and again
 */
export async function bundleScript(file, { minify = false } = {}) {
  const source = resolve(projectRoot, file);
  const id = createHash('sha256').update(source).digest('hex').slice(0, 8);
  const folder = join(projectRoot, 'build', 'scripts');
  const output = join(folder, `${basename(source).replace(/\.\w+$/, '')}-${id}.mjs`);
  const record = `${output}.json`;
  const settings = minify ? 'minify' : '';
  if (isFresh(record, settings)) return output;

  const startedAt = Date.now();
  const result = await build({
    ...bundleOptions(),
    entryPoints: [source],
    outfile: output,
    minify,
  });
  mkdirSync(folder, { recursive: true });
  for (const { path, contents } of result.outputFiles) replaceFile(path, contents);
  recordFreshness(record, settings, filesBehind(result.metafile), startedAt);
  return output;
}

/**
 * The files whose change calls for a new bundle. For libraries the lock file stands.
 *
 * @param {import('esbuild').Metafile} metafile
 */
export function filesBehind(metafile) {
  const sources = Object.keys(metafile.inputs).filter(path => !path.includes('node_modules/'));
  const manifests = listPackages(projectRoot).map(({ folder }) => `${folder}/package.json`);
  return [
    ...sources,
    ...manifests,
    'package-lock.json',
    'tsconfig.json',
    'scripts/build/bundle.mjs',
  ];
}
