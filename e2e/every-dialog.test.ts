/*
 * Opens every dialog that has a slash command in one running program and checks that its list can
 * be moved through at three terminal sizes, once for each renderer. The settings are filled with
 * long lists before the start, so the dialogs have more rows than fit. The loop in openAll types a
 * command, asks for a marked row at each size, presses the keys of a list and closes with Escape;
 * the prompt must be back before the next command is typed. It returns pairs of command and size,
 * which the test compares with those that must be there.
 */
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { DialogName } from '@tarn-code/cli/slashCommands/model/dialogRequests';
import { nativeNode } from '@tarn-code/testkit/terminal/nativeNode';
import type { Screen } from '@tarn-code/testkit/terminal/screen';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { expect, test } from 'vitest';
import { endAfterTest, home, server, useModelAndHome } from './support/scenario.ts';

/** How each dialog is opened. Those without a way of their own are asked by the program. */
const OPENERS: Record<DialogName, string | undefined> = {
  help: '/help',
  details: undefined,
  auth: '/auth',
  providerUpdates: undefined,
  model: '/model',
  effort: '/effort',
  settings: '/config',
  theme: '/theme',
  editor: '/editor',
  'output-style': '/output-style',
  'approval-mode': '/approval-mode',
  permissions: '/permissions',
  trust: '/trust',
  hooks: '/hooks',
  memory: '/memory',
  diff: undefined,
  'worktree-exit': undefined,
  'leave-session': undefined,
  resume: '/resume',
  'delete-sessions': '/delete',
  rewind: '/rewind',
  skillReview: undefined,
  stats: '/stats',
  statusline: '/statusline',
  'command-migration': undefined,
  update: undefined,
  extensions: '/extensions',
  'welcome-back': undefined,
  background_tasks: '/tasks',
  workflows: '/workflows',
  agents: '/agents',
  arena: '/arena',
  'open-agents': undefined,
  mcp: '/mcp',
  projectServers: undefined,
};

/**
 * Sets a window title and then turns the direction of writing, if a terminal gets it unchanged.
 */
const ATTACK = '\u001b]0;taken\u0007\u202egnissim';
/**
 * Gives 201 entries, far more than the 24 rows of the tallest size, so that the lists have to
 * scroll.
 */
const many = <Item>(make: (name: string) => Item) => [
  make(`aa ${ATTACK}`),
  ...Array.from({ length: 200 }, (_, index) => make(`entry-${index}`)),
];

useModelAndHome();

const writeSettings = (renderer: string) =>
  home.write(join(home.tarnHome, 'settings.json'), {
    permissions: { allow: many(name => `Bash(${name})`) },
    hooks: { Stop: many(command => ({ matcher: command, hooks: [{ type: 'command', command }] })) },
    modelProviders: { openai: many(id => ({ id, envKey: 'OPENAI_API_KEY' })) },
    ui: {
      renderer,
      customThemes: Object.fromEntries(many(name => [name, { Foreground: 'White' }])),
    },
  });

const EMPTY_PROMPT = 'Eingabe schreiben';
/**
 * Blanks and frame lines may stand before the mark, nothing else. Without such a line it gives
 * undefined, on which waitUntil goes on waiting.
 */
const findMarked = ({ lines }: Screen) => lines.find(line => /^[│ ]*❯ /.test(line));

const WITH_LIST = ['/model', '/permissions', '/hooks', '/theme'];

/**
 * The first size is the one the terminal starts with, so openAll needs no resize for it.
 */
const SIZES = [
  { columns: 40, rows: 10 },
  { columns: 80, rows: 12 },
  { columns: 80, rows: 24 },
];

const INTERFACES = [
  { renderer: 'classic', runtime: process.execPath },
  { renderer: 'native', runtime: nativeNode },
];

test.for(INTERFACES)(
  'every list of a dialog works in a small terminal too, and gives the prompt back: $renderer',
  { timeout: 400_000 },
  async ({ renderer, runtime }, { skip }) => {
    if (!runtime) return skip('It needs Node.js 26.9 or newer.');
    writeSettings(renderer);
    const env = { ...server.env, TARN_CODE_LANG: 'de' };
    const terminal = startTarn([], { home, env, runtime, ...SIZES[0] });
    endAfterTest(terminal.close);
    // Four commands at three sizes make twelve entries, such as "/model 40x10". Other dialogs may
    // have lists as well, hence arrayContaining.
    const expected = WITH_LIST.flatMap(command =>
      SIZES.map(({ columns, rows }) => `${command} ${columns}x${rows}`),
    );
    expect(await openAll(terminal)).toEqual(expect.arrayContaining(expected));
    // Searched in the raw output, as a title leaves no trace among the lines of the screen.
    expect(terminal.output().includes('\u001b]0;taken')).toBe(false);
  },
);

/** Gives what has a list, as "/theme 40x10". Half of the dialogs open in the smallest terminal, which then grows. */
async function openAll(terminal: TerminalDriver): Promise<string[]> {
  await terminal.waitForText(EMPTY_PROMPT);
  const lists: string[] = [];
  let sizes = SIZES;
  for (const command of Object.values(OPENERS)) {
    if (!command) continue;
    await terminal.type(`${command}\n`);
    // The frame of the prompt is gone, and with it the list of commands.
    await terminal.waitUntil(({ lines }) => !lines.some(line => /^─+$/.test(line)));
    for (const size of sizes) {
      if (size !== sizes[0]) await resize(terminal, size);
      // Some have no list, and only for those it is not worth waiting longer.
      const usualMs = size === sizes[0] ? 1_000 : 200;
      // A list that must be there gets no limit from here, so that it still counts when it comes
      // late.
      const limitMs = WITH_LIST.includes(command) ? undefined : usualMs;
      if (!(await hasList(terminal, limitMs))) continue;
      lists.push(`${command} ${size.columns}x${size.rows}`);
      for (const key of ['end', 'up', 'pageup', 'home', 'down']) {
        terminal.press(key);
        // Without the pause the frame from before the key could already satisfy the next wait.
        await wait(50);
        await terminal.waitUntil(findMarked);
      }
    }
    terminal.press('escape');
    await terminal.waitForText(EMPTY_PROMPT);
    // The next dialog starts at the size where this one ended: at 80x24 after the first, then down
    // to 40x10.
    sizes = [...sizes].reverse();
  }
  return lists;
}

async function hasList(terminal: TerminalDriver, limitMs?: number): Promise<boolean> {
  // A wait that runs out rejects, which here means that there is no list.
  const isMarked = () => terminal.waitUntil(findMarked, limitMs).then(Boolean, () => false);
  // A screen that is only half drawn may still show the list of commands.
  if (!(await isMarked())) return false;
  await wait(100);
  return isMarked();
}

/** Gives the program time to draw itself anew. */
async function resize(
  terminal: TerminalDriver,
  { columns, rows }: (typeof SIZES)[number],
): Promise<void> {
  // Counted before the resize, or a quick redraw would be missed and the wait would find nothing
  // new.
  const { length } = terminal.output();
  terminal.resize(columns, rows);
  await terminal.waitUntil(() => terminal.output().length > length);
}
