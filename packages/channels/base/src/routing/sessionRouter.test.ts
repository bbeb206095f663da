/*
 * Drives SessionRouter with a counting agent and a real RoutesFile in a temporary folder. Calling
 * open again within a test plays a restart: the new router shares nothing with the earlier one but
 * the file r.json. Since sessions are numbered as they are made, the ids and the bridge's records
 * show whether a conversation was kept, loaded, copied or begun anew.
 */
import { EventEmitter } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  type ChannelBridge,
  type ChannelBridgeEvents,
  SessionGoneError,
  SessionHeldError,
} from '../bridge/channelBridge.ts';
import { RoutesFile } from './routesFile.ts';
import { SessionRouter } from './sessionRouter.ts';

/** An agent that only counts its sessions. */
class CountingBridge extends EventEmitter<ChannelBridgeEvents> implements ChannelBridge {
  /**
   * Each bridge counts from zero. Tests that restart set this to 5, so a session made later is
   * session-6 and can't be mistaken for the stored session-1.
   */
  made = 0;
  readonly loaded: string[] = [];
  readonly gone = new Set<string>();
  /** Each with what the owner has begun in its place. */
  readonly held = new Map<string, string | undefined>();
  /** So many sessions die while they are made. */
  dying = 0;

  async newSession() {
    const sessionId = `session-${++this.made}`;
    // The event reaches the router before the id does, so the death falls into its load window.
    // With dying at 1, the first session dies and the second lives.
    if (this.dying-- > 0) this.emit('sessionDied', { sessionId });
    return sessionId;
  }
  async loadSession(sessionId: string) {
    if (this.gone.has(sessionId)) throw new SessionGoneError('It is gone.');
    // Asked with has, since a held session without a successor is stored as undefined.
    if (this.held.has(sessionId)) {
      const successor = this.held.get(sessionId);
      throw new SessionHeldError('It is open elsewhere.', { cause: undefined, successor });
    }
    this.loaded.push(sessionId);
    return sessionId;
  }
  prompt = async () => ({ text: '', stopReason: 'end_turn' });
  btw = async (sessionId: string) => ({ sessionId, answer: undefined });
  cancelSession = async () => true;
  respondToPermission = async () => true;
  discardSession = async () => {};
  closeIfIdle = async () => true;
  getCommands = () => [];
  waitForCommands = async () => {};
  stop = async () => {};
}

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'routes-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

function open(bridge: ChannelBridge, cwd = '/'): SessionRouter {
  const getConfig = () => ({ sessionScope: 'user', cwd }) as const;
  const file = new RoutesFile(join(folder, 'r.json'));
  const isLasting = (channelName: string) => channelName === 'lasting';
  return new SessionRouter({
    bridge,
    getConfig,
    file,
    isLasting,
    isIsolated: ({ taskName }) => taskName === 'isolated',
    copySession: async sessionId => `copy of ${sessionId}`,
  });
}
const from = (senderId: string, chatId: string) => ({ channelName: 'chat', senderId, chatId });

test('messages that come together share one new session, and chats with mixed-up ids do not', async () => {
  const router = open(new CountingBridge());
  // The first two conversations both spell the key chat:1:2:3. The first holds it by the time the
  // second asks, so the second gets a key with a hash. The third message joins the operation of
  // the first.
  const both = [from('1', '2:3'), from('1:2', '3'), from('1', '2:3')];
  const ids = (await Promise.all(both.map(each => router.resolveSession(each)))).map(
    ({ sessionId }) => sessionId,
  );
  expect(ids[0]).toBe(ids[2]);
  expect(ids[1]).not.toBe(ids[0]);
  // This frees the plain key, yet the second chat must stay at its distinct one. Moving to the
  // plain key would cost it its session.
  router.removeSession(from('1', '2:3'));
  expect((await router.resolveSession(from('1:2', '3'))).sessionId).toBe(ids[1]);
});

test('a new agent loads what a chat had, and the chat learns when that is gone', async () => {
  // Without dispose, as after a crash: the route is already on the disk once the message is
  // resolved.
  await open(new CountingBridge()).resolveSession(from('1', '1'));
  const bridge = new CountingBridge();
  const router = open(bridge);
  expect(await router.resolveSession(from('1', '1'))).toEqual({
    sessionId: 'session-1',
    isFresh: false,
  });
  const next = new CountingBridge();
  next.made = 5;
  next.gone.add('session-1');
  router.setBridge(next);
  await router.restoreSessions();
  // Restoring only tries to load session-1 and logs that it is gone. The replacement is made by
  // the next message, which can then tell its chat through isFresh.
  expect(next.made).toBe(5);
  expect(await router.resolveSession(from('1', '1'))).toEqual({
    sessionId: 'session-6',
    isFresh: true,
  });
});

test('a channel that was moved to another project leaves no chat in the old one', async () => {
  await open(new CountingBridge(), '/old').resolveSession(from('1', '1'));
  const bridge = new CountingBridge();
  bridge.made = 5;
  const router = open(bridge, '/new');
  await router.restoreSessions();
  expect(await router.resolveSession(from('1', '1'))).toEqual({
    sessionId: 'session-6',
    isFresh: true,
  });
  expect(bridge.loaded).toEqual([]);
});

test('what is in other hands goes on in its successor or in a copy, but never on other files', async () => {
  const bridge = new CountingBridge();
  const router = open(bridge);
  const isolated = { ...from('3', '3'), taskName: 'isolated' };
  const chats = [from('1', '1'), from('2', '2'), isolated];
  for (const chat of chats) await router.resolveSession(chat);
  // With a limit of 0 all three sessions count as quiet. Were they still live, the router would
  // answer from memory and never ask loadSession.
  await router.closeQuietSessions(0);
  for (const [id, successor] of [['1', 'next'], ['2'], ['3']]) {
    bridge.held.set(`session-${id}`, successor);
  }
  const resolve = (chat: (typeof chats)[number] = isolated) => router.resolveSession(chat);
  expect(await resolve(chats[0])).toEqual({ sessionId: 'next', isFresh: false });
  expect(await resolve(chats[1])).toEqual({ sessionId: 'copy of session-2', isFresh: false });
  // A session with files of its own is not copied, and a named task gets no fresh session in its
  // place, so only the error is left.
  await expect(resolve()).rejects.toThrow('Could not load task "isolated"');
  // The next start finds them there.
  expect(open(new CountingBridge()).getSession(from('2', '2'))).toBe('copy of session-2');
});

test('a session that dies while it is made is made once more', async () => {
  const bridge = new CountingBridge();
  const router = open(bridge);
  bridge.dying = 1;
  expect((await router.resolveSession(from('1', '1'))).sessionId).toBe('session-2');
  // Both attempts, session-3 and session-4, die, and the router gives up instead of trying a third
  // time.
  bridge.dying = 2;
  await expect(router.resolveSession(from('2', '2'))).rejects.toThrow(
    '(2/2 attempts, key chat:2:2)',
  );
});

test('a quiet session is closed, and loaded again by its next message', async () => {
  const bridge = new CountingBridge();
  const router = open(bridge);
  await router.resolveSession(from('1', '1'));
  // The session was used well under a minute ago, so it stays open and the next message needs no
  // load.
  await router.closeQuietSessions(60_000);
  await router.resolveSession(from('1', '1'));
  expect(bridge.loaded).toEqual([]);
  await router.closeQuietSessions(0);
  await router.resolveSession(from('1', '1'));
  expect(bridge.loaded).toEqual(['session-1']);
});

test('after an orderly end only some channels go on', async () => {
  const first = open(new CountingBridge());
  await first.resolveSession(from('1', '1'));
  // The key begins with the channel's name, so the same sender and chat get a second session here.
  const lasting = { ...from('1', '1'), channelName: 'lasting' };
  await first.resolveSession(lasting);
  first.dispose();
  const second = open(new CountingBridge());
  // getSession only looks up the routes read from the file and makes nothing, so it shows what
  // dispose has left there.
  expect(second.getSession(from('1', '1'))).toBeUndefined();
  expect(second.getSession(lasting)).toBe('session-2');
});
