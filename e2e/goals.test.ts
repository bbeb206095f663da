/*
 * Drives the tarn program end to end against a scripted model server and checks how a goal begins,
 * goes on, is checked by a second model call, and ends. Each test first queues the model's
 * answers, then starts the program, and last reads its output, the requests that the server
 * recorded and the goal rows in the transcript. An answer with a condition waits for a request
 * that matches it, so verdicts can be queued after the turns that lead to them. Answers with a
 * hold freeze a request at a known point, which lets a test type, kill or release at just that
 * moment.
 */
import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { describe, expect, test, vi } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, server as model, openTarn, useModelAndHome } from './support/scenario.ts';
import { shareTarn } from './support/sharedTarn.ts';
import { call } from './support/steps.ts';
import { StreamDriver } from './support/streamDriver.ts';
import { findTranscript, readTranscript } from './support/transcripts.ts';

/**
 * Part of the checker's system prompt. The same text picks the scripted answer for a check and
 * tells checks from ordinary turns when the recorded requests are filtered, so a change to the
 * prompt's wording must be followed here.
 */
const JUDGE = { system: 'whether a coding agent may stop working' };
const judge = (decision: string, reason: string): ModelStep => ({
  when: JUDGE,
  text: JSON.stringify({ decision, reason }),
});
/**
 * Only the model's own claim. It ends nothing until a check has answered it, which is why most
 * scripts pair it with a closing text and a verdict.
 */
const claim = (status: string, reason = 'All of it works') =>
  call('update_goal', { status, reason });
/**
 * The output goes into a file, so the command prints nothing. Where a test finds tests.log in the
 * evidence, the name comes from the command itself.
 */
const runTests = call('run_shell_command', {
  command: 'echo ran > tests.log',
  description: 'Runs the tests',
  is_background: false,
});

const open = (args: string[] = []) => openTarn(['-y', ...args], { columns: 110 });
const runGoal = (objective: string, args: string[] = []) =>
  runTarn(['-y', ...args, '-p', `/goal ${objective}`], { home, env: model.env });

interface GoalRow {
  /**
   * A null goal in the snapshot means that the row records no goal, so readers have to allow for
   * it.
   */
  cause: string;
  snapshot: { goal: { goalId: string; turnCount: number; status: string } | null };
}

/**
 * The transcript is named after its session, so its base name serves as the id for --resume.
 * Without a transcript the result is the word 'missing'.
 */
const readSessionId = () => basename(findTranscript() ?? 'missing', '.jsonl');

/**
 * Keeps the order of the file, so the last row is the newest state. An empty transcript throws in
 * JSON.parse, since splitting an empty text still gives one empty line.
 */
function readGoalRows(): GoalRow[] {
  const lines = readTranscript().trim().split('\n');
  return lines
    .map(line => JSON.parse(line))
    .filter(({ subtype }) => subtype === 'goal_state')
    .map(({ systemPayload }) => systemPayload);
}

describe('in a session of its own', () => {
  useModelAndHome({ git: false });

  test('a goal is met when an independent check agrees, and the exit status says so', async () => {
    // The requests run claim, text, reject, then command, claim, text, accept. The rejection
    // starts a second turn instead of ending the run, hence two turns in the output.
    model.addSteps(
      claim('complete'),
      { text: 'I think that it is done.' },
      runTests,
      claim('complete'),
      { text: 'Now it is.' },
      judge('reject', 'No test has run.'),
      judge('accept', 'The log shows the tests.'),
    );
    const { code, stdout } = await runGoal('all tests pass');
    expect(code).toBe(0);
    expect(stdout).toMatch(/Now it is\.\n\nGoal complete: all tests pass\nUsage: 2 turns/);
    // Each turn_finished row comes before its verdict: the check is made after the turn has ended,
    // not inside the tool call that claims success.
    expect(readGoalRows().map(({ cause }) => cause)).toEqual([
      'create',
      'turn_finished',
      'verifier_reject',
      'turn_finished',
      'verifier_accept',
    ]);
    // With the checks filtered out, the first two requests belong to the first turn. The third
    // opens the next turn and must carry the judge's reason, or the model would not learn what was
    // lacking.
    const [, , afterCheck] = model.requests.filter(({ system }) => !system.includes(JUDGE.system));
    expect(afterCheck?.lastMessage).toContain('Verifier feedback: No test has run.');
    expect(existsSync(join(home.project, 'tests.log'))).toBe(true);
  });

  test('the evidence holds what has run in the same answer', async () => {
    // Both tool calls go into one answer, so get_goal has to report a command from the very answer
    // that it is part of. Its result is the last message of the second request.
    const { toolCalls = [] } = runTests;
    model.addSteps(
      { toolCalls: [...toolCalls, { name: 'get_goal' }] },
      claim('complete'),
      { text: 'Done.' },
      judge('accept', 'It ran.'),
    );
    expect((await runGoal('all tests pass')).code).toBe(0);
    const listed = model.requests[1]?.lastMessage ?? '';
    expect(listed).toContain('tests.log');
    // The uuid in the evidence must also stand in the transcript, so that the evidence points to a
    // recorded result. If nothing matches, 'none' is looked for and the test fails.
    const [, uuid = 'none'] = /"uuid":"([^"]+)","provenance":"tool_result"/.exec(listed) ?? [];
    expect(readTranscript()).toContain(`"uuid":"${uuid}"`);
  });

  test.each(['env', 'anthropicEnv', 'vururiEnv'] as const)(
    'a judge who talks around his verdict is understood, and one without a verdict is not (%s)',
    async protocol => {
      // The first judge says 'accept' only in prose, which gives no verdict and costs another
      // turn. The second has the JSON between other sentences and is understood. That is why two
      // claims are queued and two turns expected.
      model.addSteps(
        runTests,
        ...[1, 2].flatMap(() => [claim('complete'), { text: 'Done.' }]),
        { when: JUDGE, text: 'I accept, all is well.' },
        { when: JUDGE, text: 'It is:\n{"decision":"accept","reason":"They ran."}\nGood work.' },
      );
      const args = ['-y', '-p', '/goal all tests pass'];
      const { code, stdout } = await runTarn(args, { home, env: model[protocol] });
      expect(stdout).toContain('Goal complete: all tests pass\nUsage: 2 turns');
      expect(code).toBe(0);
      const asked = model.requests.find(({ system }) => system.includes(JUDGE.system));
      // The allowed verdicts have to be spelled out in the prompt text, whichever of the three
      // protocols is used.
      expect(asked?.system).toContain('"enum":["accept","reject"]');
    },
  );

  // The request counts include the checks. Three rounds of claim, text and check make 9, so the
  // fourth claim in the third case stays unused, and its changing reasons do not count as
  // progress. In the budget case the first request spends 6,010 tokens of 5,000, yet the turn is
  // finished and one last turn follows: 3 requests.
  const endings: [string, { steps: ModelStep[]; output: RegExp; requests: number }][] = [
    [
      'only the user can go on',
      {
        steps: [
          call('update_goal', {
            status: 'blocked',
            reason: 'There is no key',
            blocker_kind: 'needs_user',
          }),
          { text: 'Stuck.' },
          judge('accept', 'A key is missing.'),
        ],
        output: /Stuck\.\n\nGoal blocked: ship\n.*Reason: A key is missing\./s,
        requests: 3,
      },
    ],
    [
      'the model only talks',
      {
        steps: [{ times: 'always', text: 'I am on it.' }],
        output: /Goal paused: ship\n.*no progress/s,
        requests: 3,
      },
    ],
    [
      'the model claims again and again what it has not shown',
      {
        steps: [
          {
            when: JUDGE,
            times: 'always',
            text: 'No.\n{"decision":"reject","reason":"Not shown."}',
          },
          ...[1, 2, 3, 4].flatMap(index => [claim('complete', `Done ${index}`), { text: 'Done.' }]),
        ],
        output: /Goal paused: ship\n.*no progress.*Not shown/s,
        requests: 9,
      },
    ],
    [
      'the check can not be made',
      {
        steps: [
          { when: JUDGE, times: 'always', text: 'I think so!' },
          ...[1, 2, 3].flatMap(() => [claim('complete'), { text: 'Done.' }]),
        ],
        output: /Goal paused: ship\n.*could not be made.*resume/s,
        requests: 9,
      },
    ],
    [
      'the budget is spent',
      {
        steps: [
          { ...runTests, usage: { input: 6_000, output: 10 } },
          { text: 'There is more to do.', usage: { input: 100, output: 10 } },
          { when: { lastMessage: 'this is its last turn' }, text: 'Half of it is done.' },
        ],
        output: /Half of it is done\.\n\nGoal usage limited: ship/s,
        requests: 3,
      },
    ],
  ];

  test.for(endings)('a run ends when %s', async ([, { steps, output, requests }]) => {
    home.write(join(home.tarnHome, 'settings.json'), { model: { goalTokenBudget: 5_000 } });
    const usage = { input: 100, output: 10 };
    // A step's own usage wins over the default because it is spread later. At 110 tokens a
    // request, even nine requests come to 990, so only the case with 6,000 input tokens reaches
    // the budget.
    model.addSteps(...steps.map(step => ({ usage, ...step })));
    const { code, stdout } = await runGoal('ship');
    expect(stdout).toMatch(output);
    // None of these endings is a met goal, so each must fail the run, even where the model or the
    // judge has answered properly.
    expect(code).toBe(1);
    expect(model.requests).toHaveLength(requests);
  });

  test('a value that was asked for ends the run, and pauses the goal', async () => {
    model.addSteps(call('structured_output', { count: 3 }));
    const schema = { type: 'object', properties: { count: { type: 'integer' } } };
    const run = await runGoal('count the gulls', ['--json-schema', JSON.stringify(schema)]);
    expect(run).toMatchObject({ code: 0, stdout: '{"count":3}\n' });
    // The run succeeds because the value was delivered, but nobody has checked the goal, so it is
    // left paused and not complete.
    expect(readGoalRows().at(-1)?.snapshot.goal?.status).toBe('paused');
  });

  test('a goal that can not be saved is refused, and the run fails', async () => {
    // /dev/null is no directory, so nothing can be created below it, whatever rights the user has.
    const env = { ...model.env, TARN_HOME: '/dev/null/nowhere' };
    const { code, stdout, stderr } = await runTarn(['-p', '/goal ship'], { home, env });
    expect(`${stdout}${stderr}`).toContain('Goals cannot be saved in this session.');
    expect(code).toBe(1);
  });

  test('a goal survives the death of the program while it is being checked', async () => {
    model.addSteps(
      runTests,
      claim('complete'),
      { text: 'Done.' },
      {
        when: JUDGE,
        hold: 'judge',
        text: '',
      },
    );
    const terminal = await open();
    await terminal.type('/goal the wall stands\r');
    // The fourth request is the check, after command, claim and text. It is held and never
    // released, so the goal is surely unjudged when the program dies.
    await model.waitForRequest(4);
    // SIGKILL can not be caught, so the program gets no chance to save anything on its way out.
    // What the resumed session knows was written before.
    await terminal.kill('SIGKILL');
    model.addSteps(claim('complete'), { text: 'Done again.' }, judge('accept', 'It stands.'));
    const next = await open(['--resume', readSessionId()]);
    await next.waitForText('Goal complete: the wall stands');
    const readGoals = () => readGoalRows().flatMap(({ snapshot }) => snapshot.goal ?? []);
    // The count goes on from the first process: one turn before the kill and one after it. Polling
    // allows for a row that is written later than the screen changes.
    await expect.poll(() => readGoals().at(-1)).toMatchObject({ status: 'complete', turnCount: 2 });
    // A single id across all rows shows that the goal was taken up again and not set anew.
    expect(new Set(readGoals().map(({ goalId }) => goalId)).size).toBe(1);
    await next.close();
  });

  test('a program that sends its prompts itself can set a goal, too', async () => {
    model.addSteps(runTests, { text: 'A step.' }, claim('complete'), { text: 'Done.' });
    model.addSteps(judge('accept', 'It stands.'));
    const tarn = new StreamDriver(home, ['-y'], model.env);
    tarn.prompt('/goal the wall stands');
    const results = [];
    // One prompt brings three results: the notice that the goal is active, then one for each of
    // the two turns that follow by themselves.
    for (let turn = 0; turn < 3; turn++) {
      const { result } = await tarn.next(({ type }) => type === 'result');
      results.push(result);
    }
    expect(results).toEqual(['Goal active: the wall stands', 'A step.', 'Done.']);
    // The verdict comes after the last turn's result, so it is waited for before the input is
    // closed.
    await vi.waitFor(() => expect(readGoalRows().at(-1)?.cause).toBe('verifier_accept'));
    tarn.child.stdin.end();
    expect((await tarn.ended).code).toBe(0);
  });

  test('what agents spend for a goal counts for its budget', async () => {
    home.write(join(home.tarnHome, 'settings.json'), { model: { goalTokenBudget: 5_000 } });
    const usage = { input: 100, output: 10 };
    const task = { description: 'look', prompt: 'look around' };
    // The main conversation's three requests spend only 330 tokens. The agent's 6,010 bring the
    // sum to 6,340, so the limit is reached only if they are counted.
    model.addSteps(
      {
        when: { system: 'You work on one task for another agent' },
        text: 'Seen.',
        usage: { input: 6_000, output: 10 },
      },
      { ...call('agent', task), usage },
      { text: 'There is more to do.', usage },
      { when: { lastMessage: 'this is its last turn' }, text: 'Half of it is done.', usage },
    );
    const { code, stdout } = await runGoal('ship');
    expect(stdout).toMatch(
      /Half of it is done\.\n\nGoal usage limited: ship\nUsage: 2 turns · 6,\d+/,
    );
    expect([code, model.requests.length]).toEqual([1, 4]);
  });

  test('a resumed session shows its goal where it was set, and offers what it needs', async () => {
    // The answer streams its text and then hangs, which leaves the turn running until Escape
    // breaks it off.
    model.addSteps({ pieces: [{ text: 'Working on it' }, { hold: 'first' }] });
    const terminal = await open();
    await terminal.type('/goal the wall stands\r');
    await terminal.waitForText('Working on it');
    const tools = model.requests[0]?.body.tools?.map(tool => tool.function?.name);
    expect(tools).toEqual(expect.arrayContaining(['get_goal', 'update_goal']));
    await terminal.type('\x1b');
    await terminal.waitForText('Goal paused: the wall stands');
    await terminal.type('/quit\r');
    await terminal.exit();
    const next = await open(['--resume', readSessionId()]);
    await next.waitForText('Goal paused: the wall stands');
    await next.waitForText('! paused');
    // The whole list is compared, so a notice that is shown twice or moved to the end of the
    // restored conversation fails the test.
    const rows = next.screen().lines.filter(line => /goal|Working/i.test(line));
    expect(rows.map(row => row.trim())).toEqual([
      '> /goal the wall stands',
      '◎ Goal set: the wall stands',
      '✦ Working on it',
      '◎ Goal paused: the wall stands',
    ]);
    await next.close();
  });

  test('a command that outlives its turn does not spoil the proof', async () => {
    // The command sleeps past the end of the first turn, so a later turn and the check take place
    // with a background command begun earlier in the history.
    const shell = {
      command: 'echo begun; sleep 2; echo fine',
      description: 'Tests',
      is_background: true,
    };
    model.addSteps(
      call('run_shell_command', shell),
      { text: 'They run.' },
      runTests,
      { text: 'A step.' },
      claim('complete'),
      { text: 'Done.' },
      judge('accept', 'It is shown.'),
    );
    expect((await runGoal('ship')).code).toBe(0);
    const checked = model.requests.findLast(({ system }) => system.includes(JUDGE.system));
    expect(checked?.lastMessage).toContain('tests.log');
  });
});

describe('in one interface', () => {
  const tarn = shareTarn(['-y'], { columns: 110 });

  test('Escape pauses the goal until the user resumes it', async () => {
    model.addSteps({ pieces: [{ text: 'Working on it' }, { hold: 'first' }] });
    const terminal = tarn();
    await terminal.type('/goal the wall stands\r');
    await terminal.waitForText('Working on it');
    await terminal.type('\x1b');
    await terminal.waitForText('Goal paused: the wall stands');
    model.addSteps({ text: 'It is of stone.' });
    await terminal.type('what is it made of?\r');
    await terminal.waitForText('It is of stone.');
    // That no request comes can not be waited for, only given time. The two are the interrupted
    // turn and the user's question; a third would mean that the goal had gone on while paused.
    await new Promise(resolve => setTimeout(resolve, 2_000));
    expect(model.requests).toHaveLength(2);
    model.addSteps(runTests, claim('complete'), { text: 'Done.' }, judge('accept', 'It stands.'));
    await terminal.type('/goal resume\r');
    await terminal.waitForText('Goal complete: the wall stands');
  });

  test('a goal that is being checked lets the user go first, and rests at his word', async () => {
    const checked: ModelStep = { when: JUDGE, hold: 'judge', text: '' };
    model.addSteps(runTests, claim('complete'), { text: 'Done.' }, checked);
    const terminal = tarn();
    await terminal.type('/goal the wall stands\r');
    await model.waitForRequest(4);
    // The question takes request 5, the goal's new turn 6 and 7, and the second check 8. Both
    // checks are held and never answered, so Escape meets a check that is still under way.
    model.addSteps({ text: 'Of stone.' }, claim('complete'), { text: 'Done again.' }, checked);
    await terminal.type('what is it made of?\r');
    await terminal.waitForText('Of stone.');
    await terminal.waitForText('Done again.');
    await model.waitForRequest(8);
    await terminal.type('\x1b');
    await terminal.waitForText('Goal paused: the wall stands');
  });

  test('what the user types comes before the next turn of the goal', async () => {
    // The first answer is held so that the user's line is typed while the turn still runs. It must
    // be released only after the typing.
    model.addSteps({ ...runTests, hold: 'first' }, { text: 'A step is done.' });
    const terminal = tarn();
    await terminal.type('/goal the wall stands\r');
    await model.waitForRequest(1);
    model.addSteps(
      { when: { lastMessage: 'use stone' }, text: 'Stone it is.' },
      claim('complete'),
      { text: 'Done.' },
      judge('accept', 'It stands.'),
    );
    await terminal.type('use stone\r');
    model.release('first');
    await terminal.waitForText('Goal complete: the wall stands');
    const asked = model.requests.findIndex(({ lastMessage }) => lastMessage.includes('use stone'));
    // Index 1 is the request right after the command, so the words join the running turn and do
    // not wait for the goal to end.
    expect(asked).toBe(1);
  });

  test('a goal does not work on in a session that was left', async () => {
    model.addSteps(runTests, { text: 'A step.' }, { hold: 'next', text: 'Late.' });
    const terminal = tarn();
    await terminal.type('/goal the wall stands\r');
    // The third request belongs to the goal's second turn and is held. /clear therefore arrives in
    // the middle of work and has to wait until the answer is released.
    await model.waitForRequest(3);
    await terminal.type('/clear\r');
    await terminal.waitForText('Waiting.');
    model.release('next');
    await terminal.waitForText('Leave this session?');
    await terminal.type('1');
    await terminal.waitForText('A new session has begun.');
    await new Promise(resolve => setTimeout(resolve, 1_500));
    // Still three after the pause: the goal that was left behind has started no turn in the new
    // session.
    expect(model.requests).toHaveLength(3);
    await terminal.type('/goal\r');
    await terminal.waitForText('No Goal is set.');
  });

  test('a rewind to before the goal takes it away, and nothing works on for it', async () => {
    model.addSteps({ text: 'Hi.' }, { pieces: [{ text: 'Working on it' }, { hold: 'first' }] });
    const terminal = tarn();
    await terminal.type('hello\r');
    await terminal.waitForText('Hi.');
    await terminal.waitForText('% of the context');
    await terminal.type('/goal the wall stands\r');
    await terminal.waitForText('Working on it');
    await terminal.type('\x1b');
    await terminal.waitForText('! paused');
    await terminal.type('/rewind\r');
    await terminal.waitForText('#1 hello');
    await terminal.type('\r');
    await terminal.waitForText('Restore conversation');
    await terminal.type('\r');
    // Waits until the dialog and the paused mark are gone, so that the next keys reach the prompt
    // and not the dialog.
    await terminal.waitUntil(({ lines }) => !lines.some(line => /Rewind|paused|% of/.test(line)));
    // The leading \x15 is Ctrl+U, which clears the input line, so that text left there does not
    // end up in front of the command.
    await terminal.type('\x15/goal resume\r');
    await terminal.waitForText('No Goal is set.');
    expect(model.requests).toHaveLength(2);
  });

  test('the next turn for the goal comes when the agents that it waits for are done', async () => {
    const agent = { description: 'Survey', prompt: 'measure the wall', run_in_background: true };
    model.addSteps(
      { when: { lastMessage: 'measure the wall' }, hold: 'agent', text: 'Nine metres.' },
      call('agent', agent),
      { text: 'I wait for the survey.' },
      { text: 'Now I know it.' },
      { times: 'always', text: 'On it.' },
    );
    const terminal = tarn();
    await terminal.type('/goal the wall stands\r');
    await terminal.waitForText('I wait for the survey.');
    await new Promise(resolve => setTimeout(resolve, 1_500));
    // Counted after the pause and before the release, so a goal turn that started too early would
    // fall before the slice. What follows must be the agent's report first and the goal's next
    // turn second.
    const { length } = model.requests;
    model.release('agent');
    await terminal.waitForText('On it.');
    const [told, next] = model.requests.slice(length);
    expect(told?.lastMessage).toContain('Nine metres.');
    expect(next?.lastMessage).toContain('working toward a Goal');
  });
});
