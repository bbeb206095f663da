/*
 * Runs real inboxes on real sockets inside a test home and checks which frames come through, with
 * which origin, and what is left on disk afterwards. The helper start opens an inbox whose take
 * callback notes each user frame in a shared list, which the tests then compare. It also remembers
 * the inbox it opened last, so that the clean-up after each test can close it. The tables at the
 * end need no socket: they check the choice of paths and the reading of the first line.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { dirname, join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sweepOrphanSockets } from './orphanSockets.ts';
import {
  buildPeerAuthLine,
  buildUserFrame,
  type PeerFrame,
  parsePeerAuthLine,
} from './peerFrames.ts';
import { getPeerInboxFailure, type PeerInbox, startPeerInbox } from './peerInbox.ts';
import { sendPeerFrame } from './sendPeerFrame.ts';
import { isLocalIpcPath, resolvePeerSocketCandidates, siblingSocketPath } from './socketPaths.ts';

const files = useTestHome();
/**
 * The text of each user frame with its selfSent flag, in the order of arrival.
 */
let taken: Array<[string, boolean]>;
let inbox: PeerInbox | undefined;
let folder: string;

beforeEach(() => {
  taken = [];
  folder = join(files.home, 'run');
});

afterEach(async () => {
  // Closes only the inbox that was started last, so a test that starts two has to close the first
  // by itself. Closing one twice does no harm.
  await inbox?.close();
  vi.unstubAllEnvs();
});

async function start(socketPath?: string): Promise<PeerInbox | undefined> {
  inbox = await startPeerInbox({
    ...(socketPath && { socketPath }),
    requiredToken: 'peer',
    childToken: 'child',
    // With an empty registry only the tokens 'peer' and 'child' open the door.
    readControllers: () => ({ schemaVersion: 1, controllers: [] }),
    take: (frame: PeerFrame, { selfSent }) => {
      if (frame.type === 'user') taken.push([frame.message.content, selfSent]);
    },
  });
  return inbox;
}

const say = (content: string) => buildUserFrame({ content });

test('frames arrive with their origin, whatever else comes along', async () => {
  const { socketPath = '' } = (await start()) ?? {};
  // The mask takes off the bits for the kind of file and leaves the permissions.
  expect(statSync(socketPath).mode & 0o777).toBe(0o600);
  await sendPeerFrame(socketPath, say('one'), 'peer');
  await sendPeerFrame(socketPath, say('two'), 'child');
  // Neither this call nor the next one rejects, although the inbox takes nothing from them: a
  // sender is not told that its token was refused.
  await sendPeerFrame(socketPath, say('never'), 'wrong');
  await sendPeerFrame(socketPath, say('never'));
  // Cut inside of a character, and with a line that says nothing.
  const bytes = Buffer.from(
    `${buildPeerAuthLine('peer')}\n{}\n\n${JSON.stringify(say('drei 🌊'))}\n`,
  );
  // The wave has four bytes in UTF-8, so two bytes further is its middle.
  const cut = bytes.indexOf(Buffer.from('🌊')) + 2;
  const socket = connect(socketPath);
  // The pause lets the two halves arrive as separate pieces. Sent at once they could be joined on
  // the way, and the test would prove nothing.
  socket.write(bytes.subarray(0, cut), () => setTimeout(() => socket.end(bytes.subarray(cut)), 20));
  await vi.waitFor(() => expect(taken).toHaveLength(3));
  expect(taken).toEqual([
    ['one', false],
    ['two', true],
    ['drei 🌊', false],
  ]);
  await inbox?.close();
  // The default place here is a folder made for this session, so close removes it together with
  // the socket.
  expect(existsSync(dirname(socketPath))).toBe(false);
  await expect(sendPeerFrame(socketPath, say('late'), 'peer')).rejects.toMatchObject({
    code: 'ENOENT',
  });
});

test('a sender is not told "sent" by one that closes the door or never reads', async () => {
  // Only these two are faked, so that the real socket events still arrive.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const path = join(files.home, 'deaf.sock');
  const server = createServer(
    { pauseOnConnect: true },
    socket => void socket.on('error', () => {}),
  );
  await new Promise<void>(resolve => server.listen(path, resolve));
  try {
    // The expectation is attached before the clock moves, so the rejection finds a handler as soon
    // as it comes.
    const sending = expect(sendPeerFrame(path, say('x'), 'peer')).rejects.toMatchObject({
      code: 'ETIMEDOUT',
    });
    // The clock may move only when the connection stands, because the case meant here is a server
    // that accepts and never reads.
    await new Promise(resolve => server.once('connection', resolve));
    vi.advanceTimersByTime(5_000);
    await sending;
    server.on('connection', socket => socket.destroy());
    await expect(sendPeerFrame(path, say('x'.repeat(200_000)), 'peer')).rejects.toMatchObject({
      code: 'EBUSY',
    });
  } finally {
    // Also runs after a failure, or the tests that follow would wait on a clock that stands still.
    vi.useRealTimers();
    server.close();
  }
});

test('the socket of a killed session gives way, that of a living one does not', async () => {
  mkdirSync(folder, { mode: 0o700 });
  vi.stubEnv('XDG_RUNTIME_DIR', files.home);
  const own = join(files.home, 'tarn-sockets', `${process.pid}.sock`);
  // Made with 0o700, since an inbox refuses an existing folder that is open to others.
  mkdirSync(dirname(own), { mode: 0o700 });
  // The child kills itself with SIGKILL once it listens, so it cannot clean up and its socket file
  // stays. execFileSync throws when a child ends by a signal, which is why the callers expect an
  // error.
  const leave = (path: string) =>
    execFileSync(
      process.execPath,
      [
        '-e',
        `require('net').createServer().listen(${JSON.stringify(path)}, () => process.kill(process.pid, 'SIGKILL'))`,
      ],
      { stdio: 'ignore' },
    );
  expect(() => leave(own)).toThrow();
  expect(existsSync(own)).toBe(true);
  // The path is in use, the probe finds nobody behind it, and the file is removed and bound anew
  // under the same name.
  const first = await start();
  expect(first?.socketPath).toBe(own);
  // The same process asks for the same path, but this time somebody answers there. The second
  // inbox moves to a sibling with eight hex digits in its name.
  const second = await start();
  expect(second?.socketPath).toMatch(/\/\d+-[0-9a-f]{8}\.sock$/);
  await first?.close();

  const orphan = join(dirname(own), '4194399.sock');
  expect(() => leave(orphan)).toThrow();
  writeFileSync(join(dirname(own), 'notes.sock'), '');
  // Only the orphan counts: the plain file is passed over, and the living socket is still there
  // afterwards.
  expect(await sweepOrphanSockets(dirname(own), second?.socketPath ?? '')).toBe(1);
  expect(existsSync(second?.socketPath ?? '')).toBe(true);
});

// The cases stand for the checks before listening: the parent of the folder is missing, a file or
// a link stands in its place, or others may enter it. The link leads to a real folder and is
// refused all the same.
test.each([
  ['missing_ancestor', () => {}, 'a/b/1.sock'],
  ['not_directory', () => writeFileSync(folder, ''), 'run/1.sock'],
  ['not_directory', () => symlinkSync(files.project, folder), 'run/1.sock'],
  [
    'permission',
    () => chmodSync(mkdirSync(folder, { recursive: true }) ?? '', 0o755),
    'run/1.sock',
  ],
])('no inbox: %s', async (cause, prepare, path) => {
  prepare();
  // A given path has neither fallback nor sibling, hence the single attempt below.
  expect(await start(join(files.home, path))).toBeUndefined();
  expect(getPeerInboxFailure()).toMatchObject({ cause, attempts: 1 });
  expect(getPeerInboxFailure()?.hint).toContain('restart');
});

test('the places for a socket are those that can exist', () => {
  // Replaces the 16 hex digits in a folder name by N, so that the expected paths can be written
  // out.
  const list = (place: Parameters<typeof resolvePeerSocketCandidates>[1]) =>
    resolvePeerSocketCandidates(7, { env: {}, exists: () => true, ...place }).map(path =>
      path.replace(/-[0-9a-f]{16}/, '-N'),
    );
  const long = `/${'x'.repeat(100)}`;
  expect(list({ temporaryFolder: '/tmp' })).toEqual(['/tmp/tarn-sockets-N/7.sock']);
  expect(list({ temporaryFolder: long, env: { XDG_RUNTIME_DIR: '/run/1' } })).toEqual([
    '/run/1/tarn-sockets/7.sock',
    '/tmp/tarn-sockets-N/7.sock',
  ]);
  // Says that /tmp does not exist, so it has to be missing from the list.
  const phone = { temporaryFolder: '/data/tmp', exists: (path: string) => path !== '/tmp' };
  expect(list({ platform: 'android', ...phone })).toEqual(['/data/tmp/tarn-sockets-N/7.sock']);
  expect(list({ platform: 'win32' })).toEqual(['\\\\.\\pipe\\tarn-sockets-N-7']);
  // The path has 105 characters. A sibling needs nine more, a hyphen and eight hex digits, and 114
  // are too many.
  expect(siblingSocketPath(`/${'x'.repeat(97)}/7.sock`)).toBeUndefined();
});

// The platform is passed in, so both sets of rules are checked wherever the tests run. A path with
// a host in it is refused on either.
test.each([
  ['/run/a.sock', 'linux', true],
  ['//host/a', 'linux', false],
  ['a.sock', 'linux', false],
  ['/a\0b', 'linux', false],
  ['\\\\.\\PIPE\\a', 'win32', true],
  ['//?/pipe/a', 'win32', true],
  ['\\\\host\\pipe\\a', 'win32', false],
  ['C:\\a', 'win32', false],
] as const)('%s on %s is on this machine: %s', (path, platform, expected) => {
  expect(isLocalIpcPath(path, platform)).toBe(expected);
});

test.each([
  ['{"msgV":0,"type":"auth","token":"t"}', 't'],
  ['{"msgV":2,"type":"auth","token":"t"}', undefined],
  ['{"msgV":1,"type":"user","token":"t"}', undefined],
  ['{"msgV":1,"type":"auth","token":""}', undefined],
  ['auth t', undefined],
])('%s presents %s', (line, token) => expect(parsePeerAuthLine(line)).toBe(token));
