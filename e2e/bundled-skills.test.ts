/*
 * Runs the program against a scripted model server and checks that two slash commands hand the
 * model a folder of files it can use. Both tests ask the same question twice: the first run serves
 * to read the folder out of the prompt, and the second scripts tool calls with paths inside it.
 * The requests of both runs land in one list, so the checks rely on the order of the runs.
 */
import { expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

useModelAndHome({ trusted: false, git: false });

const ask = (prompt: string) => runTarn(['-p', prompt], { home, env: server.env });
/** Where the model reads that the files of the skill lie. */
const folderIn = (message: string | undefined) => /lie in (\S+)/.exec(message ?? '')?.[1] ?? '';

test('a skill leads the model to its script, which runs unasked, and to no other', async () => {
  server.addSteps({ text: 'A script.' });
  await ask('/dataviz check #f80 and #ff8800');
  const prompt = server.requests[0]?.lastMessage;
  expect(prompt).toMatch(/scripts\/validate_palette\.mjs[\s\S]*\ncheck #f80 and #ff8800$/);

  const script = 'scripts/validate_palette.mjs "#f80, #ff8800"';
  server.addSteps(
    call('run_shell_command', { command: `node ${folderIn(prompt)}/${script}` }),
    call('run_shell_command', { command: `node ./${script}` }),
    { text: 'They look alike.' },
  );
  await ask('/dataviz check #f80 and #ff8800');
  // Request 0 is the first run and request 1 the prompt of the second, so the results of the two
  // calls begin at index 2.
  const [verdict, other] = server.requests.slice(2).map(({ lastMessage }) => lastMessage);
  expect(verdict).toContain('#f80 and #ff8800 look alike.');
  expect(other).toContain("needs the user's approval");
});

test('questions about tarn are answered from its pages', async () => {
  server.addSteps({ text: 'Pages.' });
  await ask('/tc-helper How do I change the theme?');
  const docs = `${folderIn(server.requests[0]?.lastMessage)}/docs`;
  server.addSteps(
    call('read_file', { file_path: `${docs}/index.md` }),
    call('read_file', { file_path: `${docs}/configuration/themes.md` }),
    { text: 'With ui.theme.' },
  );
  await ask('/tc-helper How do I change the theme?');
  const [index, page] = server.requests.slice(2).map(({ lastMessage }) => lastMessage);
  expect(index).toContain('[Themes](configuration/themes.md)');
  expect(page).toContain('"theme": "Dracula"');
});
