/** People talk to the agent in WeCom. */
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { startPlatforms } from '@tarn-code/testkit/platforms/startPlatforms';
import type { WeComStandIn } from '@tarn-code/testkit/platforms/wecomStandIn';
import { expect, test } from 'vitest';
import { startChannelService } from './support/channels.ts';
import { endAfterTest, home, server, useModelAndHome } from './support/scenario.ts';

useModelAndHome({ git: false });

/**
 * The settings and the environment of the platforms have to be in place before
 * `startChannelService` runs, so each use of this comes first.
 */
async function openWeCom(): Promise<WeComStandIn> {
  const platforms = await startPlatforms();
  endAfterTest(platforms.close);
  const { wecom } = platforms;
  const bot = { type: 'wecom', botId: wecom.botId, secret: wecom.secret };
  const chat = { ...bot, senderPolicy: 'open', groupPolicy: 'open' };
  // Declares that the model takes images. The test checks that the picture from the chat is in the
  // request as a data URL.
  const model = { generationConfig: { modalities: { image: true } } };
  home.write(`${home.tarnHome}/settings.json`, { channels: { chat }, model });
  Object.assign(home.env, platforms.env);
  return wecom;
}

test('pictures go both ways, and only from the folder for them', async () => {
  const wecom = await openWeCom();
  const { lines } = await startChannelService();
  expect(lines).toContain('chat: connected as bot-4711');
  const folder = join(home.env['TMPDIR'] ?? '', 'channel-files');
  mkdirSync(folder, { recursive: true });
  home.write(join(folder, 'chart.png'), 'A chart');
  home.write(join(home.home, 'key.png'), 'A key');
  // The link lies in the allowed folder but leads to a file outside it. What counts is where it
  // leads, so `A key` must not be uploaded.
  symlinkSync(join(home.home, 'key.png'), join(folder, 'link.png'));
  // One file that may be sent, one link that may not, and one mention in backticks, which is only
  // text and has to stay as it is.
  const answer = [
    'Look:',
    `[IMAGE: ${folder}/chart.png]`,
    `[IMAGE: ${folder}/link.png]`,
    '`[IMAGE: a.png]` shows one.',
  ];
  server.addSteps({ text: answer.join('\n') });
  // `PNG` is declared at the end of the file. That works because the body of a test runs after the
  // whole module; used at the top level here, it would throw.
  const picture = Buffer.from(PNG, 'base64');
  // The picture comes alone and does not address the bot. It is answered only with the question
  // that follows, and goes to the model together with it.
  wecom.say({ group: 'team', picture });
  const id = wecom.say({ group: 'team', text: '@Helper What is this?' });
  // The same id once more, as when a platform delivers a message twice. It must not lead to a
  // second answer.
  wecom.say({ group: 'team', text: 'What is this?', id });
  const { chatid, markdown } = await wecom.waitForSent(1);
  expect([chatid, markdown?.content]).toEqual([
    'team',
    expect.stringMatching(/^Look:\s+`\[IMAGE: a.png\]` shows one.\n\n\(.*outside allowed/),
  ]);
  expect((await wecom.waitForSent(2)).image).toEqual({ media_id: 'media-1' });
  // A single upload: the chart went out, the target of the link did not.
  expect(wecom.uploads.map(String)).toEqual(['A chart']);
  expect(JSON.stringify(server.requests[0]?.body)).toContain('data:image/png;base64,');

  // The kit of the platform connects again.
  wecom.cutLine();
  await wecom.waitForConnections(2);
  server.addSteps({ text: 'Still here.' });
  // Without a group this is a private message, so the answer goes to the person, `ann`.
  wecom.say({ text: 'And now?' });
  expect(await wecom.waitForSent(3)).toMatchObject({ chatid: 'ann' });
  // One request for the question in the group and one for this message. The lone picture and the
  // repeated message caused none.
  expect(server.requests).toHaveLength(2);
  wecom.kick();
  // `lines` goes on growing while the service runs, so it is read again until the sentence is
  // there.
  await expect.poll(() => lines.join()).toContain('Another program uses the same bot.');
});

test('a wrong secret is told in a sentence without it, and the other channels work on', async () => {
  const platforms = await startPlatforms();
  endAfterTest(platforms.close);
  const { wecom, feishu, telegram } = platforms;
  const secret = 'wrong-secret';
  // Two channels fail for the same wrong secret and the third has a valid token, so its answer
  // shows that the failures did not stop the service.
  const channels = {
    first: { type: 'wecom', botId: wecom.botId, secret },
    second: { type: 'feishu', clientId: feishu.appId, clientSecret: secret },
    third: { type: 'telegram', botToken: telegram.token, senderPolicy: 'open' },
  };
  home.write(`${home.tarnHome}/settings.json`, { channels });
  Object.assign(home.env, platforms.env);
  const { lines } = await startChannelService();
  server.addSteps({ text: 'Here.' });
  telegram.say({ text: 'Are you there?' });
  await telegram.waitForSent(1);
  // Neither the order of these lines nor others between them matter, since the channels connect
  // independently.
  expect(lines).toEqual(
    expect.arrayContaining([
      expect.stringMatching(/^first: not connected\. Authentication failed.*600041/),
      expect.stringMatching(/^second: not connected\. Feishu does not take this app/),
      'third: connected as @my_bot',
    ]),
  );
  expect(lines.join()).not.toContain(secret);
});

/** One dark dot. */
const PNG =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
