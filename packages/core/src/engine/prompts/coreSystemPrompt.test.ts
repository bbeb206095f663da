/*
 * Checks how the system prompt is put together, from the core text to the layers added around it.
 * The core prompt is built from shared options and a sample style, while environment variables and
 * files in the test home replace its identity or the whole of it. Tables cover how a variable is
 * read, which form of tool call a model gets to see, and when a session's output style applies.
 * Steps within a test build on each other, since a variable set earlier stays set for the lines
 * below it.
 */
import { join, resolve } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { FatalConfigError } from '../../utils/errors/fatalErrors.ts';
import type { OutputStyle } from '../outputStyles/outputStyle.ts';
import { getCoreSystemPrompt } from './coreSystemPrompt.ts';
import { resolveCoreIdentityOverride, resolvePathFromEnv } from './environmentPaths.ts';
import {
  appendSystemInstruction,
  assembleSystemPrompt,
  getCustomSystemPrompt,
  type OutputStyleHost,
  resolveMainSessionOutputStyle,
} from './systemPromptLayers.ts';
import { getToolCallExamples } from './toolCallExamples.ts';

const home = useTestHome();

/**
 * `as const` keeps the mode a literal; as a plain string it would not fit the type of the option.
 */
const options = { interactionMode: 'interactive', todoWriteEnabled: true } as const;
/**
 * The source and the flag matter: the trust table needs a project style, and the prompt test needs
 * one that drops the coding rules.
 */
const style: OutputStyle = {
  name: 'Pirate',
  source: 'project',
  description: '',
  keepCodingInstructions: false,
  prompt: 'Talk like a pirate.',
};

test('the instructions follow the session and stay small', () => {
  const usual = getCoreSystemPrompt(options);
  // A budget for whoever adds rules. It is measured in characters, with the coding sections
  // included and no model named.
  expect(usual.length).toBeLessThan(12_000);
  expect(usual).toContain(ToolNames.TODO_WRITE);
  expect(getCoreSystemPrompt({ ...options, todoWriteEnabled: false })).not.toContain(
    ToolNames.TODO_WRITE,
  );

  // A style without the flag loses the coding sections but not the safety rules.
  const styled = getCoreSystemPrompt({ ...options, outputStyle: style });
  expect(styled).toContain('# Output Style: Pirate\n\nTalk like a pirate.');
  expect(styled).toContain('# Safety');
  expect(styled).not.toContain('# Code');
  const keeping = { ...style, keepCodingInstructions: true };
  expect(getCoreSystemPrompt({ ...options, outputStyle: keeping })).toContain('# Code');
});

test('files of the user replace the identity, or all of it', () => {
  process.env['TARN_SYSTEM_IDENTITY_MD'] = '~/id.md';
  const file = join(home.home, 'id.md');
  // Passed without calling it, because `toThrow` must make the call itself to catch the error.
  expect(resolveCoreIdentityOverride).toThrow(FatalConfigError);
  expect(resolveCoreIdentityOverride).toThrow(`missing system identity file '${file}'`);
  // A file of white space counts as empty, and its error differs from that of a missing file.
  home.write(file, ' \n');
  expect(resolveCoreIdentityOverride).toThrow(`empty system identity file '${file}'`);
  home.write(file, '  You are Otto.\n\n');
  // The two leading spaces survive and the trailing line breaks don't; otherwise more than one
  // blank line would stand before `# How`.
  expect(getCoreSystemPrompt(options)).toMatch(/^ {2}You are Otto\.\n\n# How/);
  // `1` is a switch, not a path. For the identity it names no file, so nothing is overridden.
  process.env['TARN_SYSTEM_IDENTITY_MD'] = '1';
  expect(resolveCoreIdentityOverride()).toBeUndefined();

  // Here a switch does have an effect: it selects `system.md` in the user's `.tarn` folder. That
  // text is then the entire prompt, although the identity variable is still set.
  process.env['TARN_SYSTEM_MD'] = 'TRUE';
  home.write(join(home.home, '.tarn', 'system.md'), 'My own text.');
  expect(getCoreSystemPrompt(options)).toBe('My own text.');
});

// Switch words are trimmed and lowered. `~other/x` is not the user's home, so it is resolved like
// any relative path.
test.each([
  [' TRUE ', { isSwitch: true, value: 'true', isDisabled: false }],
  ['0', { isSwitch: true, value: '0', isDisabled: true }],
  [' ', { isSwitch: false, isDisabled: false }],
  ['~other/x', { isSwitch: false, value: resolve('~other/x'), isDisabled: false }],
])('the variable %j', (raw, result) => {
  // `toEqual` ignores keys that are undefined, so the blank row needs no `value`.
  expect(resolvePathFromEnv(raw)).toEqual(result);
});

// The mark tells which form the examples take. A known value of the variable beats the model's
// name, in any case of letters, while `other` is ignored. The name with 90 letters added is 100
// characters long and gets the general form.
test.each([
  ['tarn-coder', undefined, '<function='],
  ['x/Tarn3.5-coder-7b', undefined, '<function='],
  ['my-coder-model', undefined, '<function='],
  ['tarn2-vl', undefined, '{"name":'],
  ['gemma_4-it', undefined, '<|tool_call>'],
  ['tarn-mini-coder', undefined, 'the assistant uses '],
  [`tarn-coder${'x'.repeat(90)}`, undefined, 'the assistant uses '],
  ['tarn-coder', 'GENERAL', 'the assistant uses '],
  ['gpt', 'Tarn-VL', '{"name":'],
  ['tarn-coder', 'other', '<function='],
])('%s with the style %s sees calls as %s', (model, variable, mark) => {
  // Assigning undefined to an environment variable would store the word `undefined`.
  if (variable) process.env['TARN_CODE_TOOL_CALL_STYLE'] = variable;
  expect(getToolCallExamples(model)).toContain(mark);
});

test('layers and instructions of all shapes', () => {
  // The layers come out in a fixed order, not that of the object, and the blank one leaves no
  // separator behind.
  expect(
    assembleSystemPrompt({ autoMemory: 'm', contextFiles: ' ', base: 'b', gitStatus: 'g' }),
  ).toBe('b\n\n---\n\ng\n\n---\n\nm');
  // A part without text adds nothing. Texts of one prompt join directly, `a` and `b` to `ab`,
  // while the appended text is a layer of its own.
  const media = { inlineData: { mimeType: 'image/png', data: '' } };
  expect(getCustomSystemPrompt(['a', media, { text: 'b' }], 'c')).toBe('ab\n\n---\n\nc');
  expect(getCustomSystemPrompt({ role: 'user', parts: [{ text: 'a' }, { text: 'b' }] })).toBe('ab');

  // The shape of the instruction decides the result: a string stays a string, a list gets one more
  // part, and a single part becomes a list of two. Empty text does not create an instruction.
  expect(appendSystemInstruction(undefined, '')).toBeUndefined();
  expect(appendSystemInstruction(undefined, 't')).toBe('t');
  expect(appendSystemInstruction('a', 't')).toBe('a\n\nt');
  expect(appendSystemInstruction(['a'], 't')).toEqual(['a', { text: 't' }]);
  expect(appendSystemInstruction({ text: 'a' }, 't')).toEqual([{ text: 'a' }, { text: 't' }]);
});

// Only a clear no to trust drops a project's style; undefined keeps it. A user's style needs no
// trust. A system prompt of the user's own, or a style called `Default`, leaves no style in force.
test.each<[boolean | undefined, Partial<OutputStyleHost>, string | undefined]>([
  [undefined, {}, 'Pirate'],
  [false, {}, undefined],
  [false, { getOutputStyle: () => ({ ...style, source: 'user' }) }, 'Pirate'],
  [true, { getSystemPrompt: () => 'own' }, undefined],
  [true, { getOutputStyle: () => ({ ...style, name: 'Default' }) }, undefined],
])('with trust %j and %o the style is %j', (trusted, members, name) => {
  // The row's members are spread last, so each row changes just what it is about.
  const config: OutputStyleHost = {
    isInteractive: () => true,
    getExperimentalZedIntegration: () => false,
    getInputFormat: () => 'text',
    getSystemPrompt: () => undefined,
    getOutputStyle: () => style,
    isTrustedFolder: () => trusted,
    ...members,
  };
  expect(resolveMainSessionOutputStyle(config)?.name).toBe(name);
});
