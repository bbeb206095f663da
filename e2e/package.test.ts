import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { installPackedProgram } from './support/packedProgram.ts';

test('the packed program needs nothing from this workspace', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarn-package-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const tarn = installPackedProgram(folder);

  const { version } = JSON.parse(readFileSync('packages/cli/package.json', 'utf8'));
  const run = (option: string) => execFileSync(tarn, [option], { cwd: folder, encoding: 'utf8' });
  expect(run('--version')).toBe(`${version}\n`);
  expect(run('--help')).toContain('--version');
});
