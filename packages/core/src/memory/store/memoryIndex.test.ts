/*
 * Checks that the index, the prompt and the status follow the memories that really lie on disk.
 * The tests with files write them through the `memory` helper, then rebuild, load or scan, and
 * compare what comes out. The last ones call the text and grouping functions directly, without a
 * file. Limits on lines and characters are tried right at their edges.
 */
import { mkdirSync, readdirSync, rmSync, symlinkSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { assembleIndex, encodeIndexPathTarget, sanitizeIndexField } from './indexText.ts';
import { groupTeamDocsByDescription, rebuildManagedAutoMemoryIndex } from './memoryIndex.ts';
import { getAutoMemoryRoot, getUserAutoMemoryRoot } from './memoryPaths.ts';
import { loadAutoMemoryPrompt } from './memoryPrompt.ts';
import { getManagedAutoMemoryStatus } from './memoryStatus.ts';
import { parseAutoMemoryTopicDocument, scanAutoMemoryTopicDocuments } from './topicDocuments.ts';

const home = useTestHome();

/**
 * The body is the name itself, which makes it exactly one entry; the status test counts on that.
 * An empty description leaves the index line with its link alone.
 */
const memory = (name: string, description = '') =>
  `---\ntype: project\nname: ${name}\ndescription: ${description}\n---\n${name}`;

test('the index of many memories changes only when one of them does', async () => {
  const root = getAutoMemoryRoot(home.project);
  const write = (number: number) =>
    home.write(join(root, 'project', `${number}.md`), memory(`Note ${number}`));
  // Three times the 200 lines that an index may have. A line such as `- [Note
  // 599](project/599.md)` has 28 characters, so 200 of them stay far below 12,000 and it is the
  // line limit that cuts.
  for (let number = 0; number < 600; number++) write(number);
  const index = await rebuildManagedAutoMemoryIndex(home.project);
  expect(index).toMatch(/too large/);
  expect(index.length).toBeLessThan(13_000);
  // Makes one note the newest by a minute. The index must stay the same because it is built in a
  // fixed order, while the plain scan below puts this note first.
  utimesSync(join(root, 'project/599.md'), new Date(), new Date(Date.now() + 60_000));
  expect(await rebuildManagedAutoMemoryIndex(home.project)).toBe(index);
  const [newest] = await scanAutoMemoryTopicDocuments(home.project);
  expect(newest?.relativePath).toBe('project/599.md');
});

test('what was corrected or deleted by hand is told by no later session', async () => {
  const [kept, gone] = ['kept', 'gone'].map(name => join(getUserAutoMemoryRoot(), `${name}.md`));
  home.write(kept!, memory('Old'));
  home.write(gone!, memory('Gone'));
  // Nothing here rebuilds the index by hand, so each load has to notice by itself what has changed
  // in the folder.
  const load = () =>
    loadAutoMemoryPrompt(new Config({ targetDir: home.project, managedAutoMemoryEnabled: true }));
  expect(await load()).toMatch(/\[Gone\].*\n.*\[Old\]/);
  rmSync(gone!);
  home.write(kept!, memory('New'));
  // The fences right around the one line prove that the deleted note has gone too.
  expect(await load()).toMatch(/```\n- \[New\]\(kept\.md\)\n```/);
  rmSync(kept!);
  // With the `s` flag the dot also crosses line ends, so both marks are found however much text
  // lies between them.
  expect(await load()).toMatch(/\(empty\).*\(empty\)$/s);
});

test('a project tells what it has, also when a crash has left half a file behind', async () => {
  const root = getAutoMemoryRoot(home.project);
  home.write(join(root, 'a.md'), memory('A'));
  // Cut off in the middle of a string, so it can't be parsed. The cursor then falls back to the
  // start of 1970 and the file is set aside.
  home.write(join(root, '.extract-cursor.json'), '{"updatedAt": "20');
  const status = await getManagedAutoMemoryStatus(home.project, { listTasksByType: () => [] });
  expect(status.cursor).toEqual({ updatedAt: '1970-01-01T00:00:00.000Z' });
  expect(status.topics.map(({ entryCount }) => entryCount)).toEqual([0, 0, 1, 0]);
  expect(readdirSync(root).filter(name => name.includes('corrupt'))).toHaveLength(1);
});

test('notes of two sessions that finish together are both in the index', async () => {
  const root = getAutoMemoryRoot(home.project);
  await Promise.all(
    ['a', 'b', 'c', 'd'].map(async name => {
      // Each note is written before its own rebuild. Since the rebuilds take turns under a lock,
      // the last one sees all four.
      home.write(join(root, `${name}.md`), memory(name));
      await rebuildManagedAutoMemoryIndex(home.project);
    }),
  );
  const index = home.read(join(root, 'MEMORY.md'));
  expect(index.match(/\[\w\]/g)).toEqual(['[a]', '[b]', '[c]', '[d]']);
});

test('what is no memory of this folder is passed over', async () => {
  const root = getAutoMemoryRoot(home.project);
  home.write(join(root, 'good.md'), memory('Good'));
  // From here on each file has a single flaw: an index by name, no header, an unknown type, too
  // large, a link out of the folder, and a folder that is named like a file.
  home.write(join(root, 'sub/MEMORY.md'), memory('Index'));
  home.write(join(root, 'plain.md'), 'no header');
  home.write(join(root, 'odd.md'), '---\ntype: secret\n---\nx');
  home.write(join(root, 'huge.md'), memory('Huge') + 'x'.repeat(300_000));
  home.write(join(home.home, 'foreign.md'), memory('Foreign'));
  symlinkSync(join(home.home, 'foreign.md'), join(root, 'link.md'));
  mkdirSync(join(root, 'folder.md'));
  const found = await scanAutoMemoryTopicDocuments(home.project);
  expect(found.map(({ title }) => title)).toEqual(['Good']);
});

// In the second case the line break and the escape character each become a blank and the run
// shrinks to one, while the hidden mark vanishes without a blank. In the third, 239 characters and
// the ellipsis make up the limit of 240.
test.each([
  ['See [this](http://x)', 'See [this] (http://x)'],
  ['run `rm`\n\u001b[2J now\u202e', "run 'rm' [2J now"],
  ['x'.repeat(300), `${'x'.repeat(239)}…`],
])('an index shows %j as text', (text, shown) => {
  expect(sanitizeIndexField(text)).toBe(shown);
});

test('links lead to a file or are left out', () => {
  // A blank is one byte and `ü` is two in UTF-8, hence one escape and two. The slash stays, or the
  // link would lose its folders.
  expect(encodeIndexPathTarget('a b/ü.md')).toBe('a%20b/%C3%BC.md');
  expect(encodeIndexPathTarget('x'.repeat(241))).toBeUndefined();
  const lines = Array.from({ length: 201 }, () => 'x');
  // One line less makes 200, which is just allowed; the full 201 are cut.
  expect(assembleIndex(lines.slice(1))).not.toContain('WARNING');
  expect(assembleIndex(lines)).toContain('WARNING');
});

test('the same note of two colleagues is one entry', () => {
  // The first two become the same text, `a b`, once blanks and case are evened out. The empty ones
  // are keyed by their paths and so stay apart, which gives three groups.
  const documents = ['A b', ' a  B', '', ''].flatMap(
    (description, index) =>
      parseAutoMemoryTopicDocument(`/${index}.md`, memory(`n${index}`, description)) ?? [],
  );
  const groups = groupTeamDocsByDescription(documents);
  expect(groups.map(({ others }) => others.length)).toEqual([1, 0, 0]);
});
