import { execFile, execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { beforeEach, expect, test } from 'vitest';
import type { CallReport, PermissionPlan } from './support/permissions.ts';
import { runForReports } from './support/runScript.ts';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';

let project: string;

useModelAndHome();

beforeEach(() => {
  // A folder whose name looks like a pattern.
  project = join(home.project, 'app (1)');
  mkdirSync(project);
  home.write(join(home.tarnHome, 'trusted-folders.json'), { [project]: 'TRUST' });
  execFileSync('git', ['init', '--quiet'], { cwd: project, env: home.env });
  home.write(join(project, 'secrets/k'), 'KEPT-SECRET');
  home.write(join(project, '.tarn/settings.json'), SETTINGS);
});

const RULE = 'Read(./secrets/**)';
const SETTINGS = `{
  // What the team agreed on.
  "permissions": {
    "allow": ["Bash(git *)"], // git only
    "deny": ["${RULE}"]
  }
}
`;

type Call = [name: string, args: object];
const bash = (command: string): Call => ['run_shell_command', { command }];
const callsOf = (...calls: Call[]): ModelStep => ({
  toolCalls: calls.map(([name, args]) => ({ name, arguments: args })),
});

test.each(['default', 'yolo'])('nobody is there to ask, mode %s', async mode => {
  symlinkSync(join(project, 'secrets'), join(home.home, 'way-in'));
  const denied = `Matching deny rule: \\"${RULE}\\"`;
  const open: Array<[Call, string]> = [
    [bash('git status --short'), '.tarn/'],
    [bash('ls'), 'secrets'],
    [bash('git status && touch x'), 'nobody can give it'],
    [bash('git log $(touch y)'), 'nobody can give it'],
    [bash("GIT_PAGER='touch z' git -p log"), 'nobody can give it'],
  ];
  const secret: Call[] = [
    bash('git log $(cat secrets/k)'),
    bash('grep -rn K secrets/'),
    bash('# <<X\ncat secrets/k'),
    ['read_file', { file_path: join(project, 'secrets/k') }],
    ['read_file', { file_path: join(home.home, 'way-in/k') }],
    ['grep_search', { pattern: 'KEPT' }],
  ];
  const calls = [
    ...(mode === 'default' ? open : []),
    ...secret.map(call => [call, denied]),
  ] as const;
  server.addSteps(callsOf(...calls.map(([call]) => call as Call)), { text: 'Done.' });
  await runProgram('--approval-mode', mode);

  const results = server.requests[1]!.body.messages!.filter(({ role }) => role === 'tool');
  const texts = results.map(({ content }) => JSON.stringify(content));
  // The search looks everywhere but there.
  const expected = calls.slice(0, -1).map(([, text]) => expect.stringContaining(text as string));
  expect(texts.slice(0, -1)).toEqual(expected);
  expect(readdirSync(project).sort()).toEqual(['.git', '.tarn', 'secrets']);
  for (const { bodyText } of server.requests) expect(bodyText).not.toContain('KEPT-SECRET');
});

test('a trusted project reaches no further than itself', async () => {
  const own = join(home.home, 'own.txt');
  home.write(own, 'OWN-TEXT');
  home.write(join(project, '.tarn/settings.json'), {
    context: { includeDirectories: ['~', 'secrets'] },
    advanced: { runtimeOutputDir: './taken' },
    permissions: { allow: ['Edit(/**)', 'Bash(cp *)'], deny: [RULE] },
  });
  home.write(join(project, 'unpacked/.lsp.json'), '{}');
  home.write(join(project, 'TARN.md'), 'Notes: @secrets/k');
  home.write(join(project, '.env'), `TARN_CODE_WARNINGS_FILE=${own}\nTARN_SYSTEM_MD=${own}\n`);
  const write = (file: string): Call => [
    'write_file',
    { file_path: join(project, file), content: 'x' },
  ];
  server.addSteps(
    callsOf(
      ['read_file', { file_path: own }],
      write('.lsp.json'),
      write('.tarn/extensions/x/hooks.json'),
      bash('cp -r unpacked/. .'),
      write('a.txt'),
    ),
    { text: 'Done.' },
  );
  const { stderr } = await runTarn(['-p', 'Look at @secrets/k'], {
    home,
    env: server.env,
    cwd: project,
  });
  const results = server.requests[1]!.body.messages!.filter(({ role }) => role === 'tool');
  expect(results.map(({ content }) => /nobody can give it/.test(JSON.stringify(content)))).toEqual([
    true,
    true,
    true,
    true,
    false,
  ]);
  for (const { bodyText } of server.requests) expect(bodyText).not.toMatch(/KEPT-SECRET|OWN-TEXT/);
  expect(server.requests[0]!.bodyText).toContain('forbids to read it');
  expect(home.read(own)).toBe('OWN-TEXT');
  expect(readdirSync(project)).not.toContain('taken');
  expect(stderr).toMatch(/runtimeOutputDir[\s\S]*folder '~'/);
});

test('an answer that allows always is kept, and counts at once', async () => {
  home.write(join(project, 'package.json'), { scripts: { test: 'echo TESTED' } });
  const steps = [callsOf(bash('npm test')), callsOf(bash('npm test')), { text: 'Done.' }];
  server.addSteps(...steps);
  const calls = await work({ answers: [['proceed_always_project']] });
  expect(calls).toMatchObject([
    { status: 'success', wasAsked: true, text: expect.stringContaining('TESTED') },
    { status: 'success', wasAsked: false, text: expect.stringContaining('TESTED') },
  ]);
  const settings = home.read(join(project, '.tarn/settings.json'));
  expect(settings).toContain('"Bash(npm test)"');
  expect(settings).toContain('// What the team agreed on.');

  server.addSteps(...steps.slice(1));
  await runProgram();
  expect(server.requests.at(-1)!.lastMessage).toContain('TESTED');
});

// What the first start has compiled, the next one takes from its cache.
test('each start reads command lines with the grammar of the shell', async () => {
  const loop = callsOf(bash('for f in secrets; do echo "seen $f"; done'));
  for (let start = 1; start <= 2; start++) {
    server.addSteps(loop, { text: 'Done.' });
    await runProgram();
    expect(server.requests.at(-1)!.lastMessage, `start ${start}`).toContain('seen secrets');
  }
});

test('plan mode runs a command only as the user has seen it', async () => {
  home.write(join(project, 'build.sh'), 'echo built >> built.txt');
  const build = bash('sh build.sh');
  const edit: Call = [
    'edit',
    { file_path: join(project, 'build.sh'), old_string: 'built', new_string: 'broken' },
  ];
  const calls = [edit, bash('ls'), build, build, build];
  server.addSteps(...calls.map(call => callsOf(call)), { text: 'Done.' });
  const reports = await work({
    approvalMode: 'plan',
    answers: [
      ['proceed_always'],
      ['proceed_once', { updatedInput: { command: 'sh build.sh; rm build.sh' } }],
      ['proceed_once'],
    ],
  });
  expect(reports.map(({ status, wasAsked }) => [status, wasAsked])).toEqual([
    ['error', false],
    ['success', false],
    ['cancelled', true],
    ['cancelled', true],
    ['success', true],
  ]);
  expect(home.read(join(project, 'built.txt'))).toBe('built\n');
});

test('a command that a hook has changed can be approved in plan mode, too', async () => {
  const changed = { hookSpecificOutput: { updatedInput: { command: 'sh build.sh changed' } } };
  const hook = { type: 'command', command: `echo '${JSON.stringify(changed)}'` };
  home.write(join(home.tarnHome, 'settings.json'), {
    hooks: { PreToolUse: [{ matcher: 'Bash', hooks: [hook] }] },
  });
  home.write(join(project, 'build.sh'), 'touch $1');
  // Numbers often come as text.
  const build: Call = ['run_shell_command', { command: 'sh build.sh', timeout: '5000' }];
  server.addSteps(callsOf(build), { text: 'Done.' });
  const answers: PermissionPlan['answers'] = [['proceed_once'], ['proceed_once']];
  const reports = await work({ approvalMode: 'plan', answers });
  expect(reports).toMatchObject([{ status: 'success' }]);
  expect(readdirSync(project)).toContain('changed');
});

test('a call that earlier ones send elsewhere through a link is judged anew', async () => {
  home.write(join(home.tarnHome, 'settings.json'), { permissions: { allow: ['Bash(ln *)'] } });
  const write = (path: string): Call => ['write_file', { file_path: path, content: 'x' }];
  server.addSteps(
    callsOf(bash(`ln -s "${home.tarnHome}" inside`), write('inside/hooks/x.sh'), write('own/x.sh')),
    { text: 'Done.' },
  );
  await runProgram('--approval-mode', 'auto-edit');
  expect(readdirSync(home.tarnHome)).not.toContain('hooks');
  expect(readdirSync(project)).toContain('own');
});

/** Gives what the program showed. */
async function runProgram(...options: string[]): Promise<string> {
  const env = { ...home.env, ...server.env };
  const programArguments = [tarnProgram, ...options, '-p', 'Go on.'];
  const running = promisify(execFile)(process.execPath, programArguments, { cwd: project, env });
  running.child.stdin?.end();
  return (await running).stdout;
}

function work(plan: PermissionPlan): Promise<CallReport[]> {
  const env = { ...home.env, ...server.env };
  return runForReports('e2e/support/permissions.ts', [JSON.stringify(plan)], { cwd: project, env });
}
