import { readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { projectRoot } from './freshness.mjs';

/**
 * What a session is made of stands in these files, one `import()` for each service and tool. Every
 * session loads nearly all of them, and as files of their own, with more files for what they share,
 * they would cost as much time as a whole start of Node.js. So the bundle holds them as one.
 */
const CATALOGUES = [
  'packages/core/src/config/parameters.ts',
  'packages/core/src/tools/builtinTools.ts',
];

const namespace = 'session-modules';

/** @type {import('esbuild').Plugin} */
export const sessionModules = {
  name: namespace,
  setup(build) {
    const catalogues = CATALOGUES.map(file => join(projectRoot, file));

    build.onResolve({ filter: /^\./ }, ({ kind, importer }) =>
      kind === 'dynamic-import' && catalogues.includes(importer)
        ? { path: `node_modules/${namespace}`, namespace }
        : undefined,
    );

    build.onLoad({ filter: /./, namespace }, () => {
      const modules = new Set(catalogues.flatMap(findDynamicImports));
      const owners = new Map();
      const lines = [...modules].map(file => {
        const names = findExports(file);
        for (const name of names) {
          // Whoever imports one of them would get the other.
          const owner = owners.get(name);
          if (owner) throw new Error(`Both ${owner} and ${file} export "${name}". Rename one.`);
          owners.set(name, file);
        }
        return `export { ${names.join(', ')} } from ${JSON.stringify(file)};`;
      });
      return { contents: lines.join('\n'), resolveDir: projectRoot };
    });
  },
};

/** @param {string} file */
function findDynamicImports(file) {
  const imports = readFileSync(file, 'utf8').matchAll(/\bimport\(\s*'(\.[^']+)'\s*,?\s*\)/g);
  return [...imports].map(([, path = '']) => resolve(dirname(file), path));
}

/** @param {string} file */
function findExports(file) {
  const declarations = readFileSync(file, 'utf8').matchAll(
    /^export (?:async )?(?:abstract )?(?:function\*?|class|const|let) (\w+)/gm,
  );
  return [...declarations].map(([, name = '']) => name);
}
