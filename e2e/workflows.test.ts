/** Scripts by which many agents work: what the user sees, what they cost, and what they can't do. */
import { existsSync, readdirSync } from 'node:fs';
import path from 'node:path';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

// Git stays on here, unlike in tests that pass `git: false`: the worktree test commits a file in
// the project and needs a repository for it.
useModelAndHome();

/**
 * Allows the tool that starts a workflow, and nothing more. What the agents of a script want to do
 * is still subject to permission.
 */
const ALLOW = ['--allow-tools', 'Workflow'];
const workflow = (args: object) => call('Workflow', args);
/**
 * A step for an agent, chosen by its prompt and not by its place in the queue, so agents that run
 * side by side get their own answers.
 */
const answer = (prompt: string, text: string): ModelStep => ({
  when: { lastMessage: prompt },
  text,
});
/**
 * Variables given in `env` win over those of the server. Passing `[]` as options leaves out the
 * permission in `ALLOW`.
 */
const run = (prompt: string, options: string[] = ALLOW, env: Record<string, string> = {}) =>
  runTarn([...options, '-p', prompt], { home, env: { ...server.env, ...env } });

/** Has the model call the tool, and gives what it is told then. */
async function callWorkflow(args: object, env?: Record<string, string>): Promise<string> {
  // The first step makes the model call the tool, and the second answers the result. So the last
  // request carries that result as its last message, and this is what is returned. Steps for the
  // agents have to be added before.
  server.addSteps(workflow(args), { text: 'Done.' });
  const { code, stdout } = await run('use a workflow', ALLOW, env);
  // This holds for a workflow that fails as well: the failure is told to the model, and the run
  // itself ends with 0.
  expect([code, stdout]).toEqual([0, 'Done.\n']);
  return server.requests.at(-1)!.lastMessage;
}

/**
 * Counts over all runs of a test, not only the last one. It looks for a part of the message, so no
 * prompt should be contained in another that is counted.
 */
const countAsked = (prompt: string) =>
  server.requests.filter(({ lastMessage }) => lastMessage.includes(prompt)).length;

/**
 * Takes the first project there is, so the program must have run once in this home. Before that
 * the folder is missing and `readdirSync` throws.
 */
function findRunsFolder(): string {
  const projects = path.join(home.tarnHome, 'projects');
  const [project = ''] = readdirSync(projects);
  return path.join(projects, project, 'workflow-runs');
}

test('after a change only what stands behind it works anew', async () => {
  // These answers can be given again and again, because the second run asks some of the prompts
  // anew.
  for (const name of ['one', 'two', 'three', 'four']) {
    server.addSteps({ ...answer(`do ${name}`, `${name} is done`), times: 'always' });
  }
  const script = `export const meta = { name: 'chain', description: 'One after the other' };
    phase('Work');
    const found = [await agent('do one'), await agent('do two'), await agent('do four')];
    return found.join(' and ');`;
  const first = await callWorkflow({ script });
  expect(first).toMatch(/^one is done and two is done and four is done\n/);
  // The result names a copy of the script and the id of the run. The test changes that copy and
  // passes both back to resume.
  const [, copy = '', runId] =
    /scriptPath: "([^"]+)", resumeFromRunId: "(wf_\w{16})"/.exec(first) ?? [];
  home.write(copy, home.read(copy).replace('do two', 'do three'));
  const second = await callWorkflow({ scriptPath: copy, resumeFromRunId: runId });
  expect(second).toContain('one is done and three is done and four is done');
  expect(second).toContain('agents_succeeded=2 agents_cached=1');
  // `do one` stands before the change and is taken from the first run. `do four` is unchanged but
  // stands behind it, so it is asked a second time. That makes one cached agent and two that
  // worked, `three` and `four`.
  expect(['do one', 'do two', 'do three', 'do four'].map(countAsked)).toEqual([1, 1, 1, 2]);
});

test('a script that is wrong is not started, and one that hangs is ended', async () => {
  // A type annotation is not JavaScript, so the script is refused as a whole, with the line and a
  // mark under the place. There is no step for the prompt `never`, as no agent should start.
  const typed = await callWorkflow({ script: 'log(1);\nconst x: string = await agent("never");' });
  expect(typed).toMatch(/was not launched:\s+line 2\s+const x: string = [^\n]+\n +\^/);
  // After the first `await` the loop never gives control back. No timer on the same thread could
  // fire then, so the limit has to act from outside the script.
  const endless = "await agent('be quick').catch(() => {}); while (true) {}";
  server.addSteps(answer('be quick', 'yes'));
  const limits = { TARN_CODE_MAX_WORKFLOW_SECONDS: '2' };
  expect(await callWorkflow({ script: endless }, limits)).toContain('took longer than 2s');
});

test('a run that spends too much is ended, and keeps what it has paid for', async () => {
  // Each agent costs 6000 output tokens. One stays below the budget of 10000, and the second
  // brings the sum to 12000, which ends the run.
  const usage = { input: 10, output: 6_000 };
  server.addSteps({ ...answer('talk', 'a lot'), usage, times: 'always' });
  // The script swallows every error and would go on to nine agents. The budget must end the run
  // even so.
  const script = "for (let i = 0; i < 9; i++) await agent('talk ' + i).catch(() => {});";
  const costly = await callWorkflow({ script }, { TARN_CODE_MAX_TOKENS_PER_WORKFLOW: '10000' });
  expect(costly).toMatch(/exceeded the token budget \(12000 \/ 10000 output tokens spent\)/);
  const [, journal = ''] = /Journal: (\S+)/.exec(costly) ?? [];
  // Three pieces mean that the mark occurs twice: the journal holds the results of both agents
  // that were paid for.
  expect(home.read(journal).split('"type":"result"')).toHaveLength(3);
});

test('a run goes on when its results can not be kept', async () => {
  // This run is only there to create the folder of the project, which `findRunsFolder` reads.
  server.addSteps({ text: 'Hello.' });
  await run('hello');
  // Like a disk on which there is no room.
  home.write(findRunsFolder(), '');
  server.addSteps(answer('work all the same', 'it works'));
  const kept = await callWorkflow({ script: "return await agent('work all the same')" });
  expect(kept).toMatch(/^it works\n/);
  // The result arrives all the same, and the model is told that it can't come back to this run.
  expect(kept).toContain("this run can't be resumed");
});

test('a saved workflow is a command, with what stands behind its name, where the project is trusted', async () => {
  home.write(
    '.tarn/workflows/greet.js',
    "return await agent('greet ' + args.names.join(' and '));",
  );
  server.addSteps(answer('greet Ann and Bob', 'Hello you two'));
  // The name of the file, `greet.js`, is the command, and the JSON behind it becomes `args`. The
  // two names joined give the prompt `greet Ann and Bob`, for which the step above waits.
  const greeted = await run('/greet {"names": ["Ann", "Bob"]}');
  expect(greeted).toMatchObject({ code: 0, stderr: '' });
  expect(greeted.stdout).toContain('Hello you two');
  // Without a word of the user it does not start.
  expect((await run('/greet {"names": []}', [])).code).toBe(1);
  // An empty list of trusted folders takes the trust from this project, and then its commands are
  // not even known.
  home.write(path.join(home.tarnHome, 'trusted-folders.json'), {});
  expect((await run('/greet {}')).stderr).toContain('Unknown command: /greet');
});

test('without a screen no agent of a workflow changes anything unasked', async () => {
  const file = path.join(home.project, 'a.txt');
  const write = { name: 'write_file', arguments: { file_path: file, content: 'x' } };
  server.addSteps(
    { when: { lastMessage: 'write it' }, toolCalls: [write] },
    { when: { body: 'write it', lastMessage: '/permission|approv|allow/i' }, text: 'I may not' },
  );
  const script = "return await agent('write it', { label: 'Writer' });";
  // `ALLOW` covers the call of `Workflow` only. The script may start, but its agent gets no right
  // to write from that.
  expect(await callWorkflow({ script })).toMatch(/^I may not\n/);
  expect(existsSync(file)).toBe(false);
});

test('agents hand in values, are stopped when nothing comes, and keep their changes apart', async () => {
  // A worktree is made from a commit, so the file has to be committed before an agent can find it
  // there.
  home.write('a.txt', 'old');
  home.git('add', '.');
  home.git('commit', '--quiet', '-m', 'first');
  // The prompt alone is not enough to choose the step, since the main conversation contains the
  // whole script and with it every prompt. The words from the system prompt restrict the step to
  // the agents.
  const handIn = (prompt: string, args: object): ModelStep => ({
    when: { body: prompt, system: 'You work on one task' },
    toolCalls: [{ name: 'structured_output', arguments: args }],
  });
  const change = { command: 'echo new > a.txt' };
  // `'3'` is text and is turned into the number that the schema wants, while `'x'` can't be, and
  // three such answers use up the attempts. The step held as `never` is not released, so only
  // `stallMs` ends that agent. The agent that changes the file is matched by its last message
  // first, and by the whole body once its command has a result.
  server.addSteps(
    handIn('count well', { count: '3' }),
    ...Array.from({ length: 3 }, () => handIn('count badly', { count: 'x' })),
    { when: { lastMessage: 'say nothing' }, hold: 'never', text: 'late' },
    {
      when: { lastMessage: 'change a.txt' },
      toolCalls: [{ name: 'run_shell_command', arguments: change }],
    },
    { when: { body: 'change a.txt', system: 'You work on one task' }, text: 'changed' },
  );
  const script = `
    const schema = { type: 'object', properties: { count: { type: 'integer' } } };
    const fail = error => error.message;
    return [
      await agent('count well', { schema }),
      await agent('count badly', { schema }).catch(fail),
      await agent('say nothing', { stallMs: 500 }).catch(fail),
      await agent('change a.txt', { isolation: 'worktree' }),
    ];`;
  server.addSteps(workflow({ script }), { text: 'Done.' });
  // The agents may do anything in this mode, because one of them runs a shell command and nobody
  // is there to be asked.
  await run('use a workflow', ['--approval-mode', 'yolo']);
  // The value of the script is printed as JSON, and a section on the failed agents follows it.
  // That has to be cut off before parsing.
  const [value, refused, silent, changed = ''] = JSON.parse(
    server.requests.at(-1)!.lastMessage.split('\n\nFailed agents')[0]!,
  );
  expect([value, refused, silent]).toEqual([
    { count: 3 },
    'None of the 3 answers of the agent fits the schema.',
    'The agent was silent for 500ms and was stopped.',
  ]);
  const [, folder = ''] = /^changed\n\n\[worktree preserved: (\S+) \(branch \S+\)\]$/.exec(
    changed,
  )!;
  // The change is in the worktree that was kept, and the file in the project is as it was.
  expect([home.read(path.join(folder, 'a.txt')), home.read('a.txt')]).toEqual(['new\n', 'old']);
});

test('a run without a screen waits for its workflow in the background', async () => {
  // The delay of 500 ms keeps the agent busy until the main conversation has given its first
  // answer, `It works.`.
  server.addSteps(
    { ...answer('take your time', 'worth it'), delayMs: 500 },
    workflow({ script: "return await agent('take your time')", run_in_background: true }),
    { text: 'It works.' },
    { text: 'Done.' },
  );
  // The process does not end with its first answer. When the workflow is done the model hears of
  // it and answers again, so both texts are printed.
  expect(await run('use a workflow')).toMatchObject({ code: 0, stdout: 'It works.\n\nDone.\n' });
  const { lastMessage } = server.requests.at(-1)!;
  expect(lastMessage).toMatch(/<kind>workflow<\/kind>\s+<status>completed/);
  expect(lastMessage).toMatch(/<result>worth it\n/);
});

test('a run with a schema prints a value that fits, or fails', async () => {
  const schema = {
    type: 'object',
    properties: { count: { type: 'integer' } },
    required: ['count'],
  };
  const options = ['--json-schema', JSON.stringify(schema)];
  const handIn = (args: object) => ({
    toolCalls: [{ name: 'structured_output', arguments: args }],
  });
  // A number may come as text.
  server.addSteps(handIn({ count: 'many' }), handIn({ count: '3' }));
  const good = await run('count', options);
  expect([good.code, JSON.parse(good.stdout)]).toEqual([0, { count: 3 }]);
  expect(server.requests[1]!.lastMessage).toContain('count');
  // An answer without any JSON is no value, so the model is asked once more and then hands one in.
  server.addSteps({ text: 'Three.' }, handIn({ count: 3 }));
  expect(JSON.parse((await run('count', options)).stdout)).toEqual({ count: 3 });
  // JSON in the text is taken as well, bare or in a fence, and needs no second request.
  for (const text of ['{"count": "3"}', 'Three:\n```json\n{ "count": 3 }\n```\n']) {
    server.addSteps({ text });
    expect(JSON.parse((await run('count', options)).stdout)).toEqual({ count: 3 });
  }
  // The schema does not list `of`, and the object is not accepted with it. The next answer holds
  // no value either, so the run fails and prints nothing to stdout.
  server.addSteps({ text: '{"count": 3, "of": "gulls"}' }, { text: 'As I said.' });
  expect(await run('count', options)).toMatchObject({ code: 1, stdout: '' });
  // A schema that is itself wrong ends the run with 78, before the model is asked.
  const broken = await run('count', ['--json-schema', '{"type": "object", "properties": 1}']);
  expect([broken.code, broken.stderr]).toEqual([78, expect.stringContaining('--json-schema')]);
  // Two requests each for the first two runs, one each for the two that answer in text, and two
  // for the run that fails: 8. The broken schema adds none.
  expect(server.requests).toHaveLength(8);
});

test('the user approves a script, and what was found before a crash need not be found again', async () => {
  const names = ['a', 'b', 'c', 'd', 'e'];
  for (const name of names) {
    // `d` and `e` are held and not released in this test, so exactly three of the five agents are
    // done when the program is killed.
    const isLate = name > 'c';
    server.addSteps({
      ...answer(`look at ${name}`, `${name} seen`),
      ...(isLate && { hold: 'late' }),
    });
  }
  const script = `export const meta = {
  name: 'five', description: 'Five agents and a summary', phases: [{ title: 'Look' }],
};
phase('Look');
const found = await parallel(args.map(name => () => agent('look at ' + name, { label: name })));
return await agent('sum up ' + found.join());`;
  server.addSteps(workflow({ script, args: names }));
  // With five at once all agents are asked before the crash, `d` and `e` too. The counts at the
  // end depend on that.
  const env = { ...server.env, TARN_CODE_MAX_WORKFLOW_CONCURRENCY: '5' };
  const terminal = startTarn([], { home, env, columns: 100, rows: 40 });
  await terminal.waitForText('Type a prompt');
  await terminal.type('use a workflow\n');
  await terminal.waitForText('Yes, allow once');
  const question = terminal.screen().lines.join('\n');
  for (const text of ['five', 'at most 200 agents, 5 at once', "return await agent('sum up"]) {
    expect(question).toContain(text);
  }
  await allow(terminal);
  await terminal.waitForText('Look (3 of 5 agents)');
  // This signal can't be caught, so the program has no chance to save anything at the end. What
  // the resumed run knows must have been on the disk already.
  terminal.kill('SIGKILL');
  await terminal.close();

  const listed = await run('/workflows');
  const [, runId = ''] = /(wf_\w{16}) +cancelled .* five · 3\/5 agents/.exec(listed.stdout) ?? [];
  // Only `d` and `e` get new answers. The steps for `a`, `b` and `c` are used up, so those results
  // have to come from the first run.
  for (const name of ['d', 'e']) server.addSteps(answer(`look at ${name}`, `${name} seen`));
  server.addSteps(answer('sum up', 'All is well'));
  const resumed = await run(`/workflows resume ${runId}`);
  expect(resumed).toMatchObject({ code: 0, stdout: 'All is well\n' });
  const known = await run('/workflows');
  // Six agents now, because the summary counts as well. Before the crash it had not been started,
  // and the list said 3 of 5.
  expect(known.stdout).toMatch(/completed .* five · 6\/6 agents/);
  expect(names.map(name => countAsked(`look at ${name}`))).toEqual([1, 1, 1, 2, 2]);
});

test('a run pauses and goes on, and no question stays open behind it', async () => {
  const names = ['one', 'two', 'three', 'four'];
  for (const name of names) {
    // Each answer is held under its own name, so the test decides when each agent ends.
    server.addSteps({ ...answer(`do ${name}`, 'done'), hold: name });
  }
  const file = { file_path: path.join(home.project, 'a.txt'), content: 'x' };
  // The script does not await the agent `Writer`, so it can come to its end while the question of
  // that agent is still open.
  server.addSteps(
    { when: { lastMessage: 'write it' }, toolCalls: [{ name: 'write_file', arguments: file }] },
    workflow({
      script: `export const meta = { name: 'slow', description: 'Slow work' };
      await parallel(['one', 'two', 'three'].map(name => () => agent('do ' + name, { label: name })));
      agent('write it', { label: 'Writer' });
      await agent('do four');
      return 'All over.';`,
      run_in_background: true,
    }),
    { text: 'It is started.' },
  );
  // With two at once, `one` and `two` run while `three` has to wait. Without this limit there
  // would be nothing for the pause to hold back.
  const env = { ...server.env, TARN_CODE_MAX_WORKFLOW_CONCURRENCY: '2' };
  const terminal = startTarn(ALLOW, { home, env, columns: 100, rows: 30 });
  await terminal.waitForText('Type a prompt');
  await terminal.type('use a workflow\n');
  await terminal.waitForText('It is started.');
  await terminal.type('/workflows\n');
  await terminal.waitForText('running · ');
  await terminal.type('\r');
  await terminal.waitForText('· three');
  // A pause does not interrupt agents that work. It takes hold when `one` and `two` are done, and
  // `three` must not have been asked by then.
  await terminal.type('p');
  await terminal.waitForText('pauses as soon as');
  server.release('one');
  server.release('two');
  await terminal.waitForText('paused ·');
  expect(countAsked('do three')).toBe(0);
  await terminal.type('p');
  // After the second `p` the mark before `three` changes, which shows that it has been started.
  await terminal.waitForText('▸ three');
  server.release('three');
  await terminal.waitForText('Writer asks:');
  // The step has to be there before `four` is released, since the end of the run sends its result
  // to the model at once.
  server.addSteps({ when: { lastMessage: 'All over.' }, text: 'The model knows.' });
  // The last agent the script waits for is done now, so the run ends although nobody has answered
  // `Writer`.
  server.release('four');
  await terminal.waitForText('completed ·');
  terminal.press('escape');
  terminal.press('escape');
  await terminal.waitForText('The model knows.');
  // The question went away with the run, and that must not have counted as a yes.
  expect(existsSync(file.file_path)).toBe(false);
  await terminal.close();
});

/** A hasty key does not count as an answer. */
async function allow(terminal: TerminalDriver): Promise<void> {
  await new Promise(resolve => setTimeout(resolve, 1_500));
  terminal.press('enter');
}
