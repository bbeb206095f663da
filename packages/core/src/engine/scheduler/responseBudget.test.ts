/*
 * Pins down how the text of a batch is cut to a shared budget, from the division into allowances,
 * through the cutting of one text, to whole batches with beginnings that must survive. The
 * expected lengths are exact, so a change to the header, the separator or the gap shows up here.
 * The last tests cover the measuring of texts as JSON and as raw bytes.
 */
import { expect, test } from 'vitest';
import { PLAN_MODE_STARTED } from '../../tools/planMode/planModeLifecycle.ts';
import { jsonStringByteLength, measureValues } from '../content/resultBoundaryDiagnostics.ts';
import { buildStub } from '../toolOutput/persistedOutput.ts';
import {
  allocateTextBudget,
  enforceFunctionResponseBudget,
  type FinalizerEntry,
  fitText,
} from './responseBudget.ts';

/**
 * The number `n` is no text: it takes nothing from the budget and must come through a cut
 * unchanged.
 */
const entry = (callId: string, output: string, files?: string[]): FinalizerEntry => ({
  callId,
  toolName: 'look',
  responseParts: [{ functionResponse: { id: callId, name: 'look', response: { output, n: 1 } } }],
  persistedOutputFiles: files,
});
const outputOf = (it: FinalizerEntry | undefined) =>
  String(it?.responseParts[0]?.functionResponse?.response['output']);

// In the first row the share is 300 / 3 = 100, so 10 and 100 fit and leave 190 for the long text.
// In the second nothing fits into 333, and the one unit left over goes to the first. A negative
// budget counts as 0.
test.each([
  [[10, 100, 1000], 300, [10, 100, 190]],
  [[500, 500, 500], 1000, [334, 333, 333]],
  [[1, 2], 100, [1, 2]],
  [[5], -1, [0]],
])('%j under %i get %j', (lengths, budget, allowances) => {
  expect(allocateTextBudget(lengths, budget)).toEqual(allowances);
});

test('a text is cut to exactly its allowance, and names the file that holds all of it', () => {
  const text = `${'a'.repeat(500)}${'z'.repeat(500)}`;
  const fitted = fitText(text, 100, ['/t/x']);
  expect(fitted).toHaveLength(100);
  expect(fitted).toMatch(
    /^Tool output truncated\. Persisted tool-output artifact: \/t\/x\n\na+\n\.\.\.\nz+$/,
  );
  // Too little room even for the header, so the header itself is cut and nothing of the text is
  // shown.
  expect(fitText(text, 10)).toBe('Tool outpu');
  expect(fitText(text, 0)).toBe('');
  // Never half a character.
  expect(fitText('😀'.repeat(50), 61)).not.toMatch(/\p{Surrogate}/u);
});

test('a batch within its budget stays as it is; above it the long texts give way', () => {
  const entries = [entry('1', 'short'), entry('2', 'x'.repeat(1_000))];
  // The texts have 5 + 1000 characters, so 1005 is just enough. `toBe` asks for the very same
  // array. A budget of 0 means no limit, not no text.
  expect(enforceFunctionResponseBudget(entries, 1_005)).toBe(entries);
  expect(enforceFunctionResponseBudget(entries, 0)).toBe(entries);
  // The share is 102, the short text takes 5 of it, and the remaining 200 go to the long one.
  const [first, second] = enforceFunctionResponseBudget(entries, 205);
  expect(outputOf(first)).toBe('short');
  expect(outputOf(second)).toHaveLength(200);
  expect(second?.responseParts[0]?.functionResponse?.response['n']).toBe(1);
});

test('the rules of plan mode stay, however much a hook has added to them', () => {
  const added = `${PLAN_MODE_STARTED}\n\n${'hook '.repeat(1_000)}`;
  const cut = (toolName: string, output: string) =>
    outputOf(enforceFunctionResponseBudget([{ ...entry('1', output), toolName }], 100)[0]);
  // The rules cost nothing, so all 100 characters go to what the hook added. The protection needs
  // both the right tool and the blank line after the rules: the last two cases lack one of these
  // and are cut as a whole.
  expect(cut('enter_plan_mode', added).startsWith(`${PLAN_MODE_STARTED}\n\nTool output`)).toBe(
    true,
  );
  expect(cut('enter_plan_mode', PLAN_MODE_STARTED)).toBe(PLAN_MODE_STARTED);
  expect(cut('look', added)).toHaveLength(100);
  expect(cut('enter_plan_mode', added.replace('\n\n', '\n'))).toHaveLength(100);
});

test('the stub of a saved output is never cut: it holds the only way to the rest', () => {
  // Behind the stub stand 502 characters that may be cut, against 1000 in the other entry, so each
  // gets 200. The blank line belongs to the part that is cut, which is why the header follows the
  // stub directly.
  const stub = buildStub('line\n'.repeat(1_000), 5_000, '/t/saved');
  const entries = [entry('1', `${stub}\n\n${'hook '.repeat(100)}`), entry('2', 'x'.repeat(1_000))];
  const [first] = enforceFunctionResponseBudget(entries, 400);
  expect(outputOf(first).startsWith(`${stub}Tool output truncated.`)).toBe(true);
});

// The quotes around a text take 2 bytes. A tab is escaped with 2, another control character with
// 6, and half a surrogate pair also with 6, while a whole pair is written as 4 bytes of UTF-8. The
// second check holds the count against what `JSON.stringify` really gives.
test.each([
  ['', 2],
  ['\t', 4],
  ['\u0001', 8],
  ['😀', 6],
  ['"é€\ud800', 2 + 2 + 2 + 3 + 6],
])('%j takes %i bytes as JSON', (text, bytes) => {
  expect(jsonStringByteLength(text)).toBe(bytes);
  expect(Buffer.byteLength(JSON.stringify(text))).toBe(bytes);
});

// Both entries are the same object, so a numbering by value or identity would merge them. The raw
// size leaves out the quotes: `é` takes 2 bytes.
test('equal texts are numbered one by one', () => {
  const value = { representation: 'model_text', value: 'é' } as const;
  expect(
    measureValues([value, value]).map(({ slot, rawUtf8Bytes }) => [slot, rawUtf8Bytes]),
  ).toEqual([
    [0, 2],
    [1, 2],
  ]);
});
