/*
 * Walks one script through the answers of `getOwnCommand`: its quoted path, then the bare name
 * inside a sandbox, then the bare name once an executable exists.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { getOwnCommand } from './ownCommand.ts';

test('the program is named as it can be started', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarn-command-'));
  // Searching only this empty folder keeps a `tarn` installed on the machine out of the result.
  const env = { PATH: folder };
  expect(getOwnCommand('/opt/my tools/index.js', env)).toBe("node '/opt/my tools/index.js'");
  expect(getOwnCommand('/opt/index.js', { ...env, SANDBOX: 'node-22-1' })).toBe('tarn');
  writeFileSync(join(folder, 'tarn'), '');
  chmodSync(join(folder, 'tarn'), 0o755);
  expect(getOwnCommand('/opt/index.js', env)).toBe('tarn');
  rmSync(folder, { recursive: true });
});
