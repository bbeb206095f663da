import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname } from 'node:path';

const require = createRequire(import.meta.url);
const namespace = 'commonjs-names';

/**
 * `(await import('library')).name` works in Node.js for CommonJS libraries too, but a bundle with
 * code splitting would leave only `default`. So each such import goes to a small module that names
 * what the library exports.
 *
 * @type {import('esbuild').Plugin}
 */
export const commonJsNames = {
  name: namespace,
  setup(build) {
    build.onResolve(
      { filter: /^[^./]/ },
      async ({ path, kind, importer, resolveDir, pluginData }) => {
        if (kind !== 'dynamic-import' || pluginData === namespace) return undefined;
        const library = await build.resolve(path, {
          kind,
          importer,
          resolveDir,
          pluginData: namespace,
        });
        const isCommonJs =
          !library.external &&
          /node_modules.*\.c?js$/.test(library.path) &&
          !hasModuleSyntax(library.path);
        return isCommonJs ? { path: library.path, namespace } : library;
      },
    );

    build.onLoad({ filter: /./, namespace }, ({ path }) => {
      const names = Object.keys(require(path)).filter(isUsableName);
      const contents = `
        const library = require(${JSON.stringify(path)});
        export default library;
        export const { ${names.join(', ')} } = library;`;
      return { contents, resolveDir: dirname(path) };
    });
  },
};

/** Minified files have their exports in the middle of a line. */
function hasModuleSyntax(/** @type {string} */ path) {
  return /(?:^|[;}])(?:import|export)\b\s*[\w{*'"]/m.test(readFileSync(path, 'utf8'));
}

function isUsableName(/** @type {string} */ name) {
  return name !== 'default' && /^[A-Za-z_$][\w$]*$/.test(name);
}
