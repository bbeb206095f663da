/*
 * Checks both directions in which files travel: names and addresses of what comes in, markers and
 * paths of what goes out. The tables call the parsers directly and need no disk. The last test
 * works on real files, in a temporary folder that is made and removed around each test.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { toFileName } from './attachmentFolders.ts';
import { downloadMedia, parseContentDispositionFileName } from './mediaDownload.ts';
import { readOutboundMedia } from './outboundFiles.ts';
import { parseOutboundMediaMarkers } from './outboundMarkers.ts';

const marker = '[image: /tmp/x.png]';

// Taking the marker out of the first text leaves four line breaks, which shrink to two. In the
// rows with a count of 0 the text has to come back unchanged.
test.each([
  ['plain text', `a\n\n${marker}\n\nb`, 'a\n\nb', 1],
  ['twice', `${marker} and ${marker}`, 'and', 2],
  ['a block of code', `~~~\n\`\`\`\n${marker}\n~~~`, `~~~\n\`\`\`\n${marker}\n~~~`, 0],
  ['a block without an end', `\`\`\`\n${marker}`, `\`\`\`\n${marker}`, 0],
  ['code in a line', `\`\`a ${marker}\`\` b`, `\`\`a ${marker}\`\` b`, 0],
  ['an indented line', `a\n    ${marker}`, `a\n    ${marker}`, 0],
  ['no path', '[IMAGE:  ]', '[IMAGE:  ]', 0],
  ['another kind', '[FILE: a.pdf]', '[FILE: a.pdf]', 0],
])('markers in %s', (_, text, cleanedText, count) => {
  const found = parseOutboundMediaMarkers(text);
  expect(found.cleanedText).toBe(cleanedText);
  expect(found.media).toEqual(Array(count).fill({ type: 'image', path: '/tmp/x.png' }));
});

// The encoded name wins over the plain one. A broken escape such as "%.p" can't be decoded, so
// that name stays as sent, and a plain name is never decoded: its "%20" remains.
test.each([
  [`attachment; filename=x; filename*=utf-8''r%C3%A9sum%C3%A9.pdf`, 'résumé.pdf'],
  [`attachment; filename*=UTF-8''100%.pdf`, '100%.pdf'],
  ['attachment; filename="my 5%20 file.pdf"; size=1', 'my 5%20 file.pdf'],
  ['inline', undefined],
])('the name in %s', (header, name) => {
  const headers = new Headers({ 'Content-Disposition': header });
  expect(parseContentDispositionFileName(headers)).toBe(name);
});

// Each run of other characters becomes one underscore, so " $" gives a single "_". Of ".." nothing
// is left once leading dots are cut, hence the fallback.
test.each([
  ['../../etc/passwd', 'passwd'],
  ['C:\\a\\b c;rm -rf $HOME.txt', 'b_c_rm_-rf_HOME.txt'],
  ['--flag', 'flag'],
  ['报告.pdf', '报告.pdf'],
  ['..', 'file'],
])('%s is saved as %s', (name, saved) => {
  expect(toFileName(name)).toBe(saved);
});

test.each(['http://example.com/a', 'https://127.0.0.1/a', 'https://[::ffff:a00:1]/a', 'file:///a'])(
  'nothing is fetched from %s',
  async address => {
    await expect(downloadMedia(address)).rejects.toThrow('unsafe media URL (');
  },
);

let folder = '';
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'media-')));
  // On POSIX systems tmpdir() reads this variable at each call, so the outbound folder lands
  // inside the test's own.
  vi.stubEnv('TMPDIR', folder);
});
afterEach(() => {
  // Must be undone before the next test, whose mkdtempSync would otherwise look in the removed
  // folder.
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test('only regular files of the folder for them can be shown, and only the user reads it', async () => {
  const open = join(folder, 'channel-files');
  mkdirSync(join(open, 'sub'), { recursive: true, mode: 0o777 });
  writeFileSync(join(open, 'sub', 'a.png'), 'A');
  // Its path begins like that of the allowed folder, so comparing bare string prefixes would let
  // it in.
  writeFileSync(join(folder, 'channel-files-too.png'), 'B');
  const read = (path: string) => readOutboundMedia(path, folder);
  expect(await read('channel-files/sub/a.png')).toEqual({
    data: Buffer.from('A'),
    fileName: 'a.png',
  });
  // The read above has narrowed the mode, so this has to come after it.
  expect(statSync(open).mode & 0o777).toBe(0o700);
  await expect(read('channel-files-too.png')).rejects.toThrow('outside allowed');
  await expect(read('channel-files/sub')).rejects.toThrow('Not a regular file: sub');
});
