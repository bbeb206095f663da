/*
 * Runs the downloads against a TLS server on this machine, whose answer each case supplies. A
 * small limit shows both ways of stopping a large file, by its announced length and by counting,
 * and whether a file is left behind. The last test sends text without end to show that the limit
 * for small files holds too.
 */
import { existsSync, readFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { startTlsServer } from '@tarn-code/testkit/network/startTlsServer';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { downloadText, downloadToFile } from './releaseDownload.ts';

const home = useTestHome();
// The certificate of the server is for another name.
beforeEach(() => void (process.env['NODE_TLS_REJECT_UNAUTHORIZED'] = '0'));

/**
 * The server lives as long as the test that asked for it, also when that test fails.
 */
async function serve(answer: (response: ServerResponse) => void): Promise<string> {
  const server = await startTlsServer((_request, response) => answer(response));
  onTestFinished(() => server.close());
  return `https://127.0.0.1:${server.port}`;
}

const LIMIT = 10;

test.each<[name: string, answer: (response: ServerResponse) => void, message: string | undefined]>([
  ['as much as allowed', response => response.end('0123456789'), undefined],
  [
    'more, and says so',
    response => response.setHeader('content-length', 11).end('0123456789a'),
    'Download too large: 11 bytes exceeds 10 limit',
  ],
  [
    'more without a word',
    response => {
      // Writing before `end` means that no length is announced. The limit is then noticed only
      // while the body streams: 5 bytes and 6 more make 11.
      response.write('01234');
      response.end('56789a');
    },
    'Download exceeded 10 byte limit',
  ],
  [
    'nothing',
    response => response.writeHead(503).end('busy'),
    'Failed to download a from TARN_UPDATE_BASE_URL: HTTP 503 Service Unavailable',
  ],
])('a host that sends %s', async (_name, answer, message) => {
  const base = await serve(answer);
  const file = join(home.home, 'a');
  const digest = downloadToFile('v1', 'a', file, base, LIMIT);
  if (message === undefined) {
    expect(await digest).toBe('84d89877f0d4041efb6bf91a16f0248f2fd573e6af05c19f96bedb9f882f7882');
    expect(readFileSync(file, 'utf8')).toBe('0123456789');
  } else {
    await expect(digest).rejects.toThrow(message);
    // Only `Download exceeded` comes after the file was opened, so only there a partial file
    // remains. The message with `exceeds` and the HTTP error come before that.
    expect(existsSync(file)).toBe(message.includes('exceeded'));
  }
});

test('a list of digests without an end is not read to its end', async () => {
  const base = await serve(response => {
    const send = () => {
      // `write` returns false when the buffer is full, and `drain` starts the next round. The
      // limit is 65,536 bytes, so the fifth piece of 16,384 goes past it.
      while (response.writable && response.write(Buffer.alloc(16_384, 'a')));
      response.once('drain', send);
    };
    send();
  });
  await expect(downloadText('v1', 'SHA256SUMS', base)).rejects.toThrow('SHA256SUMS is too large');
});
