/*
 * Loads whole sets of context files from disk and checks what reaches the model, in which order
 * and how often. The tests lay out files in a temporary home and call one helper, which fills in a
 * trusted project and the single name TARN.md. Each load has a reader of its own, so a second load
 * in a test starts with nothing marked as read. Some tests pass the result on, to the parser of
 * the framed text or to the rules that wait for a matching file.
 */
import { chownSync, mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { FileDiscoveryService } from '../../files/fileDiscoveryService.ts';
import { rememberUsedKeys } from '../../secrets/usedKeys.ts';
import { ConditionalRules } from './conditionalRules.ts';
import { DEFAULT_CONTEXT_FILENAMES } from './contextFileNames.ts';
import {
  type ContextLoadOptions,
  type HierarchicalMemory,
  loadServerHierarchicalMemory,
} from './contextLoader.ts';
import { parseMemoryFiles } from './usageRows.ts';

const home = useTestHome();

interface LoadArguments extends ContextLoadOptions {
  folder?: string;
  extraFolders?: string[];
  extensionFiles?: string[];
  trusted?: boolean;
  format?: 'tree' | 'flat';
}

function load({
  folder,
  trusted = true,
  ...given
}: LoadArguments = {}): Promise<HierarchicalMemory> {
  // `format` may stay undefined, so that the loader's own default applies. An empty `folder` is
  // passed on as it is, because it stands for no project.
  const { extraFolders = [], extensionFiles = [], format, ...options } = given;
  return loadServerHierarchicalMemory(
    folder ?? home.project,
    extraFolders,
    new FileDiscoveryService(home.project),
    extensionFiles,
    trusted,
    format,
    [],
    { fileNames: ['TARN.md'], ...options },
  );
}

function count(text: string, part: string): number {
  return text.split(part).length - 1;
}

// Imports are read by the `ContextReader` and rules by `loadRules`, so the key has to be hidden on
// both ways.
test('a key that is in use stays out, whichever file it comes from', async () => {
  const key = 'Zq7rT9xKp2Lm5Nv8Wd4';
  rememberUsedKeys(key);
  home.write('.env', `KEY=${key}`);
  home.write('TARN.md', 'The settings: @.env');
  home.write('.tarn/rules/a.md', `Rule ${key}`);
  const { content } = await load();
  expect(content).toMatch(/KEY=\[redacted\](?:.|\n)*Rule \[redacted\]/);
  expect(content).not.toContain(key);
});

test('imports stand in their places once, and nothing comes from outside', async () => {
  home.write('../secret.md', 'SECRET');
  home.write(join(home.home, '.tarn', 'settings.json'), 'SECRET');
  // The link itself lies in the project. It is refused because the reader compares the real path
  // with the project's tree.
  symlinkSync(join(home.project, '../secret.md'), join(home.project, 'linked.md'));
  home.write('docs/a.md', 'text of a, see @c.md.');
  home.write('docs/b.md', 'text of b');
  home.write('docs/c.md', 'text of c, back to @../TARN.md');
  home.write(
    'TARN.md',
    [
      'First @docs/a.md here, @docs/a.md again.',
      'Not `@docs/b.md`, not <!-- @docs/b.md --> and not me@docs/b.md',
      '```\n@docs/b.md\n```',
      '- item\n  - `x @docs/b.md`',
      '@linked.md @../secret.md @../home/.tarn/settings.json @missing.md',
    ].join('\n\n'),
  );
  const { content } = await load();
  expect(content).toContain(
    'First text of a, see text of c, back to @../TARN.md. here, @docs/a.md',
  );
  expect(content).not.toContain('text of b');
  expect(content).not.toContain('SECRET');
  // A reference that is refused or names no file is left standing as it was written.
  expect(content).toContain('@linked.md @../secret.md @../home/.tarn/settings.json @missing.md');

  // In the flat format the imported files follow the one that names them, each in a frame of its
  // own, so the parser finds three rows.
  const flat = await load({ format: 'flat' });
  expect(parseMemoryFiles(flat.content, home.project).map(row => row.path)).toEqual([
    'TARN.md',
    join('docs', 'a.md'),
    join('docs', 'c.md'),
  ]);
});

// Only an administrator can give a folder away.
test.skipIf(process.getuid?.() !== 0)('a repository of another user instructs nobody', async () => {
  // The loaded folder lies one level inside the repository, whose `.git` is in `shared`, so the
  // first load also reads the TARN.md above it.
  const above = join(home.project, 'shared');
  const folder = join(above, 'notes');
  home.write('shared/TARN.md', 'of another user');
  home.write('shared/notes/TARN.md', 'of the project');
  mkdirSync(join(above, '.git'));
  expect((await load({ folder })).content).toContain('of another user');
  chownSync(join(above, '.git'), 12_345, 12_345);
  const { content } = await load({ folder });
  expect(content).toContain('of the project');
  // A folder and a repository of the same user belong together, whoever runs the program.
  chownSync(folder, 12_345, 12_345);
  expect((await load({ folder })).content).toContain('of another user');
});

test('the nearest instructions come last, each file once', async () => {
  home.write(join(home.home, '.tarn', 'TARN.md'), 'of the user');
  home.write(join(home.home, '.tarn', 'rules', 'global.md'), 'global rule');
  home.write('../extension/TARN.md', 'of an extension');
  home.write('../extra/TARN.md', 'of an extra folder');
  home.write('TARN.md', 'of the project');
  home.write('packages/a/TARN.md', 'of the package');
  home.write('.tarn/TARN.local.md', 'local');
  home.write('.tarn/rules/project.md', 'project rule');
  // A second path to the same file. It is dropped by its real path, so "of the project" comes
  // once.
  symlinkSync(join(home.project, 'TARN.md'), join(home.project, 'packages', 'TARN.md'));
  const notices: string[] = [];
  const setting: LoadArguments = {
    folder: join(home.project, 'packages/a'),
    extraFolders: [join(home.project, '../extra')],
    extensionFiles: [join(home.project, '../extension/TARN.md')],
    onInstructionsLoaded: notice => notices.push(`${notice.memoryType} ${notice.loadReason}`),
  };
  // The order the loader promises: user, extension, project from the root down, folders outside of
  // it, the local file, and then the rules, global before project.
  const all = [
    'of the user',
    'of an extension',
    'of the project',
    'of the package',
    'of an extra folder',
    'local',
    'global rule',
    'project rule',
  ];
  const { content } = await load(setting);
  // Drops blank lines and the frames, which start with `---`, so that only the texts of the files
  // are left.
  const bodies = content.split('\n').filter(line => line && !line.startsWith('---'));
  expect(bodies).toEqual(all);
  // Six notices for eight texts, since the two rules do not pass through the reader that sends
  // them. The extra folder counts as `project` although it lies outside.
  expect(notices).toEqual(
    ['user', 'extension', 'project', 'project', 'project', 'local'].map(
      it => `${it} session_start`,
    ),
  );

  // Without trust, all that comes from the project or the extra folder is gone, its rules
  // included.
  const untrusted = await load({ ...setting, trusted: false });
  expect(all.filter(text => untrusted.content.includes(text))).toEqual([
    'of the user',
    'of an extension',
    'global rule',
  ]);
  const withoutProject = await load({ folder: '' });
  expect(withoutProject.content).not.toContain('project');
});

test('endless and huge imports come to an end', async () => {
  for (let index = 0; index < 8; index++) {
    home.write(`l${index}.md`, `level ${index} @l${index + 1}.md`);
  }
  home.write('huge.md', 'x'.repeat(2_000_000));
  home.write('TARN.md', '@l0.md @huge.md');
  const { content } = await load();
  // TARN.md brings in l0 to l4, five levels, and the reference to l5 remains text.
  expect(content).toContain('level 4 @l5.md');
  // The 2,000,000 bytes are more than the 1,048,576 that one load may read, so this file is left
  // out whole, not cut short.
  expect(content).toContain('@huge.md');
  expect(content.length).toBeLessThan(1_000);
});

test('a rule for some files is told once, after the first of them was used', async () => {
  home.write('.tarn/rules/source.md', '---\npaths: src/**\n---\nsource rule');
  home.write('.tarn/rules/tests.md', '---\npaths: ["**/*.test.ts"]\n---\ntest rule');
  const memory = await load();
  // Both rules have `paths`, so neither is part of the standing text. They are handed over in
  // `conditionalRules`.
  expect(memory.content).toBe('');
  const rules = new ConditionalRules();
  rules.setRules(memory.conditionalRules, memory.projectRoot);

  rules.noteFile('docs/x.md');
  // The path ends in src/x.ts but lies beside the project, and the globs begin at the project's
  // root.
  rules.noteFile(join(home.project, '../src/x.ts'));
  expect(rules.takeReminder()).toBeUndefined();
  rules.noteFile('src/x.ts');
  // Relative and absolute paths both count. Two matches of one rule still give one reminder.
  rules.noteFile(join(home.project, 'src/y.ts'));
  const reminder = rules.takeReminder() ?? '';
  expect(count(reminder, 'source rule')).toBe(1);
  expect(reminder).toContain('--- Rule from: .tarn/rules/source.md ---');
  expect(reminder).not.toContain('test rule');

  // Setting the same rules again, as after a reload, does not make them new. Only
  // `forgetDelivered` lets a rule be told a second time.
  rules.setRules(memory.conditionalRules, memory.projectRoot);
  rules.noteFile('src/x.ts');
  expect(rules.takeReminder()).toBeUndefined();
  rules.forgetDelivered();
  rules.noteFile('src/x.ts');
  expect(rules.takeReminder()).toBe(reminder);
});

test('instructions for all agents count where a folder has none for this one', async () => {
  home.write('TARN.md', 'ROOT-OWN');
  home.write('AGENTS.md', 'ROOT-ALL');
  home.write('sub/AGENTS.md', 'SUB-ALL');
  const folder = join(home.project, 'sub');
  const unchosen = await load({ folder, fileNames: DEFAULT_CONTEXT_FILENAMES });
  expect(unchosen.content).toMatch(/ROOT-OWN[\s\S]*SUB-ALL/);
  expect(unchosen.content).not.toContain('ROOT-ALL');
  // The copy has the same names but is another array, and that alone changes the result: the
  // default list itself takes AGENTS.md only where a folder has no TARN.md, while any other list
  // is read in full.
  const chosen = await load({ folder, fileNames: [...DEFAULT_CONTEXT_FILENAMES] });
  expect(chosen.content).toContain('ROOT-ALL');
});
