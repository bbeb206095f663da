import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterEach, describe, expect, test } from 'vitest';
import { home, letKeyboardRest, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

let terminal: TerminalDriver;

useModelAndHome({ trusted: false });

afterEach(() => terminal.close());

const read = () => terminal.screen().lines.join('\n');

/** Keys are taken once the keyboard has rested. */
async function pressUntil(key: 'down' | 'pagedown', text: string): Promise<void> {
  for (let count = 0; count < 60 && !read().includes(text); count++) {
    terminal.press(key);
    await new Promise(resolve => setTimeout(resolve, 60));
  }
  expect(read()).toContain(text);
}

describe.each([
  [80, 12],
  [60, 10],
])('in a terminal of %i × %i', (columns, rows) => {
  const start = async () => {
    home.trustProject();
    terminal = startTarn([], { home, env: server.env, columns, rows });
    await terminal.waitForText('Type a prompt');
    await terminal.type('go\n');
  };

  test('the question about trust is whole', async () => {
    home.write('.tarn/settings.json', { ui: {} });
    terminal = startTarn([], { home, env: server.env, columns, rows });
    await terminal.waitForText('3. No (esc)');
    expect(read()).toContain('Do you trust this folder?');
    expect(read()).toContain('❯ 1. Yes, trust this folder');
  });

  test('the prompt stays in sight above the list of commands', async () => {
    home.trustProject();
    terminal = startTarn([], { home, env: server.env, columns, rows });
    await terminal.waitForText('Type a prompt');
    await terminal.type('/');
    await terminal.waitForText(/▼ 1\/\d+/);
    expect(read()).toMatch(/^> \//m);
    expect(read()).toMatch(/^❯ about .* {2}Show version/m);
  });

  test('a long change can be read to its end before it is approved', async () => {
    const content = Array.from({ length: 40 }, (_, index) => `line ${index + 1}.`).join('\n');
    server.addSteps(call('write_file', { file_path: 'made.txt', content }), { text: 'Done.' });
    await start();
    await terminal.waitForText('made.txt?');
    await terminal.waitForText('❯ 1. Yes');
    // A change can't be judged line by line.
    expect(read()).toContain('line 3.');
    await pressUntil('pagedown', 'line 40.');
    expect(read()).toContain('made.txt?');
    expect(read()).toContain('❯ 1. Yes');
    await pressUntil('down', '❯ 3. No, and say');
    expect(read()).toContain('made.txt?');
    await letKeyboardRest();
    terminal.write('1');
    await expect.poll(() => existsSync(join(home.project, 'made.txt'))).toBe(true);
  });

  test('a question keeps itself and the chosen answer in sight', async () => {
    const options = ['one', 'two', 'three', 'four'].map(name => ({
      label: `Answer ${name}`,
      description: `${'It takes a long explanation to say what this means. '.repeat(6)}End-of-${name}.`,
    }));
    server.addSteps(
      call('ask_user_question', {
        questions: [{ question: 'Which of these?', header: 'Choice', options, multiSelect: false }],
      }),
    );
    await start();
    await terminal.waitForText('Which of these?');
    await terminal.waitForText('❯ 1. Answer one');
    await letKeyboardRest();
    await pressUntil('pagedown', 'End-of-one.');
    expect(read()).toContain('❯ 1. Answer one');
    await pressUntil('down', '❯ 4. Answer four');
    expect(read()).toContain('Which of these?');
    await pressUntil('down', '❯ 5.');
    expect(read()).toContain('Which of these?');
  });
});
