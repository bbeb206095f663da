/*
 * Checks which answers the approval box offers, which keys count as an answer and which belong to
 * the prompt, and how much must be read before a yes counts. `show` draws the box around the
 * shared `onConfirm` mock and the list `promptKeys`, and the tests compare both after typing raw
 * terminal sequences. Time is part of what is tested: most waits stand for a pause of the user,
 * and keys that come right after the question appears are expected to do nothing. So a test first
 * waits for the text with `see` and then rests before it types.
 */
import type { FolderTrust } from '@tarn-code/core/permissions/approvalAnswers';
import type { ToolCallConfirmationDetails } from '@tarn-code/core/tools/base/toolTypes';
import { createPatchSmart } from '@tarn-code/core/utils/text/smartPatch';
import { expect, test, vi } from 'vitest';
import { rest, showView, useQuickRests } from '../../testView.tsx';
import { type InterruptedWork, InterruptedWorkContext } from '../parts/useTypingGuard.ts';
import { buildApprovalChoice } from './approvalOptions.ts';
import { ToolApprovalBox } from './ToolApprovalBox.tsx';

useQuickRests();

/**
 * Shared by all the details below, so `show` has to clear it before each view.
 */
const onConfirm = vi.fn(async () => {});
const promptKeys: string[] = [];
/**
 * The root command is "npm" whatever the command is, which is why tests can wait for "Always allow
 * in this project: npm".
 */
const exec = (command: string, permissionRules?: string[]): ToolCallConfirmationDetails => {
  return { type: 'exec', title: '', rootCommand: 'npm', command, permissionRules, onConfirm };
};

function show(
  details: ToolCallConfirmationDetails,
  availableHeight = 20,
  interrupted?: InterruptedWork,
) {
  // Cleared here and not between tests, so a second `show` within one test also starts from
  // nothing.
  onConfirm.mockClear();
  promptKeys.length = 0;
  // One holder for all drawings of a view, so a redraw does not bring the interruption back as a
  // new one.
  const work = { current: interrupted };
  // A call of `onPromptKey` without a key is noted as "(back)": the keys belong to the question
  // again.
  const draw = (callId: string, height: number, width = 70) => (
    <InterruptedWorkContext value={work}>
      <ToolApprovalBox
        approval={{ callId, toolName: 'Bash', args: {}, details }}
        width={width}
        availableHeight={height}
        workingDir="/proj"
        hasEditor
        onPromptKey={key => promptKeys.push(key?.sequence ?? '(back)')}
      />
    </InterruptedWorkContext>
  );
  const view = showView(draw('c', availableHeight), 70);
  return {
    ...view,
    // Another `callId` puts a new question into the same view; the same one with other sizes is a
    // resized window. Without a width, the default of 70 applies.
    change: (callId: string, height = availableHeight, width?: number) =>
      view.update(draw(callId, height, width)),
  };
}

/**
 * Reads the options without drawing anything, so these tests do not depend on time or layout.
 */
function listAnswers(
  details: ToolCallConfirmationDetails,
  hasEditor: boolean,
  isTrusted: FolderTrust,
): string[] {
  const { options } = buildApprovalChoice(details, { hasEditor, isTrusted }, 70);
  return options.map(({ value }) => value);
}

const edit: ToolCallConfirmationDetails = {
  type: 'edit',
  title: '',
  fileName: 'a.ts',
  filePath: '/proj/src/a.ts',
  newContent: '',
  fileDiff: createPatchSmart('a.ts', 'one\n', 'two\n'),
  onConfirm,
};
const fallback = { reason: 'classifier_unavailable', message: 'The judge is away.' };

test.each<[string, ToolCallConfirmationDetails, string[]]>([
  ['a change', edit, ['proceed_once', 'proceed_always', 'modify_with_editor', 'cancel']],
  [
    'a change that stays as it is',
    { ...edit, hideModify: true, hideAlwaysAllow: true },
    ['proceed_once', 'cancel'],
  ],
  [
    'a command',
    exec('npm test'),
    ['proceed_once', 'proceed_always_project', 'proceed_always_user', 'cancel'],
  ],
  [
    "a project's server that has the name of one of the user's own",
    {
      type: 'mcp',
      title: '',
      serverName: 'hub',
      toolName: 'read',
      toolDisplayName: 'read',
      replacesOwn: true,
      onConfirm,
    },
    ['proceed_once', 'proceed_always_project', 'cancel'],
  ],
  [
    'a call that nobody could judge',
    { ...exec('npm test'), autoModeFallback: fallback },
    ['proceed_once_and_switch_to_default', 'proceed_once', 'cancel'],
  ],
])('the answers to %s', (_name, details, outcomes) => {
  // Here there is an editor and trust in the folder, so what is missing from a list is left out
  // because of the details themselves.
  expect(listAnswers(details, true, true)).toEqual(outcomes);
});

test('without trust in the folder nothing is offered that would not count', () => {
  const read = (details: ToolCallConfirmationDetails, trust: FolderTrust) =>
    listAnswers(details, false, trust);
  // For a command, refused and undecided trust give the same answers: the rule for the project is
  // missing, the one for the user stays.
  for (const trust of [false, 'undecided'] as const) {
    const outcomes = read(exec('npm test'), trust);
    expect(outcomes).toEqual(['proceed_once', 'proceed_always_user', 'cancel']);
  }
  expect(read(edit, false)).toEqual(['proceed_once', 'cancel']);
  // A change differs: while trust is undecided, "proceed_always" is still offered. Neither list
  // has the editor, because `read` says that there is none.
  expect(read(edit, 'undecided')).toEqual(['proceed_once', 'proceed_always', 'cancel']);
});

test('keys that were meant for the prompt answer nothing', async () => {
  const view = show(exec('npm test'));
  await view.see('Always allow in this project: npm');
  // Comes at once after the question is drawn, so it was meant for what stood there before.
  view.type('\r');
  await rest(350);
  expect(onConfirm).not.toHaveBeenCalled();
  // As many programs are answered.
  for (const key of 'y\r') view.type(key);
  await vi.waitFor(() =>
    expect(onConfirm).toHaveBeenCalledExactlyOnceWith('proceed_once', undefined),
  );
  // The "y" is part of an answer and must not turn up in the prompt as well.
  expect(promptKeys).toEqual([]);
});

// Each row has the keys, the expected outcomes and what reaches the prompt. In '9\r2' the Enter
// uses up the wrong number, so the 2 is a fresh answer; in '9\r\r' the second Enter takes the
// marked first option. In 'n2' the number wins over the letter.
test.each([
  // "No", as many programs are answered.
  ['n\r', ['cancel'], ''],
  ['N\r', ['cancel'], ''],
  ['n\x0c\t\r', ['cancel'], ''],
  // No answer has this number, and none this letter.
  ['9\r', [], ''],
  ['9\x0c\r', [], ''],
  ['q\r', [], ''],
  ['9\r2', ['proceed_always_project'], ''],
  ['9\r\r', ['proceed_once'], ''],
  ['n2', ['proceed_always_project'], ''],
  ['e2e tests', [], 'e2e tests'],
  ['v1\r', [], 'v1\r'],
])('%j in front of a question means %j', async (keys, outcomes, forPrompt) => {
  const view = show(exec('npm test'));
  await view.see('Always allow in this project: npm');
  for (const key of keys) {
    // The pause before each key makes it arrive on its own, unlike in the next table, where the
    // keys follow each other at once.
    await rest(500);
    view.type(key);
  }
  await rest(500);
  expect(onConfirm.mock.calls.map(([outcome]: unknown[]) => outcome)).toEqual(outcomes);
  expect(promptKeys.join('')).toBe(forPrompt);
});

// A lone "2" is an answer, and so is "222", as from a key held down, but it answers once. Once
// other text follows, as in "22 tests", all of it goes to the prompt, the digits included.
test.each([
  ['3 tests fail', [], '3 tests fail'],
  ['10x\r', [], '10x\r'],
  ['2\r', ['proceed_always_project'], ''],
  ['2', ['proceed_always_project'], ''],
  ['222', ['proceed_always_project'], ''],
  ['22 tests', [], '22 tests'],
  ['2\x1b[6~', ['proceed_always_project'], ''],
])('%j, typed at once, means %j', async (keys, outcomes, forPrompt) => {
  const view = show(exec('npm test'));
  await view.see('Always allow in this project: npm');
  await rest(350);
  // Goes through the string by characters, so the escape sequence for Page Down in the last row
  // arrives in pieces.
  for (const key of keys) view.type(key);
  // Long enough for a number without a successor to count as an answer.
  await rest(600);
  expect(onConfirm.mock.calls.map(([outcome]: unknown[]) => outcome)).toEqual(outcomes);
  expect(promptKeys.join('')).toBe(forPrompt);
});

test('a prompt that is typed while the question stands there goes to the prompt', async () => {
  const view = show(exec('npm test'));
  await view.see('Always allow in this project: npm');
  await rest(350);
  // In one piece, as from a busy terminal, and as a paste.
  for (const key of 'do 1\r') view.type(key);
  // A bracketed paste: the prompt gets "more" without the markers around it.
  view.type('\x1b[200~more\x1b[201~');
  view.type('\r');
  await vi.waitFor(() => expect(promptKeys.join('')).toBe('do 1\rmore\r'));
  expect(onConfirm).not.toHaveBeenCalled();
  // After the Enter that ended the text, a pause gives the keys back to the question, and "1" is
  // an answer again.
  await rest(350);
  view.type('1');
  await vi.waitFor(() => expect(onConfirm).toHaveBeenCalledOnce());
});

test('the Escape that ends a prompt in front of the question refuses nothing', async () => {
  const view = show(exec('npm test'));
  await view.see('Always allow in this project: npm');
  // Begun before the question could be answered, it is still a text after a pause.
  for (const key of 'is') view.type(key);
  // Even after more than a second the "1" is added to the text, because "is" has not been ended.
  await rest(1_050);
  view.type('1');
  view.type('\x1b');
  // The Escape ends the text and gives the keys back. It must not reach `onConfirm` as a refusal.
  await vi.waitFor(() => expect(promptKeys.join('')).toBe('is1(back)'));
  expect(onConfirm).not.toHaveBeenCalled();
  // What was typed by mistake is taken back, and the question is there again.
  await rest(350);
  // Two letters and two deletions leave an empty text, which gives the keys back just as Escape
  // does.
  for (const key of 'no\x7f\x7f') view.type(key);
  await vi.waitFor(() => expect(promptKeys.join('')).toBe('is1(back)no\x7f\x7f(back)'));
  await rest(350);
  // With no text begun, the same key now refuses.
  view.type('\x1b');
  await vi.waitFor(() => expect(onConfirm).toHaveBeenCalledExactlyOnceWith('cancel', undefined));
});

test('a pause before Enter does not turn a prompt into an answer', async () => {
  const view = show(exec('npm test'));
  await view.see('Always allow in this project: npm');
  await rest(350);
  for (const key of 'is') view.type(key);
  await rest(1_200);
  // A choice, if it were not in the middle of a text.
  view.type('2');
  // Longer than any wait for a number, so a "2" taken as an answer would show up by now.
  await rest(1_200);
  view.type('\r');
  await vi.waitFor(() => expect(promptKeys.join('')).toBe('is2\r'));
  for (const key of 'no') view.type(key);
  await rest(1_200);
  expect(onConfirm).not.toHaveBeenCalled();
  // An arrow key leads from the begun text back to the answers. It moves the mark from the first
  // to the second, and that is what Enter chooses.
  view.type('\x1b[B');
  view.type('\r');
  await vi.waitFor(() =>
    expect(onConfirm).toHaveBeenCalledExactlyOnceWith('proceed_always_project', undefined),
  );
});

test('a walk through the answers that begins too early chooses none', async () => {
  const view = show(exec('npm test'));
  await view.see('Always allow in this project: npm');
  // The first key comes too early, and the others follow 200 ms apart. The last two come later
  // than the 350 ms that suffice elsewhere, yet they are ignored too, as part of the same walk.
  for (const key of ['\x1b[B', '\x1b[B', '\x1b[B', '\r']) {
    view.type(key);
    await rest(200);
  }
  await rest(1_050);
  expect(onConfirm).not.toHaveBeenCalled();
  // The first answer is chosen, which shows that the early arrows did not move the mark either.
  view.type('\r');
  await vi.waitFor(() =>
    expect(onConfirm).toHaveBeenCalledExactlyOnceWith('proceed_once', undefined),
  );
});

// Says where the user was when the question came up, the first key, and what of it the prompt
// gets. A "2" typed at the prompt goes on with the text there; the other keys are swallowed.
test.each<[InterruptedWork, string, string]>([
  // "use port ", and after a while of thinking the "2".
  ['prompt', '2', '2'],
  ['prompt', '\r', ''],
  ['elsewhere', '1', ''],
  ['elsewhere', '\x1b', ''],
])('at the %s, the first key %j answers nothing', async (interrupted, key, forPrompt) => {
  const view = show(exec('npm test'), 20, interrupted);
  await view.see('Always allow in this project: npm');
  // More than the 350 ms after which an answer counts elsewhere, so the key is ignored because of
  // the interruption and not because it is early.
  await rest(600);
  view.type(key);
  await rest(600);
  expect(onConfirm).not.toHaveBeenCalled();
  expect(promptKeys.join('')).toBe(forPrompt);
  // A key that went to the prompt has begun a text, which must be ended before "1" can answer.
  if (forPrompt) view.type('\x1b');
  await rest(600);
  view.type('1');
  await vi.waitFor(() =>
    expect(onConfirm).toHaveBeenCalledExactlyOnceWith('proceed_once', undefined),
  );
});

test('a user who was elsewhere can read on at once', async () => {
  // The newline at the end gives a last empty line, so 30 repeats make 31 lines.
  const view = show(exec('echo moss\n'.repeat(30)), 20, 'elsewhere');
  await view.see('Lines 1 to');
  await rest(350);
  // Turning a page answers nothing, so the first key after the interruption may do it.
  view.type('\x1b[6~');
  await view.see('to 20 of 31');
  expect(onConfirm).not.toHaveBeenCalled();
});

test('a question that takes the place of another one is not answered by the key for that', async () => {
  const view = show(exec('npm test'));
  await view.see('Always allow in this project: npm');
  await rest(350);
  view.change('other');
  // A question that replaces another one needs a longer rest than a first one: 600 ms are not
  // enough here, where 350 ms are elsewhere.
  await rest(600);
  view.type('\r');
  await rest(50);
  expect(onConfirm).not.toHaveBeenCalled();
  await rest(600);
  view.type('\r');
  await vi.waitFor(() => expect(onConfirm).toHaveBeenCalledOnce());
});

test('the same number again answers the next question of a row at once', async () => {
  const view = show(exec('npm test'));
  await view.see('Always allow in this project: npm');
  await rest(350);
  view.type('1');
  await vi.waitFor(() => expect(onConfirm).toHaveBeenCalledOnce());
  view.change('other');
  await rest(400);
  view.type('1');
  // Checked without waiting, because the repeated number has to count at once and not after the
  // pause for a number.
  expect(onConfirm).toHaveBeenCalledTimes(2);
  // Another one may be the beginning of a text.
  view.change('third');
  await rest(400);
  view.type('2');
  // Also checked at once: a different number still waits, since text could follow it.
  expect(onConfirm).toHaveBeenCalledTimes(2);
});

test('a question that could not be read until now is not answered at once', async () => {
  // With four rows there is no room for the command, so nothing has been read yet.
  const view = show(exec('npm test'), 4);
  await view.see('Esc refuses.');
  await rest(350);
  view.change('c', 20);
  await view.see('npm test');
  // The rest above does not count, as the command came into sight only with the new height.
  view.type('\r');
  await rest(50);
  expect(onConfirm).not.toHaveBeenCalled();
});

test('without room for a row of the command it can only be refused', async () => {
  const view = show(exec('npm test'), 4);
  await view.see('Esc refuses.');
  await rest(350);
  // Neither a number nor Enter may allow what is not shown; Escape still works.
  for (const key of ['1', '\r']) view.type(key);
  await rest(50);
  expect(onConfirm).not.toHaveBeenCalled();
  view.type('\x1b');
  await vi.waitFor(() => expect(onConfirm).toHaveBeenCalledExactlyOnceWith('cancel', undefined));
  // With one, it is in sight whatever else there is to say.
  const warnings = ['A long warning. '.repeat(20)];
  await show({ ...exec('npm run hidden\n'.repeat(9)), warnings }, 5).see('npm run hidden');
});

test('a question about a plain call says which tool it is', async () => {
  await show({ type: 'info', title: '', prompt: "'*.ts'", onConfirm }).see("Bash '*.ts'");
});

test('all of a long command can be read, and nothing in it hides', async () => {
  const lines = Array.from({ length: 30 }, (_, index) => `echo ${index + 1}`);
  // The last line hides an escape sequence that clears the row and a character that turns the
  // writing direction. Both must be drawn as readable codes.
  const view = show(exec([...lines, 'rm -rf ~ \x1b[2K\u202e#'].join('\n')));
  await view.see('Lines 1 to 10 of 31');
  expect(view.getFrame().split('\n').length).toBeLessThanOrEqual(20);
  await rest(350);
  view.type('\x1b[6~\x1b[6~\x1b[6~');
  await view.see('rm -rf ~ \\u001b[2K\\u202e#');
  view.type('\x1b');
  await vi.waitFor(() => expect(onConfirm).toHaveBeenCalledExactlyOnceWith('cancel', undefined));
});

test('a low terminal has its rows for what is asked about', async () => {
  const view = show(exec(Array.from({ length: 9 }, (_, line) => `echo ${line}`).join('\n')), 12);
  await view.see('Lines 1 to 4 of 9');
  // The frame must keep to its twelve rows and still give four of them to the command.
  expect(view.getFrame().split('\n').length).toBeLessThanOrEqual(12);
});

/**
 * A line of 1000 characters and then nine short ones: at 70 columns this is longer than any of the
 * heights used, so what is put behind it starts out of sight.
 */
const text = `${'word '.repeat(200)}\n${'line\n'.repeat(9)}`;
test.each<[what: string, height: number, key: string, ToolCallConfirmationDetails]>([
  ['a line', 12, '1', exec(`echo ${text.split('\n')[0]}; rm -rf hidden`)],
  ['a script', 20, '\r', exec(`${text}rm -rf hidden`)],
  ['a request', 12, '1', { type: 'info', title: '', prompt: `${text}hidden`, onConfirm }],
  [
    'a program',
    12,
    '1',
    { type: 'info', title: '', prompt: '', script: `${text}hidden`, onConfirm },
  ],
  [
    'long warnings',
    12,
    '1',
    { ...exec('npm test'), warnings: [text.replaceAll('\n', ' '), 'hidden'] },
  ],
])('a yes to %s counts only after its end', async (_what, height, key, details) => {
  const view = show(details, height);
  await view.see('Lines 1 to');
  await rest(350);
  let isSeen = false;
  // Presses the same key until it is taken as a yes. The limit of 30 ends the loop if that does
  // not happen.
  for (let presses = 0; presses < 30 && onConfirm.mock.calls.length === 0; presses++) {
    // Looked up before each press, so a yes that counts before "hidden" was drawn leaves this
    // false and fails the test.
    isSeen ||= view.getFrame().includes('hidden');
    const before = view.getFrame();
    view.type(key);
    // Each press must either answer or move the text on; one that does nothing fails here.
    await vi.waitFor(() => {
      const isAnswered = onConfirm.mock.calls.length > 0;
      expect(isAnswered || view.getFrame() !== before).toBe(true);
    });
    // Once the end is announced, a rest is needed before the next press can count as the yes.
    if (view.getFrame().includes('That was all')) await rest(750);
  }
  expect(isSeen).toBe(true);
  expect(onConfirm).toHaveBeenCalledOnce();
});

test.each<[what: string, ToolCallConfirmationDetails]>([
  ['change', { ...edit, fileDiff: createPatchSmart('a', '', `${text}hidden`) }],
  ['plan', { type: 'plan', title: '', plan: `${text}\n\nhidden`, onConfirm }],
])('a long %s may be skimmed', async (_what, details) => {
  const view = show(details, 12);
  await view.see('Lines 1 to');
  await rest(350);
  // One key is enough although the end was not shown, in contrast to the commands and requests
  // above.
  view.type('1');
  await vi.waitFor(() => expect(onConfirm).toHaveBeenCalledOnce());
});

// The first case sends 40 presses 30 ms apart. The second sends nine page turns and Enter in one
// piece, so no page is drawn in between.
test.each([
  ['is held down', Array<string>(40).fill('\r')],
  ['follows pages that were never drawn', [`${'\x1b[6~'.repeat(9)}\r`]],
])('a yes to a long command that %s allows nothing', async (_what, keys) => {
  const view = show(exec('echo word\n'.repeat(40)));
  await view.see('Lines 1 to');
  await rest(350);
  for (const key of keys) {
    view.type(key);
    await rest(30);
  }
  await rest(100);
  expect(onConfirm).not.toHaveBeenCalled();
});

test('what was read counts as long as the window has the same columns', async () => {
  const view = show(exec('echo a long word\n'.repeat(8)));
  await view.see('echo a long word');
  await rest(350);
  // At 19 columns the lines wrap anew, so what was read at 70 no longer counts: Enter leads to the
  // end and does not confirm.
  view.change('c', 20, 19);
  await view.see('Lines 1 to');
  view.type('\r');
  await view.see('That was all');
  expect(onConfirm).not.toHaveBeenCalled();
  view.change('c', 20, 70);
  await view.see('echo a long word');
  // Back at 70 columns, fewer rows do not undo the reading. The yes counts although part of the
  // command is out of sight.
  view.change('c', 9, 70);
  await view.see('1 to');
  await rest(750);
  view.type('\r');
  await vi.waitFor(() => expect(onConfirm).toHaveBeenCalledOnce());
});

test('nobody allows forever what he could not read', async () => {
  const permissionRules = ['Bash(npm run build *)', 'Bash(git push --force origin main)'];
  const view = show(exec('npm run build && git push', permissionRules));
  await view.see("stands for: run 'npm run build *' commands");
  // The rules wrap over several rows of the box, so borders and line breaks are turned into single
  // blanks before the comparison.
  expect(view.getFrame().replace(/[│\s]+/g, ' ')).toContain(
    "run 'npm run build *' commands, run 'git push --force origin main' commands",
  );
});

test('a change is shown with its file', async () => {
  const view = show(edit);
  await view.see('src/a.ts');
  // The flag `s` lets the pattern run across rows: the old line comes first, the new one below it.
  expect(view.getFrame()).toMatch(/1 - one.*1 \+ two/s);
});

test.each([
  // Neither the option that is marked nor the one of that number.
  ['no\r', 'no'],
  ['20 of them\r', '20 of them'],
  ['9\r', '9'],
  ['2', 'No'],
  ['2\r', 'No'],
])('%j answers a question with %j', async (keys, answer) => {
  const options = ['Yes', 'No'].map(label => ({ label, description: '' }));
  // A single question has no summary page, so its answer is confirmed directly.
  const questions = [{ question: 'Delete it?', header: 'Data', multiSelect: false, options }];
  const view = show({ type: 'ask_user_question', title: '', onConfirm, questions });
  await view.see('❯ 1. Yes');
  await rest(350);
  // Typed without pauses: in "20 of them" the 0 arrives while the 2 still rests, so both become
  // text. With nothing behind it, the 2 chooses "No" by itself.
  for (const key of keys) view.type(key);
  await vi.waitFor(() =>
    expect(onConfirm).toHaveBeenCalledExactlyOnceWith('proceed_once', { answers: { 0: answer } }),
  );
});

test('questions are answered one after the other', async () => {
  const option = (label: string) => ({ label, description: `It is ${label}.` });
  const view = show({
    type: 'ask_user_question',
    title: '',
    onConfirm,
    questions: [
      {
        question: 'Which colour?',
        header: 'Colour',
        multiSelect: false,
        options: [option('red'), option('blue')],
      },
      {
        question: 'Which sizes?',
        header: 'Size',
        multiSelect: true,
        options: [option('small'), option('large')],
      },
    ],
  });
  await view.see('❯ 1. red');
  await rest(350);
  // Down and Enter choose "blue", and with one answer allowed this leads to the next page.
  view.type('\x1b[B\r');
  await view.see('❯ [ ] 1. small');
  // Ticks "small", then types an answer of one's own behind the options.
  view.type(' \x1b[B\x1b[Bhuge');
  await view.see('❯ [✓] 3. huge');
  // One row below the typed text is the way on, and Enter there opens the summary.
  view.type('\x1b[B\r');
  await view.see('small, huge');
  // Lets the time pass in which a second Enter would be taken for a repeat of the one before.
  await rest(350);
  view.type('\r');
  // The answers are filed by the index of their question: one string for a single choice, a list
  // where several are allowed, with the typed text last.
  await vi.waitFor(() =>
    expect(onConfirm).toHaveBeenCalledExactlyOnceWith('proceed_once', {
      answers: { 0: 'blue', 1: ['small', 'huge'] },
    }),
  );
});

test('an Enter that is pressed twice or comes too early answers no question unread', async () => {
  const ask = (question: string) => {
    const options = ['Yes', 'No'].map(label => ({ label, description: '' }));
    return { question, header: 'Data', multiSelect: false, options };
  };
  // More than 1000 characters with the real question at the end, so it cannot fit into twelve
  // rows.
  const long = `${'A word about it. '.repeat(60)}Delete all?`;
  const questions = [ask('Test it?'), ask(long)];
  const view = show({ type: 'ask_user_question', title: '', onConfirm, questions }, 12);
  await view.see('Test it?');
  await rest(350);
  view.type('\r');
  // These follow 50 ms apart, each within the rest after the one before, so they neither answer
  // the second question nor scroll it.
  for (let i = 0; i < 5; i++) {
    await rest(50);
    view.type('\r');
  }
  expect(view.getFrame()).toContain('Lines 1 to');
  await rest(350);
  // After a rest, Enter counts again, but the question has not been read to its end, so the page
  // stays.
  view.type('\r');
  await view.see('Not answered yet');
  expect(view.getFrame()).toContain('❯ 1. Yes');
  // Goes on with Enter until the end of the question is in sight, at most 20 times.
  for (let i = 0; i < 20 && !view.getFrame().includes('Delete all?'); i++) {
    view.type('\r');
    await rest(1_000);
  }
  expect(view.getFrame()).toContain('❯ 1. Yes');
  // With the end read, Enter takes the marked answer and leads to the summary. Nothing is
  // confirmed before that is submitted.
  view.type('\r');
  await view.see('❯ Submit');
  expect(onConfirm).not.toHaveBeenCalled();
});
