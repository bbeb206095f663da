/*
 * Checks how sessions are recorded, resumed, rewound, forked, archived and listed, mostly by
 * running the real program against a scripted model. Results are looked at from three sides: the
 * output of the process, the last request that reached the model, and the records read through
 * `store`, which works on the same home as the children. `ask` makes one piped run, `converse`
 * sends several prompts to one process, and `run` and `start` launch a helper script for work that
 * has to happen in another process. Model steps are queued before the prompt that uses them.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { appendFileSync, existsSync, mkdirSync, readdirSync, utimesSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { TestTranscript } from '@tarn-code/core/sessions/testTranscripts';
import { isGroupAlive } from '@tarn-code/core/shell/execution/runningProcesses';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { allowedNow } from './support/busyMachine.ts';
import { buildScript } from './support/runScript.ts';
import { runTarn, startPipedTarn } from './support/runTarn.ts';
import { endAfterTest, home, server as model, useModelAndHome } from './support/scenario.ts';
import { StreamDriver } from './support/streamDriver.ts';

let script: string;
let store: SessionService;

useModelAndHome({ signedIn: true, git: false });

beforeAll(async () => {
  script = buildScript('e2e/support/sessions.ts');
});

beforeEach(() => {
  // Several tests compare stderr as a whole although they pass `-y`, so any extra notice there
  // would fail them.
  Object.assign(home.env, { TARN_CODE_NO_RELAUNCH: '1', TARN_CODE_SUPPRESS_YOLO_WARNING: '1' });
  store = new SessionService(home.project, { runtimeBaseDir: home.tarnHome });
});

const ask = (prompt: string, ...options: string[]) =>
  runTarn(['-y', '-p', prompt, ...options], { home });

/** One start for several prompts. */
async function converse(id: string, ...prompts: string[]): Promise<void> {
  const session = new StreamDriver(home, ['-y', '--session-id', id]);
  for (const prompt of prompts) {
    session.prompt(prompt);
    // Waiting for each result before the next prompt keeps the queued answers in step with the
    // prompts.
    expect(await session.result()).toMatchObject({ is_error: false });
  }
  expect(await session.close()).toMatchObject({ code: 0 });
}

function start(...task: string[]): ChildProcessWithoutNullStreams {
  const child = spawn(process.execPath, [script, ...task], { cwd: home.project, env: home.env });
  // Registered at once, so that a child such as the endless watcher does not outlive a test that
  // fails.
  endAfterTest(() => child.kill('SIGKILL'));
  return child;
}

async function run(...task: string[]): Promise<string> {
  const child = start(...task);
  const output = { stdout: '', stderr: '' };
  child.stdout.setEncoding('utf8').on('data', (text: string) => (output.stdout += text));
  child.stderr.setEncoding('utf8').on('data', (text: string) => (output.stderr += text));
  // `close` comes after the output streams have ended, which `exit` does not promise, so the text
  // returned is whole.
  const code = await new Promise(resolve => child.once('close', resolve));
  // Compared as one object, so that a failure shows what the child wrote to stderr next to its
  // code.
  expect({ code, stderr: output.stderr }).toEqual({ code: 0, stderr: '' });
  return output.stdout;
}

test('what was rewound does not come back, neither at once nor after another prompt', async () => {
  const id = randomUUID();
  model.addSteps(...['ONE', 'TWO', 'THREE', 'MORE', 'LAST'].map(text => ({ text })));
  await converse(id, 'first', 'second', 'third');
  // With 1, the first turn stays and the other two go: of three prompts and answers only `first`
  // and `ONE` are left.
  await run('rewind', id, '1');
  expect(await ask('more', '--resume', id)).toMatchObject({ code: 0, stderr: '' });
  expect(getDialog()).toEqual(['first', 'ONE', 'more']);
  expect(await ask('last', '--resume', id)).toMatchObject({ code: 0, stderr: '' });
  // The second resume reads a file to which a new turn was added after the rewind. `second` and
  // `third` must stay out of it here as well.
  expect(getDialog()).toEqual(['first', 'ONE', 'more', 'MORE', 'last']);
});

/** What the model was told last, without the words of the engine. */
function getDialog(): string[] {
  // The first message is dropped as the engine's own. The last request ends with its own prompt
  // and cannot hold the answer to it, which is why the lists expected by the tests end with a
  // prompt.
  const [, ...messages] = model.requests.at(-1)?.body.messages ?? [];
  return messages.map(({ content }) =>
    (typeof content === 'string' ? content : (content ?? []).map(({ text }) => text).join('\n'))
      .replace(/<system-reminder>.*?<\/system-reminder>/gs, '')
      .trim(),
  );
}

test('a session that was killed while a tool ran says so once', async () => {
  const id = randomUUID();
  // Nobody is left to end it, so it ends with its parent.
  const command = { command: 'tail --pid=$PPID -f /dev/null', is_background: false };
  model.addSteps({ toolCalls: [{ name: 'run_shell_command', arguments: command }] });
  const cut = startPipedTarn(['-y', '-p', 'begin', '--session-id', id], { home });
  const isRecorded = async () =>
    (await store.loadSession(id))?.conversation.messages.some(({ type }) => type === 'assistant');
  // The kill has to wait until the message with the tool call is on disk. Any earlier, the resumed
  // session would have no open call to repair.
  await expect.poll(isRecorded).toBe(true);
  cut.process.kill('SIGKILL');
  await cut.ended;

  model.addSteps({ text: 'ONE' }, { text: 'TWO' });
  expect(await ask('go on', '--resume', id)).toEqual({
    code: 0,
    signal: null,
    stdout: 'ONE\n',
    stderr:
      'Previous session appears to have stopped during tool execution. Synthesized 1 failed tool result(s) so the history can continue safely.\n',
  });
  expect(model.requests.at(-1)?.bodyText).toContain('The tool call was interrupted');
  // The second resume has to be silent, so the result made up by the first one must have become
  // part of the session.
  expect(await ask('and now?', '--resume', id)).toMatchObject({ stdout: 'TWO\n', stderr: '' });
});

test('a prompt without an answer stays before the next one', async () => {
  const id = randomUUID();
  // The second answer starts and never ends, which leaves its prompt unanswered. `TWO` is then
  // left for the resumed run.
  model.addSteps({ text: 'ONE' }, { text: 'half', ending: 'silence' }, { text: 'TWO' });
  const cut = new StreamDriver(home, ['-y', '--session-id', id]);
  cut.prompt('first');
  await cut.result();
  cut.prompt('look at a.txt');
  const isRecorded = async () =>
    JSON.stringify(await store.loadSession(id)).includes('look at a.txt');
  await expect.poll(isRecorded).toBe(true);
  // It is recorded first, and the answer without an end is for this run.
  await model.waitForRequest(2);
  cut.child.kill('SIGKILL');
  await cut.ended;
  const { stderr } = await ask('please go on', '--resume', id);
  // The dot does not match a line break, so this also demands that the notice is a single line.
  expect(stderr).toMatch(/^Previous session appears to have stopped after user input .*\n$/);
  // Two prompts with no answer between them arrive as one user message, joined by a line break.
  // Nothing of `half` may be in it.
  expect(getDialog()).toEqual(['first', 'ONE', 'look at a.txt\nplease go on']);
  model.addSteps({ text: 'THREE' });
  expect(await ask('more', '--resume', id)).toMatchObject({ stdout: 'THREE\n', stderr: '' });
  expect(getDialog()).toEqual(['first', 'ONE', 'look at a.txt\nplease go on', 'TWO', 'more']);
});

test.each(['the answer', 'a tool'])('a turn cancelled during %s is no crash', async during => {
  const id = randomUUID();
  const command = { command: 'touch started; sleep 60', is_background: false };
  const call = { toolCalls: [{ name: 'run_shell_command', arguments: command }] };
  model.addSteps(during === 'a tool' ? call : { hold: 'ever' });
  const { process, ended } = startPipedTarn(['-y', '-p', 'begin', '--session-id', id], { home });
  await model.waitForRequest(1);
  // The request only shows that the model was asked. The file `started` shows that the command
  // itself is running when the signal comes.
  if (during === 'a tool')
    await expect.poll(() => existsSync(`${home.project}/started`)).toBe(true);
  process.kill('SIGINT');
  // 130 is 128 plus 2, the number of SIGINT, as shells report it.
  expect(await ended).toMatchObject({ code: 130 });
  model.addSteps({ text: 'ONE' });
  expect(await ask('go on', '--resume', id)).toMatchObject({
    stdout: 'ONE\n',
    stderr: 'The last turn of this session was cancelled before it was complete.\n',
  });
});

test('a session whose records do not say where they belong is read as it was written', async () => {
  const transcript = new TestTranscript(home.project).turn('a', 'b').turn('c', 'd').note('x', {});
  // With a parent that does not exist, the records cannot be followed from one to the next, so
  // only their order in the file is left to go by.
  for (const record of transcript.records.slice(1)) record.parentUuid = 'gone';
  transcript.write(store);
  model.addSteps({ text: 'ONE' });
  const { stderr } = await ask('go on', '--resume', transcript.sessionId);
  expect(stderr).toMatch(/^3 record\(s\) of this session do not say where they belong\..*\n.*\n$/);
  expect(getDialog()).toEqual(['a', 'b', 'c', 'd', 'go on']);
});

test('a session keeps its model, unless the command line names one', async () => {
  const id = randomUUID();
  const getModel = () => model.requests.at(-1)?.body.model;
  // The second one is of the user's list.
  const settings = `${home.tarnHome}/settings.json`;
  // The listed model points at the same scripted server, so `getModel` sees the name used in
  // either case.
  const listed = { id: 'listed', baseUrl: `${model.url}/v1/`, envKey: 'OPENAI_API_KEY' };
  home.write(settings, { modelProviders: { openai: [listed] } });
  model.addSteps({ text: 'OK', times: 'always' });
  await ask('one', '--session-id', id, '--model', 'other-model');
  await ask('two', '--resume', id);
  expect(getModel()).toBe('other-model');
  await ask('three', '--resume', id, '--model', 'listed');
  // No model is named here. The one given in the run before has replaced `other-model` as the
  // session's own.
  await ask('four', '--resume', id);
  expect(getModel()).toBe('listed');

  // Gone from the list, and its server is gone with it.
  home.write(settings, {});
  const { stderr } = await ask('five', '--resume', id);
  expect(stderr).toBe(
    'This session used the model listed, which is not among your models any more. It goes on with test-model.\n',
  );
});

test('a fork can rewind files when the other session is gone', async () => {
  home.write('a.txt', 'OLD');
  const id = randomUUID();
  const write = { file_path: `${home.project}/a.txt`, content: 'NEW' };
  const read = { file_path: `${home.project}/a.txt` };
  model.addSteps(
    { toolCalls: [{ name: 'read_file', arguments: read }] },
    { toolCalls: [{ name: 'write_file', arguments: write }] },
    { text: 'Done.' },
  );
  await ask('change it', '--session-id', id);
  expect(home.read('a.txt')).toBe('NEW');
  const { sessionId, title } = JSON.parse(await run('fork', id));
  expect(title).toBe('change it(1)');
  // The original goes before the rewind, so the fork must be able to restore `OLD` without
  // anything that is removed along with it.
  expect(await run('remove', id)).toBe('true\n');
  await run('rewind-files', sessionId, '1');
  expect(home.read('a.txt')).toBe('OLD');
  model.addSteps({ text: 'Again.' });
  expect(await ask('go on', '--resume', sessionId)).toMatchObject({ code: 0, stdout: 'Again.\n' });
});

test('sessions that are archived meanwhile are neither lost nor doubled', async () => {
  const ids = Array.from({ length: 12 }, () => {
    const transcript = new TestTranscript(home.project).turn('a', 'b');
    transcript.write(store);
    return transcript.sessionId;
  });
  const watcher = start('watch');
  // One entry for each line of the watcher, and in it one list of session ids for each state.
  const lists: string[][][] = [];
  createInterface({ input: watcher.stdout }).on('line', line => lists.push(JSON.parse(line)));
  // Two lines show that the watcher is in its loop before the first session is moved.
  await expect.poll(() => lists.length).toBeGreaterThan(1);
  expect((await store.archiveSessions(ids)).errors).toEqual([]);
  expect((await store.unarchiveSessions(ids)).errors).toEqual([]);
  const seen = lists.length;
  // The first line after the moves may have been begun during them, so one more is awaited, which
  // gives a view of the settled state.
  await expect.poll(() => lists.length).toBeGreaterThan(seen + 1);
  watcher.kill('SIGKILL');

  let missing = new Set<string>();
  for (const states of lists) {
    // Within one state no id may appear twice. The same id in two states of a line is allowed,
    // since it may have moved between the two reads.
    for (const state of states) expect(new Set(state).size).toBe(state.length);
    const found = new Set(states.flat());
    const gone = ids.filter(id => !found.has(id));
    expect(gone.filter(id => missing.has(id))).toEqual([]);
    missing = new Set(gone);
  }
});

test('processes that log prompts or need a key at once agree', async () => {
  // Two processes add 200 entries each to the same log. If one overwrote the other's, fewer than
  // 400 would be left.
  await Promise.all(['a', 'b'].map(id => run('log', id, '200')));
  const folder = `${home.tarnHome}/tmp/${readdirSync(`${home.tarnHome}/tmp`)[0]}`;
  expect(JSON.parse(home.read(`${folder}/prompt-log.json`))).toHaveLength(400);
  // Eight processes ask for the key at the same time, and all have to end up with the same one.
  const keys = await Promise.all(Array.from({ length: 8 }, () => run('key')));
  expect(new Set(keys).size).toBe(1);
});

test('a session gets a title after its second answer', async () => {
  const id = randomUUID();
  home.write(`${home.tarnHome}/settings.json`, { fastModel: model.env['OPENAI_MODEL'] });
  model.addSteps(
    { text: 'ONE' },
    { text: 'TWO' },
    { text: '"Fix the parser."', when: { body: 'Write a title for the session' } },
  );
  await run('talk', id, 'first second');
  expect(await store.getSessionListItem(id)).toMatchObject({
    customTitle: 'Fix the parser',
    titleSource: 'auto',
    prompt: 'first',
  });
});

test('the commands show what there is and what runs', async () => {
  expect(await runTarn(['sessions'], { home })).toMatchObject({ stdout: 'No sessions found.\n' });
  expect(await runTarn(['ps', '--json'], { home })).toMatchObject({ code: 0, stdout: '' });
  // The title brings a colour sequence and letters two columns wide, the prompt 200 characters:
  // both have to be cleaned or cut to fit the table.
  new TestTranscript(home.project)
    .note('custom_title', { customTitle: `\u001b[31m${'漢'.repeat(20)}` })
    .turn('x'.repeat(200), '')
    .write(store);
  const { stdout } = await runTarn(['sessions', 'list'], { home });
  const [heading, row] = stdout.split('\n');
  expect(heading).toMatch(/^SESSION ID {27}STARTED {10}TITLE {20}BRANCH {9}PROMPT$/);
  // Ten wide letters take 20 columns, the dots 3 and the gap 2, which makes 25, the same as
  // `TITLE` and its 20 spaces in the heading. Counting characters in place of columns would shift
  // the rest of the row.
  expect(row).toMatch(/ 漢{10}\.\.\. {2}- {14}x{17}\.\.\.$/);
  expect(await runTarn(['sessions', 'list', '--limit', '0'], { home })).toMatchObject({ code: 1 });

  const terminals = [1, 2].map(() => startTarn([], { home, columns: 100, rows: 30 }));
  try {
    await Promise.all(terminals.map(terminal => terminal.waitForText('Type a prompt')));
    const list = async () =>
      (await runTarn(['ps'], { home })).stdout.trimEnd().split('\n').slice(1);
    const [first, second] = terminals;
    // Without a comparison function `sort` orders numbers as text. That is enough here because the
    // expected pids are sorted in the same way.
    const getPids = async () => (await list()).map(line => Number(line.split(/ +/)[1])).sort();
    await expect
      .poll(getPids, { interval: 500 })
      .toEqual([Number(first?.pid), Number(second?.pid)].sort());
    // A killed process cannot take itself off the list, so the command has to notice that it is
    // gone.
    first?.kill('SIGKILL');
    await first?.exit();
    // One line, or it could not be read.
    const { stdout: json } = await runTarn(['sessions', 'ps', '--json'], { home });
    expect(JSON.parse(json)).toMatchObject({ cwd: home.project, pid: second?.pid });
    expect(json).not.toContain('ipcToken');
    await second?.type('/cd ..\n');
    // This demands exactly one row and, after the change of folder, one that no longer names the
    // project.
    await expect.poll(list, { interval: 500 }).toEqual([expect.not.stringContaining(home.project)]);
  } finally {
    await Promise.all(terminals.map(terminal => terminal.close()));
  }
});

// The program can react to SIGTERM but not to SIGKILL, and the resumed session has to tell the
// model the same after both.
test.each(['SIGTERM', 'SIGKILL'] as const)(
  'after %s the model learns that a command in the background has ended',
  async signal => {
    // `exec` puts node in the place of the shell, so the pid written to the file stays that of the
    // running command.
    const command = 'echo $$ > server.pid; exec node -e "setTimeout(() => {}, 100000)"';
    model.addSteps(
      { toolCalls: [{ name: 'run_shell_command', arguments: { command, is_background: true } }] },
      { text: 'The server runs.' },
      { times: 'always', text: 'I see.' },
    );
    const id = randomUUID();
    const first = startTarn(['-y', '--session-id', id], { home, columns: 100, rows: 30 });
    await first.waitForText('Type a prompt');
    await first.type('start the server\n');
    await first.waitForText('The server runs.');
    const transcript = store.getSessionTranscriptPath(id);
    // The screen can be ahead of the file. A signal sent before the answer is recorded would leave
    // the resumed session without it.
    await expect.poll(() => home.read(transcript)).toContain('The server runs.');
    first.kill(signal);
    await first.exit();
    await expect.poll(() => isGroupAlive(Number(home.read('server.pid')))).toBe(false);
    expect((await ask('is it there?', '--resume', id)).code).toBe(0);
    expect(model.requests.at(-1)?.lastMessage).toContain('has ended');
    await first.close();
  },
);

test('what waited behind a turn is back in the input after a hard end, once', async () => {
  // The turn for `long work` gets no answer, so the next prompt has to wait behind it.
  model.addSteps({ when: { lastMessage: 'long work' }, hold: 'never', text: 'lost' });
  const id = randomUUID();
  const options = { home, columns: 100, rows: 30 };
  const first = startTarn(['--session-id', id], options);
  await first.waitForText('Type a prompt');
  await first.type('long work\n');
  await model.waitForRequest(1);
  await first.type('then the tests\n');
  await first.waitForText('Waiting.');
  const transcript = store.getSessionTranscriptPath(id);
  // After SIGKILL the file is all that the next start can restore the waiting prompt from, so it
  // must be written before the kill.
  await expect.poll(() => home.read(transcript)).toContain('then the tests');
  first.kill('SIGKILL');
  await first.exit();

  const second = startTarn(['--resume', id], options);
  await second.waitForText('then the tests');
  model.addSteps({ text: 'All of it.' });
  // Only Enter is pressed: the text that the model receives must already have been in the input.
  await second.type('\n');
  await second.waitForText('All of it.');
  expect(model.requests.at(-1)?.lastMessage).toContain('then the tests');
  second.kill('SIGKILL');
  await second.exit();
  const third = startTarn(['--resume', id], options);
  // The prompt was sent in the second run, so the third start has to show the plain hint and not
  // offer the text again.
  await third.waitForText('Type a prompt');
  await Promise.all([first, second, third].map(terminal => terminal.close()));
});

const LISTED_WITHIN_MS = 1200;

// The last one: it makes this process large, and then each start of another takes its time.
test('a thousand sessions are listed at once, and a very long one is read in pieces', async () => {
  mkdirSync(store.getChatsDir(), { recursive: true });
  for (let n = 0; n < 1000; n++) {
    const path = new TestTranscript(home.project).turn(`prompt ${n}`, 'x'.repeat(500)).write(store);
    // Times of 1 to 1000 seconds after the epoch fix the order: `prompt 999` is the newest of
    // these, and still older than the long session written below.
    utimesSync(path, n + 1, n + 1);
  }
  const long = new TestTranscript(home.project);
  for (let n = 0; n < 400; n++) {
    long.say({ text: `ä ${n}` });
    // 399 turns with 4 calls and one with 700 make 2296 calls. At 18,500 letters of two bytes
    // each, that is about 85 MB, and a cut between pieces can fall inside a letter. Turn 200 alone
    // holds almost a third of it.
    for (let call = 0; call < (n === 200 ? 700 : 4); call++) {
      long.useTool(`${n}-${call}`, 'ö'.repeat(18_500));
    }
    long.answer({ text: 'done' });
  }
  const path = store.getSessionTranscriptPath(long.sessionId);
  // Written 1000 records at a time, so that no single string has to hold the whole file.
  for (let at = 0; at < long.records.length; at += 1000) {
    const lines = long.records.slice(at, at + 1000).map(record => JSON.stringify(record));
    appendFileSync(path, `${lines.join('\n')}\n`);
  }

  let fastest = Infinity;
  // Up to three attempts, and the fastest counts, so one slow start does not fail the test. The
  // loop ends as soon as one is within the limit.
  for (let attempt = 0; attempt < 3 && fastest >= LISTED_WITHIN_MS; attempt++) {
    const begin = performance.now();
    const { code, stdout, stderr } = await runTarn(
      ['sessions', 'list', '--json', '--limit', '50'],
      {
        home,
      },
    );
    fastest = Math.min(fastest, performance.now() - begin);
    expect({ code, stderr }).toEqual({
      code: 0,
      stderr: 'Note: 50 sessions shown, more available. Use --limit to show more.\n',
    });
    const items = stdout
      .trimEnd()
      .split('\n')
      .map(line => JSON.parse(line));
    // The long session comes first since its file was written last.
    expect(items.slice(0, 2).map(({ prompt }) => prompt)).toEqual(['ä 0', 'prompt 999']);
    expect(items).toHaveLength(50);
  }
  // Only when all three attempts were too slow does the bound from `allowedNow` decide.
  if (fastest >= LISTED_WITHIN_MS) expect(fastest).toBeLessThan(allowedNow(LISTED_WITHIN_MS));

  const ids = new Set<string>();
  let count = 0;
  let cursor: number | undefined;
  do {
    // Compared with `undefined`, so that a cursor of 0 would still be passed on. 1001 sessions
    // make pages of 300, 300, 300 and 101.
    const page = await store.listSessions({ size: 300, ...(cursor !== undefined && { cursor }) });
    for (const { sessionId } of page.items) ids.add(sessionId);
    count += page.items.length;
    cursor = page.nextCursor;
  } while (cursor !== undefined);
  // The set shows that no session is missing, the count that none came twice.
  expect([ids.size, count]).toEqual([1001, 1001]);

  const added = JSON.stringify(new TestTranscript(home.project).say({ text: 'later' }).records[0]);
  const result = JSON.parse(await run('page', long.sessionId, added));
  // The pieces together have to give each record of the long session once and in order, without
  // the one passed as `added`.
  expect(result.ids).toEqual(long.records.map(({ uuid }) => uuid));
  // A piece that began with a tool result would be cut off from the call it answers.
  expect(result.firstTypes).not.toContain('tool_result');
  expect(result.memory).toBeLessThan(160 * 1024 * 1024);
});
