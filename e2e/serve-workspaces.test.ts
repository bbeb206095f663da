/** One daemon for several projects: trust that changes, projects that come and go. */

import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { toolServerProgram } from '@tarn-code/testkit/mcp/toolServerProgram';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { expect, test } from 'vitest';
import { startDaemon, type TestDaemon } from './support/daemon.ts';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome({ trusted: false, git: false });

const words = (text: string) => ({ prompt: [{ type: 'text', text }] });

/**
 * Gives the path of the session and not its bare id, so callers append "/prompt" or "/load".
 * Status and body are compared together, so a failure shows the body as well.
 */
async function openSession(daemon: TestDaemon, cwd = home.project): Promise<string> {
  const { status, body } = await daemon.call('POST', '/session', { cwd, sessionScope: 'thread' });
  expect([status, body]).toMatchObject([200, {}]);
  return `/session/${body.sessionId}`;
}

test('the daemon tells how it is, and keeps to its limits', async () => {
  // Trust in the parent folder counts for both projects inside it, as the status below expects.
  writeTrust({ [dirname(home.project)]: 'TRUST' });
  const second = join(dirname(home.project), 'second');
  mkdirSync(second);
  const workspaces = ['--workspace', home.project, '--workspace', second];
  const daemon = await startDaemon([...workspaces, '--max-total-sessions', '3']);
  const { body: cold } = await daemon.call('GET', '/daemon/status?detail=full');
  // Asking for the full status must not start anything: no session is live and no agent runs in
  // either project.
  expect(cold).toMatchObject({
    v: 1,
    status: 'ok',
    process: { pid: daemon.child.pid },
    memory: { pressure: { level: expect.any(String) }, limits: { enforced: false } },
    sessions: { live: 0, starting: 0, limit: 3 },
    workspaces: [home.project, second].map(workspaceCwd => ({
      workspaceCwd,
      state: 'active',
      trusted: true,
      agentLive: false,
      sections: { skills: { status: 'ok' }, mcp: { data: { acpChannelLive: false } } },
    })),
  });

  // Ten sessions are asked for at once, five in each project, so the limit of 3 has to hold across
  // projects and under concurrency.
  const open = (cwd: string) => daemon.call('POST', '/session', { cwd, sessionScope: 'thread' });
  const answers = await Promise.all(
    Array.from({ length: 10 }, (_, index) => open(index % 2 ? second : home.project)),
  );
  // Which three requests win isn't fixed, so the answers are sorted. A success has no code and
  // becomes "200 " with a trailing space.
  const codes = answers.map(({ status, body }) => `${status} ${body.code ?? ''}`).sort();
  expect(codes).toEqual([...Array(3).fill('200 '), ...Array(7).fill('429 total_session_limit')]);
  const opened = answers.find(({ status }) => status === 200)?.body.sessionId;
  await daemon.call('DELETE', `/session/${opened}`);
  // The deleted session frees one place: the first request takes it and the second, sent after the
  // first was answered, finds the daemon full again.
  expect([(await open(second)).status, (await open(second)).status]).toEqual([200, 429]);

  const log = readFileSync(join(home.tarnHome, 'debug/daemon/latest'), 'utf8');
  expect(log).toContain('daemon started');
  expect(log).toMatch(/workspaceCwd=\S+ agentPid=\d+ agent started/);
  const live = JSON.parse(readFileSync(join(home.tarnHome, 'daemon/live.json'), 'utf8'));
  expect(live).toMatchObject({ url: daemon.url, pid: daemon.child.pid });

  const strict = await startDaemon(['--rate-limit', '--rate-limit-prompt', '5']);
  const send = (clientId: string) =>
    strict.call('POST', '/session/none/prompt', words('Hi'), { 'X-Tarn-Client-Id': clientId });
  // Five prompts pass and 50 - 5 = 45 are refused. The session "none" doesn't exist, but the limit
  // must count such requests too.
  const flood = await Promise.all(Array.from({ length: 50 }, () => send('wild')));
  expect(flood.filter(({ status }) => status === 429)).toHaveLength(45);
  expect(flood.at(-1)?.headers.get('Retry-After')).toMatch(/^\d+$/);
  // Another client has its own allowance. 404 shows that its request got past the limit and failed
  // only for want of the session.
  expect((await send('calm')).status).toBe(404);
  // The 45 refusals leave a single line in the output, so a flood doesn't fill it.
  expect(strict.lines.filter(line => line.includes('rate limit hit'))).toHaveLength(1);
});

test('a daemon outlives the update of its program, with the sessions that run', async () => {
  const folder = join(dirname(home.project), 'package');
  // The daemon runs from a copy of the program, so the update can be played on files that no other
  // test uses.
  const [index, files] = [join(folder, 'index.js'), join(folder, 'dist')];
  cpSync(dirname(tarnProgram), folder, {
    recursive: true,
    filter: path => !path.endsWith('compiled'),
  });
  const daemon = await startDaemon([], {}, index);
  const session = await openSession(daemon);
  // The model holds back its answer until `release('update')`, which keeps a turn running while
  // the files change.
  server.addSteps({ text: 'Still here.', hold: 'update' });
  // Not awaited, since the answer can't come before the release further down.
  const prompted = say(daemon, session, 'Go on');
  await server.waitForRequest(1);

  const { version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
  // In latin1 each byte is one character, so the file survives reading and writing whatever its
  // encoding. The version gets a 9 in front: 1.2.3 would become 91.2.3.
  const text = readFileSync(join(files, 'cli.js'), 'latin1');
  writeFileSync(join(files, 'cli.js'), text.replaceAll(version, `9${version}`), 'latin1');
  rmSync(join(files, 'compiled'), { recursive: true, force: true });
  const second = join(dirname(home.project), 'second');
  mkdirSync(second);
  await daemon.call('POST', '/workspaces', { cwd: second });
  // The second project has no session yet. A new one must be refused with a clear message, while
  // the turn already running in the first project may finish.
  const refused = await daemon.call('POST', '/session', { cwd: second });
  const updated = { code: 'program_updated', error: 'tarn was updated. Restart the daemon.' };
  expect(refused).toMatchObject({ status: 503, body: updated });
  server.release('update');
  await prompted;
  expect((await daemon.call('GET', '/daemon/status')).body.issues).toMatchObject([
    { code: 'program_updated' },
  ]);
});

/** Says something, and waits for the end of the answer. */
async function say(daemon: TestDaemon, session: string, text: string): Promise<void> {
  // The poll compares the prompt's id as well as the state, so the completed turn of an earlier
  // prompt isn't taken for this one.
  const { promptId } = (await daemon.call('POST', `${session}/prompt`, words(text))).body;
  const turn = async () => (await daemon.call('GET', `${session}/turns/current`)).body;
  await expect.poll(turn, { timeout: 20_000 }).toMatchObject({ promptId, state: 'completed' });
}

/**
 * Replaces the whole file. A string lets a test write content that isn't valid JSON.
 */
function writeTrust(content: string | object): void {
  home.write(join(home.tarnHome, 'trusted-folders.json'), content);
}

test('trust that is given, broken or withdrawn counts at once, and costs no session', async () => {
  // The project asks for a tool server, run by the same Node.js as the test. Its tool may be
  // offered only once the folder is trusted and the server approved.
  const post = { command: process.execPath, args: [toolServerProgram, '{}'] };
  home.write('.tarn/settings.json', { mcpServers: { post } });
  const daemon = await startDaemon();
  const session = await openSession(daemon);
  expect(daemon.lines.join('\n')).toContain('is not trusted');
  // Looks at the latest request to the model, so its answer changes as the session goes on.
  const offersTool = () => server.requests.at(-1)?.bodyText.includes('mcp__post');

  const search = call('tool_search', { query: 'post' });
  // The steps are used in order. The first two prompts take two each, a search and an answer, so
  // the held "Never" is the fifth request, which the test waits for below.
  server.addSteps(search, { text: 'Hi.' }, search, DONE, { text: 'Never', hold: 'never' });
  await say(daemon, session, 'Hi');
  expect(offersTool()).toBe(false);

  // Gives the whole record of the first project and not a boolean, so that the state can be
  // checked along with the trust.
  const isTrusted = async () => (await daemon.call('GET', '/workspaces')).body.workspaces[0];
  writeTrust({ [home.project]: 'TRUST' });
  await expect.poll(isTrusted, { timeout: 5_000 }).toMatchObject({ trusted: true });
  // Trust alone doesn't start the server: it is approved from a separate run of the program, which
  // shares the home folder with the daemon.
  await runTarn(['mcp', 'approve', 'post'], { home });
  expect((await daemon.call('POST', `${session}/load`, {})).status).toBe(200);
  await daemon.call('POST', '/workspace/runtime/ensure', {});
  await say(daemon, session, 'Still there?');
  expect(offersTool()).toBe(true);
  // The first answer, with its full stop, differs from the prompt "Hi". Finding it here shows that
  // the session kept its history through the change of trust.
  expect(server.requests.at(-1)?.bodyText).toContain('Hi.');

  // A file cut off in the middle must be reported, and the trust read before it stays in force.
  writeTrust('{ "half');
  await expect.poll(() => daemon.lines.join('\n')).toContain("can't be read");
  expect(await isTrusted()).toMatchObject({ trusted: true, state: 'active' });

  // A turn is under way when trust is withdrawn, and the session must still load afterwards.
  await daemon.call('POST', `${session}/prompt`, words('Wait'));
  await server.waitForRequest(5);
  writeTrust({ [home.project]: 'DO_NOT_TRUST' });
  const distrusted = { trusted: false, state: 'active' };
  await expect.poll(isTrusted, { timeout: 10_000 }).toMatchObject(distrusted);
  expect((await daemon.call('POST', `${session}/load`, {})).status).toBe(200);
});

test('projects come and go while the others work, and are back after a restart', async () => {
  const root = dirname(home.project);
  const second = join(root, 'second');
  // Prepares the awkward cases: a folder inside the project, a link to the project and a plain
  // file.
  mkdirSync(join(second, 'inner'), { recursive: true });
  symlinkSync(second, join(root, 'link'));
  home.write(join(root, 'file'), '');
  const daemon = await startDaemon();
  const add = (cwd: unknown, more = {}) => daemon.call('POST', '/workspaces', { cwd, ...more });

  const named = { persist: true, displayName: ' Second ' };
  // All requests go out together, so the later ones meet a registration of `second` that isn't
  // finished.
  const answers = await Promise.all([
    add(second, named),
    ...[second, join(root, 'link'), join(second, 'inner'), root, '/', 'second', 7].map(each =>
      add(each),
    ),
    add(join(root, 'file')),
    add(home.project),
  ]);
  // The answers keep the order of the requests. The same folder and the link to it meet the
  // running registration; "inner", the parent and "/" lie within or around a project; the relative
  // path, the number and the file aren't usable folders. The display name comes back trimmed.
  expect(answers.map(({ status, body }) => `${status} ${body.code ?? body.displayName}`)).toEqual([
    '201 Second',
    '409 registration_in_progress',
    '409 registration_in_progress',
    ...Array(3).fill('409 workspace_nested'),
    ...Array(3).fill('400 workspace_invalid'),
    '409 workspace_registered',
  ]);
  const { workspaceId } = answers[0]?.body ?? {};

  // A prompt that runs comes to its end before its workspace goes.
  const [here, there] = [await openSession(daemon), await openSession(daemon, second)];
  server.addSteps({ text: 'Done there.', hold: 'there' });
  await daemon.call('POST', `${there}/prompt`, words('Take your time'));
  await server.waitForRequest(1);
  // Not awaited: without `force` the removal is answered only after the running prompt has ended.
  // Until then the project takes no new prompts, which the poll checks before the answer is
  // released.
  const removed = daemon.call('DELETE', `/workspaces/${workspaceId}`, {});
  const refused = () => daemon.call('POST', `${there}/prompt`, words('More'));
  await expect
    .poll(async () => (await refused()).body, { timeout: 5_000 })
    .toMatchObject({ code: 'workspace_draining' });
  server.release('there');
  expect(await removed).toMatchObject({ status: 200, body: { removed: true } });
  server.addSteps({ text: 'Done here.' });
  await say(daemon, here, 'Go on');

  // The same folder gets its former id back, so `path` below stays good for the rest of the test,
  // even across restarts.
  const again = await add(second, named);
  expect(again.body).toMatchObject({ workspaceId, persisted: true });
  const path = `/workspaces/${workspaceId}`;
  expect((await daemon.call('PATCH', path, { displayName: 'Two' })).body.displayName).toBe('Two');
  const busy = await openSession(daemon, second);
  server.addSteps({ text: 'Never', hold: 'never' });
  await daemon.call('POST', `${busy}/prompt`, words('Wait'));
  // The third request: one each came from `there` and `here` before. The wait makes sure that a
  // turn is hanging when the daemon is told to end.
  await server.waitForRequest(3);

  daemon.child.kill();
  // The hanging turn must not keep the daemon alive, and the next one starts only after this one
  // is gone.
  await daemon.exited;
  const list = async (each: TestDaemon) =>
    (await each.call('GET', '/workspaces')).body.workspaces.map(({ cwd, displayName }: Frame) => [
      cwd,
      displayName,
    ]);
  const restarted = await startDaemon();
  // The later name "Two" has to survive, not the one given at registration.
  expect(await list(restarted)).toEqual([
    [home.project, undefined],
    [second, 'Two'],
  ]);
  restarted.child.kill();
  await restarted.exited;

  // A renamed folder stands for one that is missing at the start. The daemon must start all the
  // same, say so once and keep the registration as inactive.
  renameSync(second, `${second}-unplugged`);
  const without = await startDaemon();
  expect(await list(without)).toEqual([[home.project, undefined]]);
  expect(without.lines.filter(line => line.includes(`${second} is not served`))).toHaveLength(1);
  const { body: stored } = await without.call('GET', '/workspace-registrations');
  expect(stored.entries).toMatchObject([{ id: workspaceId, cwd: second, active: false }]);
  // A registration can be removed by its id even though its project isn't being served.
  expect((await without.call('DELETE', path, {})).status).toBe(200);
  // For a scratch project the daemon makes an empty folder itself, and removing the project
  // deletes that folder too.
  const { body: scratch } = await without.call('POST', '/workspaces', { kind: 'scratch' });
  expect(scratch).toMatchObject({ persisted: false, removable: true });
  expect(readdirSync(scratch.cwd)).toEqual([]);
  await without.call('DELETE', `/workspaces/${scratch.workspaceId}`, {});
  expect(existsSync(scratch.cwd)).toBe(false);
  const folder = join(home.tarnHome, 'daemon/workspaces');
  // The stored list is kept in a file named after the first project's id, and the removed project
  // must be gone from it.
  expect(readFileSync(join(folder, `${await primaryId(without)}.json`), 'utf8')).not.toContain(
    'second',
  );
  rmSync(`${second}-unplugged`, { recursive: true });
});

/**
 * Relies on the order of the list, in which the project that the daemon was started for comes
 * first.
 */
async function primaryId(daemon: TestDaemon): Promise<string> {
  return (await daemon.call('GET', '/workspaces')).body.workspaces[0].workspaceId;
}
