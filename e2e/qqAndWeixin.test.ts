/** People talk to the agent in QQ and Weixin. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openPlatforms, startChannelService } from './support/channels.ts';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

useModelAndHome({ git: false });

/**
 * A field written after this spread wins, which is how the last test sets `approvalMode` back to
 * `default`.
 */
const open = { senderPolicy: 'open', groupPolicy: 'open', approvalMode: 'yolo' };
const qqBot = { type: 'qq', appID: '102030', appSecret: 'secret-of-the-qq-bot', ...open };

test('QQ: a lost line, a kill and a repeated event give one answer each', async () => {
  // `old` copies the whole QQ setup and replaces the secret alone, so its token is refused while
  // `qq` connects within the same service.
  const { qq } = await openPlatforms({ qq: qqBot, old: { ...qqBot, appSecret: 'old' } });
  qq.heartbeatMs = 300;
  const first = await startChannelService();
  await expect.poll(() => first.lines).toContain('qq: connected as 102030');
  const refusal = 'QQ Bot token response missing access_token: appid or secret invalid';
  await expect.poll(() => first.lines).toContain(`old: not connected. ${refusal}`);
  // Two troubles are queued for one answer: the post meets 401, then 502, and goes through at the
  // third attempt. It must still count as the first answer to this message, hence `msg_seq: 1`.
  qq.troubleNext('messages', { status: 401 });
  qq.troubleNext('messages', { status: 502 });
  server.addSteps({ text: 'Hello Ann.' });
  const id = qq.say({ text: 'Hello' });
  // The same event arrives twice. One step is scripted for both, and the counts at the end of the
  // test show that the copy started no work.
  qq.repeatLast();
  expect(await qq.waitForSent(1)).toMatchObject({
    chat: 'users/ann',
    content: 'Hello Ann.',
    msg_id: id,
    msg_seq: 1,
  });

  qq.goSilent();
  server.addSteps({ text: 'It is a dot.' });
  const attachment = { url: 'https://multimedia.nt.qq.com.cn/dot', content_type: 'image/png' };
  // A picture without text and the question about it are two messages but one request: both are
  // looked for in `requests[1]`, and one step answers them.
  qq.say({ text: '', fields: { attachments: [attachment] } });
  qq.say({ text: 'What is this?' });
  // The platform has taken it, and its answer is lost.
  qq.troubleNext('messages', 'cut');
  expect((await qq.waitForSent(2)).content).toBe('It is a dot.');
  // The silent connection was given up and the session continued with `resume`, not begun anew.
  expect(qq.handshakes).toEqual(['identify', 'resume']);
  const asked = JSON.stringify(server.requests[1]?.body);
  expect(asked.includes(qq.picture.toString('base64'))).toBe(true);
  expect(asked).toContain('What is this?');

  // The first step is held and not released in this test, so the kill falls into the middle of the
  // work. The second step serves the process that follows.
  server.addSteps({ text: 'Never', hold: 'service' }, { text: 'Here again.' });
  qq.say({ text: 'Work' });
  await server.waitForRequest(3);
  first.child.kill('SIGKILL');
  await first.exited;
  qq.say({ text: 'Are you there?' });
  await startChannelService();
  await qq.waitForSent(4);
  // The first two texts came from the killed process. The other two are a notice about the broken
  // work and the new answer; the checks leave open which comes first.
  const since = qq.sent.slice(2).map(({ content }) => content);
  expect(since).toContain('Here again.');
  expect(since.join()).toContain('I was interrupted while I worked on this.');
  qq.order(9);
  // The first process made two handshakes and the second one; the fourth follows the order and
  // must be a new `identify`.
  await qq.waitForHandshakes(4);
  expect(qq.handshakes.at(-1)).toBe('identify');
  expect(qq.sent).toHaveLength(4);
  expect(server.requests).toHaveLength(4);
});

test('QQ: a long work in a group is told in four messages, and what is refused comes later', async () => {
  const { qq } = await openPlatforms({
    qq: { ...qqBot, groupAllPolicy: 'log', groupHistoryLimit: 5 },
  });
  const { lines } = await startChannelService();
  // Each of the six steps speaks and calls a tool, so with the closing text the model is asked
  // seven times. Steps 0 to 2 fill three messages, and the fourth gathers everything from step 3
  // on.
  const steps = Array.from({ length: 6 }, (_, index) => ({
    text: `Step ${index}.`,
    ...call('run_shell_command', { command: `echo ${index}` }),
  }));
  server.addSteps(...steps, { text: 'That was all.' });
  qq.say({ group: 'team', from: 'bob', text: 'The sky is green today', isAside: true });
  qq.say({ group: 'team', text: 'Work' });
  const last = await qq.waitForSent(4);
  expect(last).toMatchObject({ chat: 'groups/team', msg_seq: 4 });
  expect(last.content).toMatch(/^Step 3\.[\s\S]*That was all\.$/);
  expect(JSON.stringify(server.requests[0]?.body)).toContain('The sky is green today');

  qq.tell('GROUP_MSG_REJECT', { group_openid: 'team' });
  qq.troubleNext('messages', { status: 400, body: { message: 'not now' } });
  server.addSteps({ text: 'Too late.' }, { text: 'In time.' });
  qq.say({ group: 'team', text: 'One more' });
  await server.waitForRequest(8);
  // The refusal has to be logged before the next message is said, or `Too late.` might not be held
  // back yet when `In time.` is asked for.
  await expect.poll(() => lines.join()).toContain('takes no messages of its own accord');
  qq.say({ group: 'team', text: 'And now?' });
  await qq.waitForSent(6);
  expect(qq.sent.slice(4).map(({ content }) => content)).toEqual(['Too late.', 'In time.']);

  // Whatever is wrong with a text, its chat is told.
  const unwanted = { status: 400, body: { message: 'no links' } };
  qq.troubleNext('messages', unwanted);
  server.addSteps({ text: 'See a.test' }, { text: 'Here.' });
  qq.say({ group: 'team', text: 'Where?' });
  await expect.poll(() => lines.join()).toContain('was refused: no links');
  // The line was logged once for `Too late.`; the second belongs to this refusal.
  await expect.poll(() => lines.filter(line => line.includes('of its own accord'))).toHaveLength(2);
  // The next post is refused as well, and still the notice comes through, ahead of `Here.`. The
  // unwanted text itself is not repeated, unlike `Too late.` above.
  qq.troubleNext('messages', unwanted);
  qq.say({ group: 'team', text: 'Well?' });
  await qq.waitForSent(8);
  const told = qq.sent.slice(6).map(({ content }) => content);
  expect(told).toEqual(['QQ refused my earlier answer: no links', 'Here.']);
});

test('both sign in by a code, and one that can not connect leaves the other alone', async () => {
  const { qq, weixin } = await openPlatforms({
    qq: { ...open, type: 'qq' },
    家: { ...open, type: 'weixin' },
  });
  const none = await runTarn(['channel', 'start'], { home });
  expect(none.stdout + none.stderr).toContain('To bind one: tarn channel login qq');
  expect(none.stdout + none.stderr).toContain('To sign in: tarn channel login 家');
  // One entry for each code: the first expires, a second is drawn and confirmed. Hence two URLs in
  // the output.
  weixin.scans.push('expired', 'confirmed');
  const login = await runTarn(['channel', 'login', '家'], { home });
  expect(login.stdout).toContain('▄');
  expect(login.stdout.match(/QR code URL: https:\/\/liteapp/g)).toHaveLength(2);
  expect(login.stdout).toContain('is signed in');

  const service = await startChannelService();
  await expect.poll(() => service.lines.join()).toContain('家: connected as bot-1');
  const folder = join(home.env['TMPDIR'] ?? '', 'channel-files');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const dot = join(folder, 'dot.png');
  writeFileSync(dot, qq.picture);
  // One picture lies in the folder that may be sent from and goes out as a second message. The
  // other does not, and leaves a note in the text.
  server.addSteps({ text: `**Look**:\n[IMAGE: ${dot}]\n[IMAGE: /etc/hostname]` });
  weixin.say({ items: [weixin.addPicture(qq.picture)] });
  weixin.say({ text: 'Draw it' });
  const picture = await weixin.waitForSent(2);
  expect(weixin.sent[0]).toMatchObject({ to: 'ann', contextToken: 'context-of-ann' });
  expect(weixin.sent[0]?.text).toMatch(/^Look:\n\n\(.*outside allowed outbound directory\)$/);
  expect(picture.picture).toEqual(qq.picture);
  const seen = JSON.stringify(server.requests[0]?.body).includes(qq.picture.toString('base64'));
  expect(seen).toBe(true);
  expect(weixin.typing[0]).toBe('ann on');
  await expect.poll(() => weixin.typing.at(-1)).toBe('ann off');

  weixin.signOut();
  await expect.poll(() => service.lines.join()).toContain('Weixin has signed the bot out.');
  weixin.scans.push('confirmed');
  // Another process signs in while the service keeps running, which must pick this up without a
  // restart.
  await runTarn(['channel', 'login', '家'], { home });
  server.addSteps({ text: 'Back.' });
  weixin.say({ text: 'Hello?' });
  expect((await weixin.waitForSent(3)).text).toBe('Back.');
  // One end of typing for each of the two answers; the kill below waits for the second.
  await expect.poll(() => weixin.typing.filter(each => each === 'ann off')).toHaveLength(2);

  service.child.kill('SIGKILL');
  await service.exited;
  server.addSteps({ text: 'Still here.' });
  weixin.say({ text: 'And now?' });
  // No scan is queued, so the sign-in has to outlive the killed process, and so does a message
  // said while none ran.
  await startChannelService();
  expect((await weixin.waitForSent(4)).text).toBe('Still here.');
  expect(server.requests).toHaveLength(3);

  qq.scans.push('expired', 'scanned');
  const bound = await runTarn(['channel', 'login', 'qq'], { home });
  expect(bound.stdout).toContain('https://q.qq.com/');
  expect(JSON.parse(home.read(join(home.tarnHome, 'channels/qq/qq.json')))).toEqual({
    appId: qq.appId,
    appSecret: qq.secret,
  });
});

test('Weixin: no name hides the command that a question is about', async () => {
  const { weixin } = await openPlatforms({
    weixin: { ...open, type: 'weixin', approvalMode: 'default' },
  });
  weixin.scans.push('confirmed');
  await runTarn(['channel', 'login', 'weixin'], { home });
  const { lines } = await startChannelService();
  await expect.poll(() => lines.join()).toContain('weixin: connected as bot-1');
  // A backtick in the name could open a code span and upset what follows. The question must show
  // the name as it is and the command whole in its own fence.
  const directory = join(home.project, 'a`b');
  mkdirSync(directory);
  server.addSteps(call('run_shell_command', { command: 'touch made', directory }));
  weixin.say({ text: 'Work' });
  const { text } = await weixin.waitForSent(1);
  expect(text).toContain('Run this command in a`b?');
  expect(text).toContain('```\ntouch made\n```');
});
