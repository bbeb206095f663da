/*
 * Checks the footer's helpers: how a raw setting becomes a config, when the context indicator
 * gives way, how percentages are rounded and clamped, how a branch name loses its escape codes and
 * how background work is put into a short label. The last test sends real shell commands through
 * StatusLineCommand, and is skipped on Windows.
 */
import { expect, test } from 'vitest';
import { getPillLabel } from '../../conversation/footerFacts.ts';
import { StatusLineCommand } from './statusLineCommand.ts';
import {
  getStatusLineConfig,
  getUsedPercentage,
  resolveHideContextIndicator,
  type StatusLineData,
  showPresetItems,
} from './statusLinePresets.ts';

const DEFAULT = { type: 'preset', useThemeColors: true, items: ['folder', 'branch', 'model'] };

test.each([
  [null, undefined],
  [undefined, DEFAULT],
  [{ type: 'command', command: '  ' }, undefined],
  [
    { type: 'command', command: 'x', refreshInterval: 0.5, respectUserColors: 'yes' },
    { type: 'command', command: 'x' },
  ],
  [{ type: 'preset', useThemeColors: 'yes' }, DEFAULT],
  [
    { type: 'preset', items: ['model', 'nonsense', 'folder'], hideContextIndicator: true },
    { ...DEFAULT, items: ['folder', 'model'], hideContextIndicator: true },
  ],
])('the setting %j', (setting, config) => {
  // An interval of 0.5 lies under the minimum of 1 and 'yes' is no boolean, so both keys are
  // dropped while the command itself stays.
  expect(getStatusLineConfig(setting)).toEqual(config);
});

test('a preset that tells of the context takes the place of the indicator, until it is full', () => {
  const config = getStatusLineConfig({ type: 'preset', items: ['context-left'] });
  expect([false, true].map(isFull => resolveHideContextIndicator(config, isFull))).toEqual([
    true,
    false,
  ]);
  const used = (currentUsage: number, contextWindowSize = 100_000) =>
    getUsedPercentage({ currentUsage, contextWindowSize });
  // 33,333 of 100,000 is 33.333 and keeps one decimal, 200 percent is clamped to 100, and a window
  // of 0 gives 0 instead of a division by zero.
  expect([used(33_333), used(200_000), used(5, 0)]).toEqual([33.3, 100, 0]);
});

test('no branch of a stranger commands the terminal', () => {
  // What stands between `ma` and `in` is an OSC 52 sequence, with which a program sets the
  // clipboard of the terminal.
  const data = { currentDir: '/a', branch: 'ma\x1b]52;c;eA==\x07in' } as StatusLineData;
  expect(showPresetItems(['branch'], data)).toEqual(['main']);
});

test('work in the background has a short name', () => {
  const entry = (kind: 'shell' | 'agent', status: string) => ({ kind, status });
  // Shells stand first in the label whatever the order of the entries, and finished work is not
  // counted while other work runs.
  const running = [entry('agent', 'running'), entry('shell', 'running'), entry('agent', 'running')];
  expect(getPillLabel([...running, entry('shell', 'completed')])).toBe('1 shell, 2 agents');
  expect(getPillLabel([entry('agent', 'paused'), entry('shell', 'failed')])).toBe(
    '1 local agent paused',
  );
  const workflow = { kind: 'workflow', status: 'paused' } as const;
  expect(getPillLabel([workflow, entry('shell', 'completed')])).toBe('1 workflow');
  expect(getPillLabel([entry('agent', 'failed'), entry('shell', 'completed')])).toBe(
    '2 tasks done',
  );
});

test.skipIf(process.platform === 'win32')(
  'a command can neither move the cursor nor hold anything up',
  async () => {
    const start = { folder: process.cwd(), variables: {} };
    const run = (command: string, keepsColors = false) =>
      new StatusLineCommand(command, start, keepsColors).run({ session_id: 's' });
    expect(await run('sed s/session_id/id/')).toBe('{"id":"s"}');
    // The sequence that clears the screen goes in both modes; the colour stays only with
    // keepsColors and is then closed by a reset.
    expect(await run("printf '\\033[2J\\033[31mred\\nnext'")).toBe('red');
    expect(await run("printf '\\033[2J\\033[31mred'", true)).toBe('\x1b[31mred\x1b[0m');
    // This output never ends and has no newline, so only the cap on its length stops it before the
    // time limit.
    expect(await run('yes | tr -d "\\n"')).toMatch(/^y+$/);
    const hanging = new StatusLineCommand('sleep 60', start, false);
    const end = hanging.run({});
    // The process is spawned before run returns its promise, so stop already finds a child to
    // kill.
    hanging.stop();
    expect(await end).toBeUndefined();
  },
);
