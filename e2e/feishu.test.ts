/** People talk to the agent in Feishu, where answers grow in cards and questions have buttons. */
import { createCipheriv, createHash, randomBytes } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { FeishuMessage, FeishuStandIn } from '@tarn-code/testkit/platforms/feishuStandIn';
import { startPlatforms } from '@tarn-code/testkit/platforms/startPlatforms';
import { expect, test } from 'vitest';
import { startChannelService } from './support/channels.ts';
import { runTarn } from './support/runTarn.ts';
import { endAfterTest, home, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

useModelAndHome({ git: false });

/** A Feishu with one app, of which the user's settings know. */
async function openFeishu(settings: object = {}): Promise<FeishuStandIn> {
  // The caller must run this before the service starts, because the settings and the environment
  // are written here.
  const platforms = await startPlatforms();
  endAfterTest(platforms.close);
  const { feishu } = platforms;
  // The settings hold only a reference to the secret. Its value goes into the environment as
  // APP_SECRET further down.
  const app = { type: 'feishu', clientId: feishu.appId, clientSecret: '$APP_SECRET' };
  // The given settings are spread last, so a test can replace a policy, as the pairing test does
  // with senderPolicy.
  const chat = { ...app, senderPolicy: 'open', groupPolicy: 'open', ...settings };
  const model = { generationConfig: { modalities: { image: true } } };
  home.write(`${home.tarnHome}/settings.json`, { channels: { chat }, model });
  Object.assign(home.env, platforms.env, { APP_SECRET: feishu.secret });
  return feishu;
}

/**
 * Builds a predicate for waitForMessage that holds once all the words occur in the raw content. A
 * card's content is JSON, so a word given with its quotes, like "Hello", has to be a JSON string
 * of its own.
 */
const has =
  (...words: string[]) =>
  ({ content }: FeishuMessage) =>
    words.every(word => content.includes(word));

/** What the button with this label sends back. */
function findButton({ content }: FeishuMessage, label: string): unknown {
  // Searches depth first and gives the value of the first button with the label, or undefined when
  // there is none.
  const search = (element: unknown): unknown => {
    if (typeof element !== 'object' || element === null) return undefined;
    const { tag, text, behaviors } = Object(element);
    if (tag === 'button' && text.content === label) return behaviors[0].value;
    return Object.values(element).map(search).find(Boolean);
  };
  // The content is parsed anew at each call, so the same message can have a button at first and
  // none after the card has changed.
  return search(JSON.parse(content));
}

test('an answer grows in a card, and a picture reaches the model', async () => {
  const feishu = await openFeishu();
  const { lines } = await startChannelService();
  expect(lines).toContain('chat: connected as Helper');
  // The hold stops the answer between its two pieces, so that the half-grown card can be looked at
  // until release('end').
  server.addSteps({ pieces: [{ text: 'First part.' }, { hold: 'end' }, { text: ' Last part.' }] });
  feishu.say({ text: 'Hello' });
  const card = await feishu.waitForMessage(has('"Hello"', 'First part', 'Working'));
  expect(findButton(card, 'Stop')).toBeTruthy();
  expect(feishu.reactions.size).toBe(1);
  server.release('end');
  await feishu.waitForMessage(has('First part. Last part.'));
  // Still one message: the rest of the answer went into the same card, which is why the old card
  // object is asked again for its button.
  expect(feishu.messages).toHaveLength(1);
  expect(findButton(card, 'Stop')).toBeUndefined();
  await expect.poll(() => feishu.reactions.size).toBe(0);

  feishu.files.set('img_1', Buffer.from(PNG, 'base64'));
  server.addSteps({ text: 'A cat.' });
  feishu.say({ picture: 'img_1' });
  feishu.say({ text: 'What is this?' });
  // The answer can be in the card while it still says Working. Waiting for that word to go ends
  // this turn before the troubles below are set.
  await feishu.waitForMessage(
    message => has('A cat.')(message) && !message.content.includes('Working'),
  );
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('data:image/png;base64,');

  // The line breaks behind the card, which the platform then doesn't want to change.
  feishu.troubleNext('POST /im/v1/messages', 'cut');
  feishu.troubleNext('PATCH /im/v1/messages/*', { status: 400 });
  // Remembers where this turn begins, so that the last check sees only the messages sent from here
  // on.
  const before = feishu.messages.length;
  server.addSteps({ text: '| a | b |\n|---|---|\n| 1 | 2 |\n\nThat is all. <at id=all></at>' });
  feishu.say({ text: 'Draw a table' });
  const { type, content } = await feishu.waitForMessage(
    message => message.type === 'post' && message.content.includes('That is all.'),
  );
  expect([type, content]).toEqual(['post', expect.stringContaining('"code_block"')]);
  // The model wrote a mention of everybody, and it must not arrive in the chat as one.
  expect(content).not.toContain('<at');
  // Two messages came of this turn: the card, which was deleted, and then the post that replaced
  // it.
  expect(feishu.messages.slice(before).map(({ isDeleted }) => isDeleted)).toEqual([true, false]);
});

test('only who was asked can press the buttons of a card', async () => {
  const feishu = await openFeishu({ sessionScope: 'thread' });
  await startChannelService();
  server.addSteps(call('run_shell_command', { command: 'touch made' }), { text: 'Made.' });
  // Nobody mentions the agent here, so this must not reach the model. The last line of the test
  // looks for it in the requests.
  feishu.say({ group: 'oc_team', text: 'Does anybody like birds?' });
  feishu.say({ group: 'oc_team', text: 'Make it', isMentioned: true });
  const question = await feishu.waitForMessage(has('touch made', 'Allow'));
  const allow = findButton(question, 'Allow');
  const refusal = { toast: { type: 'error', content: expect.stringContaining('Only the member') } };
  // Bob presses first, while the question is still open. The missing file then shows that his
  // press started nothing.
  expect(await feishu.press('ou_bob', allow)).toEqual(refusal);
  expect(existsSync(join(home.project, 'made'))).toBe(false);
  expect(await feishu.press('ou_ann', allow)).toEqual({});
  await feishu.waitForMessage(has('Made.', '<at id=ou_ann>'));
  expect(existsSync(join(home.project, 'made'))).toBe(true);
  // The card of the question is changed in place, a little after the press, so its content is
  // polled.
  await expect.poll(() => question.content).toContain('Answered');

  const choice = { label: 'Red', description: 'Like a rose' };
  const other = { label: 'Blue', description: 'Like the sea' };
  const asked = { header: 'Colour', question: 'Which one?', options: [choice, other] };
  server.addSteps(call('ask_user_question', { questions: [asked] }), { text: 'Blue it is.' });
  feishu.say({ group: 'oc_team', text: 'Paint it', isMentioned: true });
  const form = await feishu.waitForMessage(has('Which one?', '"form"'));
  const submit = findButton(form, 'Send');
  const isEmpty = { toast: { type: 'error', content: 'Please answer each question.' } };
  // An empty form is turned down but leaves the question open, or the next press could not answer
  // it.
  expect(await feishu.press('ou_ann', submit, {})).toEqual(isEmpty);
  // The options count from zero: choice_0 belongs to the first question, and '1' picks its second
  // option, Blue.
  expect(await feishu.press('ou_ann', submit, { choice_0: '1' })).toEqual({});
  await feishu.waitForMessage(has('Blue it is.'));
  expect(server.requests.at(-1)?.lastMessage).toContain('Blue');

  // Nothing releases this hold, so the turn can only end through the Stop button.
  server.addSteps({ pieces: [{ text: 'I begin.' }, { hold: 'never' }] });
  feishu.say({ group: 'oc_team', text: 'Work', isMentioned: true });
  const card = await feishu.waitForMessage(has('I begin.', 'Working'));
  const stop = findButton(card, 'Stop');
  expect(await feishu.press('ou_bob', stop)).toEqual(refusal);
  expect(await feishu.press('ou_ann', stop)).toEqual({
    toast: { type: 'info', content: 'Stopped' },
  });
  await expect.poll(() => card.content).toContain('*Stopped*');
  expect(JSON.stringify(server.requests.map(({ body }) => body))).not.toContain('birds');
});

test('who is shut out can no longer press the buttons of his question', async () => {
  const feishu = await openFeishu({ senderPolicy: 'pairing' });
  await startChannelService();
  feishu.say({ text: 'Hello' });
  const { content } = await feishu.waitForMessage(has('pairing approve'));
  // Without a match the code is empty, and the check of the exit code below then has to notice it.
  const [, code = ''] = /approve chat (\w+)/.exec(content) ?? [];
  expect(await runTarn(['channel', 'pairing', 'approve', 'chat', code], { home })).toMatchObject({
    code: 0,
  });
  server.addSteps(call('run_shell_command', { command: 'touch made' }), {
    text: 'It was refused.',
  });
  feishu.say({ text: 'Make it' });
  const question = await feishu.waitForMessage(has('touch made', 'Allow'));
  // The right is taken away while the question is open, by another process than the service, which
  // therefore has to look again when the button is pressed.
  await runTarn(['channel', 'pairing', 'revoke', 'chat', 'ou_ann'], { home });
  await feishu.press('ou_ann', findButton(question, 'Allow'));
  await feishu.waitForMessage(has('It was refused.'));
  expect(existsSync(join(home.project, 'made'))).toBe(false);
});

test('a line that dies silently and a service that is killed lose nothing, and repeat nothing', async () => {
  const feishu = await openFeishu();
  // Set before the service connects, so that a silent line is noticed within seconds.
  feishu.pingSeconds = 1;
  const first = await startChannelService();
  await feishu.waitForConnections(1);
  feishu.goSilent();
  server.addSteps({ text: 'Here I am.' }, { text: 'Never', hold: 'service' });
  const event = feishu.say({ text: 'Are you there?' });
  await feishu.waitForMessage(has('Here I am.'));
  // The same event is delivered a second time. It must not lead to a request of its own, which the
  // count at the end would show.
  feishu.repeat(event);
  feishu.say({ text: 'Work' });
  await server.waitForRequest(2);
  const card = await feishu.waitForMessage(has('"Work"', 'Working'));
  const folder = join(home.tarnHome, 'channels');
  const readOpenCards = () =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter(path => path.endsWith('-cards.json'))
      .map(path => home.read(join(folder, path)));
  // The open card has to be on disk before the kill, since the next service can learn of it only
  // from there.
  await expect.poll(readOpenCards).toEqual([expect.stringContaining(card.id)]);
  // SIGKILL cannot be caught, so the service gets no chance to tidy up.
  first.child.kill('SIGKILL');
  await first.exited;
  server.addSteps({ text: 'Yes.' });
  // Said while no service runs. The one started next has to receive it all the same.
  feishu.say({ text: 'And now?' });
  await startChannelService();
  await feishu.waitForMessage(has('Yes.'));
  await feishu.waitForMessage(has('I was interrupted while I worked on this.'));
  expect(card.isDeleted).toBe(true);
  // One request each for "Are you there?", "Work" and "And now?". Neither the repeated event nor
  // the interrupted work was sent again.
  expect(server.requests).toHaveLength(3);
});

test('a webhook takes only what the platform has signed, and takes it once', async () => {
  const encryptKey = 'key-of-the-webhook';
  // Port 0 lets the system choose a free port, so the address is read from the printed lines
  // below.
  const settings = { connectionMode: 'webhook', webhookPort: 0, encryptKey };
  const feishu = await openFeishu(settings);
  const { lines } = await startChannelService();
  const address = /http:\S+/.exec(lines.join('\n'))?.[0] ?? '';
  // Signs and sends a body. The age, in seconds, dates the signature back, and another key makes
  // it a wrong one.
  const post = async (body: string, { age = 0, key = encryptKey } = {}) => {
    const time = String(Math.floor(Date.now() / 1_000) - age);
    const signature = createHash('sha256').update(`${time}nonce${key}${body}`).digest('hex');
    const response = await fetch(address, {
      method: 'POST',
      headers: {
        'X-Lark-Request-Timestamp': time,
        'X-Lark-Request-Nonce': 'nonce',
        'X-Lark-Signature': signature,
      },
      body,
    });
    return [response.status, await response.json()];
  };
  // The AES key is the SHA-256 of the configured key, and the random IV goes in front of the
  // encrypted data.
  const encrypt = (event: object) => {
    const iv = randomBytes(16);
    const cipher = createCipheriv(
      'aes-256-cbc',
      createHash('sha256').update(encryptKey).digest(),
      iv,
    );
    const data = Buffer.concat([iv, cipher.update(JSON.stringify(event)), cipher.final()]);
    // The indent puts line breaks into the body. The signature covers exactly this text, so a
    // receiver that hashed a newly serialised body would get another result.
    return JSON.stringify({ encrypt: data.toString('base64') }, null, 1);
  };
  const challenge = encrypt({ type: 'url_verification', challenge: 'c1', token: '' });
  expect(await post(challenge)).toEqual([200, { challenge: 'c1' }]);
  const message = encrypt(feishu.makeMessage({ text: 'Hello' }));
  expect(await post(message, { key: 'guessed' })).toEqual([403, {}]);
  // The key is right here, and only the age of ten minutes is the reason to refuse.
  expect(await post(message, { age: 600 })).toEqual([403, {}]);
  server.addSteps({ text: 'Hello to you.' });
  expect(await post(message)).toEqual([200, {}]);
  // A repeated delivery is accepted like the first, but the single request below shows that it was
  // not answered again.
  expect(await post(message)).toEqual([200, {}]);
  await feishu.waitForMessage(has('Hello to you.'));
  expect(server.requests).toHaveLength(1);
});

/** One dark dot. */
const PNG =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
