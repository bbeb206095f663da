/*
 * Runs real program processes against local servers that play the model, a proxy and a sign-in
 * service, to check what outlives one process: sessions, credentials, locks and settings. State
 * passes between runs through files in the test's home, so a later run can resume a session by its
 * id or find the token an earlier one stored. runTarn waits for a run to end, while startPipedTarn
 * and startSession give a live process that can be signalled or fed. The model server also notes
 * requests it refuses, which some tests check at the end.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { ModelRequest } from '@tarn-code/testkit/modelServer/scriptTypes';
import { startConnectProxy } from '@tarn-code/testkit/network/startConnectProxy';
import { startOAuthServer } from '@tarn-code/testkit/oauthServer/startOAuthServer';
import { expect, test, vi } from 'vitest';
import { allowedNow } from './support/busyMachine.ts';
import type { ProviderCommand, ProviderReport } from './support/providers.ts';
import { buildScript } from './support/runScript.ts';
import { runTarn, startPipedTarn } from './support/runTarn.ts';
import {
  endAfterTest,
  home,
  makeFakePrograms,
  startModel,
  useModelAndHome,
} from './support/scenario.ts';

useModelAndHome({ git: false, trusted: false });

test('a conversation goes on with a model of another protocol', async () => {
  home.write('a.txt', 'moss');
  // The first id used below has a dot and a colon, which Anthropic does not accept in the id of a
  // tool call, so a change of protocol also meets an id that cannot go over as it is.
  const read = (id: string) => ({ name: 'read_file', id, arguments: { file_path: 'a.txt' } });
  // The file "started" tells the test that the command runs; tail does not end by itself, so the
  // interrupt falls in the middle of the call.
  const command = 'touch started; tail -f /dev/null';
  const model = await startModel([
    {
      thoughts: 'Three files.',
      toolCalls: [read('functions.read_file:0'), read('b'), read('c')],
    },
    {
      thoughts: 'Now wait.',
      text: 'Waiting.',
      toolCalls: [{ name: 'run_shell_command', arguments: { command } }],
    },
  ]);
  const proxy = await startConnectProxy(Number(new URL(model.url).port));
  endAfterTest(proxy.close);
  // Anthropic's own endpoint is the strictest.
  const env = {
    ...model.env,
    ...model.vururiEnv,
    ...model.anthropicEnv,
    ANTHROPIC_BASE_URL: 'http://api.anthropic.com',
    HTTP_PROXY: proxy.url,
    TARN_CODE_SUPPRESS_YOLO_WARNING: '1',
    // The signal goes to the process that was started.
    TARN_CODE_NO_RELAUNCH: '1',
  };
  const id = randomUUID();
  const first = startPipedTarn(['-y', '-p', 'look', '--session-id', id, '--auth-type', 'openai'], {
    home,
    env,
  });
  endAfterTest(() => first.process.kill('SIGKILL'));
  await vi.waitFor(() => expect(existsSync(join(home.project, 'started'))).toBe(true));
  first.process.kill('SIGINT');
  // 128 plus 2, the number of SIGINT.
  expect((await first.ended).code).toBe(130);

  // No two neighbours are alike, and the first run used openai, so each run takes over a history
  // that another protocol wrote to last.
  for (const authType of ['anthropic', 'vururi', 'anthropic', 'openai', 'vururi']) {
    // The id "b" was used before and comes back in each round, so the model gives the same id to
    // several calls of one session.
    model.addSteps(
      { thoughts: 'One more.', text: 'Let me see.', toolCalls: [read('b')] },
      { text: `Moss, says ${authType}.` },
    );
    const args = ['-y', '-p', 'and now?', '--resume', id, '--auth-type', authType];
    expect(await runTarn(args, { home, env })).toMatchObject({
      stdout: expect.stringContaining(`Moss, says ${authType}.`),
      stderr: expect.stringMatching(/^(The last turn of this session was cancelled .*\n)?$/),
      code: 0,
    });
  }
  // A call is signed by one provider only, and which one shows when another refuses it.
  const refusals = model.requests.flatMap(request => request.refusal ?? []);
  // Refusals over a signature may happen, as the runs still had to end with code 0; a refusal for
  // another reason fails the test.
  expect(refusals.filter(text => !text.includes('signature is not valid'))).toEqual([]);
});

test('what a provider refuses is left out, and the session goes on', async () => {
  home.write('plan.pdf', '%PDF-1.4 protected');
  for (const name of ['a', 'b']) home.write(`${name}.txt`, `${name} is moss\n`.repeat(2_500));
  const read = (name: string) => ({
    toolCall: { index: 0, id: name, name: 'read_file', arguments: `{"file_path":"${name}.txt"}` },
  });
  const protectedFile = 'messages.0.content.2.pdf.source: The PDF specified is password protected.';
  // Each text file has 2,500 lines of 10 characters, 25,000 in all. One fits below this limit; two
  // make 50,000 before JSON escapes and the rest of the request are counted.
  const isTooLarge = ({ bodyText }: ModelRequest) => bodyText.length > 60_000;
  const always = { times: 'always' } as const;
  const model = await startModel([
    { when: { body: '"document"' }, ...always, status: 400, error: { message: protectedFile } },
    { when: { system: 'condensing' }, ...always, text: '<state_snapshot>Moss.</state_snapshot>' },
    { when: isTooLarge, ...always, status: 413, error: { message: 'Too large' } },
    { thoughts: 'One.', pieces: [read('a')] },
    {
      pieces: [
        { thought: 'Two.' },
        { text: 'Next.' },
        { thought: '', isHidden: true },
        { thought: 'Three.' },
        read('b'),
      ],
    },
    { text: 'Moss.' },
    { text: 'First you', finishReason: 'content_filter' },
  ]);
  const env = {
    ...model.anthropicEnv,
    ANTHROPIC_MODEL: 'claude-sonnet-4-5',
    TARN_CODE_SUPPRESS_YOLO_WARNING: '1',
  };
  const id = randomUUID();
  const begin = ['-y', '--session-id', id, '-p', 'Compare @plan.pdf with a.txt and b.txt'];
  expect(await runTarn(begin, { home, env })).toMatchObject({ stdout: 'Moss.\n', code: 0 });
  // The hidden thought between "Two." and "Three." must still be there in the last request of the
  // run.
  expect(model.requests.at(-1)?.bodyText).toContain('"redacted_thinking"');
  expect(model.requests[1]?.bodyText).toContain(`It said: ${protectedFile}`);
  const count = model.requests.length;
  expect(await runTarn(['--resume', id, '-p', 'And then?'], { home, env })).toMatchObject({
    stderr: expect.stringContaining('The provider refused to answer this (SAFETY)'),
    code: 1,
  });
  expect(model.requests).toHaveLength(count + 1);
  // This list holds the server's own complaints about a request. The scripted 400 for the PDF is
  // not among them, or it could not be empty.
  expect(model.requests.flatMap(({ refusal }) => refusal ?? [])).toEqual([]);
});

async function startSignInService(...options: Parameters<typeof startOAuthServer>) {
  const service = await startOAuthServer(...options);
  endAfterTest(service.close);
  const model = await startModel([{ text: 'Hello.', times: 'always' }]);
  const env = {
    ...service.env,
    TARN_OAUTH: '1',
    TARN_LUMERI_BASE_URL: model.baseUrl,
    // The process that is killed has to be the one that refreshes.
    TARN_CODE_NO_RELAUNCH: '1',
  };
  return { service, model, env };
}

const credentialsPath = () => join(home.tarnHome, 'oauth-credentials.json');

test.each(['all live on', 'the refreshing one is killed'])(
  'five programs share one sign-in: %s',
  async fate => {
    const { service, model, env } = await startSignInService();
    home.write(credentialsPath(), service.issueExpired());
    // Holds the refresh open for a second, so that the other programs meet the lock and the test
    // can find its holder.
    service.refreshDelayMs = 1_000;
    const runs = Array.from({ length: 5 }, () => startPipedTarn(['-p', 'hi'], { home, env }));
    let survivors = runs;
    if (fate !== 'all live on') {
      await service.waitForLog('refresh-asked');
      const { pid } = JSON.parse(readFileSync(`${credentialsPath()}.lock`, 'utf8'));
      const victim = runs.find(run => run.process.pid === pid);
      // SIGKILL leaves no chance to remove the lock, so the others have to get past one whose
      // owner is gone.
      expect(victim?.process.kill('SIGKILL')).toBe(true);
      survivors = runs.filter(run => run !== victim);
    }
    const startedAt = Date.now();
    const results = await Promise.all(survivors.map(run => run.ended));
    expect(results.map(({ stdout, stderr }) => stdout + stderr)).toEqual(
      survivors.map(() => 'Hello.\n'),
    );
    expect(Date.now() - startedAt).toBeLessThan(allowedNow(15_000));
    const refreshed = service.log.filter(entry => entry.kind === 'refreshed');
    // One renewal for all programs: the others must take the token it stored, and the header
    // checked below shows that they did.
    expect(refreshed).toHaveLength(1);
    expect(service.tokensUsedTwice).toEqual([]);
    for (const { headers } of model.requests) {
      expect(headers['authorization']).toBe(`Bearer ${refreshed[0]?.accessToken}`);
    }
  },
);

test.each(['SIGTERM', 'throw'] as const)(
  'a process that ends by %s leaves the lock of another alone',
  async end => {
    const lock = `${credentialsPath()}.lock`;
    // The lock names the test's own process, which is alive, and a token the child does not hold;
    // cleaning up must therefore look at the owner before it deletes.
    home.write(lock, { pid: process.pid, token: 'of another', place: '' });
    const script = buildScript('e2e/support/tokenCleanup.ts');
    const child = spawn(process.execPath, [script, end], { env: home.env });
    child.stdout.once('data', () => child.kill('SIGTERM'));
    // The close event gives exit code and signal: a throw ends with code 1, while SIGTERM must
    // remain the cause of death and not turn into an exit code.
    expect(await once(child, 'close')).toEqual(end === 'throw' ? [1, null] : [null, end]);
    expect(existsSync(lock)).toBe(true);
  },
);

test('a token that the service refuses is renewed once', async () => {
  const { service, model, env } = await startSignInService();
  // Claims another hour of life (3,600,000 ms), so the program cannot tell by the date and learns
  // only from the 401 that the token is no good.
  const credentials = { ...service.issueExpired(), expiry_date: Date.now() + 3_600_000 };
  home.write(credentialsPath(), credentials);
  const isOld = { when: { stream: true }, status: 401, error: { message: 'Token revoked' } };
  model.addSteps(isOld);
  expect(await runTarn(['-p', 'hi'], { home, env })).toMatchObject({ stdout: 'Hello.\n', code: 0 });
  expect(model.requests).toHaveLength(2);
  expect(service.log.map(({ kind }) => kind)).toEqual(['refresh-asked', 'refreshed']);
});

test('Ctrl-C while a token is renewed keeps the sign-in', async () => {
  const { service, model, env } = await startSignInService();
  home.write(credentialsPath(), service.issueExpired());
  service.refreshDelayMs = 1_500;
  const run = startPipedTarn(['-p', 'hi'], { home, env });
  await service.waitForLog('refresh-asked');
  run.process.kill('SIGINT');
  expect(await run.ended).toMatchObject({ code: 130 });
  expect(await runTarn(['-p', 'hi'], { home, env })).toMatchObject({ stdout: 'Hello.\n', code: 0 });
  expect(model.requests).toHaveLength(1);
  // A single renewal for both runs: the interrupted one must have stored its new token before it
  // ended, since the second did not ask for one. The one model request belongs to that second run.
  expect(service.log.map(({ kind }) => kind)).toEqual(['refresh-asked', 'refreshed']);
});

test('a sign-in that the service has ended says what to do, and nothing else', async () => {
  const { service, env } = await startSignInService();
  home.write(credentialsPath(), { ...service.issueExpired(), refresh_token: 'ended' });
  const { stderr } = await runTarn(['-p', 'hi'], { home, env });
  expect(stderr).toBe(
    '[API Error: You are not signed in, or your sign-in has ended. Please sign in again with /auth.]\n',
  );
});

test('signing in opens the browser; signing out reaches the other sessions', async () => {
  // Two seconds remain when the last minute is not used.
  const { service, env } = await startSignInService({ tokenLife: 62 });
  const programs = makeFakePrograms();
  programs.add('browser');
  const seeing = { ...env, PATH: programs.path, BROWSER: 'browser', DISPLAY: ':0' };
  expect(await runTarn(['-p', 'hi'], { home, env })).toMatchObject({
    code: 78,
    stderr: expect.stringContaining('Please sign in again'),
  });

  const one = await startSession(
    [{ do: 'signIn' }, { do: 'ask' }, { do: 'wait' }, { do: 'ask' }],
    seeing,
  );
  await service.waitForLog('poll');
  service.confirm();
  expect(await one.report(0)).toEqual({ result: 'MOSS-FERN' });
  expect(await one.report(1)).toEqual({ result: 'Hello.' });
  // The browser is not waited for, and a busy machine may start it late.
  await expect
    .poll(() => programs.calls('browser')[0]?.arguments[0] ?? '')
    .toContain('user_code=MOSS-FERN');
  expect(statSync(credentialsPath()).mode & 0o777).toBe(0o600);

  const two = await startSession([{ do: 'signOut' }], env);
  await two.report(0);
  // Lets the two usable seconds run out, so the first session cannot simply go on with the token
  // it already has.
  await new Promise(resolve => setTimeout(resolve, 2_000));
  // The newline lets the wait command end, the third of four; report 3 is that of the ask after
  // it.
  one.child.stdin.write('\n');
  expect((await one.report(3)).error).toContain('Please sign in again');
  expect(existsSync(credentialsPath())).toBe(false);
});

test('a custom provider is connected in one step, or not at all', async () => {
  const old = await startModel([{ text: 'Old.', times: 'always' }]);
  const fresh = await startModel({
    apiKey: 'new-key',
    models: ['found-1', 'found-2'],
    steps: [{ text: 'New.', times: 'always' }],
  });
  const userFile = join(home.tarnHome, 'settings.json');
  const workspaceFile = join(home.project, '.tarn', 'settings.json');
  home.trustProject();
  // A plain JSON parser rejects the comment and the trailing comma; the file must be understood
  // all the same, and the comment has to survive the later write.
  home.write(userFile, '{\n   // Mine.\n   "general": { "vimMode": true },\n}\n');
  home.write(workspaceFile, '{ "modelProviders": { "openai": [ ] } }');
  const before = [home.read(userFile), home.read(workspaceFile)];

  const failed = await startSession(
    [{ do: 'ask' }, { do: 'connect', baseUrl: fresh.baseUrl, apiKey: 'wrong-key' }, { do: 'ask' }],
    old.env,
  );
  expect(await failed.report(1)).toEqual({ error: expect.stringContaining('Incorrect API key') });
  expect(await failed.report(2)).toEqual({ result: 'Old.' });
  // A rejected key must leave both files exactly as they were, just as the answer above still
  // comes from the old provider.
  expect([home.read(userFile), home.read(workspaceFile)]).toEqual(before);

  const session = await startSession(
    [{ do: 'connect', baseUrl: fresh.baseUrl, apiKey: 'new-key' }, { do: 'ask' }],
    old.env,
  );
  expect(await session.report(0)).toEqual({ result: 'found-1' });
  expect(await session.report(1)).toEqual({ result: 'New.' });
  expect(home.read(userFile)).toContain('new-key');
  expect(home.read(userFile)).toContain('// Mine.');
  expect(statSync(userFile).mode & 0o777).toBe(0o600);
  expect(home.read(workspaceFile)).not.toContain('new-key');
  expect(home.read(workspaceFile)).toContain('found-2');
  // The next session knows the provider too.
  expect(await runTarn(['-p', 'hi'], { home })).toMatchObject({ stdout: 'New.\n', code: 0 });
});

interface Session {
  child: ChildProcessWithoutNullStreams;
  /** What came of a command, as soon as it is done. */
  report(index: number): Promise<ProviderReport>;
}

/**
 * The commands go over as one JSON argument, and the script prints one line of JSON per finished
 * command, so report(0) belongs to the first.
 */
async function startSession(
  commands: ProviderCommand[],
  env: Record<string, string>,
): Promise<Session> {
  const script = buildScript('e2e/support/providers.ts');
  const child = spawn(process.execPath, [script, JSON.stringify(commands)], {
    cwd: home.project,
    env: { ...home.env, ...env },
  });
  endAfterTest(() => child.kill('SIGKILL'));
  // Both streams are gathered, so a failure can show error output too; a line that is not a report
  // would shift the numbering.
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
  }
  const report = (index: number) =>
    vi.waitFor(
      () => {
        // The piece after the last newline is dropped: it is empty or a line still being written.
        // With one whole line and half of a second, report(0) returns, while report(1) throws,
        // which makes waitFor try again until the time is up.
        const lines = output.split('\n').slice(0, -1);
        if (lines.length <= index) throw new Error(`The session said only: ${output}`);
        return JSON.parse(lines[index] ?? '');
      },
      { timeout: 45_000 },
    );
  return { child, report };
}
