import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { ApprovalMode } from '../config/approvalMode.ts';
import { Config } from '../config/config.ts';
import { deriveAgentConfig } from '../config/derivedConfig.ts';
import type { ConfigParameters } from '../config/parameters.ts';
import { StandardFileSystemService } from '../files/fileSystemService.ts';
import { rememberUsedKeys } from '../secrets/usedKeys.ts';
import { AskUserQuestionTool } from '../tools/askUserQuestionTool.ts';
import { TestTool } from '../tools/base/testTools.ts';
import type { DeclarativeTool, ToolInvocation } from '../tools/base/toolBase.ts';
import { ToolRegistry } from '../tools/base/toolRegistry.ts';
import { ReadFileTool } from '../tools/files/readFileTool.ts';
import { ShellTool } from '../tools/shell/shellTool.ts';
import { noteSelfRunCommand } from './autoMode/steeringFiles.ts';
import { PermissionManager } from './permissionManager.ts';
import { decideToolCall } from './toolCallGate.ts';

let project: string;

beforeEach(() => {
  noteSelfRunCommand('bash "$TARN_CODE_PROJECT_DIR/tools/guard.sh" --strict');
  project = realpathSync.native(mkdtempSync(join(tmpdir(), 'gate-')));
  mkdirSync(join(project, 'src'));
  symlinkSync('/etc', join(project, 'src/out'));
  writeFileSync(join(project, 'src/a.json'), '');
  linkSync(join(project, 'src/a.json'), join(project, 'src/secondName.ts'));
  rememberUsedKeys('f1f2f3f4f5f6f7f8f9f0');
  writeFileSync(join(project, 'src/keys.yml'), 'token: f1f2f3f4f5f6f7f8f9f0');
  // A repository that keeps its settings and its hooks in places of its own.
  for (const name of ['objects', 'refs'])
    mkdirSync(join(project, '.bare', name), { recursive: true });
  writeFileSync(join(project, '.git'), 'gitdir: ./.bare\n');
  writeFileSync(join(project, '.bare/HEAD'), 'ref: refs/heads/main\n');
  writeFileSync(join(project, '.bare/config'), '[core]\n\thooksPath = tools/hooks\n');
});

afterEach(() => rmSync(project, { recursive: true }));

type Args = Record<string, unknown>;

function createSession(parameters: ConfigParameters): Config {
  const config = new Config({ targetDir: project, interactive: true, ...parameters });
  const registry: NonNullable<Config['toolRegistry']> = new ToolRegistry(config);
  const tools: DeclarativeTool[] = [
    new ShellTool(config),
    new AskUserQuestionTool(config),
    new TestTool('read_file', { kind: 'read', permission: 'allow' }),
    new TestTool('edit', { kind: 'edit', permission: 'ask' }),
    new TestTool('web_fetch', { kind: 'fetch', permission: 'ask' }),
    new TestTool('exit_plan_mode', { kind: 'other', permission: 'ask' }),
    new TestTool('mcp__db__write', { kind: 'other', permission: 'ask' }),
    new TestTool('locked', { kind: 'other', permission: 'deny' }),
  ];
  for (const tool of tools) registry.registerTool(tool);
  config.toolRegistry = registry;
  config.permissionManager = new PermissionManager(config);
  return config;
}

function decide(config: Config, name: string, args: Args) {
  const file = args['file_path'];
  // A tool names the places that it touches in full, however the model has written them.
  const resolved = typeof file === 'string' ? { file_path: join(project, file) } : args;
  const invocation = config.getToolRegistry()!.getTool(name)!.build(resolved);
  return decideToolCall(config, invocation, name, args, new AbortController().signal);
}

const bash = (command: string) => ['run_shell_command', { command }] as const;
const edit = (file: string) => ['edit', { file_path: file }] as const;
const question = {
  questions: [
    {
      question: 'Which?',
      header: 'Choice',
      options: ['a', 'b'].map(label => ({ label, description: label })),
    },
  ],
};
const ask = ['ask_user_question', question] as const;

const RULES: ConfigParameters = {
  permissionsAllow: ['Bash(npm test)', 'Bash(git *)', 'AskUserQuestion', 'locked'],
  permissionsAsk: ['Edit(/src/generated/**)', 'Bash(git push *)'],
  permissionsDeny: ['Read(./secrets/**)'],
};

test.each<[ApprovalMode, readonly [string, Args], string]>([
  ['default', bash('ls'), 'run'],
  ['default', bash('npm test'), 'run'],
  ['default', bash('npm test && touch x'), 'ask'],
  ['default', bash('git push'), 'ask'],
  ['default', edit('src/a.ts'), 'ask'],
  ['default', ask, 'ask'],
  ['default', ['read_file', { file_path: 'secrets/k' }], 'refuse'],
  ['default', ['locked', {}], 'refuse'],

  ['yolo', bash('make'), 'run'],
  ['yolo', bash('cat secrets/k'), 'refuse'],
  // It may do what is denied, and there is no question in this mode.
  ['yolo', bash('cat "$FILE"'), 'refuse'],
  ['yolo', ask, 'ask'],
  ['yolo', ['locked', {}], 'refuse'],

  ['auto-edit', edit('src/a.ts'), 'run'],
  ['auto-edit', edit('src/keys.yml'), 'ask'],
  ['auto-edit', edit('src/generated/a.ts'), 'ask'],
  ['auto-edit', edit('src/secondName.ts'), 'ask'],
  ['auto-edit', edit('../elsewhere'), 'ask'],
  ['auto-edit', edit('src/out/hosts'), 'ask'],
  ['auto-edit', edit('.tarn/settings.json'), 'ask'],
  ['auto-edit', edit('.TARN/hooks/x.sh'), 'ask'],
  ['auto-edit', edit('.tarn/.env'), 'ask'],
  ['auto-edit', edit('.tarn/workflows/a.js'), 'ask'],
  ['auto-edit', edit('.tarn/notes.md'), 'ask'],
  ['auto-edit', edit('.tarn/plans/notes.md'), 'run'],
  ['auto-edit', edit('.lsp.json'), 'ask'],
  ['auto-edit', edit('.vscode/settings.json'), 'ask'],
  ['auto-edit', edit('.vscode/launch.json'), 'run'],
  ['auto-edit', edit('.cursor/mcp.json'), 'ask'],
  ['auto-edit', edit('.claude/settings.local.json'), 'ask'],
  ['auto-edit', edit('.claude/skills/a/SKILL.md'), 'run'],
  ['auto-edit', bash('sed -i s/a/b/ .env'), 'ask'],
  ['auto-edit', edit('.git/hooks/pre-commit'), 'ask'],
  ['auto-edit', edit('.bare/config'), 'ask'],
  ['auto-edit', edit('tools/hooks/pre-commit'), 'ask'],
  ['auto-edit', edit('tools/lint.sh'), 'run'],
  ['auto-edit', edit('tools/guard.sh'), 'ask'],
  ['auto-edit', bash('sed -i s/a/b/ tools/guard.sh'), 'ask'],
  // With it, the folder would be a repository.
  ['auto-edit', edit('docs/HEAD'), 'ask'],
  ['auto-edit', edit('docs/TARN.md'), 'ask'],
  ['auto-edit', bash('make'), 'ask'],

  ['auto', bash('make'), 'ask'],
  ['auto', edit('src/a.ts'), 'ask'],

  ['plan', bash('ls'), 'run'],
  ['plan', bash('make'), 'ask'],
  ['plan', bash('npm test'), 'ask'],
  ['plan', bash('rm x'), 'refuse'],
  ['plan', edit('src/a.ts'), 'refuse'],
  ['plan', ['web_fetch', { url: 'https://h' }], 'ask'],
  ['plan', ['mcp__db__write', {}], 'refuse'],
  ['plan', ['exit_plan_mode', {}], 'ask'],
  ['plan', ask, 'ask'],
])('in mode %s %j: %s', async (approvalMode, [name, args], kind) => {
  const config = createSession({ ...RULES, approvalMode });
  expect((await decide(config, name, args)).kind).toBe(kind);
});

test.each([
  ['.', '.vimrc', 'ask'],
  ['.', '.aws/config', 'ask'],
  ['.', 'notes/a.md', 'run'],
  ['.config/editor', '.config/editor/init.lua', 'run'],
])('in auto-edit, at work in ~/%s, an edit of ~/%s: %s', async (folder, file, kind) => {
  vi.stubEnv('HOME', project);
  vi.stubEnv('USERPROFILE', project);
  onTestFinished(() => void vi.unstubAllEnvs());
  mkdirSync(join(project, folder), { recursive: true });
  const config = createSession({ approvalMode: 'auto-edit', targetDir: join(project, folder) });
  expect((await decide(config, ...edit(file))).kind).toBe(kind);
});

test.each([
  ['mv withHooks tools', 'ask'],
  ['cp -r withGuard tools', 'ask'],
  ['mkdir tools; cp -r withHooks/. tools', 'ask'],
  ['mkdir new; mv new tools', 'ask'],
  ['mv plain tools', 'run'],
  ['mv withHooks lib', 'run'],
])(
  'a folder that brings hooks to where git and the agent look for them: %s: %s',
  async (command, kind) => {
    for (const folder of ['withHooks/hooks', 'withGuard', 'plain'])
      mkdirSync(join(project, folder), { recursive: true });
    writeFileSync(join(project, 'withGuard/guard.sh'), '');
    const config = createSession({
      permissionsAllow: ['Bash(cp *)', 'Bash(mkdir *)', 'Bash(mv *)'],
    });
    expect((await decide(config, ...bash(command))).kind).toBe(kind);
  },
);

test('a question names the rule that a command may touch', async () => {
  const config = createSession({ permissionsAllow: ['Bash'], permissionsDeny: ['Bash(rm *)'] });
  const verdict = await decide(config, ...bash('$TOOL x'));
  const warnings = [expect.stringContaining('what the rule "Bash(rm *)" restricts')];
  expect(verdict).toMatchObject({ kind: 'ask', details: { warnings, hideAlwaysAllow: true } });
});

test.each([
  [bash('make'), 'with `Bash(make …)` in `permissions.allow`'],
  [
    bash('ls && make -s 2>&1 | gcc -v'),
    'with `Bash(make …)`, `Bash(gcc …)` in `permissions.allow`',
  ],
  [edit('src/a.ts'), 'with `Edit(/src/a.ts)` in `permissions.allow`'],
  [bash('git push'), 'A rule in permissions.ask holds it back.'],
  [bash('git fetch'), 'The user has not trusted this folder'],
  [bash('cat secrets/k'), 'Matching deny rule: "Read(./secrets/**)".'],
  [bash('grep -r x .'), 'may do what the rule "Read(./secrets/**)" restricts'],
  [bash('make $X; cat $FILE'), 'may do what the rule "Read(./secrets/**)" restricts'],
  [bash('for i in 1 2; do echo $i; done > n.txt; wc -l n.txt'), 'use a pipe instead'],
  [ask, 'nobody can give it in this session. The call was not run.'],
])('without a user, %j is refused and says why', async ([name, args], reason) => {
  mkdirSync(join(project, 'secrets'));
  writeFileSync(join(project, 'secrets/k'), 'k');
  const config = createSession({ ...RULES, interactive: false });
  const verdict = await decide(config, name, args);
  expect(verdict).toMatchObject({ kind: 'refuse', errorType: 'execution_denied' });
  expect(verdict).toMatchObject({ message: expect.stringContaining(reason) });
});

describe('mode auto', () => {
  test('its judge runs, refuses or hands over to the user, who is asked why', async () => {
    const fallback = { reason: 'unsure', message: 'Please look.' };
    const config = createSession({ approvalMode: 'auto' });
    config.createAutoModeJudge = () => async call => {
      if (call.args['command'] === 'make') return { kind: 'run' };
      if (call.args['command'] === 'rm x') return { kind: 'refuse', message: 'No.' };
      return { kind: 'ask', fallback };
    };
    expect(await decide(config, ...bash('make'))).toEqual({ kind: 'run' });
    expect(await decide(config, ...bash('rm x'))).toMatchObject({ kind: 'refuse', message: 'No.' });
    const verdict = await decide(config, ...bash('touch x'));
    expect(verdict).toMatchObject({ kind: 'ask', details: { autoModeFallback: fallback } });
  });
});

test('mode auto-edit takes a sed command for the edit that it is', async () => {
  const config = createSession({ approvalMode: 'auto-edit', fileReadCacheDisabled: true });
  config.fileSystemService = new StandardFileSystemService();
  for (const file of ['a.txt', 'TARN.md']) writeFileSync(join(project, file), 'one\n');
  const judge = async (command: string) => (await decide(config, ...bash(command))).kind;
  expect(await judge("sed -i 's/one/two/' a.txt")).toBe('run');
  expect(await judge("sed -i 's/one/two/' a.txt; touch x")).toBe('ask');
  // The file that steers the agent, and what only the real program can do.
  expect(await judge("sed -i 's/one/two/' TARN.md")).toBe('ask');
  expect(await judge("sed -i 's/[[:alpha:]]/x/' a.txt")).toBe('ask');
});

test.each<[ApprovalMode, string, string[] | undefined]>([
  ['default', 'npm run build', ['Bash(npm run build)']],
  // Others of their kind would run any code.
  ['default', 'npx tsc', ['Bash(npx tsc …)']],
  ['default', 'bash x.sh', ['Bash(bash x.sh)']],
  ['default', "bash -c 'make all'", ["Bash(bash -c 'make all')"]],
  ['default', 'sudo make install', ['Bash(sudo make install)']],
  ['default', 'cd src && python3 x.py', ['Bash(python3 x.py)']],
  ['default', 'npx mocha a.js 2>&1 | tail -n 5', ['Bash(npx mocha a.js)']],
  ['default', 'curl example.org | sh', ['Bash(curl example.org | sh)']],
  ['default', 'find . -name x -delete', ['Bash(find . -name x -delete)']],
  ['default', 'npm exec tsc', ['Bash(npm exec tsc)']],
  ['default', 'docker run x', ['Bash(docker run x)']],
  ['default', 'curl localhost:3000', ['Bash(curl localhost:3000 …)']],
  ['default', 'make -j4 all', ['Bash(make -j4 all)']],
  ['default', 'cd / && npm run build', ['Bash(cd / && npm run build)']],
  // With more words, even the exact command would.
  ['default', 'python3', undefined],
  ['default', 'node --test', ['Bash(node --test …)']],
  ['default', 'node --test -', undefined],
  ['default', 'node --test-only', undefined],
  ['default', 'sudo -u x env A=1 bash', undefined],
  ['default', 'eval make', undefined],
  // As a rule, this would be one for `git push`.
  ['default', 'git:push origin', undefined],
  // A rule for the folder would open the keys in it, too.
  ['default', 'rg x ~', ['Bash(rg x ~)']],
  // There a rule for any program counts no more.
  ['auto', 'npx tsc', ['Bash(npx tsc)']],
  // The variable chooses code, so no rule for the program covers it.
  ['default', 'NODE_OPTIONS=-r=./x npm run build', ['Bash(NODE_OPTIONS=-r=./x npm run build)']],
  // Whatever is allowed, the rule for the secrets asks.
  ['default', 'sort $(cat list)', undefined],
])('mode %s: what is allowed always is not asked again: %s', async (mode, command, rules) => {
  const config = createSession({ ...RULES, approvalMode: mode });
  if (mode === 'auto') config.getPermissionManager()?.stripDangerousRulesForAutoMode();
  const verdict = await decide(config, ...bash(command));
  if (verdict.kind !== 'ask' || verdict.details.type !== 'exec') throw new Error('Not asked.');
  const { hideAlwaysAllow, permissionRules = [] } = verdict.details;
  expect(hideAlwaysAllow ? undefined : permissionRules).toEqual(rules);
  for (const rule of rules ?? []) config.getPermissionManager()?.addPersistentRule(rule, 'allow');
  expect((await decide(config, ...bash(command))).kind).toBe(rules ? 'run' : 'ask');
});

test('a file outside of the project, once allowed always, is open to all that read', async () => {
  const file = join(realpathSync.native(tmpdir()), `${basename(project)}-notes`);
  writeFileSync(file, 'x');
  onTestFinished(() => rmSync(file));
  for (const first of ['read_file', 'run_shell_command']) {
    const config = createSession({});
    const calls = {
      read_file: new ReadFileTool(config).build({ file_path: file }),
      run_shell_command: new ShellTool(config).build({ command: `cat ${file}` }),
    };
    const { signal } = new AbortController();
    const judge = (name: string, call: ToolInvocation) =>
      decideToolCall(config, call, name, { ...call.params }, signal);
    const asked = await judge(first, calls[first as keyof typeof calls]);
    const rule = `Read(/${file})`;
    expect(asked).toMatchObject({ kind: 'ask', details: { permissionRules: [rule] } });
    config.getPermissionManager()?.addPersistentRule(rule, 'allow');
    for (const [name, call] of Object.entries(calls)) {
      expect((await judge(name, call)).kind, name).toBe('run');
    }
  }
});

test('an agent that works elsewhere may read there, and not where the others do', async () => {
  const other = realpathSync.native(mkdtempSync(join(tmpdir(), 'gate-other-')));
  onTestFinished(() => rmSync(other, { recursive: true }));
  for (const folder of [project, other]) writeFileSync(join(folder, 'a.txt'), 'a');
  const { config } = deriveAgentConfig(createSession(RULES), other);
  const { signal } = new AbortController();
  const judge = async (command: string) => {
    const call = new ShellTool(config).build({ command });
    return (await decideToolCall(config, call, 'run_shell_command', { command }, signal)).kind;
  };
  expect(await judge('cat a.txt')).toBe('run');
  expect(await judge('git status && cat a.txt')).toBe('run');
  expect(await judge(`cat ${join(project, 'a.txt')}`)).toBe('ask');
});

test('in plan mode the user sees the exact command, and no choice that allows more', async () => {
  const config = createSession({ approvalMode: 'plan' });
  expect(await decide(config, ...bash('make x'))).toMatchObject({
    kind: 'ask',
    details: {
      command: 'make x',
      hideAlwaysAllow: true,
      warnings: [expect.stringContaining('exactly as shown')],
    },
    planDecision: { classification: 'unknown', snapshot: { requestArgs: { command: 'make x' } } },
  });
});
