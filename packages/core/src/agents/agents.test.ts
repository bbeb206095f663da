/*
 * Pins down the rules by which subagents are set up, run side by side and ended. The first tests
 * are tables for the approval mode, followed by the reading of a definition and the choice of
 * tools, which are checked as plain calls with expected results. The later ones deal with order in
 * time: places for background agents, the one notice at an agent's end and waiting for that end.
 * They hold promises open on purpose, so the sequence of calls within each of them matters. The
 * last test walks a small family of agents up to the one in the background.
 */
import { expect, test } from 'vitest';
import {
  type Ancestor,
  findBackgroundedAncestorAgentId,
} from './background/backgroundedAncestor.ts';
import {
  BackgroundSlots,
  resolveMaxConcurrentBackgroundAgents,
} from './background/backgroundSlots.ts';
import { BackgroundTaskRegistry } from './background/backgroundTaskRegistry.ts';
import { parseSubagent } from './definitions/definitionFile.ts';
import {
  limitForeignApprovalMode,
  reconcileResumedApprovalMode,
  resolveSubagentApprovalMode,
} from './runtime/approvalMode.ts';
import { selectAgentTools } from './runtime/toolSurface.ts';

// The columns are the parent's mode, the agent's own, the trust in the folder and the outcome. The
// two rows with `yolo` below `default` differ in trust alone: without it the agent stays in
// `default`. A parent in `plan` keeps even a trusted `yolo` in `plan`, and `bubble` takes the
// parent's mode.
test.each([
  ['default', undefined, true, 'default'],
  ['default', 'auto-edit', true, 'auto-edit'],
  ['default', 'bubble', true, 'default'],
  ['default', 'yolo', false, 'default'],
  ['default', 'yolo', true, 'yolo'],
  ['auto', 'plan', true, 'auto'],
  ['plan', 'yolo', true, 'plan'],
  ['plan', 'bubble', true, 'plan'],
] as const)('below a parent in %s, an agent with %s (trusted: %s) works in %s', (...row) => {
  const [parent, own, isTrusted, mode] = row;
  expect(resolveSubagentApprovalMode(parent, own, isTrusted)).toBe(mode);
});

// The same wish for `auto-edit` below a parent in `default` is cut to `default` when it comes from
// the project, but granted when it comes from the user.
test.each([
  ['auto-edit', 'default', 'project', 'default'],
  ['auto', 'auto-edit', 'project', 'auto-edit'],
  ['auto-edit', 'default', 'user', 'auto-edit'],
  ['default', 'auto-edit', 'project', 'default'],
] as const)('an agent that wants %s below a parent in %s, from %s: %s', (...row) => {
  const [wanted, parent, level, mode] = row;
  expect(limitForeignApprovalMode(wanted, parent, level)).toBe(mode);
});

// The stricter of the two modes wins whichever side it is on. A persisted text that is no mode
// counts as `default`, even if the agent would now start in `yolo`.
test.each([
  ['yolo', 'default', 'default'],
  ['default', 'yolo', 'default'],
  ['auto-edit', 'plan', 'plan'],
  ['nonsense', 'yolo', 'default'],
] as const)('an agent that was left in %s and would start in %s goes on in %s', (...row) => {
  const [persisted, current, mode] = row;
  expect(reconcileResumedApprovalMode(persisted, current)).toBe(mode);
});

const HEAD = 'name: a\ndescription: Helps';
/**
 * The default body is long enough for the minimum of 10 characters, so a header can fail for its
 * own reasons. `short` has 5.
 */
const parse = (header: string, body = 'Work as you are told.') =>
  parseSubagent(`---\n${header}\n---\n${body}`, 'a.md', 'user');

test('a definition is read, and one that could open more than it says is not', () => {
  // A number in quotes is still read as 12, whereas 12.5 turns is dropped without refusing the
  // rest of the definition.
  const agent = parse(`${HEAD}\ntools: Read, Grep\nrunConfig:\n  max_turns: "12"`);
  expect(agent).toMatchObject({ tools: ['Read', 'Grep'], runConfig: { max_turns: 12 } });
  expect(parse(`${HEAD}\nrunConfig:\n  max_turns: 12.5`).runConfig).toEqual({});
  // A missing name, a name that climbs out of its folder and a tool list that is a number are
  // refused outright. Ignoring the bad list would be worse, since an agent without a list gets
  // nearly all tools.
  for (const header of ['description: x', 'name: ../../x\ndescription: x', `${HEAD}\ntools: 7`]) {
    expect(() => parse(header)).toThrow();
  }
  expect(() => parse(HEAD, 'short')).toThrow('10 characters');
});

test('tools may be named as people read them, and a list of which nothing is left opens nothing', () => {
  const all = ['run_shell_command', 'monitor', 'read_file', 'ask_user_question', 'mcp__git__log'];
  const select = (tools?: string[], disallowedTools?: string[]) =>
    selectAgentTools(
      { name: 'a', ...(tools && { tools }), ...(disallowedTools && { disallowedTools }) },
      all,
    );
  // With no lists at all, `ask_user_question` is the one tool that is held back.
  expect(select()).toEqual(['run_shell_command', 'monitor', 'read_file', 'mcp__git__log']);
  // Denying the shell under any of these spellings takes `monitor` away too, and `mcp__git` covers
  // the tools of that whole server. Of the four tools above, `read_file` is left.
  for (const shell of ['Bash', 'bash', 'Bash(*)', 'BashTool', 'run_shell_command']) {
    expect(select(undefined, [shell, 'mcp__git'])).toEqual(['read_file']);
  }
  // An unknown name is skipped while another one matches. If none does, the call throws instead of
  // falling back to all tools.
  expect(select(['Read', 'Nothing'])).toEqual(['read_file']);
  expect(() => select(['Nothing'])).toThrow('None of the tools');
});

test('who waits for a model without room holds back nobody else, and every place is given back', async () => {
  // Two places in total, one of them for `slow`. The key with blanks must still match, and the 0
  // for `fast` must not shut it out, or the `fast` run below would never finish.
  const slots = new BackgroundSlots(2, { ' slow ': 1, fast: 0 });
  const { signal } = new AbortController();
  const order: string[] = [];
  // Keeps the first run in its place, so the second has to wait for its model although one of the
  // two places is free. `fast` must get past it.
  const gate = createGate();
  const first = slots.run('slow', signal, async () => {
    await gate.promise;
    throw new Error('failed');
  });
  const second = slots.run('slow', signal, async () => void order.push('slow'));
  await slots.run('fast', signal, async () => void order.push('fast'));
  gate.resolve(undefined);
  // The first run fails, and its place must come back all the same: otherwise `second` would wait
  // forever.
  await expect(first).rejects.toThrow('failed');
  await second;
  expect(order).toEqual(['fast', 'slow']);
  const leaving = new AbortController();
  // Aborted before it asks for a place, so the run is rejected and `slow` must have room
  // afterwards.
  leaving.abort();
  await expect(slots.run('slow', leaving.signal, async () => {})).rejects.toThrow();
  expect(slots.hasRoom('slow')).toBe(true);
  // Zero and text that is no number fall back to 10, while blanks around a number do no harm.
  expect(['0', 'x', ' 3 '].map(resolveMaxConcurrentBackgroundAgents)).toEqual([10, 10, 3]);
});

/**
 * The executor of a promise runs at once, so `resolve` is the real one by the time it is returned.
 */
function createGate() {
  let resolve: (value: unknown) => void = () => {};
  const promise = new Promise(done => {
    resolve = done;
  });
  return { promise, resolve };
}

test('the end of an agent is told once, also when it is cancelled in the moment it finishes', () => {
  const registry = new BackgroundTaskRegistry();
  const told: string[] = [];
  registry.setNotificationCallback((_text, modelText) => told.push(modelText));
  const stats = { totalTokens: 0, outputTokens: 0, toolUses: 0, durationMs: 0 };
  const entry = registry.register({
    agentId: 'a',
    description: 'x',
    subagentType: 'y',
    outputFile: '',
    startTime: 0,
    status: 'running',
    isBackgrounded: true,
    abortController: new AbortController(),
  });
  // Cancelling alone does not finalize the entry. The first `finish` decides: it tells of
  // `completed` with its result, and the second one changes neither the status nor the count of
  // notices.
  registry.cancel('a');
  expect(registry.hasUnfinalizedTasks()).toBe(true);
  registry.finish(entry, { status: 'completed', result: 'found' }, stats);
  registry.finish(entry, { status: 'cancelled' }, stats);
  expect(told).toHaveLength(1);
  expect(told[0]).toContain('found');
  expect([entry.status, registry.hasUnfinalizedTasks()]).toEqual(['completed', false]);
});

test('who writes to an agent that is just ending waits until it has ended', async () => {
  const registry = new BackgroundTaskRegistry();
  const entry = registry.register({
    agentId: 'a',
    description: 'x',
    subagentType: 'y',
    outputFile: '',
    startTime: 0,
    status: 'running',
    isBackgrounded: true,
    abortController: new AbortController(),
  });
  let hasEnded = false;
  const end = registry.waitForEnd('a').then(() => {
    hasEnded = true;
  });
  registry.cancel('a');
  // Gives pending promise callbacks a turn, so an end that `cancel` had announced too early could
  // show.
  await Promise.resolve();
  expect(hasEnded).toBe(false);
  const stats = { totalTokens: 0, outputTokens: 0, toolUses: 0, durationMs: 0 };
  registry.finish(entry, { status: 'cancelled' }, stats);
  await end;
  // Waiting for an unknown id must resolve, or the test would hang here.
  await registry.waitForEnd('nobody');
});

test('the agent in the background for which others work is found, and no circle holds the search up', () => {
  // The parent is left out when there is none, not set to undefined.
  const entry = (isBackgrounded: boolean, parentAgentId?: string, status = 'running' as const) => ({
    isBackgrounded,
    status,
    ...(parentAgentId && { parentAgentId }),
  });
  const agents = new Map<string, Ancestor>([
    ['top', entry(true)],
    ['middle', entry(false, 'top')],
    ['ended', { ...entry(true, 'top'), status: 'completed' }],
    ['below', entry(false, 'ended')],
    ['a', entry(false, 'b')],
    ['b', entry(false, 'a')],
  ]);
  // `middle` is not in the background itself, so the search goes up to `top`. From `below` it
  // stops at `ended`, which has completed, although `top` is still running above it. `a` and `b`
  // are each other's parent and lead to nothing.
  const found = ['top', 'middle', 'below', 'a', 'gone', undefined].map(id =>
    findBackgroundedAncestorAgentId(agents, id),
  );
  expect(found).toEqual(['top', 'top', undefined, undefined, undefined, undefined]);
});
