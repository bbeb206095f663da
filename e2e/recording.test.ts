/*
 * Runs the program as a child process against a scripted model and checks what is left of its
 * session, above all when it is killed, started twice at once or out of disk space. Every test
 * gets a fresh `id`, which the helpers read when they are called, so the transcript path and the
 * loaded session belong to the same conversation. The model's steps are scripted before the
 * process that needs them starts. What was kept is judged both from the files and from the body of
 * the request that follows `--resume`.
 */
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync, statSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { TestTranscript } from '@tarn-code/core/sessions/testTranscripts';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { beforeEach, expect, test } from 'vitest';
import { startPipedTarn, type TarnRun } from './support/runTarn.ts';
import { home, server as model, useModelAndHome } from './support/scenario.ts';

// A few rounds show a coarse fault at once; the rare ones need `RECORDING_ROUNDS=100`.
const ROUNDS = Number(process.env['RECORDING_ROUNDS'] ?? 5);
/**
 * Grows with the rounds: 5 of them allow 160 seconds, 100 allow 2,060.
 */
const TIME_LIMIT = 60_000 + ROUNDS * 20_000;

let id: string;

useModelAndHome({ signedIn: true });

beforeEach(() => {
  id = randomUUID();
});

const env = {
  TARN_CODE_SUPPRESS_YOLO_WARNING: '1',
  NO_COLOR: '1',
  // The process that is killed has to be the one that writes.
  TARN_CODE_NO_RELAUNCH: '1',
};
/**
 * Gives the running process back at once, so that a test can kill it; `ask` waits for its end.
 */
const start = (prompt: string, ...options: string[]): TarnRun =>
  startPipedTarn(['-y', '-p', prompt, ...options], { home, env });
const ask = (prompt: string, ...options: string[]) => start(prompt, ...options).ended;

const readSession = () =>
  new SessionService(home.project, { runtimeBaseDir: home.tarnHome }).loadSession(id);
const getTranscriptPath = () =>
  new SessionService(home.project, {
    runtimeBaseDir: home.tarnHome,
  }).getSessionTranscriptPath(id);
/**
 * Throws when the folder is missing, so an empty list also proves that it was made.
 */
const listLocks = () => readdirSync(join(home.tarnHome, 'session-locks'));

/** Whoever goes on with a session that was cut off is told so. */
const ONLY_NOTICE = /^(Previous session appears to have stopped .*\n)?$/;

test('who is killed has written down the prompt before it left, and a call before it ran', async () => {
  // `touch` shows that the command has begun, and `sleep 30` keeps it running until the kill.
  const touch = { name: 'run_shell_command', arguments: { command: 'touch ran; sleep 30' } };
  model.addSteps({ toolCalls: [touch] });
  const run = start('change something', '--session-id', id);
  await model.waitForRequest(1);
  expect(readFileSync(getTranscriptPath(), 'utf8')).toContain('change something');
  await expect.poll(() => readdirSync(home.project), { interval: 5 }).toContain('ran');
  run.process.kill('SIGKILL');
  // A killed process writes nothing more, so this was on disk while the command ran.
  expect(readFileSync(getTranscriptPath(), 'utf8')).toContain('touch ran');
  await run.ended;
});

test('a turn with a tool call is recorded with all that belongs to it', async () => {
  home.write('a.txt', 'TEXT-OF-A');
  model.addSteps(readFile('a.txt'), { text: 'Done.' }, { text: 'Again.' });
  expect(await ask('read a.txt', '--session-id', id)).toEqual({
    code: 0,
    signal: null,
    stdout: 'Done.\n',
    stderr: '',
  });
  const lines = readFileSync(getTranscriptPath(), 'utf8').trimEnd().split('\n');
  const records = lines.map(line => JSON.parse(line));
  expect(records.map(({ type, subtype }) => subtype ?? type)).toEqual([
    'file_history_snapshot',
    'user',
    'session_model',
    'ui_telemetry',
    'assistant',
    'tool_result',
    'ui_telemetry',
    'ui_telemetry',
    'assistant',
    'branch_checkpoint',
    'conversation_start',
  ]);
  // The records form one unbroken chain: with the uuids a, b, c the parents are null, a, b.
  expect(records.map(it => it.parentUuid)).toEqual(
    [null, ...records.map(it => it.uuid)].slice(0, -1),
  );
  expect(lines[1]).toContain(`"type":"user","provenance":"real_user","cwd":"${home.project}"`);
  expect(listLocks()).toEqual([]);
  // No bit for group or others may be set: 0o600 passes, 0o644 would leave 0o044.
  if (process.platform !== 'win32') expect(statSync(getTranscriptPath()).mode & 0o077).toBe(0);

  expect(await ask('and now?', '--resume', id)).toMatchObject({ stdout: 'Again.\n', stderr: '' });
  // The first run took two requests, one for the call and one for the answer; this is the resumed
  // one.
  const { bodyText } = model.requests[2]!;
  for (const text of ['read a.txt', 'TEXT-OF-A', 'Done.', 'and now?']) {
    expect(bodyText).toContain(text);
  }
  const promptIds = new Set(
    (await readSession())?.fileHistorySnapshots?.map(({ promptId }) => promptId.slice(-2)),
  );
  expect(promptIds).toEqual(new Set(['#1', '#2']));
});

test('ids that can not be meant are refused', async () => {
  model.addSteps({ text: 'Hello.' });
  await ask('hi', '--session-id', id);
  const other = randomUUID();
  // Saved under the same home but for another folder. The space in its name makes the quotes in
  // the suggested `cd` necessary.
  const elsewhere = new TestTranscript('/some where').turn('a', 'b');
  elsewhere.write(new SessionService('/some where', { runtimeBaseDir: home.tarnHome }));
  // Results keep the order of the calls, whichever ends first. All four are turned away before the
  // model is asked: the one request counted below is that of the first session.
  const refusals = await Promise.all([
    ask('hi', '--session-id', id),
    ask('hi', '--resume', other),
    ask('hi', '--resume', elsewhere.sessionId),
    ask('hi', '--resume', '../x'),
  ]);
  expect(refusals.map(it => it.code)).toEqual([78, 78, 78, 78]);
  expect(refusals.map(it => it.stderr.trimEnd())).toEqual([
    `There is a session ${id} already. Go on with it: node ${tarnProgram} --resume ${id}`,
    `There is no saved session ${other} in this folder.`,
    `The session ${elsewhere.sessionId} belongs to another folder. Go on with it there: cd '/some where' && node ${tarnProgram} --resume ${elsewhere.sessionId}`,
    expect.stringMatching(/^--resume needs the id of a session/),
  ]);
  expect(model.requests).toHaveLength(1);
  expect(listLocks()).toEqual([]);
});

test(
  'whatever was answered outlives the process, wherever that is killed',
  async () => {
    home.write('a.txt', 'x');
    model.addSteps({ text: 'BEGIN.' });
    await ask('begin', '--session-id', id);
    const answered = ['BEGIN.'];
    for (let round = 0; round < ROUNDS; round++) {
      const answer = `ANSWER-${round}.`;
      // The answer comes in two pieces 40 ms apart, `ANSWE` and `R-0.` in round 0, so a kill can
      // fall between them.
      const pieces = [{ text: answer.slice(0, 5) }, { waitMs: 40 }, { text: answer.slice(5) }];
      // While the prompt is the last message, the model calls a tool. Once the result follows it,
      // the prompt is found only in the body, and the answer is given. The full stop keeps `ask
      // 1.` apart from `ask 10.`.
      model.addSteps(
        { ...readFile('a.txt'), when: { lastMessage: `ask ${round}.` } },
        { pieces, when: { body: `ask ${round}.` } },
      );
      // Index of this round's first request, which carries the history as it was loaded after the
      // last kill.
      const before = model.requests.length;
      const run = start(`ask ${round}.`, '--resume', id);
      await expect.poll(() => model.requests.length, { interval: 5 }).toBeGreaterThan(before);
      // Up to 0.4 s, so that the kill may strike during the tool call, within the answer or after
      // it.
      await sleep(Math.random() * 400);
      run.process.kill('SIGKILL');
      const { stdout, stderr } = await run.ended;
      expect(stderr).toMatch(ONLY_NOTICE);
      const { bodyText } = model.requests[before]!;
      expect(answered.filter(text => !bodyText.includes(text))).toEqual([]);
      // Only an answer that was printed in full has to last; one that was cut off may be missing
      // later without failing the test.
      if (stdout.includes(answer)) answered.push(answer);
      expect((await readSession())?.historyGaps).toEqual([]);
    }
    model.addSteps({ text: 'END.' });
    const { code, stderr } = await ask('end', '--resume', id);
    expect({ code, stderr }).toEqual({ code: 0, stderr: expect.stringMatching(ONLY_NOTICE) });
  },
  TIME_LIMIT,
);

test(
  'of two that go on with a session at once, one does',
  async () => {
    model.addSteps({ text: 'Hello.' });
    await ask('begin', '--session-id', id);
    for (let round = 0; round < ROUNDS; round++) {
      // The hold keeps the winner busy until the loser has given up. Without it the winner might
      // finish first, and the other could then rightly go on with the session.
      model.addSteps({ text: `${round}`, hold: `${round}` });
      const runs = [ask('one', '--resume', id), ask('two', '--resume', id)];
      expect(await Promise.race(runs)).toMatchObject({
        code: 1,
        stdout: '',
        stderr: `This session is already open in another Tarn process.\nIf no other tarn runs, free it with: tarn sessions unlock ${id}\n`,
      });
      model.release(`${round}`);
      const results = await Promise.all(runs);
      expect(results.map(it => it.stdout).sort()).toEqual(['', `${round}\n`]);
    }
    // One prompt from the start and one for each round, so 6 for 5 rounds: the loser has recorded
    // nothing.
    const prompts = (await readSession())?.conversation.messages.filter(it => it.type === 'user');
    expect(prompts).toHaveLength(1 + ROUNDS);
  },
  TIME_LIMIT,
);

test.each(['SIGTERM', 'SIGHUP'] as const)('%s gives the session free', async signal => {
  // The answer starts and then stays open, so the signal meets a process in the middle of its
  // turn.
  model.addSteps({ text: ['Half ', 'an answer'], ending: 'silence' }, { text: 'Whole.' });
  const run = start('hi', '--session-id', id);
  await expect.poll(() => model.requests.length).toBe(1);
  run.process.kill(signal);
  expect(await run.ended).toMatchObject({ signal });
  expect(listLocks()).toEqual([]);
  expect(await ask('go on', '--resume', id)).toMatchObject({ code: 0, stdout: 'Whole.\n' });
});

test('a torn last line costs only itself', async () => {
  model.addSteps({ text: 'FIRST.' }, { text: 'SECOND.' }, { text: 'THIRD.' }, { text: 'FOURTH.' });
  await ask('a', '--session-id', id);
  // Cuts into the last record and takes its line break away. What is written next must not be
  // joined to the stump, or it would be lost with it.
  truncateSync(getTranscriptPath(), statSync(getTranscriptPath()).size - 20);
  for (const prompt of ['b', 'c', 'd']) await ask(prompt, '--resume', id);
  const { bodyText } = model.requests[3]!;
  for (const text of ['FIRST.', 'SECOND.', 'THIRD.']) expect(bodyText).toContain(text);
  expect((await readSession())?.historyGaps).toEqual([]);
});

test('where nothing can be saved, a new conversation goes on and an old one does not', async () => {
  // A file in place of the folder makes it impossible to lock a session.
  home.write(join(home.tarnHome, 'session-locks'), 'not a folder');
  model.addSteps({ text: 'Hello.' });
  const result = await ask('hi');
  expect(result).toMatchObject({ code: 0, stdout: 'Hello.\n' });
  expect(result.stderr).toMatch(/^Warning: this conversation is not saved\. .*session-locks/);
  expect(result.stderr.match(/\n/g)).toHaveLength(1);
  expect(await ask('hi', '--resume', id)).toMatchObject({ code: 1, stdout: '' });
});

test.skipIf(process.platform === 'win32')(
  'a full disk ends the recording, not the answer',
  async () => {
    // The numbers 0 to 7,999 with spaces between them make 38,889 characters, more than the 32
    // blocks of 1,024 bytes (32,768) that a file may hold below.
    const long = Array.from({ length: 8_000 }, (_, at) => at).join(' ');
    model.addSteps({ text: 'FIRST.' }, { text: long }, { text: 'THIRD.' });
    await ask('a', '--session-id', id);
    const askWithLimit = (blocks: number, ...words: string[]) => {
      // `bash -c` takes what follows the script as `$0` and `$@`, so `exec` replaces the shell
      // with node under the same limit. The output goes through a pipe, which the limit does not
      // touch.
      const limited = [`ulimit -f ${blocks}; exec "$0" "$@"`, process.execPath, tarnProgram];
      return promisify(execFile)('bash', ['-c', ...limited, '-y', ...words], {
        cwd: home.project,
        env: { ...home.env, ...env },
      });
    };
    const { stdout, stderr } = await askWithLimit(32, '-p', 'b', '--resume', id);
    expect(stdout).toBe(`${long}\n`);
    expect(stderr).toMatch(/^Warning: the rest of this conversation is not saved: .*EFBIG/);
    expect(stderr).toContain(`--resume ${id}`);

    const later = await ask('c', '--resume', id);
    expect(later).toMatchObject({ stdout: 'THIRD.\n', stderr: expect.stringMatching(ONLY_NOTICE) });
    expect(model.requests[2]!.bodyText).toContain('FIRST.');
    expect((await readSession())?.historyGaps).toEqual([]);

    // There is room for the lock of a session, and not even for its first prompt.
    model.addSteps(readFile('a.txt'), { text: 'NEW.' });
    // One block is 1,024 bytes, too little for a prompt of 2,000 characters. The turn goes on
    // through a tool call to its answer, and the warning must still come once.
    const unsaved = await askWithLimit(1, '-p', 'd'.repeat(2_000));
    expect(unsaved.stdout).toBe('NEW.\n');
    expect(unsaved.stderr.match(/not saved/g)).toHaveLength(1);
  },
);

function readFile(file: string): ModelStep {
  return { toolCalls: [{ name: 'read_file', arguments: { file_path: file } }] };
}
