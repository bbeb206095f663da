/*
 * Drives the native interface through a terminal: first where it can't run and the classic one has
 * to take over, then on a Node.js that can run it. The tests watch the screen, the raw bytes
 * written and what is left after the exit, since a terminal must come back with no modes set and
 * no children running. For a fault while drawing, a small module is loaded into the program and
 * set off by a signal.
 */
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { nativeNode } from '@tarn-code/testkit/terminal/nativeNode';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { beforeEach, describe, expect, test } from 'vitest';
import { home, letKeyboardRest, openTarn, server, useModelAndHome } from './support/scenario.ts';

useModelAndHome();

beforeEach(() => {
  home.write(join(home.tarnHome, 'settings.json'), { ui: { renderer: 'native' } });
});

const getText = (terminal: TerminalDriver) => terminal.screen().lines.join('\n');
const REASON = 'The native interface can not run here:';

// One case points the toolkit to a folder that does not exist, the other asks for a screen reader.
// Both must end in a usable interface that can be quit as usual.
test.each([
  [{ OTUI_ASSET_ROOT: '/nowhere' }, []],
  [{}, ['--screen-reader']],
])('elsewhere the classic interface starts and says why: %j %j', async (env, options) => {
  const terminal = await openTarn(options, { env });
  await terminal.waitForText(REASON);
  await terminal.type('/quit\n');
  expect(await terminal.exit()).toMatchObject({ code: 0, modesLeft: [] });
});

// It needs Node.js 26.9 or newer.
describe.skipIf(!nativeNode)('on a Node.js that can', () => {
  // nativeNode may be empty, and spreading an empty value adds no option.
  const start = (options: string[] = [], env = {}) =>
    openTarn(options, { env, ...(nativeNode && { runtime: nativeNode }) });

  test('a change is asked about and made, nothing acts on the terminal, and it is left as it was', async () => {
    // Printed as it is, this would set the title of the window, turn the text red and reverse its
    // direction. It reaches the screen by two ways, the file that is edited and the answer of the
    // model.
    const attack = '\u001b]0;taken\u0007\u001b[31mred\u202e';
    home.write('plan.txt', `one\n${attack}\n`);
    const terminal = await start();
    const file_path = join(home.project, 'plan.txt');
    server.addSteps(
      { toolCalls: [{ name: 'read_file', arguments: { file_path } }] },
      {
        toolCalls: [
          { name: 'edit', arguments: { file_path, old_string: 'one', new_string: 'two' } },
        ],
      },
      { text: `Done ${attack}: **two**.\n\n\`\`\`python\ndef f(): pass\n\`\`\`` },
    );
    await terminal.type('edit it\n');
    await terminal.waitForText('Yes, allow once');
    await letKeyboardRest();
    terminal.press('enter');
    await terminal.waitForText(/def f\(\): pass/);
    expect(home.read('plan.txt')).toContain('two');
    expect(terminal.output().includes('\u001b]0;taken')).toBe(false);

    await terminal.waitUntil(({ lines }) => !lines.some(line => line.includes('esc to cancel')));
    // findIndex counts from 0 and mouse reports from 1, so a line at index 4 is row 5.
    const row = terminal.screen().lines.findIndex(line => line.includes('def f(): pass')) + 1;
    // In the terminal's mouse reports button 0 goes down in column 1, moves with it held (32 is
    // added for motion) to column 60, and the small m lets it go.
    terminal.write(`\u001b[<0;1;${row}M\u001b[<32;60;${row}M\u001b[<0;60;${row}m`);
    await terminal.waitForText('Copied.');
    // The program copies through the terminal's clipboard sequence, whose content is base64. The
    // drag went far beyond the text, yet no trailing spaces may be copied.
    const copied = /\u001b\]52;c;([\w+/=]*)/.exec(terminal.output().toString())?.[1] ?? '';
    expect(Buffer.from(copied, 'base64').toString()).toBe('def f(): pass');

    // A screen on which nothing happens costs nothing.
    await terminal.waitUntil(({ lines }) => !lines.some(line => line.includes('Copied.')));
    // Half a second lets the last drawing finish, so that the second after it measures rest alone.
    await wait(500);
    const written = terminal.output().length;
    await wait(1_000);
    expect(terminal.output().length).toBe(written);

    await terminal.type('!sleep 100\n');
    await terminal.waitForText('Your keys go to the running command');
    // Gives the keys back to the prompt; without it /quit would be typed into the sleeping
    // command. That command is still running at the exit and must not outlive it.
    terminal.press('ctrl+f');
    await terminal.type('/quit\n');
    expect(await terminal.exit()).toMatchObject({ code: 0, modesLeft: [], childrenLeft: [] });
    const left = getText(terminal);
    expect(left).toMatch(/Goodbye![\s\S]*To continue this session/);
    expect(left).not.toContain('edit it');

    // The id may be wrapped across two lines of the screen, so line breaks are taken out before
    // the search.
    const [, sessionId = ''] = /--resume\s+([\da-f-]{36})/.exec(left.replace(/\n/g, '')) ?? [];
    // Opened without nativeNode, so the saved session has to be readable by the runtime that
    // openTarn picks itself.
    const again = await openTarn(['--resume', sessionId]);
    await again.waitForText('def f(): pass');
  });

  test.each(['AppContainer', '.loop'])(
    'a fault in %s gives the terminal back and is reported',
    async place => {
      const accident = join(home.home, 'accident.mjs');
      // The module changes Math.max and performance.now only when the signal comes, so the start
      // goes undisturbed. After that they throw just for callers whose stack names PLACE, and the
      // faked resize forces the drawing that runs into them.
      home.write(accident, BREAK_DRAWING);
      const terminal = await start([], { NODE_OPTIONS: `--import=${accident}`, PLACE: place });
      terminal.kill('SIGUSR2');
      expect(await terminal.exit()).toMatchObject({ code: 1, modesLeft: [] });
      expect(getText(terminal)).toMatch(/Rendering error.*: Nothing can be drawn\./);
    },
  );
});

/** A new size has the whole interface drawn again, which fails in the component or in the toolkit's frame. */
const BREAK_DRAWING = `process.on('SIGUSR2', () => {
  for (const [object, name] of [[Math, 'max'], [performance, 'now']]) {
    const original = object[name].bind(object);
    object[name] = (...values) => {
      if (new Error().stack.includes(process.env.PLACE)) throw new Error('Nothing can be drawn.');
      return original(...values);
    };
  }
  process.stdout.rows--;
  process.stdout.emit('resize');
});`;
