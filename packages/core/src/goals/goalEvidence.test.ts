/*
 * Builds small transcripts by hand and follows them from evidence catalog to verifier input and
 * verdict. All tests share one goal, whose cursor is the record `cursor`. Transcripts without that
 * record count from their beginning. The last test goes through the tool by which a worker reads
 * its goal, with a runtime reduced to the two methods it needs.
 */
import { expect, test } from 'vitest';
import type { ChatRecord } from '../sessions/records/chatRecord.ts';
import { GetGoalInvocation } from '../tools/goals/getGoalTool.ts';
import {
  buildEvidenceCatalog,
  EvidenceReader,
  repeatedBlockerCoverageCatalogued,
} from './goalEvidence.ts';
import type { GoalRuntime } from './goalRuntime.ts';
import { createGoal } from './goalState.ts';
import { fitEvidence, parseGoalVerifierText, verifierContents } from './goalVerifier.ts';

const goal = createGoal('g', 'ship', 0, { recordId: 'cursor' });

/**
 * Shared by all tests, so that no two records made by `record` get the same uuid.
 */
let count = 0;
/**
 * `more` is spread last, so it can replace the text message or the goal context given here.
 */
function record(turnId: string, text: string, more: object): ChatRecord {
  const goalContext = { goalId: 'g', revision: 1, turnId };
  const message = { parts: [{ text }] };
  return { uuid: `r${++count}`, goalContext, message, ...more } as unknown as ChatRecord;
}
const said = (turnId: string, text: string) => record(turnId, text, { type: 'assistant' });
const shown = (turnId: string, text: string) => record(turnId, text, { type: 'tool_result' });

test('only records that are what they say count as evidence', () => {
  // The first record lies before the cursor. The third has a subtype that is not the user's own,
  // the fourth claims a provenance that does not fit its type, and the fifth names another goal.
  // Only the last three are left.
  const records = [
    shown('t0', 'before the goal'),
    { uuid: 'cursor' } as ChatRecord,
    record('t1', 'go on', { type: 'user', subtype: 'goal_runtime', provenance: 'real_user' }),
    record('t1', 'passed', { type: 'assistant', provenance: 'tool_result' }),
    record('t1', 'other', { type: 'tool_result', goalContext: { goalId: 'x', revision: 1 } }),
    record('t1', 'use stone', { type: 'user' }),
    said('t1', 'I am done'),
    shown('t2', '3 tests passed'),
  ];
  const { entries, turnIds } = buildEvidenceCatalog(records, goal);
  expect(turnIds).toEqual(['t1', 't2']);
  expect(entries.map(({ preview, proofKind }) => `${proofKind}: ${preview}`)).toEqual([
    'user_statement: use stone',
    'assistant_claim: I am done',
    'tool_observation: 3 tests passed',
  ]);
});

test('an obstacle has to show in more than the words of the agent', () => {
  const judge = (...records: ChatRecord[]) =>
    repeatedBlockerCoverageCatalogued(buildEvidenceCatalog(records, goal));
  // Turn `a` has nothing but the agent's words, which fails. In the next line only the newest
  // turn, `c`, rests on them, and there they are enough.
  expect(judge(said('a', 'no net'), shown('b', 'ENOTFOUND'), said('c', 'no net'))).toBe(false);
  expect(judge(shown('a', 'ENOTFOUND'), shown('b', 'ENOTFOUND'), said('c', 'no net'))).toBe(true);
});

test('one long log does not make a goal unprovable', () => {
  // Each item is about 2 MB, far beyond the limit of 262144 bytes, so even a single one would not
  // fit whole.
  const evidence = ['old', 'cited', 'new'].map(uuid => ({
    uuid,
    provenance: 'tool_result',
    turnId: 't',
    proofKind: 'tool_observation',
    content: uuid + 'x'.repeat(2_000_000),
  })) as Parameters<typeof fitEvidence>[0]['evidence'];
  const proposal = { status: 'complete', reason: 'done', evidenceRefs: ['cited'] } as const;
  const input = { goal, evidence, blockedPolicy: '' };
  // Spreads the refs into a new object because `as const` made the first list readonly.
  const given = { ...input, proposal: { ...proposal, evidenceRefs: ['cited'] } };
  expect(() => verifierContents(given)).toThrow('exceeds the 262144-byte limit');
  expect(verifierContents(fitEvidence(given))).toContain('citedxxx');
});

test.for([
  ['{"decision":"accept","reason":"ok"}', undefined],
  ['```json\n{"decision":"reject","reason":"no"}\n```', undefined],
  ['Yes!', 'invalid JSON'],
  ['{"decision":"accept"}', 'exact keys'],
  ['{"decision":"accept","reason":" "}', 'must not be empty'],
  ['{"decision":"maybe","reason":"x"}', 'accept or reject'],
])('a verdict is read strictly: %s', ([text = '', failure]) => {
  if (failure) expect(() => parseGoalVerifierText(text)).toThrow(failure);
  else expect(parseGoalVerifierText(text).reason).not.toBe('');
});

test('a judge sees which command an output came from', () => {
  const reader = new EvidenceReader(goal);
  const parts = (part: object) => ({ message: { parts: [part] } });
  const call = { id: '1', name: 'run_shell_command', args: { command: 'npm test' } };
  const output = { id: '1', name: 'run_shell_command', response: { output: '(no output)' } };
  const records = [
    record('t1', '', { type: 'assistant', ...parts({ functionCall: call }) }),
    record('t1', '', { type: 'tool_result', ...parts({ functionResponse: output }) }),
  ];
  // The call itself proves nothing and reads as undefined, but the reader remembers its arguments
  // and puts them before the output with the same id.
  expect(records.map(each => reader.read(each)?.content)).toEqual([
    undefined,
    'run_shell_command {"command":"npm test"}: (no output)',
  ]);
  // Changes the object that the second record already holds, so the same records now carry a long
  // output. Its preview has to keep the command at the start and the result at the end.
  output.response.output = `start ${'x'.repeat(5_000)} 12 passed`;
  expect(buildEvidenceCatalog(records, goal).entries[0]?.preview).toMatch(
    /^run_shell_command \{"command":"npm test"\}: start x+…x+ 12 passed$/,
  );
});

test('in a long goal the newest evidence can be cited, and the answer stays whole', async () => {
  // Every record is a turn of its own and is longer than a preview may be. All 400 previews
  // together would be many times the sizes allowed below.
  const records = Array.from({ length: 400 }, (_, index) => shown(`t${index}`, 'x'.repeat(500)));
  const permit = { goalId: 'g', revision: 1, turnId: 't399' };
  const runtime = {
    getGoalForWorker: async () => ({
      ...permit,
      objective: 'ship',
      evidenceCatalog: buildEvidenceCatalog(records, goal),
    }),
    getSnapshotForPermit: () => ({ v: 2, goal, activity: 'running' }),
  } as unknown as GoalRuntime;
  const read = async (view: 'summary' | 'full') => {
    const invocation = new GetGoalInvocation({ view }, runtime, permit);
    const { llmContent } = await invocation.execute(new AbortController().signal);
    return String(llmContent);
  };
  const summary = await read('summary');
  const full = await read('full');
  expect([summary.length < 15_000, full.length < 40_000]).toEqual([true, true]);
  // What is listed and what is said to be left out must add up to all 400, and the last entry must
  // be the newest record.
  const { entries, olderEntriesLeftOut: left } = JSON.parse(summary).evidenceCatalog;
  expect([entries.at(-1).uuid, entries.length + left]).toEqual([records.at(-1)?.uuid, 400]);
});
