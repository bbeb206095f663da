/*
 * Takes a terminal session from a prompt typed before any model is connected to its first answer,
 * once with a typed key for a custom provider and once with an account sign-in. Both tests send
 * the prompt through `start`, then walk the dialogs by waiting for a text on the screen before
 * each key, since a key sent too early would land in the step before. What counts in the end is
 * that the model server receives the prompt that had been waiting. The shared `terminal` holds the
 * session of the running test, and the hook closes it afterwards.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { startConnectProxy } from '@tarn-code/testkit/network/startConnectProxy';
import { startOAuthServer } from '@tarn-code/testkit/oauthServer/startOAuthServer';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import type { TerminalDriver, TerminalOptions } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterEach, expect, test } from 'vitest';
import {
  endAfterTest,
  home,
  letKeyboardRest,
  startModel,
  useModelAndHome,
} from './support/scenario.ts';

let terminal: TerminalDriver;

useModelAndHome({ git: false });

afterEach(() => terminal.close());

/** The user types before anything has been loaded. */
async function start(prompt: string, options: TerminalOptions): Promise<void> {
  terminal = startTarn([], { home, ...options });
  await terminal.waitForText('Type a prompt');
  await terminal.type(`${prompt}\n`);
}

test('a newcomer enters a key, and the prompt that was waiting is answered', async () => {
  const key = 'right-key-1234567890';
  const server = await startModel({
    steps: [{ text: 'Welcome.', times: 'always' }],
    apiKey: key,
    models: ['moss', 'fern'],
  });
  // The list of models and the trial of the key take the user's way into the network, too.
  const proxy = await startConnectProxy(Number(new URL(server.url).port));
  endAfterTest(proxy.close);
  // The base URL typed below is a reserved example host, so an answer can only come by way of this
  // proxy, which leads to the port of the model server.
  const env = { HTTP_PROXY: proxy.url };
  await start('say hi', { env, columns: 120, rows: 40 });
  await terminal.waitForText('Connect a Model');
  // Keys that arrive with it were meant for the prompt.
  await terminal.waitForText('No model is set up');
  await letKeyboardRest();
  await terminal.type('custom\n');
  await terminal.waitForText('(1/6)');
  await terminal.type('\n');
  await terminal.waitForText('Base URL');
  await terminal.type('http://provider.example.com/v1\n');
  await terminal.waitForText('API Key');
  await terminal.type('wrong-key-1234567890\n');
  await terminal.waitForText('refuses this key');
  // A refused key does not block the dialog: the name of a model can still be typed by hand, and
  // the real trial comes with saving.
  await terminal.type('moss\n');
  await terminal.waitForText('Go on');
  await terminal.type('\n');
  await terminal.waitForText('Enter to save');
  await terminal.type('\n');
  await terminal.waitForText('Failed to authenticate. Message: 401');
  // Nothing may be saved while the trial of the key fails.
  expect(readdirSync(home.tarnHome)).not.toContain('settings.json');

  // Each Escape goes back one step, and its text has to show before the next key is pressed.
  for (const step of ['Go on', 'moss', 'API Key']) {
    terminal.press('escape');
    await terminal.waitForText(step);
  }
  // The field still holds the refused key, so it takes one backspace for each of its 20 characters
  // before the right one is typed.
  for (const _ of 'wrong-key-1234567890') terminal.press('backspace');
  await terminal.type(`${key}\n`);
  await terminal.waitForText('This endpoint serves:');
  await terminal.type('\n');
  await terminal.waitForText('Go on');
  await terminal.type('\n');
  await terminal.waitForText('Enter to save');
  await terminal.type('\n');
  await terminal.waitForText('Welcome.');
  expect(server.requests.at(-1)?.bodyText).toContain('say hi');

  // Taken before closing, this is all that was written to the terminal, so a key that showed only
  // for a moment would be found too.
  const output = terminal.output().toString();
  await terminal.close();
  const files = readdirSync(home.home, { recursive: true, encoding: 'utf8' })
    .map(name => join(home.home, name))
    .filter(path => statSync(path).isFile() && readFileSync(path).includes(key));
  const settings = join(home.tarnHome, 'settings.json');
  expect(files).toEqual([settings]);
  // The mask drops the bits for the file type: 0o100600 becomes 0o600, which is reading and
  // writing for the owner alone.
  expect(statSync(settings).mode & 0o777).toBe(0o600);
  expect(output).not.toContain(key);

  // The second start gets no key from the test, so the header checked below proves that the saved
  // one is used.
  await start('and again', { env });
  await terminal.waitForText('Welcome.');
  expect(server.requests.at(-1)).toMatchObject({
    bodyText: expect.stringContaining('and again'),
    headers: { authorization: `Bearer ${key}` },
  });
});

test('who signs in with the account can leave and come back', async () => {
  const service = await startOAuthServer();
  const server = await startModel([{ text: 'Welcome.', times: 'always' }]);
  const env = { ...service.env, TARN_LUMERI_BASE_URL: server.baseUrl };
  await start('say hi', { env, columns: 80, rows: 24 });
  await terminal.waitForText('Sign in with your account');
  await letKeyboardRest();
  await terminal.type('\n');
  await terminal.waitForText('Code: MOSS-FERN');
  await terminal.waitForText('/confirm?user_code=MOSS-FERN');
  await service.waitForLog('poll');
  terminal.press('escape');
  await terminal.waitForText('Third-party Providers');
  // One question may still be on its way.
  await wait(400);
  // The log must not grow during another 400 ms; a sign-in that went on polling after Escape would
  // add entries.
  const { length } = service.log;
  await wait(400);
  expect(service.log).toHaveLength(length);

  await terminal.type('\n');
  await terminal.waitForText('Code: MOSS-FERN');
  service.confirm();
  await terminal.waitForText('Welcome.');
  expect(server.requests.at(-1)?.bodyText).toContain('say hi');
  await service.close();
});
