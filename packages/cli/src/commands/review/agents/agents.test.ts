/*
 * Checks how reviewers are chosen, named, timed and judged. Pure functions are run over tables of
 * cases, while the others work on real files: before each test a new home gets a plan file with a
 * fixed change time, and the test writes ledgers, prompts or transcripts that the code under test
 * then reads back. Those transcripts are written by hand in the line format that `parseTranscript`
 * expects. Near the end the prompt command itself is run, and its recorded prompt is fed back
 * through a transcript to `readAgentWork`.
 */
import { mkdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { DiffChunk, PlanReport } from '../diff/planTypes.ts';
import { subtract } from '../findings/coverage.ts';
import { readRecordedPrompts } from '../lib/promptRecords.ts';
import { promptRecordDir } from '../lib/reviewPaths.ts';
import {
  budgetGapDisclosures,
  launchToolBudget,
  reverseAuditRoundTier,
  stripBudgetGapLines,
  stripWrappers,
} from './agentBudgets.ts';
import { runAgentPrompt } from './agentPrompt.ts';
import { parseTranscript, rangesOfResult } from './agentRecord.ts';
import { hasExecutableScript, isPromptPath, labelOf } from './agentRoles.ts';
import { readAgentWork } from './agentWork.ts';
import { foldFindings } from './launchPrompts.ts';
import { requiredAgents } from './roster.ts';
import {
  claimRetirementDegradeNote,
  costliestSpanSeconds,
  expectedAdmissionSeconds,
  readBudgetStop,
  readRoundStamps,
  reverseAuditBudgetExhausted,
  stampRound,
  verifyBudgetExhausted,
  writeBudgetStop,
  writeRoundCapStop,
} from './rounds.ts';
import { appendRunSession, priorSessionEntries, recordResume } from './runLedger.ts';
import { readRunTranscripts } from './runTranscripts.ts';
import { incrementalScopeOf } from './scopeTexts.ts';
import { weightedTerritoryLines } from './territories.ts';

/**
 * Both are set anew before each test. `plan` is the path of the plan file, not its content.
 */
let home: TestHome;
let plan: string;

// Stubbed variables outlive the test that sets them, so a session id left over would reach the
// next one.
afterEach(() => void vi.unstubAllEnvs());

/**
 * In milliseconds, while `utimesSync` takes seconds, hence the divisions by 1,000. The session
 * test states its times as distances from this one.
 */
const CAPTURED_AT = 1_700_000_000_000;

beforeEach(() => {
  home = createTestHome();
  onTestFinished(home.remove);
  plan = join(home.project, 'tarn-review-pr-7-plan.json');
  // An empty object is enough where just the path and the time matter. Tests that run the command
  // write a full report over it.
  writeFileSync(plan, '{}');
  // Has to follow the write, which would set the change time to now.
  utimesSync(plan, CAPTURED_AT / 1_000, CAPTURED_AT / 1_000);
});

/**
 * Fills in a few fields, and the cast hides that the rest are missing. `rest` is spread last, so a
 * case can replace any default, such as the two chunks.
 */
const size = (srcDiffLines: number, rest: Partial<PlanReport> = {}) =>
  ({
    mode: 'pr-worktree',
    srcDiffLines,
    diffLines: srcDiffLines,
    files: [{ path: 'a.ts' }],
    chunks: [{ id: 1 }, { id: 2 }],
    ...rest,
  }) as PlanReport;

// A plain name must be among the reviewers and one with `!` must not. Reviewers that a row leaves
// out are not checked, so a row needs to list just what it is about.
test.each([
  ['small', size(300, { effort: 'medium' }), ['1a', '1b', '1c', '2', '3', '6d', '6d-2']],
  ['small, high', size(300, { effort: 'high' }), ['6a', '6b', '6c']],
  ['only a diff', size(300, { effort: 'medium', mode: 'diff-only' }), ['1b', '!1c']],
  ['large', size(900), ['chunk-1', 'chunk-2', '1b', 'test-matrix', '!1a', '!2', '!6a']],
  ['a prompt', size(9, { files: [{ path: 'AGENTS.md' }] as never }), ['prose-exec']],
])('who reads a change: %s', (_, change, expected) => {
  // `key` is asked first because no role is called `6d-2`: the second round of `6d` can be told
  // from the first by its key alone. Entries with neither key nor role are named by their chunk.
  const keys = requiredAgents(change, { hasIssue: true, approachRounds: 2 }).map(
    ({ role, key, chunk }) => key ?? role ?? `chunk-${chunk}`,
  );
  // The order of `[true, false]` decides which list comes first. From `['1b', '!1c']` it makes
  // `absent = ['1c']` and `present = ['1b']`.
  const [absent, present] = [true, false].map(isAbsent =>
    expected.filter(key => key.startsWith('!') === isAbsent).map(key => key.replace('!', '')),
  );
  expect(keys).toEqual(expect.arrayContaining(present!));
  // `arrayContaining` accepts extra entries, so unwanted reviewers need this check of their own.
  expect(keys.filter(key => absent!.includes(key))).toEqual([]);
});

// The order of the checks in `isPromptPath` matters here: a `prompts/` folder wins over `.test.`,
// but `.test.` wins over a name with `prompt` in it. Below `skills/` the extension decides. Names
// are compared by whole pieces, so `review-brief` matches and `briefing` does not.
test.each([
  ['docs/prompts/review.test.txt', true],
  ['src/prompt-builder.test.cc', false],
  ['skills/x/run.py', false],
  ['skills/x/notes.txt', true],
  ['src/review-brief.cc', true],
  ['src/briefing.cc', false],
])('%s tells a model what to do: %s', (path, expected) => {
  expect(isPromptPath(path)).toBe(expected);
});

test('a deleted script is followed by nobody, where that is known', () => {
  const files = [{ path: 'run.sh', fileLines: 0 }] as PlanReport['files'];
  expect(hasExecutableScript({ files, mode: 'pr-worktree' })).toBe(false);
  // The same file with zero lines still counts in this mode, which also shows that `run.sh` is
  // taken for a script at all.
  expect(hasExecutableScript({ files, mode: 'local' })).toBe(true);
});

// The third case holds both a round in its first line and the name of an audit brief. The brief is
// looked for first; otherwise the label would be `agent audit (round 2)` and lose the chunk.
test.each([
  ['You are review agent `chunk 4 of 9` — the territory agent', 'chunk 4'],
  ['You are review agent `6a` (round 2) — x\nmore', 'agent 6a (round 2)'],
  [
    'You are review agent `audit` (round 2), chunk 4 — audit-2--chunk-4.brief.md',
    'audit chunk 4 (round 2)',
  ],
  ['Look at this.', 'other'],
])('%j is called %s', (prompt, label) => {
  expect(labelOf(prompt, 'other')).toBe(label);
});

test('the result of a read counts, and not what the call has asked for', () => {
  // The note has to end the line, since the pattern for cut lines is anchored there.
  const cut = `${'x'.repeat(9)}... [line cut, it has 3000 characters; to see it whole, read with offset 1 and limit 1]`;
  // With a header its numbers count and the offset is ignored.
  expect(rangesOfResult('[Lines 5-7 of 90. To go on, read with offset 7.]\na\nb\nc', 4)).toEqual([
    [5, 7],
  ]);
  expect(rangesOfResult(`[Lines 1-3 of 90. To go on.]\na\n${cut}\nc`, 0)).toEqual([
    [1, 1],
    [3, 3],
  ]);
  // Without a header counting starts at offset + 1. The empty piece after the last line break is
  // dropped, which leaves two lines.
  expect(rangesOfResult('diff --git\n+a\n', 0)).toEqual([[1, 2]]);
  expect(rangesOfResult('[No lines here. The file has 9 lines.]', 20)).toEqual([]);
});

/** As the session writes it. */
function writeTranscript(path: string, records: object[], changedAt?: number): void {
  mkdirSync(dirname(path), { recursive: true });
  // One record to a line, as the reader splits at line feeds. `JSON.stringify` escapes those
  // inside a text, so a prompt of several lines stays whole.
  writeFileSync(path, records.map(record => `${JSON.stringify(record)}\n`).join(''));
  if (changedAt !== undefined) utimesSync(path, changedAt / 1_000, changedAt / 1_000);
}

const user = (sessionId: string, text: string) => ({
  sessionId,
  type: 'user',
  message: { parts: [{ text }] },
});

test('a transcript tells what was read, and whether there is a report', () => {
  const path = join(home.home, 'agent-x.jsonl');
  const read = (id: string, file_path: string) => ({
    functionCall: { id, name: 'read_file', args: { file_path } },
  });
  // The type is written before the message because the reader looks for it in the first 1,024
  // bytes of a line. `response` is left open so that a case can return an error instead of an
  // output.
  const result = (id: string, response: object) => ({
    type: 'tool_result',
    message: { parts: [{ functionResponse: { id, name: 'read_file', response } }] },
  });
  // Three calls leave in one answer and are matched to their results by id. The third result has
  // no `output`, so `/d` counts as read once although it was asked for twice. The notice before
  // the identity line is cut from the launch prompt, and the thought `Hm.` from the final text.
  const records = [
    user('one', 'A notice.\n\nYou are review agent `1a` — x\nRead.'),
    {
      type: 'assistant',
      cwd: '/p',
      message: { parts: [read('1', '/d'), read('2', 'brief'), read('3', '/d')] },
    },
    result('1', { output: '[Lines 1-2 of 9. To go on.]\na\nb' }),
    result('2', { output: 'Do it.' }),
    result('3', { error: 'No.' }),
    {
      type: 'assistant',
      timestamp: '2026-01-01T00:00:00Z',
      usageMetadata: { promptTokenCount: 5, candidatesTokenCount: 2 },
      message: { parts: [{ text: 'Hm.', thought: true }, { text: 'Done.' }] },
    },
  ];
  writeTranscript(path, records);
  const record = parseTranscript(path, '/d')!;
  expect(record).toMatchObject({
    agentId: 'x',
    launchPrompt: 'You are review agent `1a` — x\nRead.',
    returned: true,
    finalText: 'Done.',
    readRanges: [[1, 2]],
    diffToolCalls: 1,
    events: [{ input: 5, output: 2 }],
  });
  // The relative path is resolved against the `cwd` of the answer that made the call.
  expect([...record.openedFiles]).toEqual(['/d', '/p/brief']);
  // Without the closing answer the transcript ends on a tool result, which means that the reviewer
  // is still at work.
  writeTranscript(path, records.slice(0, -1));
  expect(parseTranscript(path, '/d')).toMatchObject({ returned: false });
});

test('who resumes a review sees what the sessions before have done, each in its time', () => {
  const at = (sessionId: string) => ({
    TARN_CODE_PROJECT_DIR: home.home,
    TARN_CODE_SESSION_ID: sessionId,
  });
  // Each session is entered twice. The later entry must not move its start, since a session ends
  // where the next one begins: `a.a` at +2,000 and `b` at +3,000.
  for (const [index, id] of ['a.a', 'b', 'c'].entries()) {
    appendRunSession(plan, at(id), CAPTURED_AT + 1_000 * (index + 1));
    appendRunSession(plan, at(id), CAPTURED_AT + 9_000);
  }
  // Until the resume is recorded, earlier sessions are not handed to `c`.
  expect(priorSessionEntries(plan, at('c'))).toEqual([]);
  recordResume(plan, at('c'));
  expect(priorSessionEntries(plan, at('c'))).toMatchObject([
    { sessionId: 'a.a', endsAtMs: CAPTURED_AT + 2_000 },
    { sessionId: 'b', endsAtMs: CAPTURED_AT + 3_000 },
  ]);
  const read = (options = {}) => readRunTranscripts(plan, CAPTURED_AT, at('c'), '/d', options);
  // The folder of session `a.a` is called `a_a`, so the id can't be used as it stands.
  const file = (session: string, name: string) =>
    join(home.home, 'subagents', session, `agent-${name}.jsonl`);
  writeTranscript(file('a_a', 'in-time'), [user('a.a', 'x')], CAPTURED_AT + 1_000);
  // Changed at the very moment when `a.a` ends, which is already too late.
  writeTranscript(file('a_a', 'late'), [user('a.a', 'x')], CAPTURED_AT + 2_000);
  // The time lies within the span of `b`, but the record names another session, and that alone
  // rules it out.
  writeTranscript(file('b', 'foreign'), [user('other', 'x')], CAPTURED_AT + 2_000);
  // Session `c` has no folder yet. That is an error by default, and with `currentDirOptional` the
  // earlier sessions are still read.
  expect(read).toThrow('no subagent transcripts at');
  expect(read({ currentDirOptional: true })).toMatchObject([
    { agentId: 'in-time', fromPriorSession: true },
  ]);
  // What is there and can't be read is another matter.
  writeFileSync(join(home.home, 'subagents', 'c'), '');
  expect(() => read({ currentDirOptional: true })).toThrow('no subagent transcripts at');
});

test('a folder in the place of the ledger gives way', () => {
  const env = { TARN_CODE_SESSION_ID: 'a' };
  // The folder is given a child because removing a folder that isn't empty takes more than a plain
  // delete.
  mkdirSync(join(promptRecordDir(plan), 'run-sessions.json/x'), { recursive: true });
  appendRunSession(plan, env);
  recordResume(plan, { TARN_CODE_SESSION_ID: 'b' });
  expect(priorSessionEntries(plan, { TARN_CODE_SESSION_ID: 'b' })).toMatchObject([
    { sessionId: 'a' },
  ]);
});

test('the clock lets a round begin as long as it fits', () => {
  const now = Date.now() + 1_000;
  // `left` is the number of seconds from `now` to the deadline.
  const env = (left: number, more = {}) => ({
    TARN_REVIEW_DEADLINE: `${now / 1_000 + left}`,
    ...more,
  });
  expect(reverseAuditBudgetExhausted({}, 600, now)).toBeNull();
  // 600 seconds for the round and 900 in reserve just fit into 1,500. One second less is refused.
  expect(reverseAuditBudgetExhausted(env(1_500), 600, now)).toBeNull();
  const spent = reverseAuditBudgetExhausted(env(1_499), 600, now);
  expect(spent).toMatchObject({ remainingSeconds: 1_499, reserveSeconds: 900 });
  expect(verifyBudgetExhausted(env(300), now)).toMatchObject({ remainingSeconds: 300 });
  expect(verifyBudgetExhausted(env(1, { TARN_REVIEW_COMPOSE_SECONDS: '0' }), now)).toBeNull();

  stampRound(plan, 1, now);
  // A second stamp for the same round adds no entry.
  stampRound(plan, 1, now + 5);
  expect(readRoundStamps(plan)).toHaveLength(1);
  expect(costliestSpanSeconds(readRoundStamps(plan), now + 300_000)).toBe(300);
  expect(expectedAdmissionSeconds(plan, 2, 8, {}, now + 1_000)).toBe(1_200);
  expect(expectedAdmissionSeconds(plan, 2, 3, {}, now + 1_000)).toBe(600);
  writeRoundCapStop(plan, 2, 3, now);
  // The stop written first stands: the later one for the budget does not replace the round cap.
  writeBudgetStop(plan, spent!, 3, now);
  expect(readBudgetStop(plan)).toMatchObject({ cause: 'round-cap', cap: 2 });
  // The calls run from left to right, and just the first claim succeeds.
  expect([claimRetirementDegradeNote(plan, 2), claimRetirementDegradeNote(plan, 2)]).toEqual([
    true,
    false,
  ]);
});

// These calls run while the tests are being collected, before `plan` is set, so the table can hold
// only functions that need no files.
test.each([
  [reverseAuditRoundTier({ diffLines: 10 }, true), 4],
  [reverseAuditRoundTier({ srcDiffLines: 10, diffLines: 10 }, false), 2],
  [reverseAuditRoundTier({ srcDiffLines: 5_000, diffLines: 5_000 }, true), 2],
  [launchToolBudget(0, 24, 3), 18],
  [launchToolBudget(80, 250, 0), 25],
  [launchToolBudget(200, undefined, 100), 120],
])('budget %#: %d', (value, expected) => {
  expect(value).toBe(expected);
});

test('what was left out is read from prose, once', () => {
  const report = [
    'Budget gap: the tests',
    '- **Budget gap:** (The tests).',
    'Budget gap: none',
    '> Budget gap: quoted',
    '```',
    'Budget gap: code',
    '```',
    'Budget gap: `src/a.ts`',
  ].join('\n');
  // The first two lines name the same gap despite case, brackets and markup. `none` discloses
  // nothing, and quoted or fenced lines belong to someone else's text.
  expect(budgetGapDisclosures(report)).toEqual(['the tests', 'src/a.ts']);
  expect(stripBudgetGapLines(report)).toBe('> Budget gap: quoted\n```\nBudget gap: code\n```');
  expect([stripWrappers('**`x`**'), stripWrappers('``')]).toEqual(['x', '``']);
});

test('only what a later round can use narrows it', () => {
  const scope = (value: object) => incrementalScopeOf({ incremental: { scope: value } } as never);
  const entry = { path: 'b', importsChanged: [] };
  expect(scope({ anchor: 'x', deltaFiles: [], interaction: [entry] })).toBeUndefined();
  // A delta file that isn't a string spoils the whole scope, even beside a usable interaction.
  expect(
    scope({ anchor: 'x', deltaFiles: [1], interaction: [{ ...entry, importsChanged: ['a'] }] }),
  ).toBeUndefined();
  expect(scope({ anchor: 'x', deltaFiles: ['a'] })).toMatchObject({ deltaFiles: ['a'] });
});

test('tests and documents are an eighth of the work', () => {
  const chunk = {
    lines: 100,
    files: [
      { path: 'a.ts', newStart: 1, newEnd: 50 },
      { path: 'a.test.ts', newStart: 1, newEnd: 50 },
    ],
  } as DiffChunk;
  const files = [{ path: 'a.test.ts', kind: 'test' }] as PlanReport['files'];
  // 50 lines of source count in full and 50 of tests as 6.25, together 56.25, given as 56. `a.ts`
  // is not in the list of files and has full weight.
  expect(weightedTerritoryLines({ files }, chunk)).toBe(56);
});

test('findings stand behind the line by which a reviewer is known', () => {
  const folded = foldFindings('audit', '- x', 'You are review agent `audit`', undefined);
  // The identity line has to stay first, because transcripts are matched to prompts by their first
  // line.
  expect(folded).toMatch(/^You are review agent `audit`\n\n\*\*The findings so far:\*\*\n\n- x\n$/);
  expect(() => foldFindings('audit', '', 'Hello', undefined)).toThrow('identity line');
});

test('lines that came back to nobody are uncovered, also when somebody has asked for them', () => {
  const diff = join(home.project, 'x.patch');
  writeFileSync(diff, 'x\n'.repeat(3_000));
  const chunks = [{ id: 1, startLine: 1, endLine: 3_000, lines: 3_000, chars: 6_000, files: [] }];
  // The later fields replace those of `size`: the diff has 3,000 lines, while 300 source lines
  // keep the change small.
  const report = {
    ...size(300, { chunks, mode: 'diff-only', effort: 'medium' }),
    diffLines: 3_000,
    diffPathAbsolute: diff,
    target: 'diff-x',
    files: [],
  };
  writeFileSync(plan, JSON.stringify(report));
  vi.stubEnv('TARN_CODE_PROJECT_DIR', home.home);
  vi.stubEnv('TARN_CODE_SESSION_ID', '');
  const printed = runAgentPrompt(['--plan', plan, '--next']);
  expect(printed).toContain('===== chunk 1 =====');
  // A step that was killed may have prepared only some of them.
  rmSync(join(promptRecordDir(plan), '1b.txt'));
  // This is the title of `1b`, so the heading shows that the deleted prompt was prepared again.
  expect(runAgentPrompt(['--plan', plan, '--next'])).toContain('===== what was taken away =====');
  const prompts = readRecordedPrompts(plan);
  expect([...prompts.values()].map(it => labelOf(it, 'unknown'))).not.toContain('unknown');
  const prompt = prompts.get('chunk-1')!;
  // The call asks for 3,000 lines whatever the output holds, so a count based on the request would
  // find nothing missing.
  const read = (id: string, path: string, output: string) => [
    {
      type: 'assistant',
      message: {
        parts: [
          { functionCall: { id, name: 'read_file', args: { file_path: path, limit: 3_000 } } },
        ],
      },
    },
    {
      type: 'tool_result',
      message: { parts: [{ functionResponse: { id, name: 'read_file', response: { output } } }] },
    },
  ];
  // The recorded prompt is used unchanged, since a transcript is assigned by its first line and by
  // the path of the brief in it. The answers carry no timestamp; that parses to NaN, which is
  // never below the starting time, so their reads count.
  writeTranscript(join(home.home, 'subagents/s/agent-x.jsonl'), [
    user('s', prompt),
    ...read('1', join(promptRecordDir(plan), 'chunk-1.brief.md'), 'Read.'),
    ...read(
      '2',
      diff,
      `[Lines 1-310 of 3000. To go on, read with offset 310.]\n${'x\n'.repeat(310)}`,
    ),
    { type: 'assistant', message: { parts: [{ text: 'All is well.' }] } },
  ]);
  const env = { TARN_CODE_PROJECT_DIR: home.home, TARN_CODE_SESSION_ID: 's' };
  const work = readAgentWork(plan, report, env).find(({ key }) => key === 'chunk-1');
  // The report is accepted and yet has a reason to run again: a reviewer of a chunk must have read
  // all of its lines.
  expect(work).toMatchObject({ why: 'it did not read lines 311-3000 of the diff' });
  expect(subtract([[1, 3_000]], work!.readRanges)).toEqual([[311, 3_000]]);
});

test('nobody is sent out whose brief can not be written', () => {
  const chunks = [{ id: 1, startLine: 1, endLine: 1, lines: 1, chars: 2, files: [] }];
  const report = { ...size(1, { chunks, mode: 'diff-only' }), diffPathAbsolute: plan, target: 'x' };
  writeFileSync(plan, JSON.stringify({ ...report, files: [] }));
  // A plain file where the folder for prompts belongs, so that nothing can be written below it.
  writeFileSync(promptRecordDir(plan), 'in the way');
  vi.stubEnv('TARN_CODE_SESSION_ID', '');
  expect(() => runAgentPrompt(['--plan', plan])).toThrow();
});
