/*
 * Drives the session picker and `--resume` in a terminal, against a scripted model. Before each
 * test, two piped runs record one session each under known ids, and a probe script that shows the
 * picker is started in `terminal`. Tests that need the real program close that probe and put their
 * own terminal into the same variable, so the hook after each test closes whichever one is
 * current.
 */
import { randomUUID } from 'node:crypto';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { startTerminal, type TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { buildScript } from './support/runScript.ts';
import { startPipedTarn } from './support/runTarn.ts';
import { home, server as model, useModelAndHome } from './support/scenario.ts';

let terminal: TerminalDriver;
const ids = [randomUUID(), randomUUID()] as const;

useModelAndHome({ signedIn: true });

beforeEach(async () => {
  for (const [index, prompt] of ['Paint the fence', 'Repair the roof'].entries()) {
    // Queued before the run that uses it. The asterisks matter: the preview is later expected to
    // read `Done with it.`, with the Markdown rendered.
    model.addSteps({ text: '**Done** with it.' });
    const options = ['-p', prompt, '--session-id', ids[index] ?? ''];
    expect(await startPipedTarn(options, { home }).ended).toMatchObject({ code: 0 });
  }
  terminal = startTerminal(process.execPath, [buildScript('e2e/support/pickProbe.ts')], {
    cwd: home.project,
    env: { ...home.env, NODE_ENV: 'production' },
  });
  await terminal.waitForText('Repair the roof');
});

afterEach(() => terminal.close());

test('a part of the title and Return pick a session', async () => {
  await terminal.type('FENCE');
  // Typed in capitals, the filter still has to find `Paint the fence`, and the other row has to go
  // before Tab acts on what is left.
  await terminal.waitUntil(({ lines }) => !lines.join().includes('roof'));
  terminal.press('tab');
  await terminal.waitForText('Done with it.');
  terminal.press('enter');
  await terminal.waitForText(`picked ${ids[0]}`);
  expect(await terminal.exit()).toMatchObject({ code: 0, modesLeft: [] });
  expect(terminal.screen().lines.join()).not.toContain('fence');
});

test('Escape leaves nothing behind', async () => {
  await terminal.close();
  terminal = startTarn(['--resume'], { home });
  await terminal.waitForText('Repair the roof');
  // The terminal wraps what stands there, and that has to go too.
  terminal.resize(40, 12);
  // At 40 columns the frame is a corner, 38 dashes and a corner. Seeing it shows that the redraw
  // for the new width is done before Escape is pressed.
  await terminal.waitUntil(({ lines }) => lines.some(line => /^╭─{38}╮$/.test(line.trim())));
  terminal.press('escape');
  expect(await terminal.exit()).toMatchObject({ code: 0, modesLeft: [], childrenLeft: [] });
  expect(terminal.screen().lines.join('').trim()).toBe('');
});

test('a name stands for its session, and one that fits several is asked about', async () => {
  await terminal.close();
  const resume = (name: string) =>
    startPipedTarn(['-p', 'And now?', '--resume', name], { home }).ended;
  model.addSteps({ text: 'Dry.' });
  expect(await resume('paint the FENCE')).toMatchObject({ code: 0, stdout: 'Dry.\n' });
  expect(model.requests.at(-1)?.bodyText).toContain('Paint the fence');
  // `the` is in both titles, and a piped run can ask nobody, so it fails and names both ids.
  const { code, stderr } = await resume('the');
  expect(code).toBe(78);
  for (const id of ids) expect(stderr).toContain(id);

  terminal = startTarn(['--resume', 'the'], { home });
  await terminal.waitForText('Resume a session');
  await terminal.type('roof');
  await terminal.waitUntil(({ lines }) => !lines.join().includes('fence'));
  terminal.press('enter');
  await terminal.waitForText('Done with it.');
  await terminal.type('/quit\n');
  expect(await terminal.exit()).toMatchObject({ code: 0 });
});
