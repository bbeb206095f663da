import { build } from 'esbuild';
import { toolkits } from './entryPoints.mjs';

/**
 * Makes one file of the second interface's toolkit. It waits for modules while it loads, which the
 * program's own files can't, and draws with the React of the program: see `loadToolkit.ts`.
 *
 * @param {import('esbuild').BuildOptions & { outdir: string, define: Record<string, string> }} options
 * @returns {Promise<import('esbuild').BuildResult<{ write: false, metafile: true }>>}
 */
export function bundleToolkit(options) {
  return build({
    ...options,
    write: false,
    metafile: true,
    entryPoints: toolkits,
    external: [],
    // Tools of its makers, which would be looked for.
    define: { ...options.define, 'process.env.DEV': '"false"' },
    minify: true,
    keepNames: true,
    outExtension: { '.js': '.mjs' },
    plugins: [useSharedReact],
  });
}

const namespace = 'shared-react';

/** @type {import('esbuild').Plugin} */
const useSharedReact = {
  name: namespace,
  setup(build) {
    build.onResolve({ filter: /^react(?:\/jsx-runtime)?$/ }, ({ path }) => ({
      path: `node_modules/${path}`,
      namespace,
      pluginData: path,
    }));
    build.onLoad({ filter: /./, namespace }, ({ pluginData: path }) => ({
      contents: `module.exports = globalThis[Symbol.for('tarn.react')][${JSON.stringify(path)}];`,
    }));
  },
};
