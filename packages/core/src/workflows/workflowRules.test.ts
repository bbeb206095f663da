/*
 * Checks the rules around a workflow run: its limits, whether workflows are enabled at all, how
 * dispatches are queued, what the report says, and that denied agents do not start. Most inputs
 * are plain values or small objects passed in directly, with variables given as an object instead
 * of being set in the process. The scheduler test steers its jobs by hand, and the last test uses
 * a real permission manager, so that the deny rule itself is put to work.
 */
import { expect, test, vi } from 'vitest';
import { Config } from '../config/config.ts';
import { PermissionManager } from '../permissions/permissionManager.ts';
import { dispatchAgent } from './dispatchAgent.ts';
import { DispatchScheduler } from './dispatchScheduler.ts';
import type { WorkflowDispatch } from './runEntry.ts';
import {
  buildFailureLines,
  buildRecoveryLines,
  buildResumeCall,
  buildUsageLine,
} from './runReport.ts';
import {
  resolveConcurrencyLimit,
  resolveMaxAgentsPerRun,
  resolveMaxTokensPerWorkflow,
  resolveMaxWallClockMs,
  resolveStallMs,
} from './workflowLimits.ts';
import { areWorkflowsEnabled } from './workflowsEnabled.ts';

const seconds = (value: string) => ({ TARN_CODE_MAX_WORKFLOW_SECONDS: value });
const stall = (value: string) => ({ TARN_CODE_MAX_WORKFLOW_STALL_SECONDS: value });
const tokens = (value: string) => ({ TARN_CODE_MAX_TOKENS_PER_WORKFLOW: value });
const atOnce = (value: string) => ({ TARN_CODE_MAX_WORKFLOW_CONCURRENCY: value });

// The limits are worked out while this table is built, before the first test runs. Each call gets
// its own environment, so that variables set on the machine play no part.
test.each([
  [resolveMaxTokensPerWorkflow({}), null],
  [resolveMaxTokensPerWorkflow(tokens('abc')), null],
  [resolveMaxTokensPerWorkflow(tokens('9999999999')), 1_000_000_000],
  [resolveMaxAgentsPerRun({}), 200],
  [resolveMaxAgentsPerRun({ TARN_CODE_MAX_WORKFLOW_AGENTS: ' 5000 ' }), 1000],
  [resolveConcurrencyLimit(atOnce('0'), 4), 2],
  [resolveConcurrencyLimit({}, 64), 16],
  [resolveConcurrencyLimit(atOnce('3'), 64), 3],
  [resolveStallMs(undefined, {}), 600_000],
  [resolveStallMs(undefined, stall('0')), 0],
  [resolveStallMs(0, stall('5')), 0],
  [resolveStallMs(-1, stall('5')), 5000],
  [resolveMaxWallClockMs({}, seconds('1.5')), 1500],
  [resolveMaxWallClockMs({}, seconds('-5')), 7_200_000],
  // A timer with a longer delay would fire at once.
  [resolveMaxWallClockMs({}, seconds('3000000')), 2_147_483_647],
])('limit %#: %s', (limit, expected) => {
  expect(limit).toBe(expected);
});

test('trust comes first, then the variables, then the settings', () => {
  const isEnabled = (isTrusted: boolean | undefined, workflowsEnabled: boolean, env = {}) =>
    areWorkflowsEnabled({ isTrustedFolder: () => isTrusted, workflowsEnabled }, env);
  const enable = { TARN_CODE_ENABLE_WORKFLOWS: '1' };
  // Unknown trust counts as none, and the enabling variable does not help there. In a trusted
  // folder "1" overrules the setting but "true" does not, and the disabling variable beats the
  // enabling one.
  expect([
    isEnabled(true, true),
    isEnabled(true, false),
    isEnabled(undefined, true, enable),
    isEnabled(true, false, enable),
    isEnabled(true, false, { ...enable, TARN_CODE_ENABLE_WORKFLOWS: 'true' }),
    isEnabled(true, true, { ...enable, TARN_CODE_DISABLE_WORKFLOWS: '1' }),
  ]).toEqual([true, false, false, true, false, false]);
});

test('nothing starts while a run is paused, and the queue keeps its order', async () => {
  const states: string[] = [];
  // Two slots for five jobs, so that three have to wait in the queue.
  const scheduler = new DispatchScheduler(2, state => states.push(state));
  const { signal } = new AbortController();
  const begun: number[] = [];
  const ends: Array<() => void> = [];
  const runs = [0, 1, 2, 3, 4].map(index =>
    scheduler.run(signal, async () => {
      begun.push(index);
      // A job ends when its stored function is called, which lets the test decide when a slot
      // becomes free.
      await new Promise<void>(resolve => ends.push(resolve));
    }),
  );
  await expect.poll(() => begun).toEqual([0, 1]);
  scheduler.pause();
  // Both slots become free during the pause. The state goes from "pausing" to "paused" once the
  // last running job has ended, and job 2 must not take a slot.
  for (const end of ends.splice(0)) end();
  await Promise.all(runs.slice(0, 2));
  await expect.poll(() => states).toEqual(['pausing', 'paused']);
  expect(begun).toEqual([0, 1]);
  // A job that is cancelled while it waits fails with the reason of its signal, even during a
  // pause. Its work is never called: 99 does not appear in the list below.
  const left = new AbortController();
  const gone = scheduler.run(left.signal, async () => begun.push(99));
  left.abort(new Error('cancelled'));
  await expect(gone).rejects.toThrow('cancelled');
  scheduler.resume();
  // The slots go to 2 and 3, the next in line. Nobody ends these two, so 4 keeps waiting.
  await expect.poll(() => begun).toEqual([0, 1, 2, 3]);
  expect(states.at(-1)).toBe('running');
});

test('the report names failures, and a call that goes on', () => {
  // The label holds a terminal sequence and a line break, which must not get into the report; only
  // "L" is left of it.
  const dispatch = (status: WorkflowDispatch['status'], error?: string): WorkflowDispatch => ({
    id: 'a',
    phaseVisitId: null,
    label: 'L\u001b[1m\n',
    prompt: '',
    dependsOn: [],
    queuedAt: 0,
    status,
    ...(error !== undefined && { error }),
  });
  const entry = {
    runId: 'wf_1',
    args: { a: 1 },
    resumeInBackground: true,
    tokensSpent: 7,
    startTime: 9,
    scriptPath: '/x/a.js',
    journalPath: '/j',
    workflowName: undefined,
    dispatches: [
      ...Array.from({ length: 13 }, () => dispatch('failed', 'x'.repeat(400))),
      dispatch('cached'),
    ],
  };
  const lines = buildFailureLines(entry);
  // Ten failures are listed and one line counts the other three. Each is cut to 300 characters,
  // with the label included.
  expect([lines.length, lines[0]?.length, lines[0]?.slice(0, 5)]).toEqual([11, 300, '[L] x']);
  expect(lines.at(-1)).toBe('… and 3 more failures omitted');
  expect(buildResumeCall(entry)).toBe(
    'Workflow({ scriptPath: "/x/a.js", resumeFromRunId: "wf_1", args: {"a":1}, run_in_background: true })',
  );
  // The cached dispatch is part of the 14 dispatched ones but not of those that succeeded. Without
  // an end time the duration is 0.
  expect(buildUsageLine(entry)).toBe(
    'agents_dispatched=14 agents_succeeded=0 agents_cached=1 agents_failed=13 agents_cancelled=0 agents_respawned=0 tokens_spent=7 duration_ms=0',
  );
  // Arguments this long are left out of the call for resuming, and the recovery lines grow to
  // three.
  const long = { ...entry, args: 'x'.repeat(3000) };
  expect(buildResumeCall(long)).not.toContain('args');
  expect(buildRecoveryLines(long)).toHaveLength(3);
  // Without a script path there is no call to offer, so just the journal is named.
  expect(buildRecoveryLines({ ...entry, scriptPath: undefined })).toEqual(['Journal: /j']);
});

test.each(['Agent', 'Agent(general-purpose)'])(
  'a workflow starts no agent that %s forbids',
  async rule => {
    const config = new Config({ sessionId: 's', permissionsDeny: [rule] });
    // A real manager reads the rule from this config, so the refusal does not come from a mock.
    config.getPermissionManager = () => new PermissionManager(config);
    const onStart = vi.fn();
    const { signal } = new AbortController();
    // The options name no kind of agent, yet the rule for general-purpose applies as well: that is
    // what such a call counts as.
    const dispatch = { prompt: 'Go', options: {}, signal, onStart, onSpent: () => {} };
    await expect(dispatchAgent(config, dispatch)).rejects.toThrow(`denied by the rule "${rule}"`);
    // The refusal has to come before the agent starts, not after.
    expect(onStart).not.toHaveBeenCalled();
  },
);
