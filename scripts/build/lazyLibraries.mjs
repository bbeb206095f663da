import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { build } from 'esbuild';
import { bundleOptions } from './bundle.mjs';
import { projectRoot } from './freshness.mjs';

/**
 * Libraries that a short run never calls, with the functions and classes that we import of them. They
 * are needed at once where they are called, so an `import()` can't load them.
 *
 * @type {Record<string, string[]>}
 */
const LAZY_LIBRARIES = {
  ajv: ['Ajv'],
  'ajv/dist/2020.js': ['Ajv2020'],
  chardet: ['analyse'],
  marked: ['Lexer'],
  yaml: ['LineCounter', 'parse', 'parseDocument', 'stringify', 'visit'],
};

/**
 * Puts them into a file of their own, which the first call to one of them loads. They are a fifth of
 * what a session would begin with.
 *
 * @param {string} folder where the chunks go that call them
 */
export async function bundleLazyLibraries(folder) {
  const getters = Object.keys(LAZY_LIBRARIES).map(
    name => `get ${JSON.stringify(name)}() { return require(${JSON.stringify(name)}); }`,
  );
  const { outputFiles } = await build({
    ...bundleOptions(),
    banner: {},
    stdin: {
      contents: `module.exports = { ${getters.join(', ')} };`,
      resolveDir: join(projectRoot, 'packages', 'core'),
    },
    format: 'cjs',
    outfile: join(folder, 'libraries.cjs'),
  });
  const contents = outputFiles[0]?.contents ?? new Uint8Array();
  const id = createHash('sha256').update(contents).digest('hex').slice(0, 8);
  const name = `libraries-${id}.cjs`;
  return { file: { path: join(folder, name), contents }, plugin: callLater(name) };
}

const namespace = 'lazy-library';

/**
 * @param {string} file
 * @returns {import('esbuild').Plugin}
 */
function callLater(file) {
  return {
    name: namespace,
    setup(build) {
      build.onResolve({ filter: /^[a-z]/ }, ({ path, kind, importer }) =>
        kind === 'import-statement' && path in LAZY_LIBRARIES && !importer.includes('node_modules')
          ? // What lies in this folder is no source whose changes are watched.
            { path: `node_modules/${path}`, namespace, pluginData: path, sideEffects: false }
          : undefined,
      );

      build.onLoad({ filter: /./, namespace }, ({ pluginData: path }) => {
        const functions = (LAZY_LIBRARIES[path] ?? []).map(
          name => `export function ${name}(...values) {
            const { ${name}: wanted } = load(${JSON.stringify(`./${file}`)})[${JSON.stringify(path)}];
            return new.target ? new wanted(...values) : wanted(...values);
          }`,
        );
        const head = `import { createRequire } from 'node:module';
          const load = createRequire(import.meta.url);`;
        return { contents: [head, ...functions].join('\n') };
      });
    },
  };
}
