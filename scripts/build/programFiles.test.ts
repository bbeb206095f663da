/*
 * Bundles a tiny program in memory, turns the output into program files, writes them beside a
 * starter that contains the chunk loader, and runs that in a separate Node.js process. The whole
 * printed text is compared, so the order in which chunks run counts, too. Then the folder is
 * renamed and run again without a new build.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type BuildOptions, build } from 'esbuild';
import { expect, onTestFinished, test } from 'vitest';
import { bundleOptions } from './bundle.mjs';
import { makeProgramFiles } from './programFiles.mjs';

test('program files do what their sources say, also after a move', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarn-files-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const first = join(folder, 'first');
  // The source name is among the starting ones, so the entry goes into the file `cli`; its output
  // is called `stdin`, hence `#cli/stdin` below.
  const compile = (contents: string, options: Omit<BuildOptions, 'write' | 'metafile'>) =>
    build({
      ...bundleOptions(),
      stdin: { contents, resolveDir: '.', sourcefile: 'packages/cli/src/cli.ts' },
      banner: {},
      ...options,
      write: false,
      metafile: true,
    });
  const source = (name: string, text: string) => {
    const path = join(folder, name);
    writeFileSync(path, text);
    return JSON.stringify(path);
  };
  // Two modules import this one, so splitting gives it a chunk of its own: what one adds to
  // `count`, the other must see.
  const shared = source(
    'shared.ts',
    `console.log('shared runs'); export let count = 0; export const add = () => void count++;`,
  );
  const [adding, counting] = [
    source('adding.ts', `import { add } from ${shared}; export const addOne = () => add();`),
    source('counting.ts', `import { count } from ${shared}; export const getCount = () => count;`),
  ];
  // The joined name can't be resolved while bundling, so Node.js looks for the library at run
  // time. Read as Latin-1, `。` would start with E3, which is `ã`, and the second pattern would
  // print true.
  const program = await compile(
    `export async function run() {
      const { folder } = await import(['own', 'library'].join('-'));
      console.log(/^[。▁]$/.test('▁'), /[。▁]/.test('ã'), 'import("a") import(name)', folder);
      const { addOne } = await import(${adding});
      const { getCount } = await import(${counting});
      console.log('loaded');
      addOne();
      addOne();
      console.log(getCount());
    }`,
    { splitting: true, outdir: join(first, 'dist') },
  );
  const start = await compile(
    `import { loadChunk } from './scripts/build/chunkLoader.ts';
    loadChunk('#cli/stdin').run();`,
    { format: 'cjs', outfile: join(first, 'index.js'), define: { 'import.meta.url': 'scriptUrl' } },
  );
  // Computed at each run, so the address follows the script when its folder moves.
  const head = "const scriptUrl = require('node:url').pathToFileURL(__filename).href;\n";
  const files = [
    ...(await makeProgramFiles(program)),
    ...start.outputFiles.map(({ path, text }) => ({ path, contents: head + text })),
    {
      path: join(first, 'node_modules', 'own-library', 'index.js'),
      contents:
        "exports.folder = require('node:path').basename(require('node:path').join(__dirname, '../..'));",
    },
  ];
  for (const { path, contents } of files) {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, contents);
  }

  const run = (name: string) =>
    execFileSync(process.execPath, [join(folder, name, 'index.js')], { encoding: 'utf8' });
  // What others import runs when something of it is used.
  const rest = 'loaded\nshared runs\n2\n';
  expect(run('first')).toBe(`true false import("a") import(name) first\n${rest}`);
  // A space and a letter beyond ASCII are percent-encoded in file URLs, so paths and URLs can't be
  // mixed up unnoticed.
  renameSync(first, join(folder, 'second é'));
  expect(run('second é')).toBe(`true false import("a") import(name) second é\n${rest}`);
});
