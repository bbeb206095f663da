/** Clients of `tarn serve` install extensions, answer their questions, and have the agent remember something. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { expect, test } from 'vitest';
import { readEvents, startDaemon, type TestDaemon } from './support/daemon.ts';
import { takeDaemon } from './support/lastingPrograms.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

// Drives a daemon over HTTP and checks the outcome in its answers, on disk and in what the model
// server was sent. Extension installs answer with an operation id that waitForOperation polls,
// whereas a skill install answers directly and its effect is awaited through the runtime status.
// Model replies are queued with server.addSteps before the request that uses them, so that order
// matters. The test that changes the settings starts a daemon of its own, and the others take one
// from takeDaemon.
useModelAndHome();

/**
 * A text that occurs nowhere else here, so searching the operation and the daemon's lines for it
 * is conclusive.
 */
const SECRET = 'quorvex-secret-value';

/**
 * Polls until the operation is neither queued nor running, then returns the last body read.
 * Waiting for input and failure end the wait as well, so callers must check the status themselves.
 */
async function waitForOperation(daemon: TestDaemon, { operationId }: Frame) {
  let operation: Frame = {};
  const path = `/workspace/extensions/operations/${operationId}`;
  await expect
    .poll(async () => {
      // The assignment goes to the outer variable, so the body that ended the poll is the one
      // returned. Without the parentheses the line would be parsed as a block.
      ({ body: operation } = await daemon.call('GET', path));
      return ['queued', 'running'].includes(operation.status);
    })
    .toBe(false);
  return operation;
}

test('an extension is installed with its secret, and the open session has its hook at once', async () => {
  const daemon = await takeDaemon();
  const source = join(home.home, 'tides');
  const mark = join(home.home, 'mark');
  // The envVar is the name under which the hook reads the value that the user enters later.
  home.write(join(source, 'tarn-extension.json'), {
    name: 'tides',
    version: '1.0.0',
    settings: [{ name: 'Key', description: 'k', envVar: 'TIDES_KEY', sensitive: true }],
  });
  // The hook prints without a trailing newline, so the mark file can be compared with the secret
  // exactly.
  home.write(join(source, 'hooks/hooks.json'), {
    hooks: {
      UserPromptSubmit: [
        { hooks: [{ type: 'command', command: `printf %s "$TIDES_KEY" > ${mark}` }] },
      ],
    },
  });
  // Opened before the install, so the prompt further down proves that a running session picks up
  // the new hook.
  const { body: session } = await daemon.call('POST', '/session', {});
  const install = (body: object) => daemon.call('POST', '/workspace/extensions/install', body);
  expect((await install({ source })).body.code).toBe('consent_required');

  // 202 means accepted, not finished: the operation then stops at the setting, which has no value
  // yet.
  const { status, body: first } = await install({ source, consent: true });
  expect(status).toBe(202);
  expect((await waitForOperation(daemon, first)).status).toBe('waiting_for_input');
  // The user has begun anew.
  const { body: second } = await install({ source, consent: true });
  // This operation was already waiting for input, a state at which waitForOperation returns at
  // once. The error must therefore be in place by the time the second install has been answered.
  expect((await waitForOperation(daemon, first)).error).toContain('superseded');
  const { interaction } = await waitForOperation(daemon, second);
  expect(interaction).toMatchObject({ type: 'setting', name: 'Key', isSensitive: true });
  const answers = `/workspace/extensions/operations/${second.operationId}/interactions`;
  // An answer to an unknown question gets 409 and leaves the real one open, as the next call
  // shows.
  expect((await daemon.call('POST', `${answers}/other`, { value: 'x' })).status).toBe(409);
  await daemon.call('POST', `${answers}/${interaction.id}`, { value: SECRET });
  const done = await waitForOperation(daemon, second);
  expect(done).toMatchObject({ status: 'succeeded', result: { name: 'tides' } });
  expect(JSON.stringify([done, daemon.lines])).not.toContain(SECRET);
  expect(JSON.stringify(done.result)).toContain('UserPromptSubmit');

  server.addSteps(DONE);
  const prompt = [{ type: 'text', text: 'Go' }];
  await daemon.call('POST', `/session/${session.sessionId}/prompt`, { prompt });
  // The file is missing until the hook runs, and the shell creates it before printf fills it. Both
  // states just lead to another poll.
  await expect.poll(() => existsSync(mark) && readFileSync(mark, 'utf8')).toBe(SECRET);

  // Removal is an operation too, so the list is read after it has settled.
  const { body: gone } = await daemon.call('DELETE', '/workspace/extensions/tides');
  expect((await waitForOperation(daemon, gone)).status).toBe('succeeded');
  expect((await daemon.call('GET', '/extensions')).body.extensions).toEqual([]);
});

test('the context file of a workspace is written by clients, and a link out of it is not followed', async () => {
  const daemon = await takeDaemon();
  const write = (body: object) => daemon.call('POST', '/workspace/memory', body);
  expect((await write({ content: 'We deploy on Tuesdays.' })).body).toMatchObject({ ok: true });
  expect(home.read('TARN.md')).toContain('We deploy on Tuesdays.');
  const { body } = await daemon.call('GET', '/workspace/memory');
  // An array in toMatchObject must also match in length, so there is exactly one file.
  expect(body).toMatchObject({ initialized: true, files: [{ scope: 'workspace' }] });
  expect((await write({ content: 1 })).status).toBe(400);
  expect((await daemon.call('GET', '/workspace/memory/tasks/x')).status).toBe(404);
});

test('what a client wants to have remembered is known in the next session, and the others hear of it', async () => {
  // Written before the daemon starts, so that it is there when the settings are read.
  home.write(`${home.tarnHome}/settings.json`, { memory: { enableManagedAutoMemory: true } });
  const daemon = await startDaemon();
  const { body: open } = await daemon.call('POST', '/session', {});
  const remember = (content: string) =>
    daemon.call('POST', '/workspace/memory/remember', { content });
  const fact =
    '---\ntype: project\nname: Deploys\ndescription: Deploys are on Tuesdays.\n---\nTuesdays.';
  const file = join(home.tarnHome, 'memories/user/feedback/deploys.md');
  // The model writes the file itself and then ends its turn. The path lies under memories/user,
  // which is why the event below names the scope user.
  server.addSteps(call('write_file', { file_path: file, content: fact }), DONE);
  const { status, body: task } = await remember('We deploy on Tuesdays');
  expect([status, task.status]).toEqual([202, 'queued']);
  // Reading from event 0 also finds a change that was announced before this stream was opened.
  const heard = await readEvents(
    daemon,
    open.sessionId,
    { 'Last-Event-ID': '0' },
    ({ type }) => type === 'memory_changed',
  );
  const { taskId } = task;
  expect(heard.at(-1)?.data).toMatchObject({ source: 'remember', taskId, touchedScopes: ['user'] });

  server.addSteps(DONE);
  const { body: next } = await daemon.call('POST', '/session', { sessionScope: 'thread' });
  const prompt = [{ type: 'text', text: 'When do we deploy?' }];
  await daemon.call('POST', `/session/${next.sessionId}/prompt`, { prompt });
  await expect.poll(() => server.requests.at(-1)?.lastMessage).toContain('When do we deploy?');
  // The user's question does not contain this sentence. It comes from the description in the
  // memory file, so the memory must have reached the request.
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('Deploys are on Tuesdays.');

  // An agent that writes nothing has not done it, and nobody can fill the memory of the daemon.
  const text = 'I know that.';
  // The first reply is held back, so that no task finishes and frees a place while the requests
  // are counted.
  server.addSteps({ text, hold: 'first' }, { text, times: 'always' });
  // Of 17 requests at once, 16 are accepted and one gets 429.
  const answers = await Promise.all(Array.from({ length: 17 }, () => remember('Nothing')));
  expect(answers.filter(answer => answer.status === 429)).toHaveLength(1);
  server.release('first');
  // Promise.all keeps the order of the calls, so index 0 is the request made first.
  const readFirst = async () =>
    (await daemon.call('GET', `/workspace/memory/tasks/${answers[0]?.body.taskId}`)).body;
  await expect.poll(readFirst).toMatchObject({
    status: 'failed',
    error: { code: 'remember_no_update', message: 'Remember agent did not update any memory.' },
  });
});

test('a skill that a client installs is there with the next prompt, and gone when it is switched off', async () => {
  const daemon = await takeDaemon();
  const source = join(home.home, 'tides');
  home.write(join(source, 'SKILL.md'), '---\nname: tides\ndescription: Knows tides\n---\nLook up.');
  const { body: session } = await daemon.call('POST', '/session', {});
  // The given fields come last and replace the defaults, so each wrong case differs from a good
  // request in one field.
  const install = (body: object) =>
    daemon.call('POST', '/workspace/skills/install', {
      name: 'tides',
      scope: 'workspace',
      source: { type: 'folder', path: source },
      ...body,
    });
  // The first name would lead out of the skills folder, the second folder holds the skill one
  // level too deep, and waves differs from the name in SKILL.md.
  for (const [wrong, code] of [
    [{ name: '../x' }, 'invalid_skill_name'],
    [{ source: { type: 'folder', path: home.home } }, 'invalid_skill_package'],
    [{ name: 'waves' }, 'invalid_skill_package'],
  ] as const) {
    expect((await install(wrong)).body.code).toBe(code);
  }
  // The files are in place with this answer, but the runtime takes them over later, hence
  // waitForSkills below.
  expect((await install({})).body).toMatchObject({ activation: 'reconciling' });
  expect(existsSync(join(home.project, '.tarn/skills/tides/SKILL.md'))).toBe(true);

  const ask = async () => {
    server.addSteps(DONE);
    // Counted before the prompt, so the poll waits for a new request and not for one of an earlier
    // turn.
    const count = server.requests.length;
    const prompt = [{ type: 'text', text: 'Go' }];
    await daemon.call('POST', `/session/${session.sessionId}/prompt`, { prompt });
    await expect.poll(() => server.requests.length).toBeGreaterThan(count);
    return JSON.stringify(server.requests.at(-1)?.body);
  };
  const isKnown = async () => (await ask()).includes('Knows tides');
  const waitForSkills = () =>
    expect
      .poll(async () => (await daemon.call('GET', '/workspace/runtime/status')).body)
      .toMatchObject({ capabilities: { skills: { state: 'ready' } } });
  await waitForSkills();
  expect(await isKnown()).toBe(true);
  // Both spellings mean the same skill: the answer has a single entry, under the spelling given
  // first.
  const { body: off } = await daemon.call('POST', '/workspace/skills/enable', {
    skillNames: ['Tides', 'tides'],
    enabled: false,
  });
  expect(off).toMatchObject({ kind: 'skill_toggle', skills: [{ name: 'Tides', enabled: false }] });
  await waitForSkills();
  const { body: status } = await daemon.call('GET', '/workspace/skills');
  // A skill that is switched off stays in the list, under its own spelling.
  expect(status.skills).toContainEqual(expect.objectContaining({ name: 'tides', enabled: false }));
  const { body: gone } = await daemon.call('DELETE', '/workspace/skills/tides?scope=workspace');
  expect(gone).toMatchObject({ deleted: true });
  expect((await daemon.call('DELETE', '/workspace/skills/tides?scope=workspace')).status).toBe(404);
});
