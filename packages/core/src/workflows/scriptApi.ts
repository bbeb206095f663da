/*
 * Gives a script its functions and turns what it asks for into JSON messages that leave through
 * `host`. An agent call parks a promise in `waiting` under a new id, and `take()` settles it when
 * the answer with that id arrives; `run()` starts the body and sends its result or its failure.
 * Beside this, each line of calls carries a `Flow` whose tails name the calls that the next one
 * follows. This works only if the host answers 'flow' with the object that was given to 'run' for
 * the work now going on; with no answer, the call counts for `main`.
 */
import type { AgentAnswer, ScriptSettings } from './sandboxMessages.ts';

/** The only thing from outside that the API can reach, and the script can't. */
export type Host = (
  operation: 'send' | 'flow' | 'run',
  value?: unknown,
  work?: () => void,
) => unknown;

/**
 * Makes the functions that a workflow script calls. Its text is compiled where the script runs, so it
 * uses nothing but its arguments and the language itself. Gives what takes the answers of agents.
 */
export function createScriptApi(host: Host, settingsText: string) {
  // Held in constants from the start, so a script that later replaces `JSON.stringify` or
  // `Object.assign` changes nothing here.
  const { parse, stringify } = JSON;
  const { assign, create } = Object;
  const settings: ScriptSettings = parse(settingsText);
  const { args, budgetTotal, maxAgents, fileName } = settings;
  /** A line of the script in which one call follows the other. */
  interface Flow {
    tails: readonly string[];
  }
  type Settle = { resolve: (value: unknown) => void; reject: (error: Error) => void };
  const waiting = new Map<string, Settle>();
  // Errors that `take()` made from the answers of agents. They get no line number, as their stack
  // doesn't begin in the script, and a branch that ends with one writes no log line.
  const failures = new WeakSet<object>();
  const main: Flow = { tails: [] };
  let calls = 0;
  let spent = 0;
  let isOver = false;

  // Without a prototype: a script could give all objects a `toJSON` that says something else.
  const send = (message: object) => void host('send', stringify(assign(create(null), message)));
  const getFlow = () => (host('flow') as Flow | undefined) ?? main;
  const describe = (error: unknown) => {
    try {
      const { message = error, stack = '' } = (error ?? {}) as Partial<Error>;
      const [, line] = `${stack}`.split(`${fileName}:`);
      const number = Number.parseInt(line ?? '', 10) - 1;
      return `${message}${number > 0 && !failures.has(error as object) ? ` (line ${number})` : ''}`;
    } catch {
      return 'The script has thrown something that is no error, and no text either.';
    }
  };

  const agent = async (prompt: unknown, options: unknown = {}) => {
    if (typeof prompt !== 'string' || !prompt.trim()) {
      throw new TypeError('agent() expects a prompt as its first argument.');
    }
    if (typeof options !== 'object' || !options || Array.isArray(options)) {
      throw new TypeError('agent() expects an object with options as its second argument.');
    }
    // Counts the calls of the whole run, not those under way: with a limit of 3 the fourth call
    // fails even when the others are done. A refused call uses up no id.
    if (calls >= maxAgents) {
      throw new Error(`The workflow has reached its limit of ${maxAgents} agents.`);
    }
    const flow = getFlow();
    const id = `agent-${++calls}`;
    const answer = new Promise((resolve, reject) => waiting.set(id, { resolve, reject }));
    send({ type: 'agent', id, prompt, options, dependsOn: flow.tails });
    // Replaced at once and not when the answer comes, so two calls started in one flow without
    // `await` still follow each other. The message above must read the old tails first.
    flow.tails = [id];
    return await answer;
  };

  const log = (...values: unknown[]) => {
    // `stringify` gives undefined for undefined, functions and symbols, and the template text
    // steps in for these.
    const line = values.map(it => (typeof it === 'string' ? it : (stringify(it) ?? `${it}`)));
    send({ type: 'log', line: line.join(' ') });
  };

  const phase = (title: unknown) => send({ type: 'phase', title: `${title}` });

  /** Runs all branches to their end. One that fails leaves a gap, and a line in the log. */
  const settleToNullArray = async (name: string, branches: ReadonlyArray<() => unknown>) => {
    const flow = getFlow();
    const inherited = flow.tails;
    // The branches can share the inherited array, because tails are replaced and never changed in
    // place.
    const flows = branches.map((): Flow => ({ tails: inherited }));
    const runBranch = (work: () => unknown, index: number) =>
      new Promise(resolve => {
        const settle = async () => {
          try {
            // The work is called inside the `try`, so a throw before its first `await` is handled
            // like a rejected promise. A result of undefined becomes null.
            resolve((await work()) ?? null);
          } catch (error) {
            if (!failures.has(error as object)) log(`${name}[${index}]: ${describe(error)}`);
            resolve(null);
          }
        };
        host('run', flows[index], () => void settle());
      });
    const results = await Promise.all(branches.map(runBranch));
    const tails = flows.map(branch => branch.tails);
    // `flow.tails` is read again after the wait, since calls outside the branches may have moved
    // it meanwhile.
    flow.tails = mergeFanoutTails(flow.tails, inherited, tails);
    return results;
  };

  /** What comes next follows the last call of each branch. */
  const mergeFanoutTails = (
    current: readonly string[],
    inherited: readonly string[],
    branches: ReadonlyArray<readonly string[]>,
  ) => {
    const isNew = (id: string) => !inherited.includes(id);
    // With inherited `agent-1` and branches that end at `agent-4`, `agent-3` and, having called
    // nothing, `agent-1`, the next call follows `agent-4` and `agent-3`. If no branch made a call,
    // the current tails stay.
    const added = branches.flat().filter(isNew);
    return added.length > 0 ? [...new Set([...added, ...current.filter(isNew)])] : current;
  };

  const parallel = async (thunks: unknown) => {
    if (!Array.isArray(thunks)) {
      throw new TypeError('parallel() expects an array of thunks (functions returning promises).');
    }
    if (thunks.some(thunk => typeof thunk !== 'function')) {
      throw new TypeError(
        'parallel() expects an array of functions, not values — wrap each call: parallel([() => agent(...), () => agent(...)]).',
      );
    }
    return await settleToNullArray('parallel', thunks);
  };

  const pipeline = async (items: unknown, ...stages: unknown[]) => {
    if (!Array.isArray(items)) {
      throw new TypeError('pipeline() expects an array of items as its first argument.');
    }
    const isStage = (stage: unknown): stage is Stage => typeof stage === 'function';
    if (!stages.every(isStage)) {
      throw new TypeError(
        'pipeline() stages must be functions: pipeline(items, item => ..., result => ...).',
      );
    }
    // Each item has a chain of its own, so one may be in its second stage while another is still
    // in its first.
    const chains = items.map((item, index) => () => runPipelineChain(stages, item, index));
    return await settleToNullArray('pipeline', chains);
  };

  type Stage = (previous: unknown, item: unknown, index: number) => unknown;
  const runPipelineChain = async (stages: readonly Stage[], item: unknown, index: number) => {
    let result = item;
    // The first stage gets the item twice, as previous result and as item. A stage that throws
    // ends the chain, and its item becomes null in the list.
    for (const stage of stages) result = await stage(result, item, index);
    return result;
  };

  const budget = Object.freeze({
    total: budgetTotal,
    spent: () => spent,
    remaining: () =>
      budgetTotal === null ? Number.POSITIVE_INFINITY : Math.max(0, budgetTotal - spent),
  });

  const toResult = (value: unknown) => {
    try {
      // A trial run: a circular result, for example, would otherwise make `send` throw and turn a
      // finished script into a failed one.
      stringify(value);
      return value;
    } catch (error) {
      return `(The result can't be written as JSON: ${describe(error)})`;
    }
  };

  // The sandbox's own `console` writes nowhere.
  const console = { log, info: log, warn: log, error: log, debug: log };
  const api = { agent, phase, log, parallel, pipeline, budget, args, console };
  assign(globalThis, api);

  return {
    run(body: () => Promise<unknown>) {
      const finish = async () => {
        try {
          // Not within the call that starts it.
          await null;
          send({ type: 'done', result: toResult(await body()) });
        } catch (error) {
          send({ type: 'failed', error: describe(error) });
        }
        isOver = true;
      };
      host('run', main, () => void finish());
    },
    /** Only answers bring a script on, and this one waits for none. */
    isStuck: () => !isOver && waiting.size === 0,
    take(text: string) {
      const answer: AgentAnswer = parse(text);
      // The answer carries the total so far, so it replaces the old value instead of being added.
      spent = answer.spent;
      const call = waiting.get(answer.id);
      waiting.delete(answer.id);
      if (answer.error === undefined) return call?.resolve(answer.value);
      const error = new Error(answer.error);
      failures.add(error);
      call?.reject(error);
    },
  };
}
