/*
 * Checks how path rules are rewritten to absolute ones and which `ask` and `deny` rules reach a
 * session from settings outside its own folder. The table calls `anchorRule` alone; the second
 * test writes a project's settings file in a test home and reads it through `readOuterRules` and
 * `describeBrokenOuterSettings`. That test rewrites the same file twice, so its expectations
 * depend on their order.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { anchorRule, describeBrokenOuterSettings, readOuterRules } from './outerRules.ts';

const home = useTestHome();

test.each([
  ['Read(./keys/**)', 'Read(//a/b/keys/**)'],
  ['Edit(/src/**)', 'Edit(//a/b/src/**)'],
  ['Read(keys/**)', 'Read(//a/b/keys/**)'],
  ['Read(.env)', 'Read(//a/b/**/.env)'],
  ['Read(//etc/**)', 'Read(//etc/**)'],
  ['Read(~/.ssh)', 'Read(~/.ssh)'],
  ['Bash(rm ./x)', 'Bash(rm ./x)'],
  ['Read', 'Read'],
])('in a folder of the project, %s of its settings is %s', (rule, anchored) => {
  expect(anchorRule(rule, '/a/b')).toBe(anchored);
});

test('what the top of a trusted repository forbids holds in its folders and where it was added', () => {
  const folder = join(home.project, 'web/src');
  mkdirSync(folder, { recursive: true });
  mkdirSync(join(home.project, '.git'), { recursive: true });
  const permissions = { allow: ['Bash'], ask: ['Bash(git push *)'], deny: ['Read(/keys/**)'] };
  home.write('.tarn/settings.json', { permissions });
  const read = (enabled: boolean, from = folder, context = {}) =>
    readOuterRules(from, { security: { folderTrust: { enabled } }, context });
  const deny = [anchorRule('Read(/keys/**)', home.project)];
  expect(read(false)).toEqual({ ask: ['Bash(git push *)'], deny });
  expect(read(true)).toEqual({ ask: [], deny: [] });
  const added = { includeDirectories: [home.project] };
  // For an added folder only rules that anchoring changes count, so `Bash(git push *)` drops out
  // and the path rule stays.
  expect(read(false, home.home, added)).toEqual({ ask: [], deny });
  home.write('.tarn/settings.json', { permissions: { ask: 7, deny: ['Read($HOME/keys)'] } });
  // The number given for `ask` is dropped as a wrong kind. HOME already starts with a slash, so
  // one more makes the path absolute.
  expect(read(false)).toEqual({ ask: [], deny: [`Read(/${process.env['HOME']}/keys)`] });
  const describeBroken = (enabled: boolean) =>
    describeBrokenOuterSettings(folder, { security: { folderTrust: { enabled } } });
  expect(describeBroken(false)).toEqual([]);
  writeFileSync(join(home.project, '.tarn/settings.json'), '{ "permissions": { "deny": ["Bash" }');
  expect(describeBroken(false)).toEqual([expect.stringMatching(/settings\.json .*line 1/)]);
  // Of a project that nobody trusts, nothing is read.
  expect(describeBroken(true)).toEqual([]);
});
