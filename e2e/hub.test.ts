/*
 * Runs sessions as child processes and drives them from outside: a command goes to stdin as one
 * line of JSON, and its report comes back as one line on stdout. The tests then check three things
 * against each other: the reports, the requests that reached the scripted model server, and the
 * files and process list under a temporary home. Model answers have to be queued before the prompt
 * that uses them up. A step with a hold stays open until the test releases it, which lets a test
 * act while a turn is running.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { Storage } from '@tarn-code/core/config/storage/storage';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { HubCommand, HubReport } from './support/hub.ts';
import { buildScript } from './support/runScript.ts';
import { runTarn } from './support/runTarn.ts';
import { endAfterTest, home, server as model, useModelAndHome } from './support/scenario.ts';

/** Where the sessions begin; the project is the folder they move to. */
let start: string;

/**
 * A running session. Reports carry no number of their command and are matched by order alone, so a
 * call of tell has to be awaited before the next one.
 */
interface Session {
  id: string;
  process: ChildProcessWithoutNullStreams;
  tell(command: HubCommand): Promise<unknown>;
}

useModelAndHome({ signedIn: true, git: false });

beforeEach(() => {
  // Lies beside the project folder, so that "../project" leads from here to the project.
  start = join(dirname(home.project), 'start');
  mkdirSync(start);
  // Storage is also used in the process of the test, which needs the same home as the children to
  // arrive at the same paths.
  vi.stubEnv('TARN_HOME', home.tarnHome);
});

afterEach(() => vi.unstubAllEnvs());

/**
 * Starts the child, and returns once it has written its first line, which is the id of the
 * session. With an id in resume that session goes on instead of a new one.
 */
async function startSession(cwd: string = start, resume?: string): Promise<Session> {
  const script = buildScript('e2e/support/hub.ts');
  const child = spawn(process.execPath, [script, ...(resume ? [resume] : [])], {
    cwd,
    env: home.env,
  });
  // Registered before the first read, so that a child that fails at its start is ended as well.
  endAfterTest(() => child.kill('SIGKILL'));
  // Collected from the start, so that the error for a closed stdout can say why the child ended.
  let errors = '';
  child.stderr.setEncoding('utf8').on('data', text => {
    errors += text;
  });
  // One iterator serves every read. A new one for each read could miss lines that came in between.
  const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
  const read = async () => {
    const { value, done } = await lines.next();
    if (done) throw new Error(`The session has ended. ${errors}`);
    const report: HubReport = JSON.parse(value);
    // A failed command rejects its own tell and leaves the process running, so a test can go on
    // with the same session afterwards.
    if (report.error !== undefined) throw new Error(report.error);
    return report.result;
  };
  return {
    id: String(await read()),
    process: child,
    tell(command) {
      // JSON.stringify escapes line breaks within the text, so a command is one line even when it
      // carries a plan of several lines.
      child.stdin.write(`${JSON.stringify(command)}\n`);
      return read();
    },
  };
}

const getChats = (project: string) => join(new Storage(project).getProjectDir(), 'chats');
/**
 * A folder that does not exist counts as empty, so it makes no difference whether a move removes
 * the old folder or just empties it.
 */
const listFiles = (folder: string) => (existsSync(folder) ? readdirSync(folder).sort() : []);
/** Names without the mark at their end. */
const listPlaces = async () => {
  const { stdout } = await runTarn(['ps', '--json'], { home });
  // The output ends with a line break, which leaves an empty last piece that JSON.parse would
  // refuse.
  const records = stdout.split('\n').flatMap(line => (line ? [JSON.parse(line)] : []));
  return records.map(({ name, cwd }) => [name.slice(0, -3), cwd]);
};
const lastRequest = () => model.requests.at(-1)?.bodyText ?? '';

test('a session goes on in another folder, with all that belongs to it', async () => {
  model.addSteps({ text: 'One.' }, { text: 'Two.' }, { text: 'Three.' }, { text: 'Four.' });
  const atStart = ['start', start];
  const atProject = ['project', home.project];
  // Stays in the project throughout, to show that a move and an end change the record of their own
  // session and leave that of another alone.
  const other = await startSession(home.project);
  const session = await startSession();
  await session.tell({ do: 'prompt', text: 'first question' });
  await vi.waitFor(async () => expect(await listPlaces()).toEqual([atProject, atStart]));

  expect(await session.tell({ do: 'cd', folder: '../project' })).toBe(home.project);
  expect(await session.tell({ do: 'state' })).toMatchObject({
    cwd: home.project,
    directories: [home.project],
  });
  await vi.waitFor(async () => expect(await listPlaces()).toEqual([atProject, atProject]));
  expect(listFiles(getChats(start))).toEqual([]);
  expect(listFiles(getChats(home.project))).toContain(`${session.id}.jsonl`);

  await session.tell({ do: 'prompt', text: 'second question' });
  expect(lastRequest()).toContain(`has changed from ${start} to ${home.project}`);
  await session.tell({ do: 'prompt', text: 'third question' });
  // Listens before the signal is sent, as the event could otherwise be gone before anybody waits
  // for it.
  const ended = new Promise(resolve => session.process.once('close', resolve));
  session.process.kill('SIGTERM');
  await ended;
  // Asked once, without waiting: a session that gets SIGTERM has taken its record away before it
  // closes.
  expect(await listPlaces()).toEqual([atProject]);

  // The transcript now lies with the project. The request has to hold what was said before the
  // move as well as after it.
  const resumed = await runTarn(['--resume', session.id, '-p', 'and now?'], { home });
  expect(resumed).toMatchObject({ code: 0, stdout: 'Four.\n', stderr: '' });
  for (const text of ['first question', 'One.', 'second question', 'Two.', 'Three.']) {
    expect(lastRequest()).toContain(text);
  }
  // Nobody can say goodbye for a process that is killed.
  other.process.kill('SIGKILL');
  await vi.waitFor(async () => expect(await listPlaces()).toEqual([]));
});

test('a move that is refused or fails leaves everything as it was', async () => {
  // The hold splits the answer, so the turn is still running when the first move is tried.
  const pieces = [{ text: 'Slow' }, { hold: 'answer' }, { text: ' answer.' }];
  model.addSteps({ pieces }, { text: 'Saved.' });
  const session = await startSession();
  // Reports back while the answer is still held. The command prompt would wait for its end and
  // block the test.
  await session.tell({ do: 'startPrompt', text: 'question' });
  await vi.waitFor(() => expect(model.requests).toHaveLength(1));
  await expect(session.tell({ do: 'cd', folder: '../project' })).rejects.toThrow(
    'The working folder can only change while the agent is not working.',
  );
  model.release('answer');
  expect(await session.tell({ do: 'waitForPrompt' })).toBe('Slow answer.');

  // A file stands where the folder of the project's data belongs, so this move fails midway
  // instead of being refused.
  const target = new Storage(home.project).getProjectDir();
  mkdirSync(dirname(target), { recursive: true });
  writeFileSync(target, 'in the way');
  await expect(session.tell({ do: 'cd', folder: '../project' })).rejects.toThrow();
  expect(await session.tell({ do: 'state' })).toMatchObject({ cwd: start });
  await session.tell({ do: 'prompt', text: 'second question' });
  await session.tell({ do: 'end' });

  // Resumed from the old folder: what was said after the failed move must have gone on in the same
  // transcript.
  const again = await startSession(start, session.id);
  model.addSteps({ text: 'Third.' });
  await again.tell({ do: 'prompt', text: 'third question' });
  for (const text of ['Slow answer.', 'second question', 'Saved.']) {
    expect(lastRequest()).toContain(text);
  }
});

test('settings that are edited by hand reach the running session', async () => {
  const settingsFile = join(home.tarnHome, 'settings.json');
  const server = (name: string) => ({ command: name, description: 'A server.' });
  home.write(settingsFile, {
    mcpServers: { changed: server('a'), removed: server('b'), untouched: server('c') },
    hooks: { Stop: [{ hooks: [{ type: 'command', command: 'echo stop' }] }] },
  });
  const session = await startSession();
  // A state hands over the server calls since the last one, which is why the same list is empty
  // further down.
  expect(await session.tell({ do: 'state' })).toMatchObject({
    servers: ['connect all: changed,removed,untouched'],
    hasStopHooks: true,
  });

  // Half a file, as an editor may leave it for a moment. The settings from before stay in force,
  // hooks included.
  home.write(settingsFile, '{ "mcpServers": {');
  // That nothing happens can't be waited for, so the change gets a second to do harm.
  await sleep(1_000);
  expect(await session.tell({ do: 'state' })).toMatchObject({ servers: [], hasStopHooks: true });

  // "untouched" keeps its command and gets another description and order of members, which must
  // not connect it anew. "changed" gets another command, "removed" is gone, and so are the hooks.
  home.write(settingsFile, {
    mcpServers: {
      untouched: { description: 'Says something else.', command: 'c' },
      changed: server('other'),
    },
    permissions: { deny: ['Bash(echo secret*)'] },
  });
  // Gathered over all polls, since a poll that fails has already taken its entries from the
  // session.
  const seen: string[] = [];
  await vi.waitFor(async () => {
    const state = await session.tell({ do: 'state' });
    if (isRecord(state) && Array.isArray(state['servers'])) seen.push(...state['servers']);
    expect(state).toMatchObject({ hasStopHooks: false, notices: [] });
    expect(seen).toHaveLength(3);
  });
  expect(seen.toSorted()).toEqual(['connect changed', 'disconnect changed', 'disconnect removed']);

  model.addSteps(runCommand('echo secret-text'), { text: 'Refused.' });
  await session.tell({ do: 'prompt', text: 'say it' });
  expect(lastRequest()).toContain('echo secret*');
  // The quote tells output from command: in the command "echo " stands before the text, while
  // output would begin with it.
  expect(lastRequest()).not.toContain('"secret-text');
});

test('the model hears of the end of plan mode once, and finds its plan again', async () => {
  model.addSteps({ text: '1' }, { text: '2' }, { text: '3' });
  const session = await startSession();
  await session.tell({ do: 'mode', mode: 'plan' });
  await session.tell({ do: 'prompt', text: 'plan it' });
  await session.tell({ do: 'savePlan', text: '# Plan\nDo it.\n' });
  await session.tell({ do: 'mode', mode: 'default' });
  // Counts occurrences: a text that holds the phrase once splits into two pieces, and 2 - 1 is 1.
  const count = () => lastRequest().split('Plan mode is no longer active').length - 1;
  expect(count()).toBe(0);
  await session.tell({ do: 'prompt', text: 'go on' });
  expect(count()).toBe(1);
  await session.tell({ do: 'prompt', text: 'and on' });
  // Still one, though the request carries the whole conversation: the note from the turn before is
  // in it, and no second has joined it.
  expect(count()).toBe(1);
  await session.tell({ do: 'end' });

  const again = await startSession(start, session.id);
  expect(await again.tell({ do: 'loadPlan' })).toBe('# Plan\nDo it.\n');
});

test('open todo items come up again in every tenth request', async () => {
  const session = await startSession();
  const turns = 25;
  const calls = Array.from({ length: turns }, (_, index) => runCommand(`echo ${index}`));
  // The first answer is held until the reminder is set, so that it is there before the second
  // request. Later answers follow without a stop.
  model.addSteps({ ...calls[0], hold: 'work' }, ...calls.slice(1), { text: 'Done.' });
  await session.tell({ do: 'startPrompt', text: 'work' });
  await vi.waitFor(() => expect(model.requests).toHaveLength(1));
  await session.tell({ do: 'remindOf', text: 'OPEN ITEMS' });
  model.release('work');
  await session.tell({ do: 'waitForPrompt' });
  // 25 answers with a call lead to one further request each, and the first request makes 26.
  expect(model.requests).toHaveLength(turns + 1);
  // Three pieces mean two reminders, as many as full tens fit into 26 requests. They stay in the
  // conversation, so the last request shows both.
  expect(lastRequest().split('OPEN ITEMS')).toHaveLength(3);
});

function runCommand(command: string): ModelStep {
  return {
    toolCalls: [{ name: 'run_shell_command', arguments: { command, is_background: false } }],
  };
}

/**
 * The test for null is needed because typeof null is "object" too. Arrays also pass.
 */
function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}
