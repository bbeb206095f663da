/*
 * Checks how a rule file is split into header and content, and which files of a folder are loaded,
 * using real files and a link in a test home.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { loadRulesFromDir, parseRuleFile } from './rules.ts';

const home = useTestHome();

// Empty globs leave paths out, so such a rule always counts; a header with broken YAML is dropped,
// but the text is kept.
test.each([
  ['---\npaths: src/**\ndescription: 5\n---\ntext', { paths: ['src/**'], description: '5' }],
  ['---\r\npaths:\r\n  - a\r\n  - ""\r\n---\r\ntext', { paths: ['a'] }],
  ['---\npaths: []\n---\ntext', {}],
  ['---\npaths: [""]\n---\ntext', {}],
  ['---\npaths: "a\n---\ntext', {}],
  ['text<!-- note -->', {}],
])('%j', (text, header) => {
  expect(parseRuleFile(text, 'f')).toEqual({ filePath: 'f', content: 'text', ...header });
});

test('a rule without content is none', () => {
  expect(parseRuleFile('---\npaths: a\n---\n<!-- later -->\n', 'f')).toBeUndefined();
});

test('rules are found in folders, in the order of their paths', async () => {
  for (const name of ['b.md', 'B.md', 'a/z.md', 'c.MD', '.hidden/x.md', 'a/old.md']) {
    home.write(`rules/${name}`, name);
  }
  const folder = join(home.project, 'rules');
  const rules = await loadRulesFromDir(folder, ['**/.hidden/**', '**/old.md']);
  // Capitals sort before small letters, and c.MD is missing because the ending must be in small
  // letters.
  expect(rules.map(rule => rule.content)).toEqual(['B.md', 'a/z.md', 'b.md']);
  expect(await loadRulesFromDir(join(folder, 'missing'), [])).toEqual([]);

  home.write('../elsewhere/alien.md', 'alien');
  symlinkSync(join(home.project, '../elsewhere/alien.md'), join(folder, 'd.md'));
  const count = async (boundary?: string) =>
    (await loadRulesFromDir(folder, [], boundary ? { boundary } : {})).length;
  // Without excludes the hidden and old files count too: six with the link, five when the boundary
  // keeps it out.
  expect([await count(), await count(home.project)]).toEqual([6, 5]);
});
