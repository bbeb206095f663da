/*
 * Drives a real GoalRuntime through its public calls, while small functions stand in for the
 * journal, the judge and the condenser. The start helper gives a runtime whose goal 'ship' is
 * already active, and its work function runs one whole turn with or without a claim. Where the
 * order of events matters, a test holds the verdict back and settles it by hand, so that it can
 * act while the check is still open. Other tests let the journal fail, or compare the recorded
 * causes with what should have happened.
 */
import { expect, test, vi } from 'vitest';
import { GoalConflictError } from './goalErrors.ts';
import { GoalRuntime } from './goalRuntime.ts';
import type { GoalRuntimeOptions, GoalTurnEnd } from './goalRuntimeTypes.ts';
import type { GoalStateRecord, GoalTurnPermit } from './goalState.ts';
import { claimUserGoalTurn } from './goalTurns.ts';
import type { GoalProposal, GoalVerdict } from './goalVerifier.ts';

/** A check that takes its time. */
function holdVerdict() {
  // The promise runs its callback at once, so the real function has taken the place of this empty
  // one before the return below reads it.
  let resolve: (verdict: GoalVerdict) => void = () => {};
  const promise = new Promise<GoalVerdict>(settle => {
    resolve = settle;
  });
  return { verify: () => promise, resolve };
}

const DONE: GoalProposal = { status: 'complete', reason: 'all done', evidenceRefs: [] };
/**
 * Marked as progress, so the count of idle turns stays at 0 and does not pause the goal in the
 * middle of a test.
 */
const END: GoalTurnEnd = { outcome: 'finished', tokens: 10, progressed: true };

/**
 * The given options come last and override the defaults. A test that passes its own journal finds
 * the returned list empty.
 */
async function start(options: Partial<GoalRuntimeOptions> = {}) {
  const journal: GoalStateRecord[] = [];
  const requestTurn = vi.fn();
  const goals = new GoalRuntime({
    journal: async (_uuid, payload) => void journal.push(payload),
    verify: async () => ({ decision: 'accept', reason: 'shown' }),
    condense: async () => ({ kind: 'room' }),
    ...options,
  });
  // This host only notes that a turn was asked for. No turn begins unless the test begins it.
  goals.bindHost({ requestTurn, withdrawTurn() {}, giveUpTurn() {} });
  await goals.dispatch({ action: 'create', objective: 'ship' });
  const work = (proposal?: GoalProposal) => {
    const permit = goals.beginTurn('turn') as GoalTurnPermit;
    const taken = proposal && goals.recordTerminalProposal(permit, proposal);
    // The end is handed out as a promise, so that a test can look at what was taken before it
    // waits.
    return { permit, taken, end: goals.finishTurn(permit, END) };
  };
  return { goals, journal, requestTurn, work };
}

test('who waits while a claim is checked is served in order, and stops with the goal', async () => {
  const { verify, resolve } = holdVerdict();
  const { goals, work } = await start({ verify });
  // The turn is over here, but its verdict is still out, so the goal is being checked.
  await work(DONE).end;
  const order: string[] = [];
  const { signal } = new AbortController();
  // All three ask before the verdict comes. The first ends its turn in the usual way, the second
  // pauses the goal, and so the third is left without a permit.
  const claims = ['a', 'b', 'c'].map(async key => {
    const permit = await claimUserGoalTurn(goals, key, signal);
    order.push(permit ? key : `${key} has none`);
    if (permit && key === 'a') await goals.finishTurn(permit, END);
    else if (permit) await goals.dispatch({ action: 'pause' });
  });
  // A rejection keeps the goal active, which is what lets the waiting turns go on.
  resolve({ decision: 'reject', reason: 'no' });
  await Promise.all(claims);
  expect(order).toEqual(['a', 'b', 'c has none']);
});

test('a verdict that comes too late changes nothing', async () => {
  const { verify, resolve } = holdVerdict();
  const { goals, journal, work } = await start({ verify });
  await work(DONE).end;
  await goals.dispatch({ action: 'replace', objective: 'sail' });
  resolve({ decision: 'accept', reason: 'shown' });
  // Lets the callbacks of the settled promise run first; otherwise the checks below would pass
  // before the late verdict had a chance to do harm.
  await new Promise(setImmediate);
  expect(goals.getSnapshot().goal).toMatchObject({ objective: 'sail', status: 'active' });
  expect(journal.map(({ cause }) => cause)).toEqual(['create', 'turn_finished', 'replace']);
});

test('the same obstacle counts only when it comes three times in a row', async () => {
  const { work } = await start();
  const blocked = (reason: string): GoalProposal => ({ ...DONE, status: 'blocked', reason });
  const seen = [];
  // 'no disk' breaks the row, so the next 'no net' counts as 1 again, and only the last one
  // reaches 3.
  for (const reason of ['no net', 'no disk', 'no net', 'no net', 'no net']) {
    const { taken, end } = work(blocked(reason));
    seen.push(taken?.repetition);
    await end;
  }
  expect(seen).toEqual([1, 1, 1, 2, 3]);
});

test('what can not be saved does not happen', async () => {
  const failure = new Error('The disk is full');
  const journal = async () => {
    throw failure;
  };
  // The very same error object comes out, not a wrapped one.
  await expect(start({ journal })).rejects.toBe(failure);
  let isFull = false;
  const { goals } = await start({
    journal: async () => {
      if (isFull) throw failure;
    },
  });
  // Switched on after the start, so that the goal itself could still be saved.
  isFull = true;
  await expect(goals.dispatch({ action: 'clear' })).rejects.toBe(failure);
  expect(goals.getSnapshot().goal?.objective).toBe('ship');
  const permit = goals.beginTurn('turn') as GoalTurnPermit;
  // Resolves although the journal fails: the runtime answers by pausing the goal in memory.
  await goals.finishTurn(permit, END);
  expect(goals.getSnapshot().goal).toMatchObject({
    status: 'paused',
    lastReason: 'Its state could not be saved: The disk is full',
  });
});

test('a request for a goal that has changed meanwhile is refused', async () => {
  const { goals } = await start();
  const { goalId = '', revision } = goals.getSnapshot().goal ?? {};
  // The edit makes the id and revision remembered above out of date, and the clear below still
  // names them.
  await goals.dispatch({ action: 'edit', objective: 'ship it' });
  const late = goals.dispatch({
    action: 'clear',
    expectedGoalId: goalId,
    ...(revision && { expectedRevision: revision }),
  });
  await expect(late).rejects.toBeInstanceOf(GoalConflictError);
});
