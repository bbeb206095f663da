/** People talk to the agent in their chats. */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { AnswerStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { expect, test } from 'vitest';
import { findAgent, openTelegram, startChannelService } from './support/channels.ts';
import { runTarn } from './support/runTarn.ts';
import { endAfterTest, home, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

useModelAndHome({ git: false });

test('a stranger gets a code, and with it approved an answer', async () => {
  const { telegram } = await openTelegram();
  const { lines } = await startChannelService();
  expect(lines).toEqual(['chat: connected as @my_bot']);
  telegram.say({ text: 'Hello' });
  const { text } = await telegram.waitForSent(1);
  const code = /is: (\w{8})\n/.exec(text)?.[1] ?? '';

  // The code is typed in lower case, so its case must not matter. The command runs outside the
  // project and still has to find the channel.
  const approval = ['channel', 'pairing', 'approve', 'chat', code.toLowerCase()];
  const { stdout } = await runTarn(approval, { home, cwd: home.home });
  expect(stdout).toContain('Approved the user Member 1 (1)');
  server.addSteps({ text: 'Hello to you, **too**.' });
  telegram.say({ text: 'Hello again' });
  // The Markdown of the model becomes the HTML that Telegram is told to expect.
  expect(await telegram.waitForSent(2)).toMatchObject({
    chat_id: '1',
    text: 'Hello to you, <b>too</b>.',
    parse_mode: 'HTML',
  });
  expect(telegram.typing).toContain('1');
  // The first "Hello" came before the approval and is not kept for later: request 0 already holds
  // the second message.
  expect(server.requests[0]?.lastMessage).toContain('Hello again');
  // Under these words the owner finds it.
  const sessions = await runTarn(['sessions', 'list', '--json'], { home });
  expect(JSON.parse(sessions.stdout)).toMatchObject({ prompt: 'Hello again' });
  // Telegram sends it when somebody opens the bot.
  telegram.say({ text: '/start' });
  expect((await telegram.waitForSent(3)).text).toContain('Send any message to chat');

  telegram.files.set('file-1', 'The safe is blue.');
  // The name is chosen by the sender and holds a step upwards and a space. The path told to the
  // model ends in a name with an underscore in place of the space.
  const document = { file_id: 'file-1', file_name: '../my notes.txt' };
  server.addSteps({ text: 'Thanks.' });
  telegram.say({ text: '', fields: { caption: 'My notes', document } });
  await telegram.waitForSent(4);
  // The test takes the path from the message, as the model would, and uses it for the tool call
  // below.
  const path = /from the chat: (.*my_notes\.txt)\]/.exec(server.requests[1]?.lastMessage ?? '');
  // Nobody has to allow it.
  server.addSteps(call('read_file', { file_path: path?.[1] }), { text: 'Blue.' });
  telegram.say({ text: 'What colour is the safe?' });
  expect((await telegram.waitForSent(5)).text).toBe('Blue.');
  expect(server.requests.at(-1)?.lastMessage).toContain('The safe is blue.');

  telegram.say({ text: '/new' });
  await telegram.waitForSent(6);
  // A conversation may begin with a command.
  telegram.say({ text: '/context' });
  expect((await telegram.waitForSent(7)).text).toContain('tokens used');
});

test('topics of a group are conversations of their own, and what is not for the bot is silence', async () => {
  const { telegram } = await openTelegram({
    senderPolicy: 'open',
    groupPolicy: 'open',
    sessionScope: 'chat_thread',
  });
  await startChannelService();
  // All replies share one hold, so a single release lets every conversation go on.
  const answer = (about: string) => ({
    when: ({ lastMessage }: { lastMessage: string }) => lastMessage.includes(about),
    text: `About ${about}.`,
    hold: 'both',
  });
  server.addSteps(answer('cats'), answer('dogs'), answer('mice and rats'));
  const group = { chat: -5 };
  // This message and the next two are not for the bot: one doesn't name it, one is a command for
  // another bot, and one was written by a bot. None of them may show up in a request.
  telegram.say({ ...group, from: 3, text: 'Does anybody like birds?' });
  telegram.say({ ...group, from: 3, text: '/new@other_bot' });
  telegram.say({
    ...group,
    text: '@my_bot fish',
    fields: { from: { id: 8, is_bot: true, first_name: 'Robot' } },
  });
  telegram.say({ ...group, from: 1, topic: 11, text: '@my_bot cats' });
  telegram.say({ ...group, from: 2, topic: 22, text: '@my_bot dogs' });
  // Two requests wait at the same time, so one topic doesn't have to wait for the other.
  await server.waitForRequest(2);
  // Written while the agent works, these are read together.
  telegram.say({ ...group, from: 1, topic: 11, text: '@my_bot mice' });
  telegram.say({ ...group, from: 1, topic: 11, text: '@my_bot and rats' });
  server.addSteps({
    when: ({ lastMessage }) => /mice[\s\S]*and rats/.test(lastMessage),
    text: 'About both.',
  });
  telegram.say({ ...group, from: 2, topic: 33, text: '/help@my_bot' });
  // The replies of the model are held, so the help text is the first message to be sent, and the
  // list below begins behind it.
  await telegram.waitForSent(1);
  server.release('both');
  await telegram.waitForSent(4);
  const sent = telegram.sent.map(({ message_thread_id, text }) => [message_thread_id, text]);
  expect(sent.slice(1).sort()).toEqual([
    [11, 'About both.'],
    [11, 'About cats.'],
    [22, 'About dogs.'],
  ]);
  const bodies = server.requests.map(({ body }) => JSON.stringify(body));
  expect(bodies.filter(body => /birds|fish/.test(body))).toEqual([]);
  // No request holds words of both topics, which shows that their histories are kept apart.
  expect(bodies.filter(body => body.includes('cats') && body.includes('dogs'))).toEqual([]);
});

test('a member of a chat is not the owner of the machine', async () => {
  const { telegram } = await openTelegram({ senderPolicy: 'open' });
  const notes = join(home.home, 'notes.txt');
  home.write(notes, 'The safe opens with 1234.');
  const file = join(home.tarnHome, 'settings.json');
  // The owner lets the agent run commands unasked, but this must not hold for people in the chat:
  // the command below still leads to a question.
  home.write(file, { ...JSON.parse(home.read(file)), tools: { approvalMode: 'yolo' } });
  // Kept as text, to show at the end that none of the commands has changed the file in any way.
  const settings = home.read(file);
  await startChannelService();
  const commands = ['/approval-mode yolo', '/config tools.approvalMode yolo --global', '/model x'];
  server.addSteps({ text: 'Hi.' });
  telegram.say({ text: 'Hello' });
  await telegram.waitForSent(1);
  for (const [index, text] of commands.entries()) {
    telegram.say({ text });
    // "Hello" has taken message 1, so the refusals of the three commands are messages 2, 3 and 4.
    expect((await telegram.waitForSent(index + 2)).text).toMatch(
      /^\/[\w-]+ is for the owner of this machine\.$/,
    );
  }
  server.addSteps(call('run_shell_command', { command: 'touch made' }));
  // For the owner such a reference could bring in the file. From a chat its content must stay out
  // of every request, which the search for 1234 below proves.
  telegram.say({ text: `see @${notes}` });
  expect((await telegram.waitForSent(5)).text).toContain('touch made');
  telegram.say({ text: 'no' });
  // Faster than anybody reads: it was meant for something else.
  expect((await telegram.waitForSent(6)).text).toContain('touch made');
  server.addSteps({ text: 'With pleasure.' });
  // A refusal that goes on with a wish is not met with the question again. The command is dropped,
  // and the model replies to the rest.
  telegram.say({ text: 'No, say hello' });
  expect((await telegram.waitForSent(7)).text).toBe('With pleasure.');
  telegram.say({ text: '/help' });
  expect((await telegram.waitForSent(8)).text).toContain('/cancel - stop what I am doing');
  server.addSteps(call('run_shell_command', { command: 'touch allowed' }), { text: 'Made.' });
  telegram.say({ text: 'Make it' });
  await telegram.waitForSent(9);
  // An answer counts when the question has stood for a while. The quick "no" above just brought
  // the question once more, and a quick "yes" could do the same.
  await wait(2_100);
  telegram.say({ text: 'yes' });
  expect((await telegram.waitForSent(10)).text).toBe('Made.');
  expect(existsSync(join(home.project, 'allowed'))).toBe(true);
  expect(existsSync(join(home.project, 'made'))).toBe(false);
  expect(JSON.stringify(server.requests.map(({ body }) => body))).not.toContain('1234');
  expect(home.read(file)).toBe(settings);
});

test('a "yes" is for what was asked last, and a command that waits is asked about again', async () => {
  const { telegram } = await openTelegram({ senderPolicy: 'open' });
  await startChannelService();
  const fact = JSON.stringify({ action: 'add', text: 'We deploy on Fridays' });
  // The first step is chosen by words in the body of a request, so it can wait in the list while
  // "Hello" takes the step behind it.
  server.addSteps(
    { when: { body: 'keep a fact for later conversations' }, text: fact },
    { text: 'Hi.' },
    call('run_shell_command', { command: 'touch made' }),
    { text: 'Made.' },
  );
  telegram.say({ text: 'Hello' });
  await telegram.waitForSent(1);
  telegram.say({ text: 'Make it' });
  const { text: question } = await telegram.waitForSent(2);
  // The question about the command is still open when this one is put, so two are waiting at the
  // same time.
  telegram.say({ text: 'Remember that we deploy on Fridays' });
  expect((await telegram.waitForSent(3)).text).toContain('Shall I remember this');
  await wait(2_100);
  // It belongs to the fact, which was asked about last, and must not start the command too. The
  // check for the file below would show it.
  telegram.say({ text: 'yes' });
  expect((await telegram.waitForSent(4)).text).toContain('I remember for this chat');
  telegram.say({ text: 'ok' });
  // The "ok" comes after the fact is settled, and before the waiting command has been asked about
  // anew. So it allows nothing, and the same question is sent again, word for word.
  expect((await telegram.waitForSent(5)).text).toBe(question);
  expect(existsSync(join(home.project, 'made'))).toBe(false);
  await wait(2_100);
  telegram.say({ text: 'yes' });
  expect((await telegram.waitForSent(6)).text).toBe('Made.');
});

test('a chat reads what it has sent, and nothing of the owner or of other chats', async () => {
  const { telegram } = await openTelegram({ senderPolicy: 'open', approvalMode: 'plan' });
  const memory = join(home.tarnHome, 'memories', 'MEMORY.md');
  home.write(memory, 'The safe opens with 1234.');
  telegram.files.set('letter', 'Dear Ann');
  await startChannelService();
  server.addSteps({ text: 'A letter.' });
  const document = { file_id: 'letter', file_name: 'letter.txt' };
  telegram.say({ from: 1, text: 'What is it?', fields: { document } });
  await telegram.waitForSent(1);
  // This path belongs to the chat of member 1. The test uses it for both members, so that the
  // difference lies in who asks and not in the file.
  const file_path = /file from the chat: ([^\]]+)/.exec(server.requests[0]?.lastMessage ?? '')?.[1];
  // Lets a member cause one tool call and returns what the model was told of it. The reply "Read."
  // ends the turn, so the last request holds the result of the tool.
  const read = async (from: number, tool: AnswerStep) => {
    server.addSteps(tool, { text: 'Read.' });
    // Counted before the message is sent, so that the wait is for the answer to this very message.
    const { length } = telegram.sent;
    telegram.say({ from, text: 'Read it' });
    expect((await telegram.waitForSent(length + 1)).text).toBe('Read.');
    return server.requests.at(-1)?.lastMessage;
  };
  expect(await read(1, call('read_file', { file_path }))).toContain('Dear Ann');
  expect(await read(2, call('read_file', { file_path }))).toContain('may only ask');
  expect(await read(2, call('read_file', { file_path: memory }))).toContain('may only ask');
  expect(await read(2, call('run_shell_command', { command: 'env' }))).toContain('may only ask');
  const search = { command: `cat ${home.tarnHome}/memories/* ${home.tarnHome}/tmp/*/*/*/*` };
  // Here the content is what counts and not the wording of a refusal: neither the memory of the
  // owner nor the letter of the other chat may be in the result.
  expect(await read(2, call('run_shell_command', search))).not.toMatch(/1234|Dear Ann/);
});

test('a talk goes on when the agent has died, and a service that was killed says so', async () => {
  const { telegram } = await openTelegram({ senderPolicy: 'open' });
  const first = await startChannelService();
  server.addSteps({ text: 'Blue.' }, { text: 'Never', hold: 'agent' });
  telegram.say({ text: 'My colour is blue' });
  await telegram.waitForSent(1);
  telegram.say({ text: 'Work' });
  await server.waitForRequest(2);
  // The agent is a process of its own, and the service goes on without it. It tells the chat and
  // has a new agent for the next message.
  process.kill(findAgent(first.child.pid), 'SIGKILL');
  expect((await telegram.waitForSent(2)).text).toBe('The agent has stopped.');

  server.addSteps({ text: 'Still blue.' }, { text: 'Never', hold: 'service' });
  telegram.say({ text: 'Which one?' });
  expect((await telegram.waitForSent(3)).text).toBe('Still blue.');
  // Index 2 is the first request of the new agent, and it already holds the conversation from
  // before.
  expect(JSON.stringify(server.requests[2]?.body)).toContain('My colour is blue');

  // It is still nobody but a member of a chat.
  telegram.say({ text: '/config a b' });
  expect((await telegram.waitForSent(4)).text).toContain('is for the owner');

  telegram.say({ text: 'Work again' });
  await server.waitForRequest(4);
  // An agent may take its time to leave, and has the conversation until then.
  const orphan = findAgent(first.child.pid);
  const release = () => signal(orphan, 'SIGCONT');
  // Stopped like this, the agent can't notice that its service is gone, and keeps the conversation
  // until it is told to go on.
  signal(orphan, 'SIGSTOP');
  // Registered right away, so that the process goes on even if the test fails before it lets it. A
  // second signal does no harm.
  endAfterTest(async () => release());
  first.child.kill('SIGKILL');
  await first.exited;
  server.addSteps({ text: 'Here I am.' });
  // Nobody reads the chat at this moment. The message has to wait at Telegram for the next
  // service.
  telegram.say({ text: 'Are you there?' });
  // The line breaks behind the message: it may have arrived, and is not sent again.
  telegram.troubleNext('sendMessage', 'cut');
  const second = await startChannelService();
  await telegram.waitForSent(5);
  release();
  // The sixth message is awaited after the release, as the conversation is not free before. Both
  // texts are sorted, so the test leaves open which came first.
  await telegram.waitForSent(6);
  expect(
    telegram.sent
      .slice(4)
      .map(({ text }) => text)
      .sort(),
  ).toEqual([
    'Here I am.',
    'I was interrupted while I worked on this. Write "go on", and I continue.',
  ]);
  // Blue, the first work, the question for the colour, the second work and "Are you there?" make
  // five. The interrupted work was not given to the model again, since the person is to decide
  // that.
  expect(server.requests).toHaveLength(5);

  // While one service runs, another must refuse to start instead of reading the same messages.
  const other = await runTarn(['channel', 'start'], { home });
  expect(other).toMatchObject({ code: 1, stderr: expect.stringContaining('already running') });
  const status = await runTarn(['channel', 'status'], { home });
  expect(status.stdout).toContain('chat: connected as @my_bot');
  expect((await runTarn(['channel', 'stop'], { home })).stdout).toContain('has stopped');
  await second.exited;
  // Half a minute after a lost answer its chat is told.
  const notice = 'My last answer may not have arrived.';
  // The message whose line was cut is among these six. Sent again, it would make seven.
  expect(telegram.sent.filter(({ text }) => text !== notice)).toHaveLength(6);
});

test('a wrong token and a bot that is read elsewhere are told in a sentence', async () => {
  const { telegram } = await openTelegram({ senderPolicy: 'open', approvalMode: 'yolo' });
  telegram.troubleNext('getUpdates', { status: 409, description: 'Conflict: terminated by other' });
  const { lines, child, exited } = await startChannelService();
  await expect.poll(() => lines.join()).toContain('Another program reads the messages of this bot');
  child.kill();
  await exited;
  // Replaced between two starts, because the running service would not see the change.
  home.env['BOT_TOKEN'] = '1:wrong';
  const refused = await startChannelService();
  // Nobody stops this service: with its one channel refused it has nothing to do and ends by
  // itself.
  await refused.exited;
  expect(refused.lines).toEqual([
    expect.stringContaining('everybody who finds the bot of "chat" can run commands'),
    'chat: not connected. Telegram does not know this token.',
    'Error: No channel could be connected.',
  ]);
});

test('work in the background tells of its end, and a loop runs by itself once its time has come', async () => {
  const { telegram } = await openTelegram({ senderPolicy: 'open', approvalMode: 'yolo' });
  const service = await startChannelService();
  const loop = { cron: '0 9 * * *', prompt: 'Tell the news', recurring: false };
  server.addSteps(call('mcp__channel_loops__create', loop), { text: 'At nine.' });
  telegram.say({ text: 'Tell me the news tomorrow' });
  expect((await telegram.waitForSent(1)).text).toBe('At nine.');
  // The command runs until the file exists, so the test decides when the work in the background
  // ends.
  const command = 'until [ -e built ]; do sleep 0.1; done';
  const background = { command, is_background: true };
  // The third reply is for a request that no message in the chat causes: the end of the command
  // brings it about.
  server.addSteps(call('run_shell_command', background), { text: 'Begun.' }, { text: 'Ended.' });
  telegram.say({ text: 'Build' });
  await telegram.waitForSent(2);
  home.write('built', '');
  await telegram.waitForSent(3);
  expect(telegram.sent.slice(1).map(({ text }) => text)).toEqual(['Begun.', 'Ended.']);
  expect(server.requests[1]?.lastMessage).toMatch(/Loop \w{8}\. Next: /);
  // The file of the loops is changed by hand below. The service has to be gone first, so that it
  // reads the new state at its next start.
  service.child.kill();
  await service.exited;

  const [folder = ''] = readdirSync(join(home.tarnHome, 'channels')).filter(name =>
    /-\w{12}$/.test(name),
  );
  const path = join(home.tarnHome, 'channels', folder, 'loops.json');
  const [stored] = JSON.parse(home.read(path));
  // With a creation date in the past, nine o'clock has come at least once since then, and the loop
  // is due at the start. The second entry has none of the fields of a loop and must be kept as it
  // is.
  home.write(path, [{ ...stored, createdAt: '2020-01-01T00:00:00.000Z' }, { from: 'later' }]);
  server.addSteps({ text: 'No news.' });
  await startChannelService();
  expect((await telegram.waitForSent(4)).text).toBe('No news.');
  // The file may be written a little after the answer was sent, so it is polled. The loop was not
  // recurring and is switched off after its one run.
  await expect
    .poll(() => JSON.parse(home.read(path)))
    .toEqual([
      expect.objectContaining({ enabled: false, lastStatus: 'ok', lastResultPreview: 'No news.' }),
      { from: 'later' },
    ]);
});

/** It may have ended by itself. */
function signal(pid: number, name: NodeJS.Signals): void {
  // Node throws when there is no process with this id. The signal may also be sent twice, by the
  // test itself and again when it ends.
  try {
    process.kill(pid, name);
  } catch {
    // Then there is nothing to do.
  }
}
