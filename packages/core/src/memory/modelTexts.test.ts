/*
 * Runs the loading of context files, rules and output styles against real files in a test home.
 * Each test writes files, builds a Config for the project folder and looks at the returned text
 * and at the warnings gathered on that Config. Several tests load twice on the same Config,
 * because the first load leaves state behind that changes what the second one reports. Tests about
 * files that are kept out also load one that is let in, so that an empty result cannot pass for
 * success.
 */
import { symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { Config } from '../config/config.ts';
import { PermissionManager } from '../permissions/permissionManager.ts';
import { loadOutputStyle, loadUserMemory } from './modelTexts.ts';

const home = useTestHome();

test('a session reads its own context files, rules and style', async () => {
  home.write('NOTES.md', 'project notes');
  // The paths entry ties this rule to matching files, so it causes no notice of its own below and
  // its text comes only after such a file is noted.
  home.write('.tarn/rules/r.md', '---\npaths: "*.ts"\n---\nrule text');
  home.write('.tarn/output-styles/calm.md', 'Be calm.');
  const notices: unknown[] = [];
  const config = new Config({
    targetDir: home.project,
    contextFileNames: ['NOTES.md'],
    outputStyleName: 'Calm',
  });
  Object.assign(config, {
    hookSystem: {
      hasHooksForEvent: () => true,
      // Keeps the memory type and the load reason, and drops the file path before them and the
      // origin after them.
      fireInstructionsLoadedEvent: async (...notice: unknown[]) => notices.push(notice.slice(1, 3)),
    },
  });
  expect(await loadUserMemory(config)).toContain('project notes');
  await loadUserMemory(config);
  expect(notices).toEqual([
    ['project', 'session_start'],
    ['project', 'refresh'],
  ]);
  // The file has to be noted first: x.ts matches "*.ts", which puts the rule text into the next
  // reminder.
  config.getConditionalRules()?.noteFile('x.ts');
  expect(config.getConditionalRules()?.takeReminder()).toContain('rule text');
  expect(await loadOutputStyle(config)).toMatchObject({ name: 'calm', source: 'project' });

  // The name is read anew at each call, so changing the field is enough.
  config.outputStyleName = 'gone';
  expect(await loadOutputStyle(config)).toBeUndefined();
  expect(config.getWarnings()).toEqual([expect.stringContaining('"gone"')]);
});

test('who looks for a fault gets no context files', async () => {
  home.write('TARN.md', 'project notes');
  const load = (safeMode: boolean) =>
    loadUserMemory(new Config({ targetDir: home.project, safeMode }));
  expect(await load(false)).toContain('project notes');
  expect(await load(true)).not.toContain('project notes');
});

test('a context file that is too long is named', async () => {
  // This one file is over the limit by itself, so nothing is left to return.
  home.write('TARN.md', 'x'.repeat(1_100_000));
  const config = new Config({ targetDir: home.project });
  expect(await loadUserMemory(config)).toBe('');
  expect(config.getWarnings()).toEqual([expect.stringContaining('TARN.md is left out')]);
});

test('what may not be read is not imported either', async () => {
  home.write('TARN.md', 'project notes @secret.txt @private.txt');
  home.write('private.txt', 'SECRET');
  home.write('secret.txt', 'SECRET');
  const config = new Config({
    targetDir: home.project,
    permissionsDeny: ['Read(secret.txt)'],
    permissionsAsk: ['Read(private.txt)'],
  });
  config.permissionManager = new PermissionManager(config);
  // The second round meets the same refusals, yet the list below still holds one warning for each
  // file.
  for (const _ of [1, 2])
    expect(await loadUserMemory(config)).toContain('project notes @secret.txt @private.txt');
  expect(config.getWarnings()).toEqual([
    expect.stringContaining('"Read(secret.txt)" forbids'),
    expect.stringContaining('"Read(private.txt)" lets no one read it without'),
  ]);

  home.write('.tarn/rules/own.md', 'own rule');
  // The target is relative to the folder of the link, so it leads to secret.txt in the project,
  // which the deny rule names.
  symlinkSync('../../secret.txt', join(home.project, '.tarn/rules/linked.md'));
  const text = await loadUserMemory(config);
  expect(text).toContain('own rule');
  expect(text).not.toContain('SECRET');

  home.write('.tarn/output-styles/own.md', 'own style');
  symlinkSync('../../secret.txt', join(home.project, '.tarn/output-styles/linked.md'));
  config.outputStyleName = 'own';
  expect(await loadOutputStyle(config)).toMatchObject({ prompt: 'own style' });
  config.outputStyleName = 'linked';
  expect(await loadOutputStyle(config)).toBeUndefined();
});

test("the names that a project chooses show nothing of the user's settings", async () => {
  home.write(home.userFile, { env: { SOME_KEY: 'SECRET' } });
  home.write(join(dirname(home.userFile), 'NOTES.md'), 'user notes');
  // Both names are looked for in the user's folder as well. Finding the user notes proves that the
  // folder was searched.
  const contextFileNames = ['settings.json', 'NOTES.md'];
  const text = await loadUserMemory(new Config({ targetDir: home.project, contextFileNames }));
  expect(text).toContain('user notes');
  expect(text).not.toContain('SECRET');
});
