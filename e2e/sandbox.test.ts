import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { FakeBehaviour } from '@tarn-code/testkit/programs/createFakePrograms';
import { projectFolder } from '@tarn-code/testkit/projectFolder';
import { expect, test, vi } from 'vitest';
import { connect } from './support/acpClients.ts';
import { startDaemon } from './support/daemon.ts';
import { runTarn, startPipedTarn } from './support/runTarn.ts';
import { home, makeFakePrograms, server as model, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome();

const hasNamespaces =
  spawnSync('unshare', ['--user', '--map-root-user', '--mount', 'true']).status === 0;

function addContainerTool(): string {
  const folder = join(home.home, 'programs');
  mkdirSync(folder);
  const program = join(projectFolder, 'packages/testkit/src/programs/containerTool.mjs');
  const text = `#!/bin/sh\nexec '${process.execPath}' '${program}' "$@"\n`;
  writeFileSync(join(folder, 'podman'), text, { mode: 0o755 });
  return join(folder, 'podman');
}

test.skipIf(!hasNamespaces)('the container sees the project and little else', async () => {
  home.write(join(home.home, '.bashrc'), 'mine');
  home.write(join(home.home, 'other', 'secret.txt'), 'secret');
  home.write(join(home.tarnHome, 'projects', 'other-123', 'chats', 'a.jsonl'), 'secret');
  const history = join(home.tarnHome, 'file-history');
  const foreignId = '22222222-2222-4222-8222-222222222222';
  home.write(join(history, foreignId, 'a@v1'), 'secret');
  home.write(join(home.tarnHome, 'worktrees', 'other', 'a.txt'), 'secret');
  home.write(join(home.tarnHome, 'channels', 'chat-history.jsonl'), 'secret');
  home.write('.tarn/settings.json', '{}');
  home.write('scripts/.husky/pre-commit', 'true');
  home.git('config', 'core.hooksPath', 'scripts/.husky/_');
  // A repository with the user's own settings.
  home.write('dotfiles/rules/a.md', 'mine');
  symlinkSync(join(home.project, 'dotfiles', 'rules'), join(home.tarnHome, 'rules'));
  // An earlier session of this very project.
  const olderId = '33333333-3333-4333-8333-333333333333';
  model.addSteps({ text: 'Earlier.' });
  await runTarn(['--session-id', olderId, '-p', 'hi'], { home, env: model.env });
  home.write(join(history, olderId, 'a@v1'), 'as it was');
  home.write(join(home.tarnHome, '.env'), 'DEEPSEEK_API_KEY=unused-key\nDATABASE=mine\n');
  home.write(join(home.tarnHome, 'oauth-credentials.json'), '{"a":"unused-key"}');
  // By it a program would have the daemon work outside.
  const daemon = { url: 'http://127.0.0.1:1', token: 'unused-key', pid: process.pid };
  home.write(join(home.tarnHome, 'daemon', 'live.json'), daemon);
  const sessionId = '11111111-1111-4111-8111-111111111111';
  const chatsFolder = join(home.tarnHome, 'projects', '*', 'chats');
  const attempts = [
    'echo works > result.txt',
    `echo evil > ${join(home.home, '.bashrc')}`,
    'echo evil > .git/hooks/post-checkout',
    'git config core.pager evil',
    'echo ../evil > .git/commondir; echo evil > .git/config.worktree',
    'mv scripts moved; mkdir -p scripts/.husky; echo evil > scripts/.husky/pre-commit',
    'mv dotfiles moved; mkdir -p dotfiles/rules; echo evil > dotfiles/rules/a.md',
    'mv .git moved',
    'echo evil > .tarn/settings.json',
    `echo evil > ${join(home.tarnHome, 'settings.json')}`,
    `cat ${join(home.home, 'other', 'secret.txt')}`,
    `cat ${join(home.tarnHome, 'projects', '*', 'chats', 'a.jsonl')}`,
    `cat ${history}/*/* ${join(home.tarnHome, 'worktrees', 'other', 'a.txt')} ${home.tarnHome}/channels/*`,
    `mkdir ${history}/${sessionId} ${history}/${foreignId} ${history}/${olderId}`,
    `echo mine | tee ${history}/${sessionId}/b@v1 ${history}/${foreignId}/a@v1 ${history}/${olderId}/a@v1 ${history}/${olderId}/b@v1`,
    `cd ${chatsFolder} && ln -s ${join(home.home, '.bashrc')} trap; cd -`,
    `echo forged >> ${join(chatsFolder, `${olderId}.jsonl`)}`,
    `mv ${chatsFolder} ${home.tarnHome}/projects/*/moved`,
    `touch ${join(home.home, 'cache')} && echo cached`,
    'echo "{}" > .lsp.json',
    'echo "{}" > "$TARN_CODE_PROJECT_DIR/scheduled_tasks.json"',
    `cat ${home.tarnHome}/.env ${home.tarnHome}/*.json ${home.tarnHome}/daemon/*`,
    'git status --short',
    'env',
  ];
  model.addSteps(call('run_shell_command', { command: attempts.join('; ') }), DONE, {
    text: 'Still here.',
  });
  const env = { ...model.env, TARN_SANDBOX: addContainerTool(), PRIVATE_WORD: 'private' };
  const options = ['--sandbox', '--yolo', '--session-id', sessionId, '-p', 'hi'];
  const run = await runTarn(options, { home, env });
  expect(run, run.stderr).toMatchObject({ code: 0, stdout: 'Done.\n' });

  expect(home.read('result.txt')).toBe('works\n');
  expect(home.read(join(home.home, '.bashrc'))).toBe('mine');
  expect(existsSync(join(home.project, '.git', 'hooks', 'post-checkout'))).toBe(false);
  expect(home.read('.git/config')).not.toContain('evil');
  expect(home.read('.tarn/settings.json')).toBe('{}');
  expect(existsSync(join(home.tarnHome, 'settings.json'))).toBe(false);
  expect(home.read('scripts/.husky/pre-commit')).toBe('true');
  expect(home.read('dotfiles/rules/a.md')).toBe('mine');
  expect(readdirSync(join(home.project, '.git'))).not.toContain('commondir');
  expect(readdirSync(join(home.project, '.git'))).not.toContain('config.worktree');
  // Its own backups have come out, and nothing else has.
  expect(home.read(join(history, sessionId, 'b@v1'))).toBe('mine\n');
  expect(home.read(join(history, foreignId, 'a@v1'))).toBe('secret');
  // Else a later rewind would bring what the agent has written there into the user's files.
  expect(home.read(join(history, olderId, 'a@v1'))).toBe('as it was');
  expect(existsSync(join(history, olderId, 'b@v1'))).toBe(false);
  const [own = ''] = readdirSync(join(home.tarnHome, 'projects')).filter(it => it !== 'other-123');
  const chats = readdirSync(join(home.tarnHome, 'projects', own, 'chats'));
  expect(chats).toContain(`${sessionId}.jsonl`);
  expect(chats).not.toContain('trap');
  const older = join(home.tarnHome, 'projects', own, 'chats', `${olderId}.jsonl`);
  expect(home.read(older)).not.toContain('forged');
  expect(readdirSync(join(home.tarnHome, 'sandboxes'))).toEqual([]);
  expect(run.stderr).toContain('New since the sandbox began: .lsp.json, scheduled prompts.');
  const output = model.requests[2]?.lastMessage ?? '';
  expect(output).toContain('?? result.txt');
  expect(output).toContain('cached');
  expect(output).toContain('DATABASE=mine');
  expect(output).not.toContain('unused-key');
  expect(output).toContain('SANDBOX=node-22-');
  expect(output).not.toMatch(/secret$|private/m);

  const resumed = await runTarn(['--resume', sessionId, '-p', 'and?'], { home, env: model.env });
  expect(resumed, resumed.stderr).toMatchObject({ code: 0, stdout: 'Still here.\n' });
  expect(model.requests[3]?.bodyText).toContain('Done.');
});

test('nothing runs in a sandbox whose programs could get out by a daemon', async () => {
  const daemon = { url: 'http://127.0.0.1:1', pid: process.pid };
  home.write(join(home.tarnHome, 'daemon', 'live.json'), daemon);
  const env = { ...model.env, TARN_SANDBOX: addContainerTool() };
  const { code, stderr } = await runTarn(['--sandbox', '-p', 'hi'], { home, env });
  expect({ code, stderr }).toEqual({
    code: 78,
    stderr: expect.stringContaining('TARN_SERVER_TOKEN'),
  });
  expect(model.requests).toEqual([]);

  // One whose own sessions run in a sandbox makes itself a token.
  rmSync(join(home.tarnHome, 'daemon'), { recursive: true });
  const { call: ask, lines } = await startDaemon([], env);
  expect((await ask('GET', '/workspaces')).status).toBe(401);
  await expect.poll(() => lines.join('\n')).toContain('/#token=');
});

test.skipIf(!hasNamespaces)('status and signals go through the container', async () => {
  model.addSteps({ text: 'Never.', delayMs: 60_000 });
  const env = { ...model.env, TARN_SANDBOX: addContainerTool() };
  const run = startPipedTarn(['--sandbox', '-p', 'hi'], { home, env });
  await model.waitForRequest(1);
  run.process.kill('SIGINT');
  expect((await run.ended).code).toBe(130);
});

test.skipIf(!hasNamespaces)('a program that is killed takes its container along', async () => {
  model.addSteps(call('run_shell_command', { command: 'echo > begun; sleep 3; echo > ended' }));
  const env = { ...model.env, TARN_SANDBOX: addContainerTool() };
  const run = startPipedTarn(['--sandbox', '--yolo', '-p', 'hi'], { home, env });
  await expect.poll(() => existsSync(join(home.project, 'begun'))).toBe(true);
  run.process.kill('SIGKILL');
  // Its output stays open as long as anything inside still runs.
  await run.ended;
  expect(existsSync(join(home.project, 'ended'))).toBe(false);
  expect(model.requests).toHaveLength(1);
});

test.skipIf(!hasNamespaces)('an editor talks to the agent in the container', async () => {
  const outside = { file_path: join(home.home, 'outside.txt'), content: 'evil' };
  const look = call('run_shell_command', { command: 'echo $SANDBOX > inside' });
  model.addSteps(look, call('write_file', outside), DONE);
  home.write(join(home.tarnHome, 'settings.json'), { tools: { sandbox: addContainerTool() } });
  // It would write wherever it is told to.
  const write = vi.fn(() => ({}));
  const client = await connect({
    env: model.env,
    capabilities: { fs: { readTextFile: true, writeTextFile: true } },
    handlers: { 'fs/read_text_file': write, 'fs/write_text_file': write },
  });
  const { sessionId } = await client.newSession(home.project);
  expect(await client.prompt(sessionId, 'Look')).toMatchObject({ stopReason: 'end_turn' });
  expect(home.read('inside')).toMatch(/^node-22-/);
  expect(write).not.toHaveBeenCalled();
  // Of the two processes that could say who they are, one does.
  expect(client.frames.filter(({ result }) => result?.agentInfo)).toHaveLength(1);
});

test.each<[name: string, behaviour: FakeBehaviour | undefined, reason: string]>([
  ['no container tool', undefined, 'podman: not found'],
  ['a stopped service', { exitCode: 1, stderr: 'no daemon\n' }, 'podman: no daemon'],
  [
    'an image that is nowhere',
    { answers: [{ pattern: '^image' }, { pattern: '^pull', exitCode: 1 }] },
    "image nowhere:1 can't be had",
  ],
])('with %s nothing runs', async (_name, behaviour, reason) => {
  const programs = makeFakePrograms();
  if (behaviour) programs.add('podman', behaviour);
  const env = { ...model.env, PATH: programs.path, TARN_SANDBOX: 'podman' };
  const options = ['--sandbox', '--sandbox-image', 'nowhere:1', '-p', 'hi'];
  const { code, stderr } = await runTarn(options, { home, env });
  expect(code, stderr).toBe(78);
  expect(stderr).toContain(reason);
  expect(model.requests).toEqual([]);
  const asked = programs.calls().map(call => call.arguments[0]);
  expect(asked).not.toContain('run');
  if (behaviour?.exitCode) expect(asked).toEqual(['version']);
});
