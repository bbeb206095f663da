/** Work goes on while its user has nothing but his phone. */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { openTelegram, startChannelService } from './support/channels.ts';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

useModelAndHome({ git: false });

/** Nobody reads a question faster, so an earlier answer is taken for one to something else. */
const read = () => wait(2_100);

// A plain yes and the /approve command are both tried, first by member 2 and then by member 1 who
// asked for the work. Numbers given to waitForSent count the bot's messages from the start of the
// test, so one message more or less shifts the checks that follow.
test('the member who was asked allows a command, and nobody else', async () => {
  const { telegram } = await openTelegram({
    senderPolicy: 'open',
    groupPolicy: 'open',
    sessionScope: 'chat_thread',
  });
  await startChannelService();
  // With 5,000 letters the command exceeds the 4,096 characters Telegram allows in one message, so
  // the question has to come in two. The word at its end shows that nothing was cut off.
  const command = `touch published # ${'a'.repeat(5_000)} end`;
  server.addSteps(call('run_shell_command', { command }), { text: 'Published.' });
  const group = { chat: -5 };
  const asked = telegram.say({ ...group, from: 1, text: '@my_bot publish it' });
  await telegram.waitForSent(2);
  // The two parts are joined because the opening words stand in the first and the possible answers
  // in the last.
  const question = telegram.sent.map(({ text }) => text).join('\n');
  expect(question).toMatch(/^May I run this\?/);
  expect(question).toContain('a end');
  expect(question).toMatch(/Answer: yes · always \(.*in this conversation.*\) · no$/);
  // The last part replies to the message that asked for the work. With selective set, Telegram
  // opens the reply field just for the member concerned and not for the whole group.
  expect(telegram.sent[1]).toMatchObject({
    reply_parameters: { message_id: asked },
    reply_markup: { force_reply: true, selective: true },
  });
  await read();
  telegram.say({ ...group, from: 2, text: 'yes' });
  telegram.say({ ...group, from: 2, text: '/approve@my_bot' });
  expect((await telegram.waitForSent(3)).text).toBe('Only Member 1 can answer this.');
  // This has to be checked before member 1 answers, since afterwards the file may exist.
  expect(existsSync(join(home.project, 'published'))).toBe(false);
  telegram.say({ ...group, from: 1, text: 'yes' });
  telegram.say({ ...group, from: 1, text: '/approve@my_bot' });
  await telegram.waitForSent(4);
  // Member 1 has answered twice, so the place of this text among the messages isn't fixed. It is
  // looked for in all of them.
  await expect.poll(() => telegram.sent.map(({ text }) => text)).toContain('Published.');
  expect(existsSync(join(home.project, 'published'))).toBe(true);

  // All of a change is read before it is allowed. One that is too long for that comes in smaller steps.
  const write = (lines: number) => {
    const content = Array.from({ length: lines }, (_, index) => `Line ${index} of many.\n`).join(
      '',
    );
    return call('write_file', { file_path: join(home.project, 'lines.txt'), content });
  };
  const count = telegram.sent.length;
  // The long write is turned down without a question to the member. The model reads the refusal
  // and takes its next step, the short write, which is the one asked about.
  server.addSteps(write(2_000), write(300), { text: 'Written.' });
  telegram.say({ ...group, from: 1, text: '@my_bot write it' });
  await telegram.waitForSent(count + 2);
  const change = telegram.sent.slice(count).map(({ text }) => text);
  expect(change.join('\n')).toMatch(
    /^May I change this\?[\s\S]*lines\.txt[\s\S]*\+Line 299 of many/,
  );
  // The short write still waits for its answer, so the latest request is the one that carried the
  // refusal of the long write. After the yes it would be another.
  expect(server.requests.at(-1)?.lastMessage).toContain('Do it in smaller steps.');
  await read();
  telegram.say({ ...group, from: 1, text: 'yes' });
  expect((await telegram.waitForSent(count + 3)).text).toBe('Written.');
  expect(home.read(join(home.project, 'lines.txt'))).toContain('Line 299');

  // Who was asked doesn't have to call the bot.
  server.addSteps({ text: JSON.stringify({ action: 'add', text: 'Bob is on holiday' }) });
  telegram.say({ ...group, from: 1, text: '@my_bot remember that Bob is on holiday' });
  expect((await telegram.waitForSent(count + 4)).text).toContain('Shall I remember this');
  // Member 2's yes gets no reply at all: the very next message is already the confirmation for
  // member 1. Neither yes mentions the bot.
  telegram.say({ ...group, from: 2, text: 'yes' });
  telegram.say({ ...group, from: 1, text: 'yes' });
  expect((await telegram.waitForSent(count + 5)).text).toContain('I remember for this chat');
});

test('an agent in the background asks the member who has begun its work', async () => {
  const { telegram } = await openTelegram({
    senderPolicy: 'open',
    groupPolicy: 'open',
    sessionScope: 'chat_thread',
  });
  // The name in this file is what subagent_type refers to below. Its approval mode hands the
  // agent's questions on to the chat.
  home.write(
    join(home.tarnHome, 'agents/careful.md'),
    '---\nname: careful\ndescription: Asks\napprovalMode: bubble\n---\nDo what you are told.',
  );
  await startChannelService();
  const work = { description: 'Publish', prompt: 'publish it', subagent_type: 'careful' };
  // The first step goes to the agent, whose request is recognised by its last message, and is held
  // back. The others serve the conversation in order: it starts the agent, says "Begun." and then
  // holds "Seen." for member 2.
  server.addSteps(
    {
      when: { lastMessage: 'publish it' },
      hold: 'agent',
      ...call('run_shell_command', { command: 'touch published' }),
    },
    call('agent', { ...work, run_in_background: true }),
    { text: 'Begun.' },
    { text: 'Seen.', hold: 'second' },
    { text: 'Done.', times: 'always' },
  );
  const group = { chat: -5 };
  telegram.say({ ...group, from: 1, text: '@my_bot begin' });
  expect((await telegram.waitForSent(1)).text).toBe('Begun.');
  telegram.say({ ...group, from: 2, text: '@my_bot look around' });
  // The four requests are the one for "begin", the agent's own, the one after the agent was
  // started, and member 2's. Now member 2's turn is the running one, and only then is the agent
  // let go. Its question must still go to member 1, who began the work.
  await server.waitForRequest(4);
  server.release('agent');
  expect((await telegram.waitForSent(2)).text).toContain('touch published');
  await read();
  telegram.say({ ...group, from: 2, text: '/approve@my_bot' });
  expect((await telegram.waitForSent(3)).text).toBe('Only Member 1 can answer this.');
  telegram.say({ ...group, from: 1, text: 'yes' });
  await expect.poll(() => existsSync(join(home.project, 'published'))).toBe(true);
  // Member 2's answer is still held, and is let go here so that the turn can end.
  server.release('second');
});

test('questions with choices, facts to remember, and a question on the side', async () => {
  const { telegram } = await openTelegram({ senderPolicy: 'open' });
  await startChannelService();
  const options = [
    { label: 'Blue', description: 'like the sky' },
    { label: 'Red', description: 'like a rose' },
  ];
  const questions = [
    { header: 'Colour', question: 'Which colour?', options },
    { header: 'Size', question: 'How large?', options },
  ];
  // One call carries both questions, but the chat gets them one after the other. The model hears
  // nothing until both are answered.
  server.addSteps(call('ask_user_question', { questions }), { text: 'Painted.' });
  telegram.say({ text: 'Paint it' });
  expect((await telegram.waitForSent(1)).text).toMatch(
    /^Which colour\?\n\n1\. Blue: like the sky\n2/,
  );
  await read();
  telegram.say({ text: '1' });
  expect((await telegram.waitForSent(2)).text).toMatch(/^How large\?/);
  await read();
  // An answer that is none of the choices is passed on in the member's own words, whereas "1"
  // above becomes the label "Blue".
  telegram.say({ text: 'as large as a house' });
  expect((await telegram.waitForSent(3)).text).toBe('Painted.');
  expect(server.requests[1]?.lastMessage).toContain('Which colour? Blue');
  expect(server.requests[1]?.lastMessage).toContain('How large? as large as a house');

  telegram.say({ text: '/remember we deploy on Fridays' });
  expect((await telegram.waitForSent(4)).text).toBe(
    'I remember for this chat: we deploy on Fridays',
  );
  telegram.say({ text: '/remember the key is sk-abcdefghijklmnopqrstuvwxyz123456' });
  expect((await telegram.waitForSent(5)).text).toContain("which I don't keep");
  // A new conversation has no history, so the fact can reach the model only by being remembered.
  telegram.say({ text: '/new' });
  await telegram.waitForSent(6);
  server.addSteps({ text: 'On Fridays.' }, { text: 'No idea.' }, { text: 'No idea.' });
  telegram.say({ text: 'When do we deploy?' });
  expect((await telegram.waitForSent(7)).text).toBe('On Fridays.');
  telegram.say({ from: 2, text: 'When do we deploy?' });
  await telegram.waitForSent(8);
  await runTarn(['-p', 'When do we deploy?'], { home, env: server.env });
  // The first two requests belong to the colours. The three left come from this chat, from another
  // user and from the command line, and just the first may hold the fact. The scripted "On
  // Fridays." doesn't match because of its capital letter.
  const holdsIt = server.requests
    .slice(2)
    .map(({ body }) => /on Fridays/.test(JSON.stringify(body)));
  expect(holdsIt).toEqual([true, false, false]);

  const count = server.requests.length;
  server.addSteps({ text: 'Built.', hold: 'work' });
  telegram.say({ text: 'Build it' });
  // The held step must be taken before the next is added, or the question on the side could get
  // "Built." for its answer.
  await server.waitForRequest(count + 1);
  server.addSteps({ text: 'It is noon.' });
  telegram.say({ text: '/btw what time is it?' });
  expect((await telegram.waitForSent(9)).text).toBe('BTW #1\n\nIt is noon.');
  server.release('work');
  expect((await telegram.waitForSent(10)).text).toBe('Built.');

  const change = { action: 'add', text: 'Bob is on holiday' };
  server.addSteps({ text: JSON.stringify(change) });
  telegram.say({ text: 'Remember that Bob is on holiday' });
  expect((await telegram.waitForSent(11)).text).toContain('"Bob is on holiday"');
  telegram.say({ text: 'yes' });
  await telegram.waitForSent(12);
  telegram.say({ text: '/memory' });
  expect((await telegram.waitForSent(13)).text).toMatch(/^m-.*Fridays\nm-.*: Bob is on holiday$/);
  // The fact is found by a part of its text, and capitals don't matter: "fridays" finds "Fridays".
  telegram.say({ text: '/forget fridays' });
  expect((await telegram.waitForSent(14)).text).toContain('I have forgotten: we deploy on Fridays');
});

test('named tasks work side by side, and a loop says what it could not do', async () => {
  const { telegram } = await openTelegram({ senderPolicy: 'open', multiSession: true });
  const service = await startChannelService();
  // Two tasks ask at the same time, so a step is chosen by what the message says and not by its
  // turn.
  const answer = (about: string, hold?: string) => ({
    when: ({ lastMessage }: { lastMessage: string }) => lastMessage.includes(about),
    text: `About ${about}.`,
    ...(hold && { hold }),
  });
  server.addSteps(answer('cats', 'both'), answer('dogs', 'both'));
  telegram.say({ text: 'cats' });
  await server.waitForRequest(1);
  telegram.say({ text: '/session new pets' });
  telegram.say({ text: 'dogs' });
  await server.waitForRequest(2);
  expect((await telegram.waitForSent(1)).text).toContain('new task "pets"');
  telegram.say({ text: '/session close pets' });
  expect((await telegram.waitForSent(2)).text).toContain('is at work');
  // This stops the current task, pets, and leaves the default one at work. After the release
  // "About cats." arrives, and nothing about dogs.
  telegram.say({ text: '/cancel' });
  expect((await telegram.waitForSent(3)).text).toBe('Cancelled current request.');
  server.release('both');
  expect((await telegram.waitForSent(4)).text).toBe('About cats.');
  server.addSteps({ text: 'Wuff.' });
  telegram.say({ text: 'Again' });
  expect((await telegram.waitForSent(5)).text).toBe('[pets] Wuff.');
  telegram.say({ text: '/sessions' });
  // The star marks the task that plain messages go to.
  expect((await telegram.waitForSent(6)).text).toBe(
    'Open tasks:\n- default (open, shared)\n* pets (open, shared)',
  );
  // The curly quotes must be understood just as the straight ones that the help shows.
  telegram.say({ text: '/loop add “* * * * *” Tell the news' });
  expect((await telegram.waitForSent(7)).text).toMatch(/^Loop \w{8}\. Next: .+ \(.+\)\.$/);
  service.child.kill();
  // The loops are changed only after the process has ended, so that the next service finds the
  // changed file when it starts.
  await service.exited;

  // Its time has come while nothing ran. Nobody is there who could allow the command.
  changeLoops(loop => ({ ...loop, createdAt: '2020-01-01T00:00:00.000Z' }));
  server.addSteps(call('run_shell_command', { command: 'touch news' }), { text: 'No news.' });
  await startChannelService();
  expect((await telegram.waitForSent(8)).text).toBe('[default] No news.');
  // The command was refused rather than left waiting, and the model was told why. Otherwise the
  // loop could not have reached "No news."
  expect(server.requests.at(-1)?.lastMessage).toContain('nobody is there to answer');
  expect(existsSync(join(home.project, 'news'))).toBe(false);
  // The task has outlived the service.
  server.addSteps({ text: 'Wuff again.' });
  telegram.say({ text: 'And now?' });
  expect((await telegram.waitForSent(9)).text).toBe('[pets] Wuff again.');
  // The new answer is "Wuff again.", so "Wuff." can only come from the history kept from before
  // the restart.
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('Wuff.');
  telegram.say({ text: '/help' });
  expect((await telegram.waitForSent(10)).text).toContain('/loop add "<cron>" <prompt> - have');
});

/** Of the only workspace that has channels. */
function changeLoops(change: (loop: object) => object): void {
  const channels = join(home.tarnHome, 'channels');
  const folder = readdirSync(channels).find(name => /-\w{12}$/.test(name)) ?? '';
  const path = join(channels, folder, 'loops.json');
  // Each loop passes through the given function and the whole list is written back, so fields that
  // the function leaves alone survive.
  home.write(path, JSON.parse(home.read(path)).map(change));
}
