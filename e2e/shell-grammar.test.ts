/*
 * Installs the packed program into a temporary folder and runs a bundled probe from its `dist`,
 * which has to print `read-only`.
 */
import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { bundleScript } from '../scripts/build/bundle.mjs';
import { installPackedProgram } from './support/packedProgram.ts';

// A missing file would silently leave the weaker classifier for every command.
test('the packed program brings the grammar of the shell', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarn-grammar-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  // The path is resolved first, since the folder of a link would not be that of the package.
  const program = realpathSync(installPackedProgram(folder));
  const script = join(dirname(program), 'dist', 'shellGrammar.mjs');
  // Placed inside the package, so that relative lookups start there and not in the repository.
  copyFileSync(await bundleScript('e2e/support/shellGrammar.ts'), script);
  expect(execFileSync(process.execPath, [script], { encoding: 'utf8' })).toBe('read-only');
});
