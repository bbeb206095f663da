/*
 * Drives a registry through the sequences of reports that a running workflow causes and checks
 * what they leave behind. Each test makes its own registry and registers runs through `start`; the
 * registry then changes the entry in place, so the tests read results from the object they passed
 * in. Times are small fixed numbers where the outcome depends on them. The last three tests are
 * about ends: which report wins, which entries are dropped, and what becomes of open questions.
 */
import { expect, test } from 'vitest';
import type { WorkflowRunEntry } from './runEntry.ts';
import { WorkflowRunRegistry } from './runRegistry.ts';

function createEntry(runId: string): WorkflowRunEntry {
  return {
    runId,
    description: '',
    startMode: 'fresh',
    meta: null,
    status: 'running',
    script: '',
    currentPhase: null,
    currentPhaseVisitId: null,
    phases: [],
    phaseVisits: [],
    dispatches: [],
    agentsDispatched: 0,
    agentsCompleted: 0,
    agentsRespawned: 0,
    recentLogs: [],
    events: [],
    tokensSpent: 0,
    tokenBudgetTotal: null,
    perPhaseTokens: new Map(),
    pendingApprovals: [],
    resumeInBackground: false,
    startTime: 0,
    notified: false,
    abortController: new AbortController(),
  };
}

/**
 * The handle's `abort` reaches the entry's own controller, so the signal shows whether the
 * registry called it. The handle stays until `releaseHandle`, which keeps an ended run from being
 * evicted.
 */
function start(registry: WorkflowRunRegistry, runId = 'wf_1'): WorkflowRunEntry {
  const entry = createEntry(runId);
  const abort = () => entry.abortController.abort();
  registry.register(entry, {
    abort,
    pause: () => true,
    resume: () => true,
    completion: Promise.resolve(),
  });
  return entry;
}

const queued = (id: string, more: object = {}) => ({
  id,
  label: id,
  prompt: 'p',
  cached: false,
  dependsOn: [],
  queuedAt: 5,
  ...more,
});

test('phases, agents, tokens and lines of a run', () => {
  const registry = new WorkflowRunRegistry();
  const entry = start(registry);
  // This label is nothing but an escape sequence, so a numbered name is expected in its place.
  registry.onDispatchQueued('wf_1', queued('a', { label: '\u001b[31m' }));
  // No phase has begun yet, so these 5 tokens are counted under `null`.
  registry.onBudgetUpdated('wf_1', 5, null);
  // Four reports make three visits: the second `Build` follows directly on the first, while the
  // last one comes after `Test` and counts anew.
  for (const title of ['Build', 'Build', '\u001b]0;x\u0007Test', 'Build']) {
    registry.onPhaseStarted('wf_1', title, 1);
  }
  // Of the dependencies only one `a` stays: `x` was never queued, and the second `a` is a repeat.
  registry.onDispatchQueued('wf_1', queued('b', { cached: true, dependsOn: ['a', 'x', 'a'] }));
  registry.onDispatchSettled('wf_1', 'b', 'late');
  // The amount is the run's total so far, so `Build` gets 9 - 5 = 4.
  registry.onBudgetUpdated('wf_1', 9, null);
  for (let line = 0; line <= 100; line++) registry.onLogAppended('wf_1', `${line}`);
  expect(entry.phaseVisits.map(({ id, title }) => `${id} ${title}`)).toEqual([
    'phase-1 Build',
    'phase-2 Test',
    'phase-3 Build',
  ]);
  expect(entry.dispatches).toMatchObject([
    { label: 'Agent 1', phaseVisitId: null, status: 'queued' },
    { phaseVisitId: 'phase-3', status: 'cached', dependsOn: ['a'], endedAt: 5 },
  ]);
  expect([...entry.perPhaseTokens]).toEqual([
    [null, 5],
    ['Build', 4],
  ]);
  expect([entry.recentLogs[0], entry.recentLogs.length]).toEqual(['1', 100]);
  expect(entry.events.filter(({ type }) => type === 'log')).toHaveLength(100);
});

test('the first end of a run counts, and what comes later changes nothing', () => {
  const registry = new WorkflowRunRegistry();
  const settled: string[] = [];
  registry.subscribe((change, entry) => {
    if (change === 'settled') settled.push(entry?.runId ?? '');
  });
  const entry = start(registry);
  expect(() => registry.reserveStart('wf_1')).toThrow('Workflow run wf_1 is already active.');
  // A running run must be `pausing` before it can be `paused`, so this report is ignored.
  registry.onDispatchStateChange('wf_1', 'paused');
  expect(entry.status).toBe('running');
  registry.onDispatchQueued('wf_1', queued('a'));
  registry.onDispatchStarted('wf_1', 'a');
  expect(registry.cancel('wf_1')).toBe(true);
  registry.complete('wf_1', 'x');
  registry.onDispatchSettled('wf_1', 'a', undefined);
  expect(entry).toMatchObject({ status: 'cancelled', dispatches: [{ status: 'cancelled' }] });
  expect(entry.abortController.signal.aborted).toBe(true);
  start(registry, 'wf_2');
  registry.complete('wf_2', 'x');
  expect(registry.cancel('wf_2')).toBe(false);
  // Cancelling `wf_1` sent `status` but no `settled`.
  expect(settled).toEqual(['wf_2']);
});

test('runs that ended long ago are forgotten, but none of which something is still written', () => {
  const registry = new WorkflowRunRegistry();
  for (let index = 0; index < 23; index++) {
    start(registry, `wf_${index}`);
    registry.complete(`wf_${index}`, null, index);
    // `wf_0` keeps its handle. Of the 22 others the newest 20 stay, so `wf_1` and `wf_2` go and 21
    // are left.
    if (index > 0) registry.releaseHandle(`wf_${index}`);
  }
  const left = registry.list().map(({ runId }) => runId);
  expect([left.length, left[0], left[1]]).toEqual([21, 'wf_0', 'wf_3']);
});

test('what an agent asks is refused with the end of its run, unless it was answered before', () => {
  const registry = new WorkflowRunRegistry();
  const entry = start(registry);
  const answers: string[] = [];
  const park = (callId: string) =>
    registry.parkPendingApproval(
      'wf_1',
      {
        approvalId: callId,
        subagentId: 's',
        callId,
        name: 'edit',
        confirmationDetails: { type: 'info', title: '', prompt: '', onConfirm: async () => {} },
      },
      outcome => void answers.push(`${callId} ${outcome}`),
    );
  expect([park('a'), park('a'), park('b')]).toEqual(['parked', 'duplicate', 'parked']);
  // An answer given elsewhere removes the question without calling its responder, so `a` is
  // missing from `answers` below.
  expect(registry.clearPendingApproval('wf_1', 's', 'a')).toBe(true);
  expect(registry.clearPendingApproval('wf_1', 's', 'a')).toBe(false);
  registry.cancel('wf_1');
  expect(answers).toEqual(['b cancel']);
  expect([park('c'), entry.pendingApprovals]).toEqual(['unavailable', []]);
});
