/*
 * Checks the small text and payload helpers around a recorded session: titles, branch names, the
 * stored form of a model, errors and results of a turn, and the digest of a dialog. They are
 * called directly, with an in-memory store for the branch titles, and many rows sit right at a
 * length limit or on a split emoji.
 */
import { expect, test } from 'vitest';
import { wrapSystemReminder } from '../../engine/content/systemReminderTags.ts';
import { filterToDialog, flattenToTail } from './dialogDigest.ts';
import {
  computeUniqueBranchTitle,
  normalizeSessionModelPayload,
  sanitizeTitle,
} from './sessionTitle.ts';
import { isTurnResultRecordPayload, normalizeTurnResultError } from './turnResult.ts';

// The last row has 199 letters and an emoji of two UTF-16 units, 201 in all. A cut at 200 would
// leave half the emoji, so the title ends at 199.
test.each([
  ['"Fix the login."', 'Fix the login'],
  ['## Fix\n the   login', 'Fix the login'],
  ['**Fix** the (old) login', '**Fix** the (old) login'],
  ['**Fix the login**', 'Fix the login'],
  ['1. Why does it fail?', 'Why does it fail?'],
  ['\u001b[31m \u001b[0m', ''],
  [`${'a'.repeat(199)}😀`, 'a'.repeat(199)],
])('title of %j', (text, title) => {
  expect(sanitizeTitle(text)).toBe(title);
});

test('a branch gets the first free number', async () => {
  // Names are compared trimmed and in lower case, so 'BASE(2) ' occupies number 2 and 3 is the
  // first free one.
  const store = { findSessionTitlesByPrefix: async () => ['Base(1)', 'BASE(2) '] };
  expect(await computeUniqueBranchTitle(' Base ', store)).toBe('Base(3)');
  // The base is cut to 200 - 15 = 185 characters to leave room for a long number, and '(1)' adds
  // three.
  expect(await computeUniqueBranchTitle('x'.repeat(500), store)).toHaveLength(188);
});

test('a model has one written form', () => {
  const model = { modelId: ' $runtime|openai|m ', authType: 'openai ', isRuntime: false };
  expect(normalizeSessionModelPayload(model)).toEqual({ modelId: 'm', authType: 'openai' });
  expect(normalizeSessionModelPayload({ modelId: ' ', authType: 'x' })).toBeUndefined();
});

// An empty code is left out, and rpcCode does not step in for it. The object without a prototype
// has no toString, yet still has to give a message.
test.each([
  ['text', { message: 'text' }],
  [
    { message: '', rpcCode: -32603, toString: (): string => '' },
    { message: 'Unknown error', code: '-32603' },
  ],
  [Object.assign(new Error('x'), { code: '', rpcCode: 1 }), { message: 'x' }],
  [new Error('x'.repeat(3_000)), { message: 'x'.repeat(2_048), messageTruncated: true }],
  [Object.create(null), { message: 'Unknown error' }],
])('error of a turn: %#', (thrown, error) => {
  expect(normalizeTurnResultError(thrown)).toEqual(error);
  expect(isTurnResultRecordPayload({ promptId: 'p', state: 'error', endedAt: 1, error })).toBe(
    true,
  );
});

test('a result that is too long, or none, is refused', () => {
  const valid = { promptId: 'p', state: 'completed', endedAt: 1, resultText: 'x' };
  // Each of the first four spoils the valid payload in a single member; even a truncation flag of
  // false is refused.
  const broken = [
    { ...valid, resultText: 'x'.repeat(16_385) },
    { ...valid, state: 'running' },
    { ...valid, error: {} },
    { ...valid, promptTextTruncated: false },
    undefined,
  ];
  expect([valid, ...broken].map(isTurnResultRecordPayload)).toEqual([
    true,
    false,
    false,
    false,
    false,
    false,
  ]);
});

test('the digest holds what was said, newest last', () => {
  const said = filterToDialog(
    [
      { role: 'user', parts: [{ text: 'the start-up entry' }] },
      { role: 'user', parts: [{ text: `${wrapSystemReminder('x')}question` }] },
      { role: 'model', parts: [{ text: 'hm', thought: true }, { text: 'answer 😀' }] },
      { role: 'user', parts: [{ functionResponse: { name: 'x', response: {} } }] },
    ],
    { startupContextLength: 1 },
  );
  // The start-up entry, the reminder, the thought and the function response are all gone.
  expect(flattenToTail(said, 100)).toBe('User: question\nAssistant: answer 😀');
  // 'answer 😀' is exactly 9 units long. With a limit of 1 only half the emoji would fit, so
  // nothing is left.
  expect(flattenToTail(said, 9)).toBe('answer 😀');
  expect(flattenToTail(said, 1)).toBe('');
});
