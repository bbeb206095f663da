/*
 * Runs the real program against a scripted model server and checks what hooks can refuse, add,
 * change or delay. A test first writes the hooks with setHooks and queues the model's steps, then
 * starts the program with runProgram, or with startProgram if it has to send a signal meanwhile.
 * Two tests go through runScript instead and read its reports. The results show in the requests
 * the model received, in the output and in files that the hooks leave in the project folder.
 */
import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { isRunning } from '@tarn-code/testkit/conditions/isRunning';
import { WITH_WAITING_PARENT } from '@tarn-code/testkit/homes/createTestHome';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { expect, test } from 'vitest';
import { runForReports } from './support/runScript.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome({ git: false });

const ls = call('run_shell_command', { command: 'echo listed' });
/**
 * Reads home.project at each call and not while the module loads, so the path belongs to the home
 * of the running test.
 */
const noteWith = (content: string) => ({ file_path: join(home.project, 'note.txt'), content });
const writeNote = () => call('write_file', noteWith('hi'));
/** Writes down its processes and can't be asked to end. */
const HANGING = 'echo $$ >> pids; trap "" TERM; sleep 600 & echo $! >> pids; wait';

test('hooks refuse a call, add to a result and to the prompt', async () => {
  // Two ways of answering are used here: exit status 2 with a reason on stderr refuses the call,
  // while JSON on stdout adds context. The matchers Write and Bash have to catch the tools
  // write_file and run_shell_command.
  setHooks({
    UserPromptSubmit: [command(answer({ additionalContext: 'The word is MAPLE.' }))],
    PreToolUse: [{ matcher: 'Write|Edit', ...command('echo "not on Fridays" >&2; exit 2') }],
    PostToolUse: [{ matcher: 'Bash', ...command(answer({ additionalContext: 'It was blue.' })) }],
  });
  server.addSteps(writeNote(), ls, DONE);
  const { exitCode } = await runProgram();
  expect(exitCode).toBe(0);
  expect(existsSync(join(home.project, 'note.txt'))).toBe(false);
  // Each request ends with what is new to the model: first the prompt, then the outcome of the
  // write, then that of the shell command.
  const [first, second, third] = server.requests.map(request => request.lastMessage);
  expect(first).toContain('The word is MAPLE.');
  expect(second).toContain('not on Fridays');
  expect(third).toMatch(/listed[\s\S]*It was blue\./);
});

test('a hook that hangs holds nothing up and leaves nothing running', async () => {
  // The timeout counts in milliseconds. A guard that runs out of time has given no verdict, so the
  // command is still expected to run.
  setHooks({ PreToolUse: [{ matcher: 'Bash', ...command(HANGING, { timeout: 1_000 }) }] });
  server.addSteps(ls, DONE);
  const { exitCode, stderr } = await runProgram();
  expect(exitCode).toBe(0);
  expect(server.requests[1]!.lastMessage).toContain('listed');
  expect(stderr).toContain('has judged nothing');
  expect(stderr).toContain('timed out after 1000ms');
  // The shell and its sleep both ignore SIGTERM, since a child inherits ignored signals, so
  // SIGTERM alone would not make them disappear.
  await waitFor(() => findLivingHooks().length === 0);
});

// The exit codes are 128 plus the number of the signal: 2 gives 130, 15 gives 143 and 3 gives 131.
test.each([
  ['SIGINT', 130],
  ['SIGTERM', 143],
  ['SIGQUIT', 131],
] as const)(
  '%s in the middle of a guard ends it, and the guarded call does not run',
  async (signal, exitCode) => {
    // Has to come before startProgram, which copies home.env when it spawns.
    Object.assign(home.env, WITH_WAITING_PARENT);
    setHooks({ PreToolUse: [command(HANGING)] });
    server.addSteps(writeNote(), DONE);
    const { child, ended } = startProgram();
    // Two living processes, the shell and its sleep, show that the guard is under way when the
    // signal is sent.
    await waitFor(() => findLivingHooks().length === 2);
    // As a terminal does it: to the program and the parent that waits for it.
    process.kill(-child.pid!, signal);
    expect(await ended).toMatchObject({ exitCode });
    await waitFor(() => findLivingHooks().length === 0);
    expect(existsSync(join(home.project, 'note.txt'))).toBe(false);
  },
);

test('a hook keeps the todo list from getting items', async () => {
  setHooks({
    TodoCreated: [
      command(
        'grep -q "todo_content.:.[^\\"]*delete" && echo "Nothing is deleted." >&2 && exit 2; exit 0',
      ),
    ],
  });
  const item = (id: string, content: string) => ({ id, content, status: 'pending' });
  const first = [item('1', 'Write it')];
  // The second call sends the old item along with the new one. It is refused, so the file must
  // still hold the first list alone.
  const steps = [first, [...first, item('2', 'delete all')]].map(todos =>
    call('todo_write', { todos }),
  );
  server.addSteps(...steps, DONE);
  await runProgram();
  expect(server.requests[1]!.lastMessage).toContain('is saved');
  expect(server.requests[2]!.lastMessage).toContain('Nothing is deleted.');
  const [file] = await readTodoFiles();
  expect(file).toMatchObject({ todos: first, planId: expect.any(String) });
});

test('no hook runs when the user has switched them off, nor one of a folder nobody trusts', async () => {
  const guard = { PreToolUse: [command('touch ran; exit 2')] };
  // The guard would both create the file ran and refuse the call, so the written note shows that
  // it was not obeyed.
  setHooks({ disableAll: true, ...guard });
  server.addSteps(writeNote(), DONE);
  await runProgram();
  expect(home.read('note.txt')).toBe('hi');

  // The user's own hooks are emptied first, so that only the hook of the untrusted project folder
  // is left to run. It is tied to SessionStart and thus needs no tool call.
  setHooks({});
  home.write('.tarn/settings.json', { hooks: { SessionStart: guard.PreToolUse } });
  home.write(join(home.tarnHome, 'trusted-folders.json'), { [home.project]: 'DO_NOT_TRUST' });
  server.addSteps(DONE);
  await runProgram('default');
  // Checked once at the end, this covers both runs, since nothing removes the file in between.
  expect(existsSync(join(home.project, 'ran'))).toBe(false);
});

test('web endpoints and models judge too', async () => {
  const received: string[] = [];
  const endpoint = createServer((request, response) => {
    request.setEncoding('utf8').on('data', (text: string) => received.push(text));
    request.on('end', () => {
      response.setHeader('content-type', 'application/json');
      response.end(
        JSON.stringify({ decision: 'block', reason: `Key ${request.headers['x-key']}.` }),
      );
    });
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise(resolve => endpoint.once('listening', resolve));
  const { port } = endpoint.address() as AddressInfo;
  // Only the first of the two variables is in allowedEnvVars. The second must become nothing,
  // which shows in the reason: the full stop follows directly after the first value.
  const headers = { 'X-Key': '$HOOK_KEY$OPENAI_API_KEY' };
  const http = {
    type: 'http',
    url: `http://127.0.0.1:${port}/`,
    headers,
    allowedEnvVars: ['HOOK_KEY'],
  };
  const prompt = { type: 'prompt', prompt: 'Only listing is fine.' };
  setHooks({
    PreToolUse: [
      { matcher: 'Write', hooks: [http] },
      { matcher: 'Bash', hooks: [prompt] },
    ],
  });
  // The verdict is wrapped in a code fence, as models like to do, and must be understood all the
  // same.
  const verdict = '```json\n{"ok": false, "reason": "That is no listing."}\n```';
  // This step is bound to a request that contains the hook's prompt, so the queue for the main
  // conversation keeps its order.
  server.addSteps({ when: { body: 'Only listing is fine.' }, text: verdict });
  server.addSteps(writeNote(), ls, DONE);
  try {
    await runProgram();
  } finally {
    endpoint.close();
  }
  const messages = server.requests.map(({ lastMessage }) => lastMessage);
  expect(messages[1]).toContain('Key secret-of-hook.');
  expect(JSON.parse(received.join(''))).toMatchObject({
    hook_event_name: 'PreToolUse',
    tool_name: 'write_file',
    tool_input: { content: 'hi' },
  });
  // The prompt hook sends a request of its own to the same server, so the last message is taken
  // from the end and not by a fixed index.
  expect(messages.at(-1)).toContain('That is no listing.');
});

test('hooks hear once of the end, and one in the background may finish', async () => {
  // The background hook takes a second and the display hook half a second. Their files are read
  // right after the program has ended, without further waiting, so it must have let both finish.
  const slow = command('sleep 1; echo done >> background', { async: true });
  setHooks({
    Stop: [slow],
    MessageDisplay: [command('sleep 0.5; cat >> shown')],
    SessionEnd: [command('cat >> ends'), command('echo "Bye."; exit 0')],
  });
  server.addSteps(DONE);
  const { stdout, stderr } = await runProgram();
  expect(stdout).toBe('Done.\n');
  expect(stderr).toContain('Bye.');
  const ends = home.read('ends').trim().split('\n');
  // The file gets one line for each time the hook is called, and the expected array has one entry,
  // so a second SessionEnd would fail here.
  expect(ends.map(line => JSON.parse(line))).toMatchObject([{ reason: 'exit' }]);
  expect(home.read('background')).toBe('done\n');
  expect(home.read('shown')).toMatch(/"displayed_text":"Done\.","is_final":true}\n$/);
});

// Both processes of the program get the signal, and the one that waits passes it on as well.
test.each(['SIGHUP', 'SIGTERM'] as const)('hooks hear of the end by %s', async signal => {
  // The pause makes the hook outlast a program that would exit at once on the signal.
  setHooks({ SessionEnd: [command('sleep 0.5; touch ended')] });
  // The answer is held back, so the program is still waiting for the model when the signal
  // arrives.
  server.addSteps({ hold: 'answer', ...DONE });
  const { child, ended } = startProgram();
  await waitFor(() => server.requests.length === 1);
  process.kill(-child.pid!, signal);
  await ended;
  expect(existsSync(join(home.project, 'ended'))).toBe(true);
});

test('a program reads in the stream what hooks have for the user', async () => {
  setHooks({ SessionStart: [command('echo "Welcome."')], SessionEnd: [command('echo "Bye."')] });
  server.addSteps(DONE);
  const { stdout, stderr } = await runProgram('yolo', '--output-format', 'stream-json');
  const lines = stdout.trim().split('\n');
  // Four lines and no more: the words of the SessionEnd hook come after the result and go to
  // stderr instead.
  expect(lines.map(line => JSON.parse(line))).toMatchObject([
    { subtype: 'init' },
    { subtype: 'hook_message', message: 'Welcome.', hook_event_name: 'SessionStart' },
    { type: 'assistant' },
    { type: 'result' },
  ]);
  expect(stderr).not.toContain('Welcome.');
  expect(stderr).toContain('Bye.');
});

test('a hook that hangs at the end does not keep the program from ending', async () => {
  setHooks({ SessionEnd: [command(HANGING)] });
  server.addSteps(DONE);
  const { exitCode, stderr } = await runProgram();
  expect(exitCode).toBe(0);
  expect(stderr).toContain('took too long');
  await waitFor(() => findLivingHooks().length === 0);
});

test('a hook answers a question in the place of the user, and one that only looks on does not', async () => {
  // Besides allowing the call, the hook replaces its input, so the note must hold the new content
  // and not "hi".
  const allow = { decision: 'allow', hookSpecificOutput: { updatedInput: noteWith('changed') } };
  // Only the command with "touch refused" gets exit status 2. Otherwise the hook prints plain text
  // and exits with 0, which decides nothing and leaves the question to the user.
  const ofShell = 'grep -q "touch refused" && echo "Not that." >&2 && exit 2; echo "I look on."';
  setHooks({
    PermissionRequest: [
      { matcher: 'Write', ...command(`echo '${JSON.stringify(allow)}'`) },
      { matcher: 'Bash', ...command(ofShell) },
    ],
  });
  const touch = (name: string) => call('run_shell_command', { command: `touch ${name}` });
  server.addSteps(writeNote(), touch('refused'), touch('asked'), DONE);
  // One answer is enough, because only the third call gets as far as asking.
  const reports = await runScript('permissions', JSON.stringify({ answers: [['proceed_once']] }));
  expect(reports).toMatchObject([
    { status: 'success', wasAsked: false },
    { status: 'error', wasAsked: false, text: expect.stringContaining('Not that.') },
    { status: 'success', wasAsked: true },
  ]);
  expect(home.read('note.txt')).toBe('changed');
  expect(existsSync(join(home.project, 'refused'))).toBe(false);
});

test('who deletes a session and ends leaves its hook the time to finish, but not for ever', async () => {
  // One hook needs a second and the other never ends. The first must have written its file by the
  // time the script returns, and the second must be gone soon after.
  setHooks({ SessionDelete: [command('sleep 1; cat >> deleted'), command(HANGING)] });
  await runScript('deleteSession', 'old-session');
  expect(JSON.parse(home.read('deleted'))).toMatchObject({ deleted_session_id: 'old-session' });
  await waitFor(() => findLivingHooks().length === 0);
});

/** Runs a small program around the engine and gives what it reports. */
function runScript(name: string, ...options: string[]): Promise<unknown[]> {
  const env = { ...home.env, ...server.env };
  return runForReports(`e2e/support/${name}.ts`, options, { cwd: home.project, env });
}

function setHooks(hooks: object): void {
  home.write(join(home.tarnHome, 'settings.json'), { hooks });
}

/**
 * Gives a group without a matcher, which tests add by spreading the result beside one. The extra
 * fields, such as timeout or async, land in the hook itself.
 */
function command(text: string, fields: object = {}) {
  return { hooks: [{ type: 'command', command: text, ...fields }] };
}

/**
 * The JSON stands in single quotes for the shell, so the texts passed in must not contain an
 * apostrophe.
 */
function answer(hookSpecificOutput: object): string {
  return `echo '${JSON.stringify({ hookSpecificOutput })}'`;
}

interface Ended {
  exitCode: number | null;
  signal: NodeJS.Signals | null;
  stdout: string;
  stderr: string;
}

function runProgram(mode?: string, ...more: string[]): Promise<Ended> {
  return startProgram(mode, ...more).ended;
}

/**
 * The default mode yolo lets calls run without asking, so a refusal in these tests comes from a
 * hook. Use it directly when the child is needed while it runs; otherwise runProgram is enough.
 */
function startProgram(mode = 'yolo', ...more: string[]) {
  const options = [tarnProgram, '--approval-mode', mode, ...more, '-p', 'Go on.'];
  const env = { ...home.env, ...server.env, HOOK_KEY: 'secret-of-hook' };
  // Being detached gives the child a process group of its own, so a signal to that group does not
  // hit the test runner.
  const child = spawn(process.execPath, options, {
    cwd: home.project,
    env,
    stdio: 'pipe',
    detached: true,
  });
  // Closes the input at once, so the program does not wait for more of the prompt from the pipe.
  child.stdin.end();
  const texts = { stdout: '', stderr: '' };
  for (const name of ['stdout', 'stderr'] as const) {
    child[name].setEncoding('utf8').on('data', text => {
      texts[name] += text;
    });
  }
  // Waits for close and not for exit, because output may still arrive after the exit and the texts
  // would be incomplete.
  const ended = new Promise<Ended>(resolve => {
    child.on('close', (exitCode, signal) => resolve({ exitCode, signal, ...texts }));
  });
  return { child, ended };
}

/** Those processes of hanging hooks that are still there. */
function findLivingHooks(): number[] {
  const file = join(home.project, 'pids');
  // Hooks append to the file, so it lists the processes of all hanging hooks of the test. Without
  // the file the list is empty.
  const pids = existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n').map(Number) : [];
  return pids.filter(isRunning);
}

async function waitFor(isSo: () => boolean, limitMs = 45_000): Promise<void> {
  const end = Date.now() + limitMs;
  // The loop ends quietly at the limit. The check after it asks once more and is what fails the
  // test.
  while (!isSo() && Date.now() < end) await wait(20);
  expect(isSo()).toBe(true);
}

async function readTodoFiles(): Promise<unknown[]> {
  const { readdir } = await import('node:fs/promises');
  const folder = join(home.tarnHome, 'todos');
  const names = await readdir(folder);
  return names.map(name => JSON.parse(readFileSync(join(folder, name), 'utf8')));
}
