/*
 * Tests the picture tools from the wording of errors up to a whole request against a local TLS
 * server. The tables check pure functions, the checks of addresses use a stubbed lookup, and the
 * last tests work with real files in a temporary folder. Each test gets a fresh folder, and the
 * hook after it also undoes the server and the environment variable, so that no test depends on
 * another.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startTlsServer, type TlsServer } from '@tarn-code/testkit/network/startTlsServer';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { Storage } from '../../config/storage/storage.ts';
import { runInForkExecution } from '../../runtime/asyncContexts.ts';
import { readMember } from '../../utils/json/members.ts';
import { isBlockedAddress } from '../../utils/network/addressRanges.ts';
import { readBoundedBody } from '../../utils/network/readBody.ts';
import { DisplayImageTool } from './displayImageTool.ts';
import {
  decodePngBase64Image,
  downloadImage,
  findMiniMaxGeneratedImage,
  formatImageGenerationError,
  generateImage,
  isMiniMaxImageGenerationBaseUrl,
  validateResultUrl,
} from './imageClient.ts';

/**
 * These few bytes are enough for the checks here to take the buffer for a PNG. No test decodes a
 * whole picture from it.
 */
const PNG = Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex');
/**
 * Never aborted, so no failure in these tests comes from a stop by the caller.
 */
const { signal } = new AbortController();

let folder: string;
let server: TlsServer | undefined;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarn-images-'));
});
afterEach(async () => {
  await server?.close();
  // Without the reset the next hook would close the same server again, as only one test starts
  // one.
  server = undefined;
  // The variable holds for the whole process and would switch off certificate checks in later
  // tests too.
  delete process.env['NODE_TLS_REJECT_UNAUTHORIZED'];
  rmSync(folder, { recursive: true, force: true });
});

// The rows also fix the order of the checks: `Throttling` beats the status 500. In the third row
// the number 7 from `base_resp` becomes "(7)", and the last shows that blanks around a message are
// trimmed.
test.each([
  [429, {}, 'Image generation rate limit reached.'],
  [
    500,
    { code: 'Throttling', message: 'slow' },
    'Image generation rate limit reached (Throttling: slow).',
  ],
  [
    403,
    { base_resp: { status_code: 7 } },
    'Image generation access denied (7). Check the API key, endpoint, and model access.',
  ],
  [
    200,
    { code: 'DataInspectionFailed' },
    'The image generation endpoint blocked the prompt during content moderation.',
  ],
  [500, {}, 'Image generation failed with HTTP 500.'],
  [200, {}, 'Image generation failed.'],
  [400, { message: ' Bad size ' }, 'Image generation failed with HTTP 400 (Bad size).'],
])('%i with %o', (status, payload, text) => {
  expect(formatImageGenerationError(status, payload)).toBe(text);
});

// A slash at the end and the full path both count. Another version does not, nor does a host that
// merely begins with the known name.
test.each([
  ['https://api.minimax.io/v1/', true],
  ['https://api.minimaxi.com/v1/image_generation', true],
  ['https://api.minimax.io/v2', false],
  ['https://api.minimax.io.evil.example/v1', false],
])('%s speaks the second form: %s', (url, isMiniMax) => {
  expect(isMiniMaxImageGenerationBaseUrl(url)).toBe(isMiniMax);
});

test('an address without encryption is taken for data, and is none', () => {
  // The blank entry is skipped, so the second one is found.
  const found = findMiniMaxGeneratedImage({ data: { image_urls: [' ', 'http://a.example/x'] } });
  expect(found?.kind).toBe('base64');
  expect(() => decodePngBase64Image(found?.value ?? '')).toThrow('valid PNG');
  // The prefix is recognised in capitals too and cut off before decoding.
  expect(decodePngBase64Image(`DATA:image/png;base64,${PNG.toString('base64')}`)).toEqual(PNG);
});

test.each([
  ['10.0.0.1', true],
  ['::ffff:10.0.0.1', true],
  ['::ffff:a00:1', true],
  ['::FFFF:nonsense', true],
  ['::ffff:1.1.1.1', false],
  ['fd00::1', true],
  ['2606:4700::1111', false],
])('%s is closed: %s', (address, isBlocked) => {
  expect(isBlockedAddress(address)).toBe(isBlocked);
});

// In the last row a single private address is enough for a refusal, even beside a public one. The
// second and third rows resolve to a public address, so only the protocol or the login in the URL
// can be the reason.
test.each([
  ['nonsense', [], 'invalid image URL'],
  ['http://a.example/x.png', ['1.1.1.1'], 'safe public HTTPS'],
  ['https://u:p@a.example/x.png', ['1.1.1.1'], 'safe public HTTPS'],
  ['https://a.example/x.png', ['1.1.1.1', '192.168.0.1'], 'safe public HTTPS'],
])('%s at %j is refused', async (url, addresses, reason) => {
  const resolve = async () => addresses.map(address => ({ address, family: 4 }));
  await expect(validateResultUrl(url, signal, resolve)).rejects.toThrow(reason);
});

test('a body is read up to its limit', async () => {
  // This stream never ends. The second chunk makes 1200 bytes and passes the limit of 1000, so the
  // read has to stop there; waiting for the end would hang the test.
  const endless = new ReadableStream<Uint8Array>({
    pull: controller => controller.enqueue(new Uint8Array(600)),
  });
  await expect(readBoundedBody(new Response(endless), 1_000)).rejects.toThrow('1000-byte limit');
  // A body of exactly the limit is still accepted.
  expect(await readBoundedBody(new Response('ab'), 2)).toHaveLength(2);
});

test('a picture is known by its first bytes, and the key goes to the endpoint alone', async () => {
  // Lets the requests accept the certificate of the local server.
  process.env['NODE_TLS_REJECT_UNAUTHORIZED'] = '0';
  server = await startTlsServer((request, response) => {
    if (request.method === 'POST') {
      expect(request.headers.authorization).toBe('Bearer secret');
      response.end(
        JSON.stringify({
          output: { choices: [{ message: { content: [{ image: 'https://localhost/x' }] } }] },
        }),
      );
      return;
    }
    expect(request.headers.authorization).toBeUndefined();
    // Both pictures are announced as PNG, so the result `jpg` and the refusal of the HTML can only
    // come from the bytes.
    response.setHeader('content-type', 'image/png');
    response.end(request.url === '/jpeg' ? Buffer.from('ffd8ffe000', 'hex') : '<html>');
  });
  const load = (path: string) =>
    downloadImage(
      {
        url: new URL(`https://a.example:${server?.port}${path}`),
        addresses: [{ address: '127.0.0.1', family: 4 }],
        isPrivate: false,
      },
      signal,
    );
  expect((await load('/jpeg')).type.extension).toBe('jpg');
  await expect(load('/html')).rejects.toThrow('leads to no picture');
  const request = { apiKey: 'secret', model: 'm', prompt: 'A cat', signal };
  const baseUrl = `https://127.0.0.1:${server.port}`;
  await expect(generateImage({ ...request, baseUrl })).rejects.toThrow('safe public HTTPS');
});

test('only a PNG is shown, and one from elsewhere is copied to where the terminal may read', async () => {
  const project = join(folder, 'project');
  mkdirSync(project);
  const storage = new Storage(project, join(folder, 'runtime'));
  const config = new Config({ targetDir: project, storage });
  const show = (file_path: string) => new DisplayImageTool(config).build({ file_path });
  writeFileSync(join(folder, 'a.png'), PNG);
  writeFileSync(join(project, 'b.png'), 'no picture');
  // The link lies in the project, but the file behind it does not.
  symlinkSync(join(folder, 'a.png'), join(project, 'link.png'));

  expect((await show('b.png').execute(signal)).error?.message).toBe('b.png is not a PNG image.');
  expect((await show('c.png').execute(signal)).error?.type).toBe('file_not_found');
  if (process.platform !== 'win32') {
    // Nobody will ever write into it.
    execFileSync('mkfifo', [join(project, 'd.png')]);
    expect((await show('d.png').execute(signal)).error?.message).toContain('not a regular file');
  }
  // Lying in the project is not enough for the link to be shown without a question.
  expect(await show('link.png').getDefaultPermission()).toBe('ask');
  const { returnDisplay } = await show('link.png').execute(signal);
  expect(returnDisplay).toMatchObject({ type: 'terminal_image' });
  const filePath = String(readMember(returnDisplay, 'filePath'));
  // The display names a copy in the temp directory of the project, not the link or its target, and
  // the copy has the same bytes.
  expect(filePath.startsWith(storage.getProjectTempDir())).toBe(true);
  expect(readFileSync(filePath)).toEqual(PNG);

  const inFork = await runInForkExecution(() => show('link.png').execute(signal));
  expect(inFork.returnDisplay).toBe('Error: display_image is not available in a fork.');
});
