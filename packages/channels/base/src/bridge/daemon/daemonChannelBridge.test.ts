/*
 * Drives a DaemonChannelBridge with a hand-fed session to check which daemon events reach a chat
 * and which stay with the session's owner. A test opens the bridge through openBridge, feeds
 * events in with tell or say, and compares the heard list, in which the emitted events land in
 * order. Prompts stay pending until end is called, so events can be placed inside or after a turn.
 * The last test needs no bridge and checks the picture helpers directly.
 */
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import { expect, test, vi } from 'vitest';
import { createChatPromptId } from '../promptIds.ts';
import { channelImageName, decodeChannelImage } from '../promptImages.ts';
import { DaemonChannelBridge } from './daemonChannelBridge.ts';
import type { DaemonPrompt, DaemonSession } from './daemonSession.ts';

/** A session of a daemon that tells what the test wants. */
class TestSession implements DaemonSession {
  readonly sessionId: string;
  readonly prompts: DaemonPrompt[] = [];
  readonly release = vi.fn(async () => {});
  readonly withdraw = vi.fn(async () => true);
  readonly respondToPermission = vi.fn(async () => true);
  readonly upload = async () => ({ type: 'image' });
  readonly ask = async () => undefined;
  readonly getAnswer = async () => 'All that was said';
  /**
   * Holds the resolver of the read that is under way. It has one entry while the bridge waits for
   * an event and none while it handles one, which is what tell relies on.
   */
  private readonly waiting: Array<(event: DaemonEventEnvelope | undefined) => void> = [];
  private endTurn = () => {};

  constructor(sessionId = 's') {
    this.sessionId = sessionId;
  }

  async *events(): AsyncGenerator<DaemonEventEnvelope> {
    for (;;) {
      // The resolver is queued only when the reader asks for the next event, so an entry here
      // means that the previous one has been dealt with.
      const event = await new Promise<DaemonEventEnvelope | undefined>(resolve =>
        this.waiting.push(resolve),
      );
      if (!event) return;
      yield event;
    }
  }

  /**
   * Takes no notice of the abort signal, so only end lets a turn finish. The prompt is recorded
   * and endTurn set in the same synchronous run, so a test that sees the prompt in the list can
   * call end at once.
   */
  async prompt(prompt: DaemonPrompt): Promise<{ stopReason: string }> {
    this.prompts.push(prompt);
    await new Promise<void>(resolve => {
      this.endTurn = resolve;
    });
    return { stopReason: 'end_turn' };
  }

  /**
   * Returns only after the bridge has handled the event: the first wait finds a reader, the second
   * sees it come back for more. Assertions can therefore follow without further waiting. An event
   * that makes the bridge stop reading would leave the second wait to time out.
   */
  async tell(type: string, data: object = {}, promptId?: string): Promise<void> {
    await vi.waitFor(() => expect(this.waiting).toHaveLength(1));
    const event = { v: 1, type, data, _meta: { serverTimestamp: 0 } } as const;
    this.waiting.shift()?.({ ...event, ...(promptId !== undefined && { promptId }) });
    await vi.waitFor(() => expect(this.waiting).toHaveLength(1));
  }

  /**
   * Without a promptId the text counts as something the agent said unasked.
   */
  say(text: string, promptId?: string): Promise<void> {
    const content = { type: 'text', text };
    const update = { sessionUpdate: 'agent_message_chunk', content };
    return this.tell('session_update', { update }, promptId);
  }

  end(): void {
    this.endTurn();
  }

  /**
   * Ends the generator as a stream that simply runs out, which the bridge reports as
   * 'stream_ended'.
   */
  close(): void {
    this.waiting.shift()?.(undefined);
  }
}

const question = (requestId: string) => ({
  requestId,
  toolCall: { toolCallId: 'c' },
  options: [{ optionId: 'yes', name: 'Yes', kind: 'allow_once' }],
});
/**
 * Serves both as the reply of a chat and, spread beside a requestId, as the data of a
 * permission_resolved event.
 */
const resolved = { outcome: { outcome: 'selected', optionId: 'yes' } } as const;

async function openBridge(session = new TestSession(), { isStored = false } = {}) {
  const bridge = new DaemonChannelBridge({
    sessionFactory: async () => session,
    recoverAnswer: async () => undefined,
    isLive: async () => true,
  });
  // Texts, request ids and reasons share one list, so a single comparison also proves that nothing
  // else was heard and in which order things came.
  const heard: unknown[] = [];
  bridge.on('backgroundResponse', (_id, text) => heard.push(text));
  bridge.on('permissionRequest', ({ requestId }) => heard.push(requestId));
  bridge.on('permissionResolved', ({ requestId }) => heard.push(`${requestId} is settled`));
  bridge.on('sessionDied', ({ reason }) => heard.push(reason));
  // The id has to be that of the TestSession, since the bridge rejects a session other than the
  // one it asked for.
  if (isStored) await bridge.loadSession('s', '/a', { sourceId: 'chat' });
  else await bridge.newSession('/a', { sourceId: 'chat' });
  return { bridge, session, heard };
}

test('the chat hears what it has asked for, and what nobody has', async () => {
  const { bridge, session, heard } = await openBridge();
  const answer = bridge.prompt('s', 'Hello', { promptId: 'ours' });
  await vi.waitFor(() => expect(session.prompts).toHaveLength(1));
  await session.say('For the owner', 'his');
  await session.tell('permission_request', question('his question'), 'his');
  await session.say('For us', 'ours');
  session.end();
  expect(await answer).toEqual({ text: 'For us', stopReason: 'end_turn' });
  await session.say('By the way');
  // Carries no promptId in its data either, so it closes the unasked text, which is then heard as
  // one background response.
  await session.tell('turn_complete');
  expect(heard).toEqual(['By the way']);
  // The question was never put to the chat, so there is no pending entry to answer.
  expect(await bridge.respondToPermission('his question', resolved)).toBe(false);
  session.close();
  await vi.waitFor(() => expect(heard).toEqual(['By the way', 'stream_ended']));
});

test('a question is settled once, whoever has answered it', async () => {
  const { bridge, session, heard } = await openBridge();
  await session.tell('permission_request', question('q'));
  expect(await bridge.respondToPermission('q', resolved)).toBe(true);
  expect(await bridge.respondToPermission('q', resolved)).toBe(false);
  await session.tell('permission_resolved', { requestId: 'q', ...resolved });
  // The first notice removed the entry, so this one finds no owner and is dropped.
  await session.tell('permission_resolved', { requestId: 'q', ...resolved });
  // Options that are not a list make the request malformed: it is reported to the log and not
  // emitted.
  await session.tell('permission_request', { requestId: 'broken', options: 'none' });
  expect(heard).toEqual(['q', 'q is settled']);
});

test('what an agent asks later is for those who have sent its prompt', async () => {
  const { session, heard } = await openBridge();
  await session.tell('permission_request', question('a chat asked'), createChatPromptId());
  await session.tell('permission_request', question('no one else was there'));
  // A promptId that is neither ours nor a chat's marks the session as shared. From here on a
  // question without an id is withheld, while one with a chat id still gets through.
  await session.say('For the owner', 'his');
  await session.tell('permission_request', question('the owner asked'), 'his');
  await session.tell('permission_request', question('may be his'));
  await session.tell('permission_request', question('a chat asked again'), createChatPromptId());
  expect(heard).toEqual(['a chat asked', 'no one else was there', 'a chat asked again']);
});

test('in a session of an earlier process, its owner may have been at work', async () => {
  // Loading by id marks the session as shared from the start, so the first question without an id
  // is already withheld.
  const { session, heard } = await openBridge(new TestSession(), { isStored: true });
  await session.tell('permission_request', question('may be his'));
  await session.tell('permission_request', question('a chat asked'), createChatPromptId());
  expect(heard).toEqual(['a chat asked']);
});

test('what was said without a connection is asked for afterwards', async () => {
  const { bridge, session } = await openBridge();
  const answer = bridge.prompt('s', 'Hello', { promptId: 'ours' });
  await vi.waitFor(() => expect(session.prompts).toHaveLength(1));
  // Has to come after the prompt was sent, because sending one resets the gap flag. With the flag
  // set, the answer is fetched whole and 'was said' is not used.
  await session.tell('state_resync_required');
  await session.say('was said', 'ours');
  session.end();
  expect((await answer).text).toBe('All that was said');
});

test('a session that comes too late, or is another one, is left again', async () => {
  const { bridge, session } = await openBridge();
  await expect(bridge.loadSession('other', '/a', { sourceId: 'chat' })).rejects.toThrow(
    'Daemon returned session s while loading other',
  );
  expect(session.release).toHaveBeenCalledOnce();
  // The factory's result arrives only after stop has set its flag, so the new session is refused
  // when it comes.
  const late = bridge.newSession('/a', { sourceId: 'chat' });
  const stopped = bridge.stop();
  await expect(late).rejects.toThrow('closed meanwhile');
  await stopped;
  // One TestSession stands for them all, so the counts add up: the wrong id, the session held
  // until the stop, and the late one.
  expect(session.release).toHaveBeenCalledTimes(3);
});

test('pictures get names, and are measured before they are decoded', () => {
  // map hands over the index as well. The refused PDF still uses up a place, so the third picture
  // is numbered 3.
  const names = ['image/png', 'application/pdf', 'image/webp'].map(channelImageName);
  expect(names).toEqual(['image.png', undefined, 'image-3.webp']);
  // Eight characters make 8 * 3 / 4 = 6 bytes, less two for the padding, which gives 4.
  expect(decodeChannelImage('AAAAAA==').bytes).toHaveLength(4);
  expect(decodeChannelImage('').problem).toBe('empty once base64-decoded');
  // 14 Mi characters would decode to 10.5 MiB, just over the limit.
  expect(decodeChannelImage('A'.repeat(14 * 1024 * 1024)).problem).toBe('larger than 10 MiB');
});
