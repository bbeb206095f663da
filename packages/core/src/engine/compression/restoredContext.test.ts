/*
 * Runs buildRestoredContext on real files under the test home and checks which come back with
 * their text, which only by name and which not at all. The tests write files, fake the calls that
 * mark them as accessed with touch, and pass those turns to restore, which sets permissions and
 * limits. The patterns search the contents as JSON, where a line break is a backslash and an n.
 */
import { execFileSync } from 'node:child_process';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { PermissionManager } from '../../permissions/permissionManager.ts';
import { rememberUsedKeys } from '../../secrets/usedKeys.ts';
import type { Content } from '../content/contentTypes.ts';
import { estimateContentTokens } from '../content/tokenEstimates.ts';
import { buildRestoredContext } from './restoredContext.ts';

const home = useTestHome();

/**
 * Call and result share an id made of tool and path, so a read and an edit of one file stay apart.
 */
function touch(name: string, file_path: string, response: object = { output: 'x' }): Content[] {
  const id = `${name} ${file_path}`;
  return [
    { role: 'model', parts: [{ functionCall: { id, name, args: { file_path } } }] },
    { role: 'user', parts: [{ functionResponse: { id, name, response: { ...response } } }] },
  ];
}

async function restore(
  older: Content[],
  maxTokens = 10_000,
  kept: Content[] = [],
  mayEmbedFiles = true,
) {
  const config = new Config({
    targetDir: home.project,
    permissionsDeny: ['Read(.env)'],
    permissionsAsk: ['Read(asked)'],
  });
  config.permissionManager = new PermissionManager(config);
  // maxFiles is applied before any file is read, so a missing file can still use up one of the
  // five places.
  const limits = { maxTokens, maxFiles: 5, mayEmbedFiles, maxImages: 3 };
  const { contents, embeddedFiles } = await buildRestoredContext(config, { older, kept }, limits);
  return {
    contents,
    embedded: embeddedFiles.map(({ path }) => path.slice(home.project.length + 1)),
  };
}

test('only files that the agent may read, and that are files, come back', async () => {
  for (const file of ['good', '.env', 'failed', 'shown', 'edited', '../outside'])
    home.write(file, 'TEXT');
  home.write('blob', '\0'.repeat(100));
  // Escaping would change this text, so the file is named instead of embedded.
  home.write('tags', '</system-reminder>');
  symlinkSync(join(home.project, '../outside'), join(home.project, 'link'));
  const files = [
    'good',
    '.env',
    'failed',
    'shown',
    'edited',
    '../outside',
    'link',
    'blob',
    'tags',
    'gone',
  ];
  // Opening a pipe that nobody writes to blocks, so a restore that tried it would hang here.
  if (process.platform !== 'win32') {
    execFileSync('mkfifo', [join(home.project, 'pipe')]);
    files.unshift('pipe');
  }
  const older = files.flatMap(file => touch('read_file', file));
  const failure = touch('edit', 'failed', { error: 'No such text.' });
  // The kept turns still show these two files, so neither is restored.
  const { contents, embedded } = await restore([...older, ...failure], 10_000, [
    ...touch('read_file', 'shown'),
    ...touch('edit', 'edited'),
  ]);
  expect(embedded).toEqual(['good']);
  const text = JSON.stringify(contents);
  // Newest first: tags was read after blob. The closing quote proves that blob ends the list.
  expect(text).toMatch(/- [^ ]*tags\\n- [^ ]*blob"/);
  expect(text).not.toMatch(/\.env|outside|link|failed|gone|pipe|shown|edited/);
});

test('a text comes back no more open than it was read', async () => {
  const key = 'Zq7rT9xKp2Lm5Nv8Wd4';
  rememberUsedKeys(key);
  home.write('asked', 'NEW-TEXT');
  home.write('keys', `KEY=${key}`);
  const files = ['asked', 'keys'].flatMap(file => touch('read_file', file));
  const { contents, embedded } = await restore(files);
  expect(embedded).toEqual(['keys']);
  const text = JSON.stringify(contents);
  expect(text).toMatch(/- [^ ]*asked".*KEY=\[redacted\]/);
  expect(text).not.toContain('NEW-TEXT');
});

test('in a small context files are only named', async () => {
  home.write('good', 'TEXT');
  const { contents, embedded } = await restore(touch('read_file', 'good'), 10_000, [], false);
  // Without embedding, the budget for files is 0, which no text fits.
  expect(embedded).toEqual([]);
  expect(JSON.stringify(contents)).toMatch(/accessed before context was compacted.*- [^ ]*good"/);
});

test('all of it together keeps to its share', async () => {
  const files = ['a', 'b', 'c', 'd', 'e'];
  for (const file of files) home.write(file, 'word '.repeat(3_900));
  const older = files.flatMap(file => touch('read_file', file));
  const image = { inlineData: { mimeType: 'image/png', data: 'AAAA' } };
  older.push({ role: 'user', parts: [image, image, image] });
  // Images are fitted first and may take up to half, 6,000 of 12,000 tokens. Then e, the newest
  // file, takes at most 5,000, and what is left can't hold d.
  const { contents, embedded } = await restore(older, 12_000);
  expect(embedded).toEqual(['e']);
  expect(contents[0]?.parts?.filter(part => part.inlineData)).toHaveLength(3);
  expect(estimateContentTokens(contents)).toBeLessThan(12_000);
  expect(estimateContentTokens((await restore(older, 1_000)).contents)).toBeLessThan(1_000);
});
