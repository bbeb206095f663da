import { BUILTIN_COMMANDS } from '@tarn-code/cli/slashCommands/registry/builtinCommands';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';

useModelAndHome({ git: false, trusted: false });

const ask = (prompt: string, env: Record<string, string> = {}) =>
  runTarn(['-p', prompt], { home, env });

test('a command answers without a key and asks no model', async () => {
  home.write(`${home.tarnHome}/settings.json`, { model: { name: 'own-model' } });
  const result = await ask('/about', { OPENAI_BASE_URL: server.env.OPENAI_BASE_URL });
  expect(result).toMatchObject({ code: 0, stderr: '' });
  expect(result.stdout).toMatch(/^Tarn Code v\d+\.\d+\.\d+.*\n/);
  expect(result.stdout).toContain('\nModel: own-model\n');
  expect(result.stdout).toContain(`\nPlatform: ${process.platform} ${process.arch} (`);
  expect(result.stdout).toMatch(/[^\n]\n$/);
  expect(server.requests).toEqual([]);
});

test('an unknown command is refused in the language of the user', async () => {
  const german = { code: 1, stdout: '', stderr: 'Unbekannter Befehl: /nosuch\n' };
  expect(await ask('/nosuch', { TARN_CODE_LANG: 'de' })).toEqual({ ...german, signal: null });
  home.write(`${home.tarnHome}/settings.json`, { general: { language: 'de' } });
  expect(await ask('/nosuch', { TARN_CODE_LANG: 'fr' })).toMatchObject(german);
});

test('a text that begins with a folder reaches the model as typed', async () => {
  server.addSteps({ text: 'Clean it up.' });
  const result = await ask('/tmp is full, why?', server.env);
  expect(result).toMatchObject({ code: 0, stdout: 'Clean it up.\n' });
  expect(server.requests[0]?.bodyText).toContain('/tmp is full, why?');
});

test.each(BUILTIN_COMMANDS.map(({ name }) => name))(
  '/%s has an answer without a screen',
  async name => {
    const { code, stdout, stderr } = await ask(`/${name}`);
    expect(stdout + stderr).not.toMatch(/^\s*$|\n\s+at |unknown/i);
    expect(code).toBe(stderr ? 1 : 0);
  },
);

test('a theme can be chosen without a screen, if there is one of that name', async () => {
  expect(await ask('/theme Nope')).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('Dracula'),
  });
  expect(await ask('/theme Dracula')).toMatchObject({ code: 0, stdout: 'Theme: Dracula\n' });
  expect(await ask('/theme')).toMatchObject({ code: 0, stdout: 'Theme: Dracula\n' });
});

test('Return takes the marked command of the list that a slash opens', async () => {
  home.trustProject();
  const terminal = startTarn([], { home, env: server.env });
  await terminal.waitForText('Type a');
  await terminal.type('/');
  await terminal.waitForText('❯ about');
  terminal.press('enter');
  await terminal.waitForText('> /about');
  terminal.press('enter');
  await terminal.waitForText(/Runtime +Node\.js/);
  await terminal.close();
});

test('a session that has moved says where it can be continued', async () => {
  home.trustProject();
  home.write('sub folder/file', '');
  server.addSteps({ text: 'One.' });
  const terminal = startTarn([], { home, env: server.env, columns: 200 });
  await terminal.waitForText('Type a');
  await terminal.type('hi\n');
  await terminal.waitForText('One.');
  await terminal.type('/cd sub folder\n');
  await terminal.waitForText('Now working in');
  await terminal.type('/quit\n');
  await terminal.exit();
  expect(terminal.screen().lines.join('\n')).toContain(
    `\ncd '${home.project}/sub folder'\nnode ${tarnProgram} --resume `,
  );
  await terminal.close();
});

test('a recap waits for the answer, and for a conversation that needs one', async () => {
  home.trustProject();
  server.addSteps(
    { text: 'One.' },
    { pieces: [{ text: 'Two' }, { hold: 'answer' }, { text: ' done.' }] },
    { when: { system: 'Write a recap' }, text: 'You said hello twice.' },
  );
  const terminal = startTarn([], { home, env: server.env });
  await terminal.waitForText('Type a');
  await terminal.type('hello\n');
  await terminal.waitForText('One.');
  await terminal.type('/recap\n');
  await terminal.waitForText('Not enough conversation');
  await terminal.type('hello again\n');
  await terminal.waitForText('Two');
  await terminal.type('/recap\n');
  await terminal.waitForText('while another operation is in progress');
  server.release('answer');
  await terminal.waitForText('Two done.');
  await terminal.type('/recap\n');
  await terminal.waitForText('※ You said hello twice.');
  await terminal.close();
});
