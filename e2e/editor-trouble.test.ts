/** Editors and models that don't do what they should. */
import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { isRunning } from '@tarn-code/testkit/conditions/isRunning';
import { expect, test } from 'vitest';
import { useAcpScene } from './support/acpClients.ts';
import { allowedNow } from './support/busyMachine.ts';
import { call, DONE } from './support/steps.ts';

/**
 * These tests let one side misbehave, the model through scripted steps or the editor through the
 * options of `connect`, and look at what the agent still does. Many of them end with one more
 * plain prompt that must finish with `end_turn`, which shows that session and connection have
 * outlived the trouble. The agent is a process of its own, so its pid, stderr and exit code can be
 * checked too.
 */
const scene = useAcpScene();

test('an answer that is too long for the model ends as such', async () => {
  const { server, home } = scene;
  const client = await scene.connect();
  const { sessionId } = await client.newSession(home.project);
  const pieces = ['One, ', 'two, ', 'three, ', 'four, '];
  // All four steps are cut off and all four are used within one prompt: the agent asks the model
  // to go on three times, then gives up with `max_tokens`.
  server.addSteps(...pieces.map(text => ({ text, finishReason: 'length' })));
  const turn = await client.prompt(sessionId, 'Count');
  expect(turn).toMatchObject({ stopReason: 'max_tokens', _meta: { 'tarn.branchPoint': {} } });
  expect(client.text()).toBe(pieces.join(''));
  // One cut followed by a full answer ends normally, so the attempts used up by the turn before do
  // not count against this one.
  server.addSteps({ text: 'One, ', finishReason: 'length' }, { text: 'two.' });
  expect(await client.prompt(sessionId, 'Again')).toMatchObject({ stopReason: 'end_turn' });
});

test('the user of an editor learns why nothing happens for a while', async () => {
  const { server, home } = scene;
  const client = await scene.connect();
  const { sessionId } = await client.newSession(home.project);
  // The 40 seconds are why the pattern below expects two digits in the countdown.
  const headers = { 'retry-after': '40' };
  server.addSteps({ status: 429, headers, error: { message: 'Too many requests' } });
  const turn = client.prompt(sessionId, 'Hello');
  await expect
    .poll(() =>
      client
        .updates()
        .map(({ content }) => content?.text ?? '')
        .join(''),
    )
    .toMatch(/Too many requests.* Retrying in \d\d seconds… \(attempt 1\/\d+\)/);
  // The turn is in the middle of its wait here. The time limit tells a wait that is broken off
  // from one that runs out.
  const startedAt = Date.now();
  await client.cancel(sessionId);
  expect(await turn).toMatchObject({ stopReason: 'cancelled' });
  expect(Date.now() - startedAt).toBeLessThan(allowedNow(2_000));
});

test('an editor that never writes does not keep the user from stopping', async () => {
  const { server, home } = scene;
  const path = join(home.project, 'notes.txt');
  writeFileSync(path, 'one\n');
  // Counts just the requests that stay unanswered, and thereby steers the read handler below.
  let asked = 0;
  const never = () => {
    asked++;
    return new Promise(() => {});
  };
  // In the first prompt `asked` is 0, so reads are answered and the write hangs, which makes it 1.
  // In the second prompt the read of the edit finds 1 and hangs itself, which makes it 2. So a
  // stuck write and a stuck read are both covered.
  const client = await scene.connect({
    capabilities: { fs: { readTextFile: true, writeTextFile: true } },
    handlers: {
      'fs/read_text_file': () => (asked === 1 ? never() : { content: 'one\n' }),
      'fs/write_text_file': never,
    },
  });
  const { sessionId } = await client.newSession(home.project);
  const edit = call('edit', { file_path: path, old_string: 'one', new_string: 'two' });
  server.addSteps(call('read_file', { file_path: path }), edit);
  // The prompt is already running when `stop` is called, as it starts while the arguments are
  // evaluated. Cancelling waits for the count, so that the agent really hangs on the editor by
  // then.
  const stop = async (count: number, turn: Promise<object>) => {
    await expect.poll(() => asked).toBe(count);
    const startedAt = Date.now();
    await client.cancel(sessionId);
    expect(await turn).toMatchObject({ stopReason: 'cancelled' });
    expect(Date.now() - startedAt).toBeLessThan(allowedNow(2_000));
  };
  await stop(1, client.prompt(sessionId, 'Write two'));
  server.addSteps(edit);
  await stop(2, client.prompt(sessionId, 'Once more'));
  server.addSteps(DONE);
  expect(await client.prompt(sessionId, 'Leave it')).toMatchObject({ stopReason: 'end_turn' });
  // The agent must not have written to the disk itself after the editor failed to.
  expect(readFileSync(path, 'utf8')).toBe('one\n');
});

test('each session has the variables of its own folder', async () => {
  const { server, home } = scene;
  const other = join(home.home, 'other');
  mkdirSync(other);
  home.write('.env', 'DATABASE=first\nFIRST_ONLY=1\n');
  home.write(join(other, '.env'), 'DATABASE=second\n');
  home.write(join(home.tarnHome, 'trusted-folders.json'), {
    [home.project]: 'TRUST',
    [other]: 'TRUST',
  });
  const client = await scene.connect({ programArguments: ['-y'] });
  // Both sessions live in one process and start at once, so variables put into a shared
  // environment would mix.
  const sessions = await Promise.all([home.project, other].map(cwd => client.newSession(cwd)));
  const tell = async ({ sessionId }: { sessionId: string }) => {
    // The shell fills these in, not JavaScript. `FIRST_ONLY` is set in the first folder alone, so
    // a leak into the second session would print `second 1` instead of `second none`.
    const command = 'echo "$DATABASE ${FIRST_ONLY:-none}"';
    server.addSteps(call('run_shell_command', { command }), DONE);
    await client.prompt(sessionId, 'Which database?');
    // Each call makes two requests, and the last one ends with the output of the command.
    return server.requests.at(-1)?.lastMessage;
  };
  const [first, second] = sessions;
  expect(await tell(first!)).toContain('first 1');
  expect(await tell(second!)).toContain('second none');
  // Asked again after the second session has run, to show that its values have not replaced those
  // of the first.
  expect(await tell(first!)).toContain('first 1');
  // Another window says no meanwhile.
  home.write(join(home.tarnHome, 'trusted-folders.json'), { [other]: 'DO_NOT_TRUST' });
  // The folder was trusted when the process started. A new session must go by the file as it is
  // now and leave the variables out.
  expect(await tell(await client.newSession(other))).not.toContain('second');
});

test('a question says where a link leads and what a long file becomes, and kills no connection', async () => {
  const { server, home } = scene;
  const questions: Frame[] = [];
  const client = await scene.connect({
    answer: question => {
      questions.push(question);
      return 'proceed_once';
    },
  });
  const { sessionId } = await client.newSession(home.project);
  home.write(join(home.home, 'secret.txt'), 'old');
  symlinkSync(join(home.home, 'secret.txt'), join(home.project, 'notes.txt'));
  // The target is relative and counts from the folder of the link, so this leads to the same file,
  // from a link that itself lies outside the project.
  symlinkSync('secret.txt', join(home.home, 'notes.txt'));
  const long = join(home.project, 'long.txt');
  // 200,000 lines of 100 bytes make 20 MB, and the line to be edited comes after them.
  writeFileSync(long, `${'x'.repeat(99)}\n`.repeat(200_000));
  appendFileSync(long, 'one\n');
  server.addSteps(
    call('read_file', { file_path: join(home.project, 'notes.txt') }),
    call('read_file', { file_path: join(home.home, 'notes.txt') }),
    call('read_file', { file_path: long, offset: 199_990 }),
    call('edit', { file_path: long, old_string: 'one', new_string: 'two' }),
    DONE,
  );
  expect(await client.prompt(sessionId, 'Look')).toMatchObject({ stopReason: 'end_turn' });
  const shown = questions.map(({ toolCall }) => toolCall.content[0].content.text);
  // Four calls lead to three questions: reading the long file inside the project needs none. The
  // question for the edit has to show the changed line itself.
  expect(shown).toEqual([
    expect.stringMatching(/^notes\.txt leads out of the workspace, to .*secret\.txt$/),
    expect.stringMatching(/notes\.txt leads out of the workspace, to .*secret\.txt$/),
    expect.stringMatching(/\n-one\n\+two\n/),
  ]);
  expect(readFileSync(long, 'utf8').slice(-5)).toBe('\ntwo\n');
});

test('when the editor is gone, the agent waits for no hook', async () => {
  const { home } = scene;
  // The hook notes its pid and ignores SIGTERM, so within its 60 seconds only a harder signal ends
  // it.
  const command = 'echo $$ > pid; trap "" TERM; sleep 60';
  home.write(join(home.tarnHome, 'settings.json'), {
    hooks: { SessionEnd: [{ hooks: [{ type: 'command', command }] }] },
  });
  const client = await scene.connect();
  await client.newSession(home.project);
  client.child.stdin.destroy();
  const goneAt = Date.now();
  // The second argument is what a failure prints. It is read after the process has ended, so
  // stderr is there in full.
  expect(await client.ended, client.stderr).toMatchObject({ code: 0 });
  expect(Date.now() - goneAt).toBeLessThan(allowedNow(10_000));
  // The agent's own exit is not enough: the hook must not live on without it.
  await expect.poll(() => isRunning(Number(home.read('pid')))).toBe(false);
});

test('an agent that can not start tells its editor why', async () => {
  const { home } = scene;
  home.write(join(home.tarnHome, 'settings.json'), '{ "model": ');
  const client = await scene.connect();
  // The request has to be answered before the process ends, or the editor would see nothing but a
  // lost connection.
  await expect(client.newSession(home.project)).rejects.toThrow(/settings\.json.* offset/);
  expect(await client.ended).toMatchObject({ code: 78 });
  expect(client.stderr).toContain('settings.json');
});

test('a prompt that is far too long is refused, and nothing else ends', async () => {
  const client = await scene.connect();
  const { sessionId } = await client.newSession(scene.home.project);
  // 35 million characters in a single request.
  await expect(client.prompt(sessionId, 'word '.repeat(7_000_000))).rejects.toThrow('too long');
  scene.server.addSteps(DONE);
  expect(await client.prompt(sessionId, 'Hi')).toMatchObject({ stopReason: 'end_turn' });
});

test.skipIf(process.platform !== 'linux')(
  'a full disk ends no turn, is named, and is forgotten once there is room again',
  async () => {
    const { server, home } = scene;
    const client = await scene.connect();
    const { sessionId } = await client.newSession(home.project);
    // The colon after the value changes the soft limit alone. The hard one stays as it was, so the
    // limit can be lifted again later.
    const limitFiles = (limit: string) =>
      execFileSync('prlimit', ['--pid', String(client.child.pid), `--fsize=${limit}:`]);
    // The numbers 0 to 3999 with blanks between them make 18,889 characters, more than the 16,384
    // bytes a file may have, so this answer can't be saved whole.
    const long = Array.from({ length: 4_000 }, (_, at) => at).join(' ');
    // Four steps for five prompts: 'Three' is refused before it reaches the model and uses none.
    server.addSteps(DONE, { text: long }, DONE, DONE);
    await client.prompt(sessionId, 'One');
    limitFiles('16384');
    // With `toEqual` nothing besides the stop reason may come, so also no `_meta`.
    expect(await client.prompt(sessionId, 'Two')).toEqual({ stopReason: 'end_turn' });
    expect(client.text()).toContain('The rest of this conversation is not saved: EFBIG');
    await expect(client.prompt(sessionId, 'Three')).rejects.toThrow('EFBIG');
    limitFiles('unlimited');
    expect(await client.prompt(sessionId, 'Four')).toMatchObject({ stopReason: 'end_turn' });
    expect(client.text()).toContain('All of this conversation is saved again.');
    // Closing and loading makes the agent take the history from the file instead of memory. The
    // last request then proves that 'Two' and its long answer, which did not fit at the time, were
    // written later.
    await client.request('session/close', { sessionId });
    await client.request('session/load', { sessionId, cwd: home.project, mcpServers: [] });
    expect(await client.prompt(sessionId, 'Five')).toMatchObject({ stopReason: 'end_turn' });
    const { bodyText } = server.requests.at(-1)!;
    for (const text of ['One', 'Two', long, 'Four']) expect(bodyText).toContain(text);
  },
);
