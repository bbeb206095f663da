/*
 * Checks that facts are added to a context file without harm to the text around them, to the
 * file's encoding or to other writes. The tests go through one helper that appends to the
 * project's TARN.md unless told otherwise, then read the bytes back from disk. Writes meet in two
 * places: a queue inside the module and a lock file beside the target, so there is one test for
 * each.
 */
import {
  existsSync,
  lstatSync,
  readFileSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { type ContextFileWrite, writeWorkspaceContextFile } from './contextFileWriter.ts';

const home = useTestHome();

const write = (content: string, more: Partial<ContextFileWrite> = {}) =>
  writeWorkspaceContextFile({
    scope: 'workspace',
    projectRoot: home.project,
    mode: 'append',
    content,
    ...more,
  });

// Only a line that starts with `## ` outside a fence ends the section. In the fourth case the
// fenced `## Next` and the deeper `### Sub` are passed over, and the fact lands before `## End`.
test.each([
  [undefined, '## Remembered\n\nUse tabs.\n'],
  ['# Project\n\nText.', '# Project\n\nText.\n\n## Remembered\n\nUse tabs.\n'],
  ['## Remembered\n\n- one\n\n## Next\n', '## Remembered\n\n- one\nUse tabs.\n\n## Next\n'],
  [
    '## Remembered\n```\n## Next\n```\n### Sub\n## End',
    '## Remembered\n```\n## Next\n```\n### Sub\nUse tabs.\n\n## End',
  ],
  ['a\r\n## Remembered\r\n', 'a\r\n## Remembered\r\n\r\nUse tabs.\r\n'],
])('a fact comes to the end of its section in %j', async (before, after) => {
  if (before !== undefined) home.write('TARN.md', before);
  const { bytesWritten } = await write(' Use tabs.\n\n');
  expect(home.read('TARN.md')).toBe(after);
  expect(bytesWritten).toBe(Buffer.byteLength(after));
});

test('a text in an old character set keeps its letters', async () => {
  const path = join(home.project, 'TARN.md');
  writeFileSync(path, 'größe zählt für dich\n', 'latin1');
  await write('Schön.');
  const written = 'größe zählt für dich\n\n## Remembered\n\nSchön.\n';
  expect(readFileSync(path, 'latin1')).toBe(written);
  // Latin-1 has the ö of the fact before, but no byte for these characters.
  await expect(write('日本')).rejects.toThrow("don't exist in the file's encoding");
  // The umlauts are valid UTF-8 here, but the lone last byte is not.
  writeFileSync(path, Buffer.concat([Buffer.from('größe zählt für dich\n'), Buffer.from([0xe9])]));
  await expect(write('x')).rejects.toThrow('would destroy them');
});

test('several writes follow one another, and a link stays a link', async () => {
  home.write('shared/rules.md', '');
  symlinkSync(join(home.project, 'shared/rules.md'), join(home.project, 'TARN.md'));
  // Nothing is awaited between the calls, so they join the queue in this order and the result is
  // exact.
  await Promise.all(['a', 'b', 'c'].map(text => write(text)));
  expect(home.read('shared/rules.md')).toBe('## Remembered\n\na\nb\nc\n');
  expect(lstatSync(join(home.project, 'TARN.md')).isSymbolicLink()).toBe(true);
});

test('a link of the project leads to no other file of the user', async () => {
  home.write(join(home.home, 'profile'), '');
  symlinkSync(join(home.home, 'profile'), join(home.project, 'TARN.md'));
  await expect(write('x')).rejects.toThrow('is a link to a place outside of the project');
  expect(home.read(join(home.home, 'profile'))).toBe('');
});

test('what several processes remember at once is all there', async () => {
  const facts = ['a', 'b', 'c', 'd', 'e'];
  const processes: Array<typeof writeWorkspaceContextFile> = [];
  for (const _fact of facts) {
    // Each copy of the module knows as little of the others as another process does.
    vi.resetModules();
    // A fresh module has its own `lastWrites`, so only the lock file keeps these writes apart.
    processes.push((await import('./contextFileWriter.ts')).writeWorkspaceContextFile);
  }
  const { project: projectRoot } = home;
  await Promise.all(
    facts.map((content, index) =>
      processes[index]?.({ scope: 'workspace', projectRoot, mode: 'append', content }),
    ),
  );
  // Cuts off the heading, the blank line and the empty piece after the last line end. Who gets the
  // lock first is open, hence the sorting.
  expect(home.read('TARN.md').split('\n').slice(2, -1).sort()).toEqual(facts);
  expect(existsSync(join(projectRoot, 'TARN.md.lock'))).toBe(false);
});

test('what is not to be written changes nothing', async () => {
  await expect(write('x', { projectRoot: 'here' })).rejects.toThrow('absolute, got "here"');
  expect(await write(' \n')).toMatchObject({ bytesWritten: 0, changed: false });
  const refuse = () => {
    throw new Error('too late');
  };
  await expect(write('x', { assertCanCommit: refuse })).rejects.toThrow('too late');
  expect(existsSync(join(home.project, 'TARN.md'))).toBe(false);
  home.write('TARN.md', '');
  // Makes the file long without writing 2 MB of text.
  truncateSync(join(home.project, 'TARN.md'), 2_000_000);
  await expect(write('x')).rejects.toThrow('is 2000000 bytes, exceeds the 1048576-byte cap');
  // Replacing skips the size check, and unlike a blank append, empty content is a real write.
  expect(await write('', { mode: 'replace' })).toMatchObject({ bytesWritten: 0, changed: true });
});
