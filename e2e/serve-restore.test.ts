/** Sessions that outlive their daemon, their clients and their windows. */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { basename, dirname, join } from 'node:path';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { expect, test } from 'vitest';
import { openBridge } from './support/bridges.ts';
import { type DaemonAnswer, readEvents, startDaemon, type TestDaemon } from './support/daemon.ts';
import { keepDaemon } from './support/keptDaemon.ts';
import { endAfterTest, home, openTarn, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';
import { findTranscript, waitForRecord } from './support/transcripts.ts';

// Runs once for the whole file. The tests below read `server` and `home` directly and don't set
// them up themselves.
useModelAndHome();
/**
 * The tests share this one handle. `restart` ends the running daemon and gives its successor, so
 * after it a test has to go on with the returned daemon and not with the one from `take`.
 */
const kept = keepDaemon();

/**
 * `more` goes into the arguments of the tool call next to the command, as `is_background` does in
 * a later test.
 */
const shell = (command: string, more: object = {}) =>
  call('run_shell_command', { command, ...more });
const say = (text: string) => ({ prompt: [{ type: 'text', text }] });
/**
 * Takes the first option of the wanted kind, in the order the daemon offers them. If no option has
 * that kind, `optionId` is undefined and the vote names no option.
 */
const selectFirst = (options: Frame[], kind = 'allow_once') => ({
  outcome: { outcome: 'selected', optionId: options.find(each => each.kind === kind)?.optionId },
});

/** What a reader sees, message by message and call by call. */
function read(events: readonly Frame[]): unknown[] {
  // Rows stay in the order in which their message or call first appeared. The key holds the agent
  // and the call id, or the kind of update for plain text, and is dropped at the end.
  const seen: { key: string; shown: unknown[] }[] = [];
  for (const { type, data } of events) {
    const { sessionUpdate, toolCallId, status, content, _meta } = data?.update ?? {};
    const agent = _meta?.parentToolCallId ?? '';
    const text = content?.text;
    // Looks for the latest row of the same agent, not the latest row of all. Pieces of a subagent
    // that arrive between two pieces of the main agent therefore don't split its message. The
    // space after the name keeps one agent's id from matching as the beginning of another's.
    const last = seen.findLast(({ key }) => key.startsWith(`${agent} `));
    if (type !== 'session_update' || (!toolCallId && !text)) continue;
    const key = `${agent} ${toolCallId ?? sessionUpdate}`;
    // A call is found again wherever its row stands, because its updates can come much later. Text
    // may only continue the latest row of its agent: text, call, text gives three rows, and the
    // second text isn't glued to the first.
    const known = toolCallId ? seen.find(each => each.key === key) : last;
    // For a known row, text is appended and a status replaces the one before. An update without
    // either leaves the row as it was. However finely a stream was cut, the result is the same,
    // which is what makes different streams comparable.
    if (known?.key !== key)
      seen.push({ key, shown: [agent, toolCallId ?? sessionUpdate, text ?? status] });
    else if (text) known.shown[2] = `${known.shown[2]}${text}`;
    else known.shown[2] = status ?? known.shown[2];
  }
  return seen.map(({ shown }) => shown);
}

/**
 * The compacted part comes first because it is the older one. `read` joins neighbouring text, so
 * swapping the two would change the rows.
 */
const replayOf = ({ body }: DaemonAnswer) => [...body.compactedReplay, ...body.liveJournal];

test('a client that joins in the middle of a turn, answers, and holds what all others do', async () => {
  const daemon = await kept.take();
  const { body: session } = await daemon.call('POST', '/session', {});
  const path = `/session/${session.sessionId}`;
  // Three hundred words give the daemon a long text to hold in the middle of a turn. The words are
  // numbered, so a lost, doubled or swapped piece would change the text.
  const words = Array.from({ length: 300 }, (_, index) => `word${index} `).join('');
  const agent = (prompt: string) => call('agent', { description: prompt, prompt });
  // The second step answers the subagent: its prompt is "Tides", and that is the last message of
  // its request. The other steps serve the main agent in order: start the subagent, run a command,
  // finish.
  server.addSteps(
    { ...agent('Tides'), text: words },
    { when: { lastMessage: 'Tides' }, text: 'High water.' },
    { ...shell('echo made > made'), text: 'Now a file. ' },
    { text: 'All is done.' },
  );
  // The answer comes back while the turn is still running, and its `lastEventId` marks the place
  // from which the whole turn can be read.
  const { body: prompt } = await daemon.call('POST', `${path}/prompt`, say('Go'));
  const from = { 'Last-Event-ID': `${prompt.lastEventId}` };
  // Not awaited here: this reader has to follow the turn from its beginning while the second
  // client joins. It is awaited only after the question has been answered.
  const a = readEvents(daemon, session.sessionId, from, ({ type }) => type === 'turn_complete');
  const joined = async () => daemon.call('POST', `${path}/load`, {});
  // Every poll is a complete load, so the session is joined several times before the question
  // shows up in the journal.
  const findQuestion = async () =>
    (await joined()).body.liveJournal.find(({ type }: Frame) => type === 'permission_request');
  await expect.poll(findQuestion, { timeout: 15_000 }).toBeTruthy();
  // The turn now stands still at the open question, so this snapshot falls in the middle of it.
  const middle = await joined();
  // Far fewer entries than the 300 words that were sent, so pieces of text that belong together
  // must have been merged in the journal.
  expect(middle.body.liveJournal.length).toBeLessThan(60);
  const question = middle.body.liveJournal.find(({ type }: Frame) => type === 'permission_request');
  // Begins at the last event of the snapshot and is opened before the answer is sent. An earlier
  // start would show events twice, a later one would leave a gap.
  const rest = readEvents(
    daemon,
    session.sessionId,
    { 'Last-Event-ID': `${middle.body.lastEventId}` },
    ({ type }) => type === 'turn_complete',
  );
  const { requestId, options } = question.data;
  await daemon.call('POST', `${path}/permission/${requestId}`, selectFirst(options));
  const seenByA = read(await a);
  // Snapshot plus following events must read like the stream of the client that was there from the
  // start. The next line asks the same of a load after the turn.
  expect(read([...replayOf(middle), ...(await rest)])).toEqual(seenByA);
  expect(read(replayOf(await joined()))).toEqual(seenByA);
  // The comparisons above would also hold if all views had lost the same text, so the full text is
  // checked once by itself.
  expect(JSON.stringify(seenByA)).toContain(words);
});

test('a first prompt counts as taken when it can outlive its daemon', async () => {
  const daemon = await kept.take();
  // Four sessions ask at the same time in no fixed order, so one answer serves them all.
  server.addSteps({ text: 'Hello.', times: 'always' });
  const begin = async () => {
    const { body: session } = await daemon.call('POST', '/session', {});
    await daemon.call('POST', `/session/${session.sessionId}/prompt`, say('Hi'));
    // Looked up at once and without polling: the transcript has to exist by the time the prompt is
    // answered. Four at a time make it likelier that a late write shows.
    return findTranscript(session.sessionId) !== undefined;
  };
  expect(await Promise.all([begin(), begin(), begin(), begin()])).not.toContain(false);
  // An answered prompt doesn't mean that the model was asked yet, so the test waits for the
  // requests before it ends.
  await server.waitForRequest(4);
});

test('after the daemon was killed, a cut prompt says so and an open question is asked again', async () => {
  const killed = await kept.take();
  // In this mode the command runs without a permission request, which would otherwise hold the
  // turn before anything has begun.
  const { body: session } = await killed.call('POST', '/session', { approvalMode: 'yolo' });
  const path = `/session/${session.sessionId}`;
  // The file tells that the command is running, and the sleep keeps the turn open until the daemon
  // is killed.
  server.addSteps(shell('touch begun; sleep 60'));
  const { body: cut } = await killed.call('POST', `${path}/prompt`, say('Sleep'));
  await expect.poll(() => existsSync(join(home.project, 'begun'))).toBe(true);
  // The record must be on disk before the kill, since the next daemon can know the turn only from
  // what was written.
  await waitForRecord(session.sessionId, 'touch begun');
  // Sent while the first prompt is still at work, so it is waiting when the daemon dies.
  const { body: waiting } = await killed.call('POST', `${path}/prompt`, say('Wake up'));

  const second = await kept.restart('SIGKILL');
  await loadWhenFree(second, path);
  // Both prompts have to end as interrupted, the one that was cut and the one that had not had its
  // turn.
  for (const { promptId } of [cut, waiting]) {
    const { body: turn } = await second.call('GET', `${path}/turns/${promptId}`);
    expect(turn).toMatchObject({ state: 'interrupted' });
  }
  const options = ['Tea', 'Milk'].map(label => ({ label, description: 'A drink.' }));
  const questions = [{ question: 'Which drink?', header: 'Drink', options, multiSelect: false }];
  server.addSteps(call('ask_user_question', { questions }));
  await second.call('POST', `${path}/prompt`, say('Bring a drink'));
  // As above, the question has to be in the transcript before the next restart, or there would be
  // nothing to ask again.
  await waitForRecord(session.sessionId, 'Which drink?');

  // Restarts, loads the session and reads on from the load's last event. A question found this way
  // was therefore sent after the load and isn't just part of the replay.
  const askAgain = async (signal: NodeJS.Signals) => {
    const daemon = await kept.restart(signal);
    const { body: loaded } = await loadWhenFree(daemon, path);
    const from = { 'Last-Event-ID': `${loaded.lastEventId}` };
    const isQuestion = ({ type }: { type: string }) => type === 'permission_request';
    const events = await readEvents(daemon, session.sessionId, from, isQuestion);
    return { daemon, question: events.at(-1) };
  };
  // An orderly end first, then a kill, so the same question has to survive two restarts in a row.
  // The first result is dropped, because its daemon is gone after the second restart.
  await askAgain('SIGTERM');
  const { daemon: fourth, question } = await askAgain('SIGKILL');
  server.addSteps({ text: 'Here you are.' });
  // The answers are keyed by the position of the question, so 0 is "Which drink?". They go beside
  // the chosen option in the same body.
  await fourth.call('POST', `${path}/permission/${question?.data.requestId}`, {
    ...selectFirst(question?.data.options),
    answers: { 0: 'Milk' },
  });
  await readEvents(
    fourth,
    session.sessionId,
    { 'Last-Event-ID': `${question?.id}` },
    ({ type }) => type === 'turn_complete',
  );
  expect(server.requests.at(-1)?.lastMessage).toContain('Milk');
});

/** The agent of a killed daemon needs a moment to notice. */
async function loadWhenFree(daemon: TestDaemon, path: string): Promise<DaemonAnswer> {
  // The poll compares only the status, so the whole answer is kept out here for the caller. After
  // several refused tries it holds the last one, which is the one with status 200.
  let answer: DaemonAnswer | undefined;
  const load = async () => {
    answer = await daemon.call('POST', `${path}/load`, {});
    return answer.status;
  };
  await expect.poll(load, { timeout: 20_000, interval: 200 }).toBe(200);
  if (!answer) throw new Error('The session was not loaded.');
  return answer;
}

test('a session that is open elsewhere, on its way or archived', async () => {
  const daemon = await kept.take();
  // Chosen in advance, so that the terminal and the daemon can be pointed at the same session.
  const sessionId = randomUUID();
  const terminal = await openTarn(['--session-id', sessionId]);
  server.addSteps({ text: 'Blue.' });
  await terminal.type('Which colour?\r');
  await terminal.waitForText('Blue.');
  // The path is remembered now because the file itself is moved further down.
  const transcript = findTranscript(sessionId) ?? '';
  const path = `/session/${sessionId}`;
  const load = () => daemon.call('POST', `${path}/load`, {});
  const rename = () => daemon.call('PATCH', `${path}/metadata`, { displayName: 'Colours' });
  // While the terminal has the session open, both loading and renaming are refused, with the same
  // code.
  for (const refused of [await load(), await rename()]) {
    expect(refused).toMatchObject({ status: 409, body: { code: 'session_writer_conflict' } });
  }
  await terminal.type('/quit\r');
  // Waits for the process to end and not just for the command to be typed, because the loads that
  // follow are not repeated if they are refused.
  await terminal.exit();

  // Ten loads at once have to succeed together: none may take another one's unfinished load for a
  // foreign writer.
  const loads = await Promise.all(Array.from({ length: 10 }, load));
  expect(loads.map(({ status }) => status)).toEqual(Array(10).fill(200));
  // The load is sent while the session is being closed. It must neither fail nor join the closing
  // session: `attached` is false, so it was opened anew, and its history is complete.
  const [closed, again] = await Promise.all([daemon.call('DELETE', path), load()]);
  expect([closed.status, again.status, again.body.attached]).toEqual([204, 200, false]);
  expect(JSON.stringify(replayOf(again))).toContain('Blue.');

  // Closes the live session first, so that its file can be moved. Closing leaves the transcript in
  // place, as the load after the earlier DELETE shows.
  await daemon.call('DELETE', path);
  // Moving the file into the sibling folder with this suffix is enough to make the session
  // archived. No request to the daemon is involved.
  const archive = `${dirname(transcript)}-archived`;
  mkdirSync(archive);
  renameSync(transcript, join(archive, basename(transcript)));
  expect(await load()).toMatchObject({ status: 409, body: { code: 'session_archived' } });
  rmSync(archive, { recursive: true });
  expect(await load()).toMatchObject({ status: 404, body: { code: 'session_not_found' } });
});

test('only the answer that counts is taken, and behind it stands the guard of the user', async () => {
  // It takes the connection and never answers.
  const asked: unknown[] = [];
  // Port 0 lets the system pick a free one, and so the address is put together only after
  // "listening".
  const guard = createServer(({ url }) => asked.push(url)).listen(0, '127.0.0.1');
  await once(guard, 'listening');
  // `close` waits for open requests to end, and these are never answered, so the connections are
  // cut as well.
  endAfterTest(() => guard.closeAllConnections());
  endAfterTest(() => guard.close());
  const address = `http://127.0.0.1:${(guard.address() as AddressInfo).port}`;
  const daemon = await startDaemon(
    [
      '--permission-policy',
      'designated',
      '--tool-guard',
      address,
      '--tool-guard-timeout-ms',
      '300',
    ],
    { TARN_SERVE_TOOL_GUARD_TOKEN: 'abc' },
  );
  // Client a creates the session and sends the prompt, while b only joins it. Under the designated
  // policy the vote of a counts and that of b is refused.
  const [a, b] = ['a', 'b'].map(id => ({ 'X-Tarn-Client-Id': id }));
  const { body: session } = await daemon.call('POST', '/session', {}, a);
  const path = `/session/${session.sessionId}`;
  await daemon.call('POST', `${path}/load`, {}, b);
  server.addSteps(shell('touch made'), { text: 'Refused.' });
  const { body: prompt } = await daemon.call('POST', `${path}/prompt`, say('Make it'), a);
  const events = await readEvents(
    daemon,
    session.sessionId,
    { 'Last-Event-ID': `${prompt.lastEventId}` },
    ({ type }) => type === 'permission_request',
  );
  const { requestId, options } = events.at(-1)?.data ?? {};
  const vote = (headers?: object) =>
    daemon.call('POST', `${path}/permission/${requestId}`, selectFirst(options), headers);
  expect(await vote(b)).toMatchObject({ status: 403, body: { code: 'permission_forbidden' } });
  // The refused vote of b has not used up the question, so a can still answer it.
  expect((await vote(a)).status).toBe(200);
  const rest = await readEvents(
    daemon,
    session.sessionId,
    { 'Last-Event-ID': `${events.at(-1)?.id}` },
    ({ type }) => type === 'turn_complete',
  );
  // The refusal of b is also told to those who read the events of the session.
  expect(rest.map(({ type }) => type)).toContain('permission_forbidden');
  // Although a allowed the call, the command didn't run: the guard let its 300 ms pass, and
  // silence counts as a no. It was asked once, and the model got a second request with the
  // outcome.
  expect(existsSync(join(home.project, 'made'))).toBe(false);
  expect(asked).toHaveLength(1);
  expect(server.requests).toHaveLength(2);
  const wrong = await startDaemon(['--tool-guard', 'http://example.com']);
  // An endpoint on a foreign host over plain http ends the start with exit code 1 and no signal,
  // after a single line of output.
  expect(await wrong.exited).toEqual([1, null]);
  expect(wrong.lines).toEqual([expect.stringMatching(/Invalid external tool guard endpoint/)]);
});

test('from this machine only, and in this repository only', async () => {
  const other = join(home.project, '..', 'other');
  // Two separate repositories side by side. The session works in the first, the command aims at
  // the second.
  for (const folder of [home.project, other]) {
    execFileSync('git', ['init', '-q', folder]);
  }
  const daemon = await startDaemon(['--permission-policy', 'local-only']);
  const { body: session } = await daemon.call('POST', '/session', {});
  const path = `/session/${session.sessionId}`;
  server.addSteps(shell(`git -C ${other} commit --allow-empty -m x`), { text: 'Refused.' });
  const { body: prompt } = await daemon.call('POST', `${path}/prompt`, say('Commit'));
  const events = await readEvents(
    daemon,
    session.sessionId,
    { 'Last-Event-ID': `${prompt.lastEventId}` },
    ({ type }) => type === 'permission_request',
  );
  const { requestId, options } = events.at(-1)?.data ?? {};
  const vote = (headers?: object) =>
    daemon.call('POST', `${path}/permission/${requestId}`, selectFirst(options), headers);
  // Both votes come over the same kind of local connection. The forwarding header alone makes the
  // first one count as coming from elsewhere.
  expect((await vote({ 'X-Forwarded-For': '192.0.2.1' })).status).toBe(403);
  expect((await vote()).status).toBe(200);
  await expect.poll(() => server.requests.length).toBe(2);
  // The permission was given, and still the command is refused. The model is told why in its
  // second request.
  expect(server.requests[1]?.lastMessage).toMatch(/repository|worktree/i);
  // Git writes this file when it commits, so its absence shows that no commit was tried in the
  // other repository.
  expect(existsSync(join(other, '.git', 'COMMIT_EDITMSG'))).toBe(false);
});

test('what runs in the background keeps its session; then it goes, and comes back with its next client', async () => {
  // Works with the bridge inside the test process, where the grace after a settled prompt can be
  // cut to 300 ms.
  const bridge = openBridge({ limits: { sessionPromptSettledCloseGraceMs: 300 } });
  const workspaceCwd = bridge.workspace;
  const { sessionId } = await bridge.spawnOrAttach({ workspaceCwd, approvalMode: 'yolo' });
  // The command lasts until the test writes the file `go`, so the test decides when the background
  // work ends.
  const wait = 'until [ -e go ]; do sleep 0.1; done';
  server.addSteps(shell(wait, { is_background: true }), DONE);
  await bridge.sendPrompt(sessionId, say('Wait'));
  await expect.poll(() => bridge.getSessionSummary(sessionId).activeWorkState).toBe('active');
  // Longer than the grace, so that its end has come and found the command.
  await new Promise(resolve => setTimeout(resolve, 600));
  expect(bridge.hasSession(sessionId)).toBe(true);
  // Set up before the command is let go, because its end makes the agent ask the model again
  // without a new prompt.
  server.addSteps({ text: 'It has ended.' });
  writeFileSync(join(home.project, 'go'), '');
  await expect.poll(() => bridge.hasSession(sessionId), { timeout: 15_000 }).toBe(false);
  const { compactedReplay } = await bridge.restoreSession('load', { sessionId });
  expect(JSON.stringify(compactedReplay)).toContain('It has ended.');
  server.addSteps({ text: 'Here again.' });
  expect(await bridge.sendPrompt(sessionId, say('And?'))).toMatchObject({ stopReason: 'end_turn' });
});

test('a session beyond its window is read back to the first prompt: each once, in order', async () => {
  const first = openBridge();
  const { sessionId } = await first.spawnOrAttach({ workspaceCwd: first.workspace });
  // The upper bound is left out: from 0 to 3 gives "prompt-0.", "prompt-1." and "prompt-2.". The
  // full stop keeps prompt-1 from being found within prompt-10.
  const prompts = (from: number, to: number) =>
    Array.from({ length: to - from }, (_, index) => `prompt-${from + index}.`);
  const ask = async (bridge: typeof first, words: string[]) => {
    for (const text of words) {
      server.addSteps({ text: `answer to ${text}` });
      await bridge.sendPrompt(sessionId, say(text));
    }
  };
  await ask(first, prompts(0, 10));
  // The first bridge has to let go of the session before the second one loads it.
  await first.shutdown();

  // A small replay window, so that the twelve prompts that follow push older ones out of it.
  const bridge = openBridge({ limits: { maxReplayBytes: 6_000 } });
  await bridge.restoreSession('load', { sessionId, historyPageSize: 5 });
  await ask(bridge, prompts(10, 22));
  const joined = await bridge.restoreSession('load', { sessionId });
  expect(joined).toMatchObject({ historyHasMore: true });
  let text = JSON.stringify(joined.compactedReplay);
  // Prompt 10 was the first one asked through this bridge. It has left the window too, so the
  // pages must also cover what was said since the restore.
  expect(text).not.toContain('prompt-10.');
  // The first page ends before the oldest record the client has. After that the cursor takes the
  // place of this anchor, so the two are not sent together.
  let request: object = { beforeRecordId: joined.historyAnchorRecordId };
  for (let isThereMore = true; isThereMore; ) {
    const page = (await bridge.requestSessionTranscriptPage({
      sessionId,
      limit: 8,
      ...request,
    })) as Frame;
    // Pages go from newer to older, so each is put in front of what is there. The result isn't
    // valid JSON any more and is only searched as text.
    text = JSON.stringify(page['events']) + text;
    isThereMore = page['hasMore'];
    request = { cursor: page['nextCursor'] };
  }
  // The pattern wants the text to begin with "prompt-", so the answers, which begin with "answer
  // to", are not counted. Comparing the whole list finds gaps, doubles and wrong order alike.
  const said = [...text.matchAll(/"text":"(prompt-\d+\.)"/g)].map(([, prompt]) => prompt);
  expect(said).toEqual(prompts(0, 22));
});
