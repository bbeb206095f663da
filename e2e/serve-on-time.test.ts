/** Without a user in front of it: the daemon signs in, and has the agent work on time. */
import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DaemonClient } from '@tarn-code/cli/daemonClient/client';
import { hasBrowser } from '@tarn-code/testkit/browser/installBrowser';
import { startBrowser } from '@tarn-code/testkit/browser/startBrowser';
import { startOAuthServer } from '@tarn-code/testkit/oauthServer/startOAuthServer';
import { expect, test } from 'vitest';
import { readEvents, type StreamedEvent, startDaemon, type TestDaemon } from './support/daemon.ts';
import { connectEditor } from './support/daemonEditors.ts';
import { endAfterTest, home, openTarn, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

// Checks sign-in by device code and tasks that run on a schedule, with a fresh daemon in each
// test. For sign-in, a local OAuth server stands beside a daemon without model keys, and
// service.confirm plays the user's approval. For schedules nobody waits for the clock: makeDue
// rewrites the stored tasks so that their last run lies two days back, and the daemon is then
// expected to start them. That tasks file is shared with the running daemon, so the helpers find
// and read it anew on each call.
useModelAndHome({ git: false });

/** Nobody has signed in there yet. */
async function startWithoutKey() {
  const service = await startOAuthServer();
  endAfterTest(service.close);
  const keyless = Object.fromEntries(Object.keys(server.env).map(name => [name, '']));
  // Later entries win, so the service's variables and the base URL replace keyless entries of the
  // same name.
  const env = { ...keyless, ...service.env, TARN_LUMERI_BASE_URL: server.baseUrl };
  return { service, daemon: await startDaemon([], env) };
}

test('one code for all tabs, and the next session works without a restart', async () => {
  const { service, daemon } = await startWithoutKey();
  // Refused before the sign-in; the same call succeeds at the end of the test on the same daemon.
  const refused = await daemon.call('POST', '/session', {});
  expect(refused.body.error).toContain('authenticate first');

  const path = '/workspace/auth/device-flow';
  const begin = (headers = {}) => daemon.call('POST', path, { providerId: 'tarn-oauth' }, headers);
  // Both calls race: the one that creates the flow gets 201, the one that joins it 200. Which is
  // which is open, hence the sorting.
  const [first, second] = await Promise.all([begin(), begin()]);
  expect([first.status, second.status].sort()).toEqual([200, 201]);
  const { deviceFlowId, userCode } = first.body;
  expect(userCode).toBeTruthy();
  expect(second.body).toMatchObject({ deviceFlowId, userCode });
  // Another client id joins the same flow but is not shown the code.
  const { body: stranger } = await begin({ 'X-Tarn-Client-Id': 'somebody' });
  expect(stranger).toMatchObject({ deviceFlowId, attached: true });
  expect(JSON.stringify(stranger)).not.toContain(userCode);

  // An editor joins in, and is answered when the user has confirmed.
  const editor = await connectEditor(daemon, 'socket');
  // Not awaited yet, because the answer comes after the confirmation. Awaiting it here would block
  // the test before service.confirm.
  const authenticated = editor.request('authenticate', { methodId: 'tarn-oauth' });
  service.confirm();
  const readState = async () => (await daemon.call('GET', `${path}/${deviceFlowId}`)).body;
  await expect.poll(readState).toMatchObject({ status: 'authorized' });
  // Once the flow is authorized, its code is no longer handed out.
  expect(await readState()).not.toHaveProperty('userCode');
  await authenticated;
  // Three requests and an editor have led to a single device request at the service.
  expect(service.log.filter(({ kind }) => kind === 'device')).toHaveLength(1);
  expect((await daemon.call('POST', '/session', {})).status).toBe(200);
  expect(daemon.lines.join('\n')).not.toContain(userCode);
});

test.runIf(hasBrowser)(
  'a new user signs in on the page, and then his words are answered',
  async () => {
    const { service, daemon } = await startWithoutKey();
    const browser = await startBrowser();
    endAfterTest(() => browser.close());
    const page = await browser.newPage();
    await page.setViewport({ width: 1280, height: 800 });
    await page.goto(daemon.url);
    await page.waitForSelector('textarea');
    await page.type('textarea', 'Hello');
    await page.keyboard.press('Enter');
    await page.locator('xpath///button[.="Sign in"]').click();
    await page.waitForSelector('.userCode');
    // The page shows the code again after a reload, and the count at the end proves that it
    // rejoined the same flow.
    await page.reload();
    await page.waitForSelector('.userCode');
    service.confirm();
    // What can be chosen is known from then on, and the words still stand in the box.
    await page.waitForSelector('.option.model');
    expect(await page.$('.prompt .notice')).toBeNull();
    server.addSteps({ text: 'Hello yourself.' });
    // Sends the Hello typed before the sign-in; nothing is typed again.
    await page.click('button[type="submit"]');
    const answer = await page.waitForSelector('.answer');
    expect(await answer?.evaluate(each => each.textContent)).toBe('Hello yourself.');
    expect(service.log.filter(({ kind }) => kind === 'device')).toHaveLength(1);
  },
);

/**
 * Searches the whole home folder, so the test does not depend on where the file lies. Before it
 * exists the path ends in missing, and reading that throws, which expect.poll treats as a reason
 * to try again.
 */
const findTasks = () =>
  join(
    home.tarnHome,
    readdirSync(home.tarnHome, { recursive: true, encoding: 'utf8' }).find(name =>
      name.endsWith('scheduled_tasks.json'),
    ) ?? 'missing',
  );
const readTasks = () => JSON.parse(readFileSync(findTasks(), 'utf8'));

/** Once a day, and not while the test runs. */
const hour = (new Date().getHours() + 12) % 24;
/**
 * At 15:20 the hour is (15 + 12) % 24 = 3, which gives 0 3 * * *, more than eleven hours away.
 */
const cron = `0 ${hour} * * *`;

/** As if the last run had been two days ago. */
function makeDue(): void {
  // 48 hours are longer than the daily interval, so a run time certainly lies between then and
  // now.
  const lastFiredAt = Date.now() - 48 * 60 * 60_000;
  // A minute earlier than the last run, as a task cannot have run before it was created.
  const createdAt = lastFiredAt - 60_000;
  // This touches all tasks in the file, so a test with several makes them due together.
  const tasks = readTasks().map((task: object) => ({ ...task, createdAt, lastFiredAt }));
  writeFileSync(findTasks(), JSON.stringify(tasks));
}

const connect = ({ url }: TestDaemon) => new DaemonClient({ baseUrl: url });

test('each run has a session; one that waits for an answer keeps the next one from coming', async () => {
  const daemon = await startDaemon();
  const client = connect(daemon);
  const wish = { cron, prompt: 'Count the boats', sessionMode: 'per_run' } as const;
  // The name contains a character that reverses the direction of text. The session list below
  // shows the name without it.
  const task = await client.createScheduledTask({ ...wish, name: 'Boats \u202etxt' });
  expect(await client.createScheduledTask({ ...wish, cron: `00 ${hour} */1 * *` })).toMatchObject({
    id: task.id,
  });
  // No approval mode is set, so the command waits for a permission that nobody gives. That keeps
  // the run going for the rest of the test.
  server.addSteps(call('run_shell_command', { command: 'touch boats' }));
  makeDue();
  const list = async () => (await client.listScheduledTasks()).tasks;
  await expect.poll(list, { timeout: 20_000 }).toMatchObject([{ isRunning: true }]);
  await expect.poll(() => readTasks()[0].runs).toMatchObject([{ sessionId: expect.any(String) }]);
  const [{ sessionId }] = readTasks()[0].runs;
  const path = `/workspaces/${encodeURIComponent(home.project)}/sessions`;
  expect((await daemon.call('GET', path)).body.sessions).toMatchObject([
    { sessionId, sourceType: 'schedule', displayName: 'Boats txt' },
  ]);

  // Due again while the first run still waits: the turn is recorded as skipped, and the model gets
  // no second request.
  makeDue();
  await expect.poll(() => readTasks()[0].runs.at(-1)).toMatchObject({ kind: 'skipped' });
  expect(server.requests).toHaveLength(1);
  await expect(client.runScheduledTask(task.id)).rejects.toThrow('still at work');

  // Nothing releases this hold, so the run that starts stays busy and the other three starts are
  // rejected.
  server.addSteps({ hold: 'never', text: 'late' });
  // Another prompt makes this a new task and not the one above.
  const other = await client.createScheduledTask({ ...wish, prompt: 'Count the gulls' });
  const runs = await Promise.allSettled(
    Array.from({ length: 4 }, () => client.runScheduledTask(other.id)),
  );
  expect(runs.filter(({ status }) => status === 'fulfilled')).toHaveLength(1);
});

test('a task of a session comes after its end, the death of its agent and that of the daemon', async () => {
  let daemon = await startDaemon();
  // Nobody answers questions in this test, so tools have to run without asking.
  const { body: session } = await daemon.call('POST', '/session', { approvalMode: 'yolo' });
  const { sessionId } = session;
  const prompt = { prompt: [{ type: 'text', text: 'Plan it' }] };
  const wish = { cron, prompt: 'Count the boats', durable: true };
  // The first two steps serve the user's prompt; the third answers every later run of the changed
  // task.
  server.addSteps(call('cron_create', wish), DONE, {
    when: { lastMessage: 'Count the gulls' },
    times: 'always',
    text: 'Nine.',
  });
  server.addSteps({ when: { lastMessage: 'Count the terns' }, text: 'Two.' });
  await daemon.call('POST', `/session/${sessionId}/prompt`, prompt);
  await expect.poll(() => server.requests.length).toBe(2);
  await expect
    .poll(async () => (await connect(daemon).listScheduledTasks()).tasks)
    .toMatchObject([{ sessionId, prompt: 'Count the boats' }]);
  // The agent learns what the user has changed.
  await connect(daemon).changeScheduledTask(readTasks()[0].id, { prompt: 'Count the gulls' });

  const countRuns = () =>
    server.requests.filter(({ lastMessage }) => lastMessage.includes('Count the gulls')).length;
  // The count is the total since the test began. It is checked again after the turn has ended, so
  // a second run of the same due task would show.
  const expectRun = async (count: number) => {
    makeDue();
    await expect.poll(countRuns, { timeout: 25_000 }).toBe(count);
    const events = await readEvents(daemon, sessionId, { 'Last-Event-ID': '0' }, isScheduledEnd);
    expect(events.at(-1)?.data).toMatchObject({ source: 'schedule', taskId: readTasks()[0].id });
    expect(countRuns()).toBe(count);
  };
  // The task outlives its session, and its next run reports under the same session id.
  await daemon.call('DELETE', `/session/${sessionId}`);
  await expectRun(1);
  // Kills the children of the daemon, among them the agent, and leaves the daemon itself running.
  for (const pid of listChildren(daemon.child.pid)) process.kill(pid, 'SIGKILL');
  await expectRun(2);
  // SIGKILL leaves no time to tidy up. The exit is awaited so that two daemons never share the
  // tasks file.
  daemon.child.kill('SIGKILL');
  await daemon.exited;
  // Assigned to the same variable, so expectRun talks to the new daemon.
  daemon = await startDaemon();
  await expectRun(3);

  // What belongs to no session is for terminals, as long as one has the project open.
  const terminal = await openTarn(['-y']);
  // The terminal must have come this far before the task is due, or the daemon could take the task
  // first.
  await expect.poll(() => existsSync(join(dirname(findTasks()), 'scheduler.json'))).toBe(true);
  await connect(daemon).createScheduledTask({ cron, prompt: 'Count the terns' });
  makeDue();
  const hasRun = () => server.requests.some(({ lastMessage }) => lastMessage.includes('terns'));
  // That nothing happens cannot be polled, so the daemon gets a second in which it could have run
  // the task.
  await new Promise(resolve => setTimeout(resolve, 1_000));
  expect(hasRun()).toBe(false);
  await terminal.close();
  // The task is still due, and with the terminal closed the daemon takes it over.
  await expect.poll(hasRun, { timeout: 15_000 }).toBe(true);

  // A comma after the end of the list makes the file invalid JSON.
  const damaged = `${readFileSync(findTasks(), 'utf8')},`;
  writeFileSync(findTasks(), damaged);
  const refused = await daemon.call('POST', '/workspace/scheduled-tasks', wish);
  expect(refused).toMatchObject({ status: 409, body: { code: 'scheduled_tasks_unavailable' } });
  // The refused request must leave the damaged file as it is, since overwriting it would lose the
  // tasks still in it.
  expect(readFileSync(findTasks(), 'utf8')).toBe(damaged);
});

/**
 * Tells the end of a scheduled run from the end of a turn that a user has prompted.
 */
const isScheduledEnd = ({ type, data }: StreamedEvent) =>
  type === 'turn_complete' && data['source'] === 'schedule';

function listChildren(parent = 0): number[] {
  const { stdout } = spawnSync('ps', ['-o', 'pid=', '--ppid', `${parent}`], { encoding: 'utf8' });
  // Number ignores the padding that ps adds; the blank last line gives 0, which becomes an empty
  // list that flatMap drops.
  return stdout.split('\n').flatMap(line => Number(line) || []);
}
