/** People ask the agent for work on their work platform: in messages, documents and todos. */
import { execSync } from 'node:child_process';
import { appendFileSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AnswerStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import type { FakeCall } from '@tarn-code/testkit/programs/createFakePrograms';
import { type FakeWorkspace, fakeSkiv } from '@tarn-code/testkit/programs/fakeSkiv';
import { expect, test } from 'vitest';
import { findWorkers, startChannelService, type TestService } from './support/channels.ts';
import { startDaemon } from './support/daemon.ts';
import { runTarn } from './support/runTarn.ts';
import { home, makeFakePrograms, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

useModelAndHome({ git: false });

type Stream = 'direct' | 'at' | 'groups';

interface Workspace {
  /** All whose command line begins like this. */
  listCalls(start: string): FakeCall[];
  /**
   * Adds one event to the file of a stream. The same id may be told on two streams, as the
   * platform does when a message reaches the bot in two ways.
   */
  say(stream: Stream, message: { conversation: string; id: string; text: string }): void;
  /** The command lines that wrote something and hold these words. The platform takes each id once. */
  listWritten(...words: string[]): string[];
}

function openWorkspace(settings: object, known: Omit<FakeWorkspace, 'events'> = {}): Workspace {
  const programs = makeFakePrograms();
  const file = (name: string) => join(home.home, `${name}.events`);
  // The same paths go to the fake program and to `say`, so a line appended here is what the
  // program has to tell as an event.
  const events = { direct: file('direct'), at: file('at'), groups: file('groups') };
  programs.add('skiv', fakeSkiv({ events, ...known }));
  home.env['PATH'] = programs.path;
  const work = { type: 'skiv', groupPolicy: 'open', ...settings };
  home.write('.tarn/settings.json', { channels: { work } });
  return {
    say(stream, { conversation, id, text }) {
      const line = {
        type: EVENT_TYPES[stream],
        event_id: `event-${id}`,
        message_id: id,
        conversation_id: conversation,
        content: text,
        sender_id: 'ann',
        sender_name: 'Ann',
        event_time: Date.now(),
      };
      appendFileSync(events[stream], `${JSON.stringify(line)}\n`);
    },
    listCalls: start =>
      programs.calls('skiv').filter(({ arguments: words }) => words.join(' ').startsWith(start)),
    listWritten(...words) {
      const lines = programs.calls('skiv').flatMap(call => {
        // A command line counts as writing if it ends with an id and the format, and others are
        // dropped. The flag lets the dot match line breaks, since a text may have several lines.
        const match = /^(.*) --uuid (\S+) --format json$/s.exec(call.arguments.join(' '));
        return match?.[1] && match[2] ? [[match[2], match[1]] as const] : [];
      });
      // Keyed by id, a command that was repeated counts once: two calls with the id u1 leave one
      // line, at the place of the first.
      const written = [...new Map(lines).values()];
      return written.filter(line => words.every(word => line.includes(word)));
    },
  };
}

test('each request has one answer, at the place where it was asked', async () => {
  // One of these must not be handed on to `skiv` and the other must. Both are set before the
  // start, and the names are compared at the end of the test.
  Object.assign(home.env, { DB_PASSWORD: 'hidden', SKIV_HOME: '/skiv' });
  // With an entry of its own, quiet does not share the rule of the wildcard: "Lunch?" gets neither
  // a request nor an answer there, while "Be quiet" in loud reaches the model.
  const groups = { '*': { requireMention: false }, quiet: {} };
  const reactions = { startReaction: 'eyes', endReaction: 'done' };
  // Written while the service was not there, or not told by any event.
  const missed = { messageId: 'm0', senderId: 'ann', content: '{"text":"Is it missed?"}' };
  // The history holds a message of the bot itself as well, which must not be taken for a missed
  // question.
  const own = { messageId: 'm9', senderId: 'bot', content: '{"text":"What I have said."}' };
  const { say, listCalls, listWritten } = openWorkspace(
    { senderPolicy: 'open', groups, ...reactions },
    { document: '# The plan', history: [{ conversationId: 'c0', messages: [own, missed] }] },
  );
  const { lines } = await startChannelService();
  expect(lines).toEqual(['work: connected as work']);
  const look = call('list_directory', { path: home.project });
  server.addSteps(
    { ...answer('Hello', 'Let me look.'), ...look },
    answer('Why does', 'A cable.'),
    answer('Shorten', 'It is short.'),
    answer('Be quiet', '`TARN_NO_REPLY`'),
    answer('Is it missed?', 'No.'),
    { ...answer('Paint', 'Never.'), hold: 'never' },
    { text: 'Hello, Ann.' },
  );
  say('direct', { conversation: 'c1', id: 'm1', text: 'Hello' });
  say('at', { conversation: 'team', id: 'm2', text: 'Why does it fail?' });
  say('groups', { conversation: 'quiet', id: 'm3', text: 'Lunch?' });
  // A comment in a document comes as a direct message whose text is JSON. The answer has to go to
  // the document under this key, and not to the conversation that brought the news.
  const comment = { documentId: 'd1', commentKey: 'k1', text: 'Shorten this.' };
  say('direct', { conversation: 'news', id: 'm4', text: JSON.stringify(comment) });
  say('groups', { conversation: 'loud', id: 'm5', text: 'Be quiet' });
  // The same message by another way.
  say('groups', { conversation: 'team', id: 'm2', text: 'Why does it fail?' });
  // He has changed his mind before the agent could begin.
  say('direct', { conversation: 'c2', id: 'm6', text: 'Paint the house.' });
  say('direct', { conversation: 'c2', id: 'm7', text: '/cancel' });
  // Counting texts would not show that all is through, because the reply to "Be quiet" sends none.
  await expect.poll(() => listWritten('--name done').length, { timeout: 20_000 }).toBe(5);
  // Sorted, since the conversations run side by side and may end in any order. In a group the
  // answer refers to the message, and m2 has one answer although two streams told of it.
  expect(listWritten('--text').sort()).toEqual([
    'chat message reply --conversation-id team --ref-msg-id m2 --ref-sender ann --text A cable.',
    'chat message send --open-chimewell-id open-ann --text Cancelled current request.',
    'chat message send --open-chimewell-id open-ann --text Hello, Ann.',
    'chat message send --open-chimewell-id open-ann --text No.',
    'document comment reply --document-id d1 --comment-key k1 --text It is short.',
  ]);
  // The order matters here: the first sign is taken away before the second is set.
  expect(listWritten('reaction', '--message-id m1')).toEqual([
    'chat message reaction add --conversation-id c1 --message-id m1 --name eyes',
    'chat message reaction remove --conversation-id c1 --message-id m1 --name eyes',
    'chat message reaction add --conversation-id c1 --message-id m1 --name done',
  ]);
  const read = server.requests.find(({ lastMessage }) => lastMessage.includes('Shorten'));
  expect(read?.lastMessage).toContain('\n> # The plan\nShorten this.');
  // Paint is left out so that the count does not depend on how far it got before it was cancelled.
  // The six are two for "Hello", which has a tool call, and one each for the cable, the document,
  // "Be quiet" and the missed message.
  const requests = server.requests.filter(({ lastMessage }) => !lastMessage.includes('Paint'));
  expect(requests).toHaveLength(6);
  const seen = listCalls('').flatMap(({ env }) => Object.keys(env ?? {}));
  expect([...new Set(seen)].filter(name => !PASSED.has(name))).toEqual([]);
  // An empty list would pass the check above, so this one shows that environments were recorded at
  // all.
  expect(seen).toContain('SKIV_HOME');
});

test('a killed service loses nothing and does nothing twice', async () => {
  const settings = { allowedUsers: ['ann'], approvalMode: 'yolo' };
  const { say, listCalls, listWritten } = openWorkspace(settings);
  // The input is empty and ends at once, so the command can't wait for more of it.
  const changeTodo = (change: string) => `skiv todo task ${change} < /dev/null`;
  const kill = async ({ child, exited }: TestService) => {
    child.kill('SIGKILL');
    await exited;
    // The programs that listen for events are processes of their own. The next service starts only
    // when those of the killed one have ended too.
    const isEnded = () => listCalls('event').every(({ signal }) => signal === 'SIGTERM');
    await expect.poll(isEnded, { timeout: 10_000 }).toBe(true);
  };
  const first = await startChannelService();
  // What was there before the first start is no news.
  await expect.poll(() => listCalls('todo task list').length).toBe(1);
  server.addSteps({ ...answer('How are you?', 'Lost.'), hold: 'killed' });
  say('direct', { conversation: 'c1', id: 'm1', text: 'How are you?' });
  await server.waitForRequest(1);
  say('direct', { conversation: 'c1', id: 'm2', text: 'And the others?' });
  // The second message waits behind the held one. It has to be on the disk before the kill, or the
  // test would not show that a stored message survives.
  await expect.poll(readCursor).toContain('And the others?');
  await kill(first);

  const { env } = home;
  // Both tasks are made while no service runs. Ann is allowed and gets her work done, while Bob is
  // a stranger and gets a pairing code as a comment on his task.
  execSync(changeTodo('create --id t1 --subject "Write notes" --creatorId ann'), { env });
  execSync(changeTodo('create --id t2 --subject "Buy tea" --creatorId bob'), { env });
  // The agent itself renames the task it works on, and this change must not come back to it as a
  // new task.
  const command = changeTodo('update --id t1 --subject "Notes" --creatorId ann');
  server.addSteps(
    answer('How are you?', 'Fine.'),
    answer('And the others?', 'They are fine, too.'),
    { ...answer('Write notes', 'I rename it.'), ...call('run_shell_command', { command }) },
    { text: 'Renamed.' },
  );
  const second = await startChannelService();
  const isThrough = () =>
    listWritten('--text').length === 4 && listCalls('todo task list').length === 3;
  await expect.poll(isThrough, { timeout: 20_000 }).toBe(true);
  expect(listWritten('--text').sort()).toEqual([
    'chat message send --open-chimewell-id open-ann --text Fine.',
    'chat message send --open-chimewell-id open-ann --text They are fine, too.',
    'todo comment add --task-id t1 --text Renamed.',
    expect.stringContaining('--task-id t2 --text Your pairing code is: '),
  ]);
  const again = server.requests.filter(({ lastMessage }) => lastMessage.includes('How are you?'));
  // The first match is the request that was cut off by the kill, and the second is its repetition
  // by the new service.
  expect(again[1]?.lastMessage).toContain('You were interrupted');

  // An orderly end leaves the work to the next start, too.
  server.addSteps({ ...answer('Paint', 'Lost.'), hold: 'stopped' });
  say('direct', { conversation: 'c1', id: 'm3', text: 'Paint the house.' });
  // Five requests came before: "How are you?" twice, "And the others?" once, and two for the notes
  // because of the tool call. The sixth is the one that is held.
  await server.waitForRequest(6);
  second.child.kill();
  await second.exited;
  // Neither what the agent has changed nor a comment is a new task.
  execSync(changeTodo('update --id t1 --subject "Notes" --creatorId ann --comments 5'), {
    env,
  });
  const code = /is: (\w{8})/.exec(listWritten('t2').join())?.[1] ?? '';
  // The approval is given while no service runs. The next start then takes up the task of Bob
  // without his asking again.
  await runTarn(['channel', 'pairing', 'approve', 'work', code], { home });
  server.addSteps(answer('Paint', 'It is blue.'), answer('Buy tea', 'There is some left.'));
  await startChannelService();
  await expect.poll(() => listWritten('--text').length, { timeout: 20_000 }).toBe(6);
  expect(listWritten('--text').slice(4).sort()).toEqual([
    'chat message send --open-chimewell-id open-ann --text It is blue.',
    'todo comment add --task-id t2 --text There is some left.',
  ]);
  const paint = server.requests.findLast(({ lastMessage }) => lastMessage.includes('Paint'));
  expect(JSON.stringify(paint?.body)).toContain('They are fine, too.');
  // To the six from above come the repeated Paint and the tea. The changes to the first task have
  // added none.
  expect(server.requests).toHaveLength(8);
});

test('the agent of a daemon works on while its channels are started anew', async () => {
  const { say, listCalls, listWritten } = openWorkspace({ senderPolicy: 'open' });
  const daemon = await startDaemon(['--channel', 'all']);
  server.addSteps({ text: 'Here I am.', hold: 'answer' }, { text: 'It rains.' });
  say('direct', { conversation: 'c1', id: 'm1', text: 'Are you there?' });
  await server.waitForRequest(1);
  process.kill(findWorkers(daemon.child.pid)[0] ?? 0, 'SIGKILL');
  // The calls of the killed process are counted too, so the number grows to four only when its
  // successor listens as well.
  await expect.poll(() => listCalls('event').length, { timeout: 10_000 }).toBe(4);
  say('direct', { conversation: 'c1', id: 'm2', text: 'And the weather?' });
  // The new process has to have taken the second message before the first reply is released, so
  // that both meet in it.
  await expect.poll(readCursor, { timeout: 10_000 }).toContain('And the weather?');
  server.release('answer');
  await expect.poll(() => listWritten('--text').length, { timeout: 20_000 }).toBe(2);
  expect(server.requests).toHaveLength(2);
});

/** An answer to the message that holds these words. */
function answer(about: string, text: string): AnswerStep {
  // The condition looks at the last message alone, so words that stand further back in the
  // conversation don't use up the step.
  return { text, when: ({ lastMessage }) => lastMessage.includes(about) };
}

/**
 * Gives an empty text while there is no such file yet, so that a poll can simply ask again. The
 * search goes through all folders below, and the first match is taken.
 */
function readCursor(): string {
  const folder = join(home.tarnHome, 'channels');
  const file = readdirSync(folder, { recursive: true }).find(name =>
    `${name}`.endsWith('-cursor.json'),
  );
  return file ? readFileSync(join(folder, `${file}`), 'utf8') : '';
}

const EVENT_TYPES: Readonly<Record<Stream, string>> = {
  direct: 'user_im_message_receive_o2o_all',
  at: 'user_im_message_receive_at',
  groups: 'user_im_message_receive_group_all',
};
/** Of the test's own environment, and what a shell adds. */
const PASSED: ReadonlySet<string> = new Set([
  ...['PATH', 'HOME', 'USER', 'LOGNAME', 'LANG', 'LC_ALL', 'TZ', 'TMPDIR', 'XDG_CONFIG_HOME'],
  ...['SKIV_HOME', 'SKIV_AGENT_PRODUCT', 'NO_COLOR', 'PWD', 'SHLVL', 'OLDPWD', '_'],
]);
