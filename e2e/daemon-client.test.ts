/** The published client library, as a program of the user imports it. */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type * as Library from '@tarn-code/cli/daemonClient/client';
import { DaemonClient } from '@tarn-code/cli/daemonClient/daemonClient';
import { SessionView } from '@tarn-code/cli/daemonClient/session/sessionView';
import { projectFolder, tarnProgram } from '@tarn-code/testkit/projectFolder';
import { beforeAll, expect, test } from 'vitest';
import { startDaemon, type TestDaemon } from './support/daemon.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome({ git: false });

const packageFolder = dirname(tarnProgram);
/**
 * Only the types come from the source. The value is loaded from the built `client.mjs` before the
 * tests, so `openSession` runs the packaged library.
 */
let library: typeof Library;

beforeAll(async () => {
  // An absolute path has to become a file URL first, because `import()` would take a Windows drive
  // letter for a scheme.
  library = await import(pathToFileURL(join(packageFolder, 'dist', 'client.mjs')).href);
});

const say = (text: string) => ({ prompt: [{ type: 'text', text }] });

/**
 * Opens a session through the packaged library, whose `DaemonClient` hides the imported one of the
 * same name here. Each call makes a client id of its own, so two calls for one `sessionId` count
 * as two clients of the same session.
 */
async function openSession(daemon: TestDaemon, request: Library.CreateSessionRequest = {}) {
  const { DaemonClient, DaemonSessionClient, createClientId } = library;
  const client = new DaemonClient({ baseUrl: daemon.url });
  return DaemonSessionClient.createOrAttach(client, request, createClientId());
}

test('the example of the guide prints an answer, allows a tool, and ends', async () => {
  const daemon = await startDaemon();
  const guide = join(projectFolder, 'docs', 'users', 'features', 'daemon-client.md');
  // Takes the first fenced `js` block of the guide, without the fences, so a change to that
  // example changes what runs here.
  const example = /```js\n([\s\S]*?)```/.exec(readFileSync(guide, 'utf8'))?.[1] ?? '';
  const modules = join(home.project, 'node_modules', '@tarn-code');
  mkdirSync(modules, { recursive: true });
  // The link lets the example find the package by its name, as if it were installed in the
  // project. A junction needs no special rights on Windows; other systems ignore the type.
  symlinkSync(packageFolder, join(modules, 'tarn-code'), 'junction');
  writeFileSync(join(home.project, 'example.mjs'), example);
  server.addSteps(call('run_shell_command', { command: 'echo hi > greeting.txt' }), {
    text: 'Written.',
  });

  const program = spawn(process.execPath, ['example.mjs', daemon.url], { cwd: home.project });
  const output: string[] = [];
  for (const stream of [program.stdout, program.stderr]) {
    stream.on('data', piece => output.push(String(piece)));
  }
  // `close` comes after both streams have ended, so `output` is complete by then. The pair is the
  // exit code and the signal.
  expect(await once(program, 'close')).toEqual([0, null]);
  // Both streams go into one text and the pattern is anchored at both ends, so any stray warning
  // or error would fail the test.
  expect(output.join('')).toMatch(/^Allowed: .*greeting\.txt.*\nWritten\.$/);
  expect(existsSync(join(home.project, 'greeting.txt'))).toBe(true);

  // A program in TypeScript learns of its mistakes before it runs.
  writeFileSync(join(home.project, 'typed.mts'), TYPED_PROGRAM);
  const compiler = join(projectFolder, 'node_modules', 'typescript', 'bin', 'tsc');
  const options = ['--noEmit', '--strict', '--target', 'es2022', '--module', 'nodenext'];
  const check = spawnSync(process.execPath, [compiler, ...options, 'typed.mts'], {
    cwd: home.project,
    encoding: 'utf8',
  });
  // Exactly one complaint is expected. If the types of the package weren't found, or one of the
  // correct calls didn't fit them, the list would differ.
  expect(check.stdout.match(/^typed\.mts.*/gm)).toEqual([
    expect.stringContaining("'sendPromt' does not exist on type 'DaemonSessionClient'"),
  ]);
});

/**
 * The misspelt `sendPromt` is the one mistake that the compiler has to report; everything else
 * must pass in strict mode. The constant stands below its use, which works because the test body
 * runs only after the module has been evaluated.
 */
const TYPED_PROGRAM = `
import { DaemonClient, DaemonSessionClient } from '@tarn-code/tarn-code/client';
const client = new DaemonClient({ baseUrl: 'http://127.0.0.1:7420' });
const session = await DaemonSessionClient.createOrAttach(client);
await session.prompt({ prompt: [{ type: 'text', text: 'Hello' }] });
await session.sendPromt();
`;

test('a killed daemon is noticed in time, and the session goes on in the next one', async () => {
  const killed = await startDaemon();
  const session = await openSession(killed);
  // The second answer is held back, so its prompt is still under way when the daemon is killed.
  server.addSteps({ text: 'Blue.' }, { text: 'Never said.', hold: 'end' });
  const seen: string[] = [];
  // Reads along without being awaited. The loop ends when the session is closed, and `reading` is
  // awaited there, so the last event is in `seen` before it is checked.
  const reading = (async () => {
    for await (const { type } of session.events()) seen.push(type);
  })();
  expect(await session.prompt(say('Which colour?'))).toMatchObject({ stopReason: 'end_turn' });

  // The handler is attached at once and turns the rejection into a value. Otherwise the error
  // could come while the test waits for the new daemon and count as unhandled.
  const cut = session.prompt(say('And now?')).catch((error: Error) => error);
  await expect.poll(() => server.requests.length).toBe(2);
  killed.child.kill('SIGKILL');
  await killed.exited;
  const killedAt = Date.now();
  // The new daemon takes the same port, as the client knows only the old URL.
  const daemon = await startDaemon(['--port', new URL(killed.url).port]);
  expect(await cut).toMatchObject({
    name: 'DaemonPromptLostError',
    message: expect.stringContaining('The daemon was restarted; the prompt'),
  });
  expect(Date.now() - killedAt).toBeLessThan(30_000);

  // The next prompt waits until the event stream has reached the new daemon; its `turn_complete`
  // could be missed otherwise.
  await expect.poll(() => seen).toContain('state_resync_required');
  server.addSteps({ text: 'Still blue.' });
  expect(await session.prompt(say('And now?'))).toMatchObject({ stopReason: 'end_turn' });
  await expect.poll(() => seen.at(-1)).toBe('turn_complete');
  expect(daemon.url).toBe(killed.url);
  await session.close();
  await reading;
  expect(seen.at(-1)).toBe('session_closed');
});

test('who gives up while waiting ends nobody else’s turn', async () => {
  const daemon = await startDaemon();
  const first = await openSession(daemon);
  const second = await openSession(daemon, { sessionId: first.sessionId });
  expect(second.session.attached).toBe(true);
  // The first answer is held, so the prompt of the second client has to queue behind it.
  server.addSteps({ text: 'First.', hold: 'end' }, DONE);
  const running = first.prompt(say('One'));
  await expect.poll(() => server.requests.length).toBe(1);

  const patience = new AbortController();
  const waiting = second.prompt(say('Two'), patience.signal);
  // The running prompt counts as pending too: it is 2 with the waiting one and 1 again after the
  // abort.
  await expect.poll(async () => (await first.getPendingPrompts()).pendingPrompts.length).toBe(2);
  patience.abort();
  await expect(waiting).rejects.toMatchObject({ name: 'AbortError' });
  await expect.poll(async () => (await first.getPendingPrompts()).pendingPrompts.length).toBe(1);
  // Only this client leaves. The session must stay open, because the first one still waits for its
  // answer.
  await second.detach();

  server.release('end');
  expect(await running).toMatchObject({ stopReason: 'end_turn' });
  expect(await first.prompt(say('Three'))).toMatchObject({ stopReason: 'end_turn' });
  // The prompt that was given up must never reach the model, neither by itself nor along with a
  // later one.
  expect(server.requests.map(({ lastMessage }) => lastMessage).join()).not.toContain('Two');
});

test('two screens show the same session, also after a pause and a restart of the daemon', async () => {
  const killed = await startDaemon();
  const { sessionId } = await openSession(killed);
  const client = new DaemonClient({ baseUrl: killed.url });
  const open = (clientId: string) => SessionView.open(client, sessionId, { clientId });
  const [first, second] = [await open('first'), await open('second')];
  // Reduces a view to its blocks with text. The question about the command has none, so it drops
  // out of the comparisons.
  const draw = ({ blocks }: SessionView) =>
    blocks.flatMap(block => ('text' in block ? `${block.kind}: ${block.text}` : []));
  // `sleep 1` keeps the turn open long enough for a second message. The answer comes in two
  // pieces, which the views have to join into "Written.".
  server.addSteps(call('run_shell_command', { command: 'sleep 1; echo hi > f' }), {
    text: ['Writ', 'ten.'],
  });

  await expect.poll(() => second.connection).toBe('open');
  await first.send('Write f');
  expect(draw(first)).toEqual(['user: Write f']);
  const findQuestion = () => second.blocks.find(({ kind }) => kind === 'permission');
  await expect.poll(findQuestion).toBeDefined();
  const question = findQuestion();
  if (question?.kind !== 'permission') throw new Error('The question is missing.');
  // A paused view can still vote. It just doesn't follow the conversation, so it keeps showing the
  // first message alone until it resumes.
  second.pause();
  expect(await second.vote(question.requestId, question.options[0]?.optionId)).toBe(true);
  await first.send('And hurry');
  const conversation = ['user: Write f', 'user: And hurry', 'assistant: Written.'];
  await expect.poll(() => draw(first)).toEqual(conversation);
  expect(draw(second)).toEqual(['user: Write f']);
  second.resume();
  await expect.poll(() => draw(second)).toEqual(conversation);

  killed.child.kill('SIGKILL');
  await killed.exited;
  await expect.poll(() => first.connection).toBe('lost');
  await expect(first.send('Are you there?')).rejects.toThrow("can't be reached");
  // The message that failed isn't drawn as part of the conversation; it is kept in `unanswered`,
  // from which it isn't lost.
  expect([draw(first), first.unanswered.map(({ text }) => text)]).toEqual([
    conversation,
    ['Are you there?'],
  ]);
  await startDaemon(['--port', new URL(killed.url).port]);
  // Both views find the new daemon by themselves, without being opened again.
  await expect.poll(() => [first.connection, second.connection]).toEqual(['open', 'open']);
  server.addSteps({ text: 'Yes.' });
  await first.send('Are you there?');
  const all = [...conversation, 'user: Are you there?', 'assistant: Yes.'];
  // The question stands there once, although it was sent twice, and both views agree on the whole
  // history.
  await expect.poll(() => [draw(first), draw(second)]).toEqual([all, all]);
  expect(first.unanswered).toEqual([]);
  await Promise.all([first.close(), second.close()]);
});
