/*
 * Runs typed texts through `runSlashCommand` and `mustDeferDuringStreaming` while the command
 * loader is mocked to return one made-up command. `createSession` builds that command and hands
 * back a `run` function, the list that `addItem` fills, the config and a recording mock, so a test
 * can compare the outcome with what was shown and recorded. The mock sits on the loader's
 * prototype and is shared: a second `createSession` in a test changes what loaders return from
 * then on, so the earlier session has to be finished first.
 */
import { Config } from '@tarn-code/core/config/config';
import { afterEach, expect, test, vi } from 'vitest';
import { createMinimalSettings } from '../../config/settings/testSettings.ts';
import type { HistoryItemContent } from '../../ui/history/historyItem.ts';
import type { CommandAction, CommandExecutionMode, SlashCommand } from '../model/slashCommand.ts';
import { ALL_MODES } from '../model/supportedModes.ts';
import { BuiltinCommandLoader } from './builtinCommands.ts';
import { mustDeferDuringStreaming, runSlashCommand } from './runSlashCommand.ts';

// Takes the spy off the loader's prototype again, which would otherwise outlive the test that set
// it.
afterEach(() => vi.restoreAllMocks());

/** A session that offers one command, and what the user sees of it. */
function createSession(action: CommandAction | undefined, rest: Partial<SlashCommand> = {}) {
  // `rest` is spread last, so a test can replace even the name or the kind. Without an action the
  // key is absent, which sends `runCommand` to `listSubCommands`.
  const command: SlashCommand = {
    name: 'try',
    description: 'Try it',
    kind: 'built-in',
    supportedModes: ALL_MODES,
    ...(action && { action }),
    ...rest,
  };
  vi.spyOn(BuiltinCommandLoader.prototype, 'loadCommands').mockResolvedValue([command]);
  const recordSlashCommand = vi.fn();
  // `report` gets at the recorder through `getChatRecordingService()`, so the mock is put into a
  // real config.
  const config = Object.assign(new Config(), { chatRecordingService: { recordSlashCommand } });
  const shown: HistoryItemContent[] = [];
  // In the default mode the typed line is shown first. Tests that pass another mode see only the
  // output of the command.
  const run = (text: string, mode: CommandExecutionMode = 'interactive', signal?: AbortSignal) => {
    const settings = createMinimalSettings();
    const addItem = (item: HistoryItemContent) => shown.push(item);
    return runSlashCommand(text, { config, settings, mode, addItem }, signal);
  };
  return { run, shown, config, recordSlashCommand };
}

const typed = (text: string) => ({ type: 'user', text, sentToModel: false });

test('a command gets its arguments, and what it shows is kept for the next start', async () => {
  const { run, shown, recordSlashCommand } = createSession(async ({ ui, executionMode }, args) => {
    ui.addItem({ type: 'info', text: executionMode }, Date.now());
    return { type: 'message', messageType: 'error', content: args };
  });
  expect(await run('/try  a  b')).toEqual({ kind: 'handled' });
  // The order counts: the typed line, then what the action adds while it runs, then the message it
  // returns, which `carryOver` adds last. The two blanks between "a" and "b" survive parsing.
  const items = [
    typed('/try  a  b'),
    { type: 'info', text: 'interactive' },
    { type: 'error', text: 'a  b' },
  ];
  expect(shown).toEqual(items);
  // Only the recorded copies have a `timestamp`, added by `withTime`. The shown items are passed
  // on without one.
  expect(recordSlashCommand).toHaveBeenCalledExactlyOnceWith({
    phase: 'result',
    rawCommand: '/try  a  b',
    outputHistoryItems: items.map(item => ({ ...item, timestamp: expect.any(Date) })),
  });
});

// In each row `type` gives way to `kind`. The fields of a dialog move under `request`, and a quit
// without messages gets an empty list.
test.each([
  [
    { type: 'submit_prompt', content: 'x', modelOverride: 'm' },
    { kind: 'submit_prompt', content: 'x', modelOverride: 'm' },
  ],
  [
    { type: 'tool', toolName: 'ls', toolArgs: { path: '.' } },
    { kind: 'schedule_tool', toolName: 'ls', toolArgs: { path: '.' } },
  ],
  [
    { type: 'dialog', dialog: 'help' },
    { kind: 'open_dialog', request: { dialog: 'help' } },
  ],
  [{ type: 'quit' }, { kind: 'quit', messages: [] }],
] as const)('the result %o is left to the host', async (result, outcome) => {
  const { run } = createSession(async () => result);
  expect(await run('/try')).toEqual(outcome);
});

test.each([false, true])('a skill that a hook has refused (%s) is not in force', async blocked => {
  const onAccepted = vi.fn();
  // The kind matters twice: a skill runs through `runSkillStack`, and its prompt is put to the
  // hook, which `passPrompt` skips for built-in commands.
  const { run, config } = createSession(
    async () => ({ type: 'submit_prompt', content: 'x', onAccepted }),
    { kind: 'skill' },
  );
  const output = {
    getBlockingError: () => ({ blocked, reason: 'Not today.' }),
    shouldStopExecution: () => false,
    getAdditionalContext: () => undefined,
  };
  // These stand on this one config and hide the methods of its class, so no real hook is run.
  Object.assign(config, {
    hasHooksForEvent: () => true,
    getHookSystem: () => ({ fireUserPromptExpansionEvent: async () => output }),
  });
  expect(await run('/try')).toEqual(
    blocked ? { kind: 'blocked' } : { kind: 'submit_prompt', content: 'x' },
  );
  // `carryOver` returns before `onAccepted` when the hook blocks, so a refused skill leaves no
  // effect behind.
  expect(onAccepted).toHaveBeenCalledTimes(blocked ? 0 : 1);
});

test('what can not run is said in one sentence', async () => {
  const failing = createSession(async () => {
    throw new Error('The disk is full.');
  });
  await failing.run('/try', 'acp');
  // Only the first word is named in the answer. This and the next three texts need a machine where
  // no such path exists, else the outcome would be `not_a_command` and nothing would be shown.
  await failing.run('/nosuch at all', 'acp');
  // Both "TRY" and "tyr" have the sorted letters "rty", as "try" has. The edit distance plays no
  // part here, since a name of three letters is too short for it.
  await failing.run('/TRY', 'acp');
  await failing.run('/tyr all', 'acp');
  await failing.run('/plan', 'acp');
  expect(failing.shown).toEqual([
    { type: 'error', text: 'The disk is full.' },
    { type: 'error', text: 'Unknown command: /nosuch. /help lists all.' },
    { type: 'error', text: 'Unknown command: /TRY. Did you mean /try?' },
    { type: 'error', text: 'Unknown command: /tyr. Did you mean /try?' },
    { type: 'error', text: 'Unknown command: /plan. Did you mean /approval-mode plan?' },
  ]);
  const onScreen = createSession(async () => undefined, { supportedModes: ['interactive'] });
  await onScreen.run('/try', 'non_interactive');
  expect(onScreen.shown).toEqual([
    { type: 'error', text: '/try works only in the terminal interface.' },
  ]);
});

test('a parent that does nothing itself names its commands', async () => {
  // It declares no modes of its own and is still listed under "acp".
  const add: SlashCommand = { name: 'add', description: 'Add one', kind: 'file' };
  const { run, shown } = createSession(undefined, { subCommands: [add] });
  await run('/try', 'acp');
  expect(shown).toEqual([{ type: 'info', text: '/try add - Add one' }]);
});

test('a text that begins with a path belongs to the model, unless a command has its name', async () => {
  const { run, shown } = createSession(async () => undefined);
  // Relies on `/tmp` being there on the machine that runs the test. The path is looked at only
  // after no command was found, which is why the command named "tmp" wins below.
  expect(await run('/tmp is full')).toEqual({ kind: 'not_a_command' });
  expect(shown).toEqual([]);
  const { run: runTmp } = createSession(async () => undefined, { name: 'tmp' });
  expect(await runTmp('/tmp is full')).toEqual({ kind: 'handled' });
});

test('a cancelled command ends at once and is not heard of again', async () => {
  const abortController = new AbortController();
  let goOn = () => {};
  const { run, shown } = createSession(async ({ ui, abortSignal }) => {
    // Abort listeners run synchronously, so the action's own signal is already aborted on the next
    // line.
    abortController.abort();
    expect(abortSignal?.aborted).toBe(true);
    await new Promise<void>(resolve => {
      // Keeps the action hanging until the test lets it go on, after `run` has returned.
      goOn = resolve;
    });
    ui.addItem({ type: 'info', text: 'too late' }, Date.now());
    return undefined;
  });
  expect(await run('/try', 'interactive', abortController.signal)).toEqual({ kind: 'handled' });
  goOn();
  // Lets the resumed action reach its late `addItem` first. Without this wait the check below
  // would pass even if closed output still got through.
  await new Promise(setImmediate);
  expect(shown).toEqual([typed('/try'), { type: 'info', text: 'Command cancelled.' }]);
});

// An unknown command waits like a known one, while a path, a "/btw" question and plain text do
// not.
test.each([
  ['/try', true],
  ['/nosuch', true],
  ['/tmp is full', false],
  ['/btw why?', false],
  ['hello', false],
])('while the model answers, "%s" waits: %s', async (text, waits) => {
  const { config } = createSession(async () => undefined);
  expect(await mustDeferDuringStreaming(text, config)).toBe(waits);
  const quick = createSession(async () => undefined, { canRunDuringStreaming: true });
  expect(await mustDeferDuringStreaming('/try', quick.config)).toBe(false);
});
