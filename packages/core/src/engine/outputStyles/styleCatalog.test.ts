/*
 * Feeds small texts straight to the style file parser, then lets the catalog loader read real
 * files and links in a test home. Two tables cover the parser: one lists texts with the fields
 * they must yield, the other lists texts with the reason for refusing them. The last test fills
 * the user's and the project's style folders first and compares what the catalog returns for
 * different roots and states of trust.
 */
import { linkSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { loadOutputStyleCatalog } from './styleCatalog.ts';
import { parseOutputStyleFile } from './styleFile.ts';

const home = useTestHome();

// Each row names just the fields it checks. A block between rules counts as a header when its keys
// are known; with `surprise: 1` or prose, the whole text becomes the prompt. In the last row the
// flag is true without being given, because the built-in style `terse` lends it.
test.each([
  ['# **Big** `text`\nmore', { name: 'file', description: 'Big text' }],
  ['```\ncode\n```\n1) one', { description: 'one' }],
  [
    '---\nname: " N "\ndescription: "a\\nb"\nauthor: me\n---\nbody',
    { name: 'N', description: 'a b' },
  ],
  ['---\n# nothing yet\n\n---\nbody', { name: 'file', prompt: 'body' }],
  ['---\nname: N\nsurprise: 1\n---\nbody', { name: 'file', prompt: /^---\nname: N/ }],
  ['---\nSome prose.\n---\nbody', { name: 'file', prompt: /^---\nSome prose/ }],
  ['---\nkeep-coding-instructions: " TRUE "\n---\nbody', { keepCodingInstructions: true }],
  ['---\nkeep-coding-instructions: yes\n---\nbody', { keepCodingInstructions: false }],
  ['---\nkeep-coding-instructions: 1\n---\nbody', { keepCodingInstructions: false }],
  ['---\nname: terse\n---\nbody', { name: 'terse', keepCodingInstructions: true }],
])('%j', (text, expected) => {
  // Gives the fallback name: `/styles/file.MD` becomes `file`, since the ending is cut in upper
  // case too.
  const style = parseOutputStyleFile(text, '/styles/file.MD', 'user');
  for (const [key, value] of Object.entries(expected)) {
    const actual = Reflect.get(style, key);
    if (value instanceof RegExp) expect(actual).toMatch(value);
    else expect(actual).toBe(value);
  }
});

test.each([
  ['---\nname: " "\n---\nbody', 'the style name is empty'],
  [`---\nname: ${'x'.repeat(65)}\n---\nbody`, 'longer than 64'],
  ['---\nname: a\u200bb\n---\nbody', 'control characters'],
  ['---\nname: DeFault\n---\nbody', '"default" is reserved'],
  ['---\nname: x\n---\n<!-- later -->', 'no prompt body'],
])('%j is refused', (text, reason) => {
  expect(() => parseOutputStyleFile(text, 'file.md', 'user')).toThrow(reason);
});

test('the project wins over the user, and both over the built-in styles', async () => {
  const userFolder = join(home.home, '.tarn', 'output-styles');
  home.write(join(userFolder, 'terse.md'), 'my terse');
  home.write(join(userFolder, 'both.md'), 'of the user');
  // 70,000 bytes exceed the limit of 65,536, so this file must be missing from the lists below.
  home.write(join(userFolder, 'huge.md'), 'x'.repeat(70_000));
  // Lies beside the project. A link to it from the user's folder is accepted, one from the
  // project's folder is not.
  home.write('../outside.md', 'outside');
  symlinkSync(join(home.project, '../outside.md'), join(userFolder, 'outside.md'));
  home.write(join(home.home, '.tarn', 'kept.md'), 'kept elsewhere');
  symlinkSync('../kept.md', join(userFolder, 'kept.md'));
  // Differs from the user's `both` in case alone, which still makes it the same name.
  home.write('.tarn/output-styles/Both.md', 'of the project');
  home.write('other.md', 'other');
  home.write('lib/shared.md', 'shared');
  symlinkSync('../../lib/shared.md', join(home.project, '.tarn/output-styles/shared.md'));
  symlinkSync('../../../outside.md', join(home.project, '.tarn/output-styles/trap.md'));
  // The target is inside the project, yet the file is refused: its link count is 2, and that
  // doesn't tell where the other name lies.
  linkSync(join(home.project, 'other.md'), join(home.project, '.tarn/output-styles/hard.md'));

  const list = async (projectRoot?: string) =>
    (await loadOutputStyleCatalog({ projectRoot })).map(style => `${style.source} ${style.name}`);
  // The order is built-in, user, project, whoever wins. The built-in `terse` and the user's `both`
  // are gone because a style of the same name beat them.
  expect(await list(home.project)).toEqual([
    'built-in default',
    'user kept',
    'user outside',
    'user terse',
    'project Both',
    'project shared',
  ]);
  // With the home folder as project, both style folders are the same one. It is read once, as the
  // user's.
  expect(await list(home.home)).toEqual(await list());

  // A fresh clone adds its own styles, and replaces none.
  const asked = { projectRoot: home.project, isUndecided: true };
  const styles = await loadOutputStyleCatalog(asked);
  expect(styles.find(({ name }) => name.toLowerCase() === 'both')?.source).toBe('user');
  expect(styles.find(({ name }) => name === 'shared')?.source).toBe('project');
});
