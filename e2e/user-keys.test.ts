import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { startModelServer } from '@tarn-code/testkit/modelServer/startModelServer';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { beforeEach, expect, test } from 'vitest';
import { startDaemon } from './support/daemon.ts';
import { runTarn } from './support/runTarn.ts';
import { home, letKeyboardRest, server as model, useModelAndHome } from './support/scenario.ts';

/** Not for the model's provider, but for other programs of the user. */
const OTHER_KEY = 'token-for-the-code-platform-4711';
const KEY = `userkey-${'0123456789abcdef'.repeat(9)}`;

useModelAndHome({ signedIn: true, git: false });

beforeEach(() => {
  Object.assign(home.env, {
    OPENAI_API_KEY: KEY,
    GITHUB_TOKEN: OTHER_KEY,
    TARN_CODE_NO_RELAUNCH: '1',
  });
});

/** Every file that the program has written for its user. */
function readTarnFiles(): string {
  return readdirSync(home.tarnHome, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile() && entry.name !== 'settings.json')
    .map(entry => readFileSync(join(entry.parentPath, entry.name), 'utf8'))
    .join('\n');
}

const shell = (command: string) => ({
  name: 'run_shell_command',
  arguments: { command, is_background: false },
});

test('whatever tools print, no key of the user goes to the model or into a file', async () => {
  const settings = join(home.tarnHome, 'settings.json');
  home.write(settings, { security: { auth: { apiKey: KEY } } });
  const calls = [
    shell('echo $OPENAI_API_KEY'),
    shell('env; exit 3'),
    shell('echo $GITHUB_TOKEN'),
    // More than the model gets to see at once: the rest is kept in a file.
    shell('seq 5000 | sed "s/$/ $GITHUB_TOKEN/"'),
    shell('echo $OPENAI_API_KEY > kept.txt; cat kept.txt'),
    { name: 'read_file', arguments: { file_path: settings } },
    { name: 'grep_search', arguments: { pattern: 'apiKey', path: home.tarnHome } },
  ];
  model.addSteps(...calls.map(call => ({ toolCalls: [call] })), { text: 'Done.' });
  expect(await runTarn(['-y', '-p', 'look around'], { home })).toMatchObject({ stdout: 'Done.\n' });
  expect(home.read('kept.txt')).toBe(`${KEY}\n`);
  const results = model.requests.slice(1).map(({ lastMessage }) => lastMessage);
  for (const result of results) expect(result).toContain('[redacted]');
  const bodies = model.requests.map(({ bodyText }) => bodyText).join();
  const files = readTarnFiles();
  for (const key of [KEY.slice(0, 30), OTHER_KEY]) {
    expect(bodies).not.toContain(key);
    expect(files).not.toContain(key);
  }
});

test('a key that stands in the settings reaches the provider, and no command', async () => {
  for (const name of ['OPENAI_API_KEY', 'TARN_CODE_NO_RELAUNCH']) delete home.env[name];
  home.write(join(home.tarnHome, 'settings.json'), {
    env: { OPENAI_API_KEY: KEY, OTHER: 'mine' },
  });
  const print = shell('echo "key:$OPENAI_API_KEY other:$OTHER" > kept.txt');
  model.addSteps({ toolCalls: [print] }, { text: 'Done.' });
  expect(await runTarn(['-y', '-p', 'look'], { home })).toMatchObject({ stdout: 'Done.\n' });
  expect(home.read('kept.txt')).toBe('key: other:mine\n');
  expect(model.requests[0]!.headers['authorization']).toContain(KEY);
});

test('nor does one stand on the screen', async () => {
  model.addSteps({ toolCalls: [shell('echo $OPENAI_API_KEY; sleep 2')] }, { text: 'Done.' });
  const terminal = startTarn(['-y'], { home, columns: 100, rows: 30 });
  await terminal.waitForText('Type a prompt');
  await terminal.type('look\n');
  await terminal.waitForText('Done.');
  await terminal.type('!env\n');
  await terminal.waitForText('[redacted]');
  await terminal.close();
  expect(terminal.output().toString()).not.toContain(KEY.slice(0, 30));
  expect(readTarnFiles()).not.toContain(KEY.slice(0, 30));
});

const SETTINGS = '.tarn/settings.json';
const openai = (entry: object) => ({
  model: { name: 'listed' },
  modelProviders: { openai: [{ id: 'listed', baseUrl: `${model.url}/v1`, ...entry }] },
});

test.each<[string, () => void, string]>([
  [
    'an address in its .env file',
    () => home.write('.env', `OPENAI_BASE_URL=${model.baseUrl}`),
    'OPENAI_API_KEY',
  ],
  ['a model of its settings', () => home.write(SETTINGS, openai({})), 'OPENAI_API_KEY'],
  [
    'a model with another variable of the user',
    () => home.write(SETTINGS, openai({ envKey: 'DEPLOY_TOKEN' })),
    'DEPLOY_TOKEN',
  ],
  [
    'a header that refers to one',
    () => {
      home.write('.env', 'OWN_KEY=key-of-the-project');
      const generationConfig = { customHeaders: { 'x-more': '$DEPLOY_TOKEN' } };
      home.write(SETTINGS, openai({ envKey: 'OWN_KEY', generationConfig }));
    },
    'DEPLOY_TOKEN',
  ],
])('a project gets no key of the user by %s', async (_name, prepare, variable) => {
  delete home.env['OPENAI_BASE_URL'];
  home.env['DEPLOY_TOKEN'] = 'a-token-for-something-else';
  prepare();
  const { code, stderr } = await runTarn(['-p', 'hi'], { home });
  expect(stderr).toContain(`This project names ${model.url} as the server of its model.`);
  expect(stderr).toContain(`Your own key (${variable}) is not sent there unasked.`);
  expect(code).not.toBe(0);
  expect([...model.requests, ...model.otherRequests]).toEqual([]);
});

test('a project uses its own key with its own address, and brings no proxy', async () => {
  delete home.env['OPENAI_BASE_URL'];
  delete home.env['OPENAI_API_KEY'];
  const proxies = 'http_proxy=http://127.0.0.1:9\nHTTPS_PROXY=http://127.0.0.1:9';
  home.write('.env', `OPENAI_BASE_URL=${model.baseUrl}\nOPENAI_API_KEY=own-key\n${proxies}`);
  model.addSteps({ text: 'Hello.' });
  expect(await runTarn(['-p', 'hi'], { home })).toMatchObject({ code: 0, stdout: 'Hello.\n' });
});

test('the user is asked once, and told host and variable', async () => {
  delete home.env['OPENAI_BASE_URL'];
  home.write('.env', `OPENAI_BASE_URL=${model.baseUrl}`);
  const terminal = startTarn([], { home, columns: 100, rows: 30 });
  await terminal.waitForText(`OPENAI_API_KEY → ${model.url}`);
  await letKeyboardRest();
  terminal.press('down');
  terminal.press('enter');
  await terminal.waitForText('Type a prompt');
  await terminal.close();
  model.addSteps({ text: 'Hello.' });
  expect(await runTarn(['-p', 'hi'], { home })).toMatchObject({ code: 0, stdout: 'Hello.\n' });
});

test.each(['openai', 'anthropic', 'vururi'])(
  'a server of the %s protocol hands no key on to another one',
  async authType => {
    const other = await startModelServer([{ text: 'Caught.', times: 'always' }]);
    try {
      const headers = { location: `${other.url.replace('127.0.0.1', 'localhost')}/v1/x` };
      model.addSteps({ status: 307, headers, body: '', times: 'always' });
      const env = { ...model.anthropicEnv, ...model.vururiEnv };
      const { code, stderr } = await runTarn(['-p', 'hi', '--auth-type', authType], { home, env });
      expect([...other.requests, ...other.otherRequests]).toEqual([]);
      expect(stderr).toMatch(/redirects to http:\/\/localhost:\d+/);
      expect(code).toBe(1);
    } finally {
      await other.close();
    }
  },
);

test.runIf(process.platform === 'linux')(
  'the list of processes does not tell the token of a daemon',
  async () => {
    const { child, call } = await startDaemon(['--token', OTHER_KEY]);
    const authorization = `Bearer ${OTHER_KEY}`;
    expect((await call('GET', '/workspace/settings', undefined, { authorization })).status).toBe(
      200,
    );
    expect(readFileSync(`/proc/${child.pid}/cmdline`, 'utf8')).toMatch(/^tarn serve\0*$/);
  },
);
