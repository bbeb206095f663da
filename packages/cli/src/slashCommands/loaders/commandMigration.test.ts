/*
 * Runs the migration of TOML commands on a real temporary folder and checks both the report and
 * the files left behind.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { detectTomlCommands, migrateTomlCommands } from './commandMigration.ts';

test('commands get a twin, and none that exists is touched', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'commands-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const files = {
    'ask.toml': 'description = "Asks"\nprompt = "Ask {{args}}"',
    'taken.toml': 'prompt = "new"',
    'taken.md': 'mine',
    'broken.toml': 'prompt =',
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
  const found = await detectTomlCommands(folder);
  // The three TOML files; `taken.md` is no candidate.
  expect(found).toHaveLength(3);
  const { converted, left } = await migrateTomlCommands(found);
  // `taken.toml` is left because its twin exists, and `broken.toml` because its conversion fails
  // before anything is written.
  expect([converted, left.length]).toEqual([[join(folder, 'ask.md')], 2]);
  expect(readFileSync(join(folder, 'ask.md'), 'utf8')).toBe(
    '---\ndescription: Asks\n---\n\nAsk {{args}}\n',
  );
  expect(readFileSync(join(folder, 'taken.md'), 'utf8')).toBe('mine');
  // Only the converted file was renamed, and no `broken.md` came about.
  expect(readdirSync(folder).toSorted()).toEqual([
    'ask.md',
    'ask.toml.bak',
    'broken.toml',
    'taken.md',
    'taken.toml',
  ]);
});
