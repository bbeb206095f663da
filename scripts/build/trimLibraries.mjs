import { readFileSync } from 'node:fs';
import { trims } from './trims.mjs';

/**
 * Bundles libraries without what the table of trims takes out of them.
 *
 * @type {import('esbuild').Plugin}
 */
export const trimLibraries = {
  name: 'trim-libraries',
  setup(build) {
    /** @type {Set<import('./trims.mjs').Trim>} */
    const fitting = new Set();

    for (const trim of trims) {
      const { imports, standIns = {} } = trim;
      if (!imports) continue;
      build.onResolve({ filter: imports }, ({ path, importer }) => {
        if (!concerns(trim, importer)) return undefined;
        fitting.add(trim);
        // What lies in this folder is no source whose changes are watched. An ending would tell its format.
        const name = path.replace(/\.\w+$/, '');
        const standIn = standIns[path] ?? `(${createRefusals})(${JSON.stringify(name)})`;
        return { path: `node_modules/${name}`, namespace, pluginData: standIn };
      });
    }
    build.onLoad({ filter: /./, namespace }, ({ pluginData: standIn }) => ({
      contents: `module.exports = ${standIn}`,
    }));

    const changing = trims.filter(({ changes }) => changes);
    const names = changing.map(({ library }) => library.replace('/', '[\\\\/]'));
    const filter = new RegExp(`[\\\\/]node_modules[\\\\/](?:${names.join('|')})[\\\\/]`);
    build.onLoad({ filter }, ({ path }) => {
      const rows = changing.filter(trim => concerns(trim, path));
      if (rows.length === 0) return undefined;
      let contents = readFileSync(path, 'utf8');
      const helpers = new Set();
      for (const trim of rows) {
        const before = contents;
        for (const [old, replacement] of trim.changes ?? []) {
          contents = contents.replaceAll(old, replacement);
        }
        if (contents === before) continue;
        fitting.add(trim);
        for (const helper of trim.helpers ?? []) helpers.add(`\n${helper}`);
      }
      return { contents: contents + [...helpers].join('') };
    });

    build.onEnd(({ metafile }) => {
      // Other programs than `tarn` hold some of the libraries only.
      if (!metafile?.inputs['packages/cli/src/cli.ts']) return undefined;
      const errors = trims
        .filter(trim => !fitting.has(trim))
        .map(({ library, what }) => ({
          text: `${library} has changed: the row "${what}" of scripts/build/trims.mjs fits nothing in it.`,
        }));
      return { errors };
    });
  },
};

const namespace = 'stand-in';

/**
 * @param {import('./trims.mjs').Trim} trim
 * @param {string} path
 */
function concerns({ library, files }, path) {
  const [, inner = ''] = path.replaceAll('\\', '/').split(`/node_modules/${library}/`);
  return inner !== '' && files.test(inner);
}

/** Whoever needs such a part after all should learn where it went. Objects of its classes are harmless. */
function createRefusals(/** @type {string} */ path) {
  function leftOut() {
    if (new.target) return refusals;
    throw new Error(`A part of ${path} is left out by scripts/build/trims.mjs.`);
  }
  /** @type {object} */
  const refusals = new Proxy(leftOut, {
    get: () => leftOut,
    // An import of all names makes an object that inherits from what the module does.
    getPrototypeOf: () => refusals,
  });
  return refusals;
}
