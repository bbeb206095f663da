/*
 * Bundles a small program that loads two libraries with `await import`, then runs the result in a
 * Node.js process of its own, so the plugin is judged by what the bundle prints.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, onTestFinished, test } from 'vitest';
import { bundleOptions } from './bundle.mjs';
import { commonJsNames } from './commonJsNames.mjs';

test('a library that is loaded later keeps its names in the bundle', async () => {
  const outdir = mkdtempSync(join(tmpdir(), 'tarn-names-'));
  onTestFinished(() => rmSync(outdir, { recursive: true, force: true }));
  const program = `
    const { Agent, default: undici } = await import('undici');
    const { parse } = await import('jsonc-parser');
    console.log(typeof Agent, Agent === undici.Agent, typeof parse);`;
  // esbuild names the output of a `stdin` entry `stdin`, and `outExtension` adds `.mjs`: that is
  // the file run below.
  await build({
    ...bundleOptions(),
    stdin: { contents: program, resolveDir: 'packages/core/src', sourcefile: 'program.ts' },
    plugins: [commonJsNames],
    splitting: true,
    outdir,
    outExtension: { '.js': '.mjs' },
    write: true,
  });
  const output = execFileSync(process.execPath, [join(outdir, 'stdin.mjs')], { encoding: 'utf8' });
  // The `true` shows that the name and the default export share one class.
  expect(output).toBe('function true function\n');
});
