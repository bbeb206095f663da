/*
 * Runs whole scripts in the real sandbox, with agents that are played by a callback. The first
 * tests look at results, at the order of calls and at what is logged; the tables after them look
 * at how runs fail, how endless ones are stopped and what a script can reach outside. All go
 * through `run()`, which compiles the source first and rejects when the script fails.
 */
import { expect, test } from 'vitest';
import { WORKFLOW_EXAMPLE } from '../tools/workflowToolTexts.ts';
import type { AgentCall } from './sandboxMessages.ts';
import { compileWorkflowScript } from './scriptCompiler.ts';
import { runInSandbox } from './scriptSandbox.ts';

/** On a busy machine it takes long to fill the memory. */
const PATIENCE_MS = 120_000;

/**
 * Gives the result together with the agent calls in the order of their arrival and all phases and
 * log lines in one list.
 */
async function run(
  source: string,
  options: { maxAgents?: number; args?: unknown; silenceLimitMs?: number } = {},
) {
  const calls: AgentCall[] = [];
  const seen: string[] = [];
  const result = runInSandbox(
    {
      script: compileWorkflowScript(source).script,
      fileName: 'workflow.js',
      args: options.args ?? null,
      budgetTotal: 1000,
      maxAgents: options.maxAgents ?? 50,
      silenceLimitMs: options.silenceLimitMs ?? PATIENCE_MS,
    },
    {
      async callAgent(call) {
        calls.push(call);
        // The short wait keeps calls open side by side. The cost is worked out after it, at 10 for
        // each call seen so far, so calls that arrived meanwhile are included.
        await new Promise(resolve => setTimeout(resolve, 5));
        const spent = calls.length * 10;
        // A prompt that begins with `fail` is answered with an error, which the script sees as a
        // rejected call.
        if (call.prompt.startsWith('fail')) return { error: `no ${call.prompt}`, spent };
        return { value: `<${call.prompt}>`, spent };
      },
      startPhase: title => seen.push(`phase ${title}`),
      log: lines => seen.push(...lines),
    },
    new AbortController().signal,
  );
  return { result: await result, calls, seen };
}

test('a script runs agents in phases, side by side and one after the other', async () => {
  const { result, calls, seen } = await run(
    `phase('Look');
    log('begin', { a: 1 });
    const first = await agent('zero');
    const found = await parallel([() => agent('a').then(x => agent(x + 'b')), () => agent('fail'), () => nothing()]);
    const piped = await pipeline([1, 2], x => agent('p' + x, { label: 'P' }), (x, item, index) => x + item + index);
    return { first, found, piped, spent: budget.spent(), left: budget.remaining(), name: args.name };`,
    { args: { name: 'N' } },
  );
  // Six calls at 10 each make 60 of the 1000. The second stage joins result, item and index:
  // `<p1>` with 1 and 0 gives `<p1>10`. The two nulls stand for the failed agent and for the
  // unknown function.
  expect(result).toEqual({
    first: '<zero>',
    found: ['<<a>b>', null, null],
    piped: ['<p1>10', '<p2>21'],
    spent: 60,
    left: 940,
    name: 'N',
  });
  const follows = Object.fromEntries(calls.map(({ prompt, dependsOn }) => [prompt, dependsOn]));
  const idOf = (prompt: string) => calls.find(call => call.prompt === prompt)?.id;
  // The second call of the first branch follows only that branch. Both items of the pipeline
  // follow the last calls of the two branches that called an agent, and not each other.
  expect(follows).toMatchObject({
    zero: [],
    a: [idOf('zero')],
    fail: [idOf('zero')],
    '<a>b': [idOf('a')],
    p1: [idOf('<a>b'), idOf('fail')],
    p2: [idOf('<a>b'), idOf('fail')],
  });
  expect(seen.slice(0, 2)).toEqual(['phase Look', 'begin {"a":1}']);
  // One line and no more: the failed agent writes none, while the unknown function is reported
  // with its branch and the author's line.
  expect(seen.slice(2).join()).toMatch(/^parallel\[2\]: nothing is not defined \(line 4\)$/);
});

test('options that turn into nothing on their way are none', async () => {
  // The value is an object and so passes the check in `agent()`, but its `toJSON` makes it null in
  // the message. The call must still arrive with empty options.
  const { result, calls } = await run("return await agent('x', { toJSON: () => null })");
  expect([result, calls[0]?.options]).toEqual(['<x>', {}]);
});

test('the example that the model is shown runs as it stands', async () => {
  const { result, calls } = await run(WORKFLOW_EXAMPLE, { args: { files: ['a.ts', 'b.ts'] } });
  expect(calls.filter(({ options }) => options['schema'])).toHaveLength(4);
  expect(result).toMatch(/^<Merge duplicates/);
});

// Each row has a title, a script and the message with which the run must fail. The failed agent's
// message has no line, the script's own error has one. In the row with `toJSON`, the messages stay
// what they are because they are sent without a prototype, so the script's own error is what ends
// the run.
test.concurrent.each([
  ['a failed call that is not caught', "await agent('fail')", /^no fail$/],
  ['an error of its own, with its line', "\n\nthrow new Error('bad')", /^bad \(line 3\)$/],
  ['more agents than allowed', "for (;;) await agent('x')", /limit of 3 agents/],
  [
    'values in place of functions',
    "await parallel([agent('a')])",
    /array of functions, not values/,
  ],
  [
    'an endless list',
    'const list = []; for (;;) list.push(Array(5e6).fill(list.length))',
    /256 MB/,
  ],
  ['something that is no error', "throw Symbol('x')", /thrown something that is no error/],
  ['a wait for nothing', 'await new Promise(() => {})', /waits for something that never comes/],
  [
    'calls that it hides in other messages',
    `Object.prototype.toJSON = () => ({ type: 'agent', id: 'x', prompt: 'x', options: {} });
    for (let i = 0; i < 9; i++) log('x'); throw new Error('nothing hidden')`,
    /^nothing hidden/,
  ],
  ['buffers, which no limit counts', 'new Uint8Array(1e9)', /Uint8Array is not defined/],
])('%s ends the run with a sentence', { timeout: PATIENCE_MS }, async (_name, source, message) => {
  // The limit of 3 lets the endless loop of calls fail at its fourth.
  await expect(run(source, { maxAgents: 3 })).rejects.toThrow(message);
});

// Three ways to keep the thread: from the start, after an answer has come, and by promises alone.
// The last never stops in one place, but its microtasks leave no turn for anything else.
test.concurrent.each([
  'while (true) {}',
  "await agent('x'); while (true) {}",
  'for (;;) await null',
])('a script that spins is ended: %s', async source => {
  // One second instead of two minutes, so the test needn't wait long. The message gives the limit
  // in seconds.
  const start = run(source, { silenceLimitMs: 1000 });
  await expect(start).rejects.toThrow('did not answer for 1 seconds');
});

/**
 * The refused import leaves an error in `outer`, from which the scripts below try to climb to the
 * objects it inherits from.
 */
const OUTER = "const outer = await import('x').catch(e => e);";

/** Each would give what it reaches. */
test.concurrent.each([
  'return [typeof process, typeof require, typeof fetch].find(type => type !== "undefined")',
  "return Object.keys(await import('node:fs'))",
  `${OUTER} return outer.constructor.constructor('return process')().pid`,
  "return globalThis.constructor.constructor('return process')().pid",
  "return agent.constructor('return process')().pid",
  "return (function* () {}).constructor('yield process')().next().value.pid",
  `Error.prepareStackTrace = (_, sites) => sites;
   const { stack } = new Error('x'); if (typeof stack !== 'string') return 'call sites'`,
  `globalThis.Error = { prepareStackTrace: (_, sites) => sites };
   const { stack } = new TypeError('x'); if (typeof stack !== 'string') return 'call sites'`,
  `${OUTER} const Type = Object.getPrototypeOf(Object.getPrototypeOf(outer)).constructor;
   Type.prepareStackTrace = () => 'taken'; if (/taken/.test(Type.prepareStackTrace)) return 'changed'`,
  `${OUTER} let shared = outer;
   while (Object.getPrototypeOf(shared)) shared = Object.getPrototypeOf(shared);
   shared.__defineSetter__('handle', () => {}); return 'changed'`,
  `let found; const dive = () => { try { log('x'); dive() } catch (e) { found ??= e; throw e } };
   try { dive() } catch {} return found.constructor.constructor('return process')().pid`,
  'const f = () => f.caller; return f().toString()',
  "await agent('x', { toJSON() { return arguments.callee.caller.constructor('return process')() } })",
])('a script finds no way out: %s', async source => {
  // Result and error message are treated alike, and a script that returns undefined counts as
  // 'nothing'.
  const outcome = await run(source).then(
    ({ result }) => result ?? 'nothing',
    (error: Error) => error.message,
  );
  // A script that got through would return a process id, a list of names or a word like 'changed',
  // none of which fits. What remains is 'nothing' or one of the errors with which the attempt
  // breaks off.
  expect(outcome).toMatch(
    /^nothing$|disallowed|is not a function|callback was not specified|not extensible|'caller', 'callee'/,
  );
});
