/*
 * Checks that edits made through an editor lose neither its unsaved text nor the form of the file
 * on the disk. A fake client answers the protocol's requests from a function that each case
 * supplies, while the disk is real, so a test can compare what reached the editor with what
 * reached the file. Reads come before writes where it matters: the service remembers from the read
 * whether the text came from the disk, and `_meta` carries the file's form over to the write.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { FileSystemCapabilities } from '@agentclientprotocol/sdk';
import { StandardFileSystemService } from '@tarn-code/core/files/fileSystemService';
import { afterEach, expect, test } from 'vitest';
import type { AcpClient } from '../acpClient.ts';
import { AcpFileSystemService } from './acpFileSystemService.ts';

const root = mkdtempSync(join(tmpdir(), 'tarn-acp-files-'));
// The whole folder goes after each test, so a test that needs files has to make it again.
afterEach(() => rmSync(root, { recursive: true, force: true }));

const UNSAVED = 'one\nnever saved\n';

test.each([
  ['gives no texts', { writeTextFile: true }],
  ['fails to give this one', { readTextFile: true, writeTextFile: true }],
])('an editor that %s keeps what is not saved', async (_case, capabilities) => {
  const path = join(root, 'a.txt');
  mkdirSync(root, { recursive: true });
  writeFileSync(path, 'one\n');
  // Stands for the editor's open text, which differs from the saved file by a second line.
  let buffer = UNSAVED;
  const files = createFiles(capabilities, (method, { content = '' }) => {
    // In the first case this is never reached, since an editor without `readTextFile` isn't asked.
    if (method === 'fs/read_text_file') throw new Error('busy');
    buffer = content;
    return {};
  });
  const { _meta } = await files.readTextFile({ path });
  await files.writeTextFile({ path, content: 'two\n', _meta });
  // The write went to the disk alone: the file has the new text, and the buffer was not replaced.
  expect([buffer, readFileSync(path, 'utf8')]).toEqual([UNSAVED, 'two\n']);
});

test.each([
  ['a mark that the editor sees', 'utf8', '\ufeffa\né\n'],
  ['a character set that it does not know', 'latin1', 'très bien, déjà vu, à bientôt\né\n'],
  ['line ends of both kinds', 'utf8', 'a\r\nb\né\n'],
] as const)(
  'an editor that takes every file for UTF-8 leaves alone: %s',
  async (_case, encoding, text) => {
    const path = join(root, 'b.txt');
    mkdirSync(root, { recursive: true });
    writeFileSync(path, text, encoding);
    const capabilities = { readTextFile: true, writeTextFile: true };
    const files = createFiles(capabilities, (method, { content = '' }) => {
      // Decoding as UTF-8 turns the Latin-1 letters into replacement signs. The service finds none
      // in its own reading of the file, so it drops the editor's text and later writes to the
      // disk.
      if (method === 'fs/read_text_file') return { content: readFileSync(path, 'utf8') };
      writeFileSync(path, content);
      return {};
    });
    const { content, _meta } = await files.readTextFile({ path });
    // Only the last line changes, so any other difference in the file is damage. For the marked
    // file, `content` comes without the mark and the write puts it back.
    await files.writeTextFile({ path, content: content.replace('é\n', 'è\n'), _meta });
    expect(readFileSync(path, encoding)).toBe(text.replace('é\n', 'è\n'));
  },
);

// Nothing has been seen of this file, so any text counts as a change and gives false. An empty
// text or a failed request leaves nothing to compare, which gives undefined.
test.each([
  [UNSAVED, false],
  ['', undefined],
  [undefined, undefined],
])('of a file that is not there yet the editor holds %j', async (content, isAsLastSeen) => {
  const capabilities = { readTextFile: true, writeTextFile: true };
  const files = createFiles(capabilities, () => {
    if (content === undefined) throw new Error('not open');
    return { content };
  });
  expect(await files.isAsLastSeen(join(root, 'new.txt'))).toBe(isAsLastSeen);
});

function createFiles(
  capabilities: FileSystemCapabilities,
  answer: (method: string, params: { content?: string }) => object,
): AcpFileSystemService {
  const request = async (method: string, params: object) => answer(method, params);
  const client = { request } as unknown as AcpClient;
  const local = new StandardFileSystemService();
  // With no local roots, no path in these tests counts as the agent's own.
  return new AcpFileSystemService(client, 'session', capabilities, local, { localReadRoots: [] });
}

test('a new file of the agent itself never goes to the editor, which knows only its project', async () => {
  mkdirSync(join(root, 'project'), { recursive: true });
  const written: string[] = [];
  const client = {
    async request(_method: string, { path }: { path: string }) {
      written.push(path);
      return {};
    },
  } as unknown as AcpClient;
  const files = new AcpFileSystemService(
    client,
    'session',
    { writeTextFile: true },
    new StandardFileSystemService(),
    { localReadRoots: [join(root, 'plans')] },
  );
  const plan = join(root, 'plans', 'new.md');
  const source = join(root, 'project', 'new.ts');
  mkdirSync(join(root, 'plans'));
  // Neither file exists yet. That is why the source goes to the editor even though it can't give
  // texts: only an existing file would be written blindly.
  for (const path of [plan, source]) await files.writeTextFile({ path, content: 'text' });
  expect(written).toEqual([source]);
  expect(readFileSync(plan, 'utf8')).toBe('text');
});
