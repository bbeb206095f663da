/*
 * Writes transcripts of made-up sessions into a temporary home, runs /insight over them in a
 * terminal or with -p, and checks the page it produces. The expected figures follow from the
 * constants in each transcript, multiplied by the number of prompts. The model server answers by
 * what a request contains, because sessions may be judged in any order, and its count of requests
 * shows what was judged anew.
 */
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { Window } from 'happy-dom';
import { expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';

useModelAndHome({ signedIn: true, git: false });

/**
 * The judgement the model returns for a session. Its summary holds a closing script tag, which
 * would cut off the script of the page if it were written there unescaped.
 */
const FACET = {
  goal_categories: { fix: 2 },
  outcome: 'Done',
  user_satisfaction_counts: { pleased: 1, annoyed: 0 },
  friction_counts: {},
  primary_success: 'fault_found',
  summary: 'Ends </script> here',
};

interface SessionOptions {
  /** Members of each record. */
  members?: object;
  /** Stands behind the last record. */
  ending?: string;
  /**
   * Such a session counts in the figures, but is not given to a model to judge.
   */
  isOneOff?: boolean;
}

/** A transcript with a prompt at noon of each of the given days ago, each with a request and an edit. */
function writeSession(
  number: number,
  daysAgo: number[],
  { members, ending = '', isOneOff = false }: SessionOptions = {},
): void {
  // Padding keeps the form of a UUID: 7 ends in 000000000007.
  const sessionId = `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
  // Odd and even numbers go to two projects, so a report has to gather from both.
  const project = `project-${number % 2}`;
  // The text ends with the number of the session, by which a step of the server can pick out its
  // request.
  const say = (role: string, type: string) => ({
    type,
    message: { role, parts: [{ text: `${type} says </script> in ${number}` }] },
  });
  const note = (subtype: string, systemPayload: object) => ({
    type: 'system',
    subtype,
    systemPayload,
  });
  const measure = (name: string, figures: object) =>
    note('ui_telemetry', { uiEvent: { 'event.name': `tarn-code.${name}`, ...figures } });
  const records = daysAgo.flatMap(ago => {
    // Counts back in calendar days of local time. Noon keeps a prompt clear of midnight, where a
    // shifted clock could move it to another day.
    const time = new Date();
    time.setDate(time.getDate() - ago);
    time.setHours(12, 0, 0, 0);
    return [
      say('user', 'user'),
      measure('api_response', { ...REQUEST, duration_ms: 5 }),
      measure('tool_call', EDIT),
      say('model', 'assistant'),
    ].map(record => ({ ...record, timestamp: time.toISOString() }));
  });
  if (isOneOff) {
    // Takes the time of the first record, so that the mark adds no active day.
    const { timestamp = '' } = records[0] ?? {};
    records.push({ ...note('session_source', { sourceType: 'one_off' }), timestamp });
  }
  // Links the records into a chain: the first has no parent, and record 2 of session 5 names
  // "5-1". Members come last and win over what a record says itself.
  const lines = records.map((record, index) => ({
    uuid: `${number}-${index}`,
    parentUuid: index > 0 ? `${number}-${index - 1}` : null,
    sessionId,
    cwd: `/home/user/${project}`,
    version: '1',
    ...record,
    ...members,
  }));
  // Every record ends with a line break, so an ending begins a line of its own, like a write that
  // was cut short.
  const text = lines.map(line => `${JSON.stringify(line)}\n`).join('');
  home.write(
    join(home.tarnHome, 'projects', project, 'chats', `${sessionId}.jsonl`),
    text + ending,
  );
}

/**
 * The usage of one request. Thirty of them make the 3,300 tokens of the report.
 */
const REQUEST = {
  model: 'm1',
  prompt_id: 'p1',
  input_token_count: 100,
  output_token_count: 10,
  cached_content_token_count: 0,
  thoughts_token_count: 0,
  total_token_count: 110,
};
/**
 * The edit after each prompt: 3 lines added and 1 removed, so 90 and 30 over thirty prompts.
 */
const EDIT = {
  function_name: 'edit',
  status: 'success',
  success: true,
  duration_ms: 5,
  metadata: { model_added_lines: 3, model_removed_lines: 1 },
};

test('a report of 30 sessions, of which only new ones are judged the next time', async () => {
  // Sessions 1 to 10, today and the nine days before: the current streak of 10.
  for (let day = 0; day < 10; day++) writeSession(1 + day, [day]);
  // Sessions 11 to 27, on 17 days in a row that ended 20 days ago: the longest streak.
  for (let day = 20; day < 37; day++) writeSession(day - 9, [day]);
  writeSession(28, [50, 51], { ending: '{"uuid":"torn","type":"us' });
  writeSession(29, [60], { isOneOff: true });
  // It holds nothing of its own yet.
  writeSession(30, [70], { members: { forkedFrom: { sessionId: 'x', messageUuid: 'y' } } });
  // Enough judgements for sessions 1 to 28. The one-off session and the forked one must not ask
  // for any.
  server.addSteps(
    { when: { body: '<session>' }, times: 28, text: JSON.stringify(FACET) },
    { when: { body: '<findings>' }, times: 'always', text: 'You fix <b>faults</b>.' },
  );

  const terminal = startTarn([], { home, env: server.env, columns: 100, rows: 40 });
  await terminal.waitForText('Type a prompt');
  await terminal.type('/insight\n');
  await terminal.waitForText('in 32 requests');
  await terminal.waitForText('The report is ready');
  // 28 judgements and 4 findings.
  expect(server.requests).toHaveLength(32);
  await terminal.close();

  const path = join(home.tarnHome, 'insights', 'report.html');
  // Only the owner may read a report about their sessions. The mask drops the bits for the type of
  // file.
  expect(statSync(path).mode & 0o777).toBe(0o600);
  const page = await openWithoutNetwork(readFileSync(path, 'utf8'));
  const read = (selector: string) =>
    [...page.document.querySelectorAll(selector)].map(({ textContent }) => textContent.trim());
  // Prompts are 10 + 17 + 2 + 1: the session with the torn line counts both of its days and the
  // one-off counts too, while the fork adds nothing. That leaves 29 sessions of 30.
  expect(read('.figures > div')).toEqual([
    '29 Sessions',
    '30 Prompts',
    '30 Active days',
    '10 Current streak in days',
    '17 Longest streak in days',
    '3,300 Tokens',
    '90 Lines added',
    '30 Lines removed',
  ]);
  // The tags are part of the visible text. Had they been taken as markup, textContent would lack
  // them.
  expect(read('.findings .text')).toEqual(Array(4).fill('You fix <b>faults</b>.'));
  // Each of the 28 judgements names "fix" twice, which makes 56. Edits come from the records, so
  // the one-off session is among the 30.
  expect(read('.bar')).toEqual(expect.arrayContaining(['fix 56', 'done 28', 'edit 30']));
  expect(read('main > p').at(-1)).toBe('28 sessions were judged by a model.');
  await page.happyDOM.close();

  const again = await runTarn(['-p', '/insight'], { home });
  expect(again.stdout).toContain(path);
  // Four more than before: the findings are written anew, while the 28 judgements are taken from
  // the last time.
  expect(server.requests).toHaveLength(36);
  // What was used for the report before makes no session.
  expect(readFileSync(path, 'utf8')).toContain('{"sessions":29,');
});

test('without a session there is no report, and one that nobody can judge has figures', async () => {
  const ask = () => runTarn(['-p', '/insight'], { home });
  expect(await ask()).toMatchObject({
    code: 0,
    stdout: 'There are no sessions to report on yet.\n',
  });
  // A one-off session is enough for a report, yet leaves nothing to ask a model, so no request is
  // made.
  writeSession(1, [0], { isOneOff: true });
  expect((await ask()).stdout).toContain('The report is ready.');
  expect(server.requests).toEqual([]);
});

test('without a model there are figures, and the reason why there is no more', async () => {
  for (let day = 0; day < 210; day++) writeSession(1 + day, [day]);
  server.addSteps({ status: 401, error: { message: 'This key is old.' }, times: 'always' });
  const run = await runTarn(['-p', '/insight'], { home });
  // 204 are announced for 210 sessions: 200 judgements and 4 findings.
  expect(run).toMatchObject({ code: 0, stderr: expect.stringContaining('in 204 requests.') });
  expect(run.stdout).toMatch(/^The report is ready\./);
  // The key is refused for good, so the run has to give up early instead of sending what it
  // announced.
  expect(server.requests.length).toBeLessThan(10);
  const path = join(home.tarnHome, 'insights', 'report.html');
  const { document, happyDOM } = await openWithoutNetwork(readFileSync(path, 'utf8'));
  expect(document.querySelector('.figures')?.textContent).toContain('210 Sessions');
  expect(document.querySelector('main > p:last-child')?.textContent).toMatch(
    /^No session could be judged: .*This key is old\./,
  );
  await happyDOM.close();
});

test('Escape stops, and what was found by then is kept', async () => {
  writeSession(1, [2, 1]);
  writeSession(2, [4, 3]);
  // Matched by the end of the text in each transcript. The second answer is held, so the command
  // stops with one session judged and one open.
  server.addSteps(
    { when: { body: 'in 1' }, text: JSON.stringify(FACET) },
    { when: { body: 'in 2' }, text: JSON.stringify(FACET), hold: 'second' },
  );
  const terminal = startTarn([], { home, env: server.env, columns: 100, rows: 40 });
  await terminal.waitForText('Type a prompt');
  await terminal.type('/insight\n');
  const facets = join(home.tarnHome, 'insights', 'facets');
  // Gives false until the folder exists, so the poll goes on instead of failing in readdirSync.
  await expect.poll(() => existsSync(facets) && readdirSync(facets).length).toBe(1);
  // One of two sessions is done.
  await terminal.waitForText('50%');
  await terminal.type('\x1b');
  await terminal.waitForText('Command cancelled.');
  expect(readdirSync(facets)).toHaveLength(1);
  await terminal.close();
});

/** The libraries of the page don't come. All the rest is there as in a browser. */
async function openWithoutNetwork(html: string): Promise<Window> {
  const settings = {
    enableJavaScriptEvaluation: true,
    suppressInsecureJavaScriptEnvironmentWarning: true,
    disableJavaScriptFileLoading: true,
  };
  const page = new Window({ settings });
  page.document.write(html);
  // The scripts of the page fill it in, so it can be read only after they have run. The caller
  // closes the window.
  await page.happyDOM.waitUntilComplete();
  return page;
}
