import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { bundleScript } from './bundle.mjs';
import { webShell, webShellBoot } from './entryPoints.mjs';
import { projectRoot } from './freshness.mjs';

const sources = 'packages/cli/src/webShell';
const indexFile = `${sources}/index.html`;
const coloursFile = 'packages/cli/src/richText/colours.ts';

/**
 * Builds the page of the daemon: an index with all that has to be there at the first moment, and
 * modules that are named after what is in them, so that browsers keep them for good.
 *
 * @param {import('esbuild').BuildOptions & { outdir: string }} options those of all scripts for browsers
 */
export async function buildWebShell(options) {
  const folder = join(options.outdir, 'dist', 'webShell');
  /** @type {import('esbuild').BuildOptions & { write: false, metafile: true }} */
  const common = { ...options, external: [], write: false, metafile: true };
  const [modules, boot, style] = await Promise.all([
    build({
      ...common,
      entryPoints: webShell,
      outdir: join(folder, 'assets'),
      entryNames: '[name]-[hash]',
      chunkNames: '[name]-[hash]',
      // Threads of the browser load them by their address.
      assetNames: '[name]-[hash]',
      loader: { '.worklet.js': 'file' },
      splitting: true,
      plugins: [pageTexts],
    }),
    build({ ...common, entryPoints: webShellBoot, outdir: folder, format: 'iife' }),
    build({ ...common, entryPoints: [`${sources}/style/page.css`], outdir: folder }),
  ]);
  const colours = await import(pathToFileURL(await bundleScript(coloursFile)).href);
  const { LIGHT, DARK, CODE_STYLE } = colours;
  const rules = `:root{${LIGHT}}@media (prefers-color-scheme:dark){:root{${DARK}}}${CODE_STYLE}`;
  const [first, ...others] = listStartFiles(modules.metafile);
  const template = readFileSync(join(projectRoot, indexFile), 'utf8');
  const index = template
    .replace('/* style */', () => (rules + style.outputFiles[0]?.text).replaceAll('\n', ''))
    .replace('/* boot */', () => (boot.outputFiles[0]?.text ?? '').trim())
    .replace('<!-- scripts -->', () =>
      [
        `<script type="module" src="/assets/${first}"></script>`,
        ...others.map(name => `<link rel="modulepreload" href="/assets/${name}">`),
      ].join('\n'),
    );
  return {
    outputFiles: [
      ...modules.outputFiles,
      { path: join(folder, 'index.html'), contents: Buffer.from(index) },
    ],
    metafiles: [modules.metafile, boot.metafile, style.metafile],
    files: [indexFile, coloursFile, 'scripts/build/webShell.mjs', 'scripts/checks/pageTexts.ts'],
  };
}

/**
 * The main module and what it can't begin without. Named at once, they are fetched side by side.
 *
 * @param {import('esbuild').Metafile} metafile
 */
function listStartFiles({ outputs }) {
  const [source] = Object.values(webShell);
  const main = Object.keys(outputs).find(path => outputs[path]?.entryPoint === source);
  const found = new Set(main ? [main] : []);
  for (const path of found) {
    for (const { kind, path: next } of outputs[path]?.imports ?? []) {
      if (kind === 'import-statement') found.add(next);
    }
  }
  return [...found].map(path => basename(path));
}

/**
 * The tables of the languages hold the texts of all front ends. The page gets its own alone.
 *
 * @type {import('esbuild').Plugin}
 */
const pageTexts = {
  name: 'pageTexts',
  setup({ onLoad }) {
    /** @type {Promise<string[]> | undefined} */
    let keys;
    onLoad({ filter: /[\\/]i18n[\\/]locales[\\/][\w-]+\.ts$/ }, async ({ path }) => {
      keys ??= listPageTexts();
      const table = (await import(pathToFileURL(await bundleScript(path)).href)).default;
      const own = (await keys).flatMap(key => (table[key] ? [[key, table[key]]] : []));
      return { contents: JSON.stringify(Object.fromEntries(own)), loader: 'json' };
    });
  },
};

async function listPageTexts() {
  const script = await bundleScript('scripts/checks/pageTexts.ts');
  return (await import(pathToFileURL(script).href)).listPageTexts();
}
