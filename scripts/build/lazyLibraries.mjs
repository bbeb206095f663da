import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { build } from 'esbuild';
import { bundleOptions } from './bundle.mjs';
import { projectRoot } from './freshness.mjs';
import { toChunk } from './programFiles.mjs';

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
  yaml: ['LineCounter', 'Parser', 'parse', 'parseDocument', 'stringify', 'visit'],
};

/**
 * Puts them into a file of their own, which the first call to one of them loads. They are a fifth of
 * what a session would begin with.
 *
 * @param {string} folder where the chunks go that call them
 */
export async function bundleLazyLibraries(folder) {
  const getters = Object.entries(LAZY_LIBRARIES).flatMap(([path, names]) =>
    names.map(name => `get ${name}() { return require(${JSON.stringify(path)}).${name}; }`),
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
  const text = outputFiles[0]?.text ?? '';
  const name = `libraries-${createHash('sha256').update(text).digest('hex').slice(0, 8)}`;
  const contents = Buffer.from(`({${toChunk('lazy', text)}})`);
  return {
    file: { path: join(folder, `${name}.js`), contents },
    plugin: callLater(`later:#${name}/lazy`),
  };
}

const namespace = 'lazy-library';

/**
 * @param {string} chunk
 * @returns {import('esbuild').Plugin}
 */
function callLater(chunk) {
  return {
    name: namespace,
    setup(build) {
      build.onResolve({ filter: /^[a-z]/ }, ({ path, kind, importer }) => {
        if (path === chunk) return { path, external: true };
        return kind === 'import-statement' &&
          path in LAZY_LIBRARIES &&
          !importer.includes('node_modules')
          ? // What lies in this folder is no source whose changes are watched.
            { path: `node_modules/${path}`, namespace, pluginData: path, sideEffects: false }
          : undefined;
      });

      build.onLoad({ filter: /./, namespace }, ({ pluginData: path }) => {
        const names = LAZY_LIBRARIES[path] ?? [];
        const imported = names.map(name => `${name} as wanted${name}`);
        const functions = names.map(
          name => `export function ${name}(...values) {
            return new.target ? new wanted${name}(...values) : wanted${name}(...values);
          }`,
        );
        const head = `import { ${imported.join(', ')} } from ${JSON.stringify(chunk)};`;
        return { contents: [head, ...functions].join('\n') };
      });
    },
  };
}
