import { join } from 'node:path';
import { Config } from '@tarn-code/core/config/config';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { loadSettings } from '../../config/settings/settingsLoader.ts';
import { encodeAuxModelSelector, parseModelSelectionKey } from './modelSelectionKey.ts';
import { getPathCompletions } from './pathCompletions.ts';
import { deletePermissionRule, judgeNewRule } from './permissionRules.ts';
import { handleModelSwitchSuccess } from './persistModelSelection.ts';
import { parseScopeFlags } from './scopeFlags.ts';
import {
  addWorkspaceDirectory,
  removeWorkspaceDirectory,
  validateWorkspaceDirectory,
} from './workspaceDirectories.ts';

const files = useTestHome();
const load = () => loadSettings(files.project, { workspaceTrusted: true });
const createConfig = () => new Config({ targetDir: files.project });

test.each([
  ['--project x', { scopeOverride: 'Workspace', remaining: 'x' }],
  ['x  --global', { scopeOverride: 'User', remaining: 'x' }],
  ['--project --global x', { scopeOverride: 'Workspace', remaining: '--global x' }],
  ['--projects x', { remaining: '--projects x' }],
])('the flags of "%s"', (args, expected) => {
  expect(parseScopeFlags(args)).toMatchObject(expected);
});

test.each([
  [
    'openai::a::b\0http://x',
    { authType: 'openai', modelId: 'a::b', baseUrl: 'http://x' },
    'openai:a::b',
  ],
  ['plain', { authType: '', modelId: 'plain' }, 'plain'],
  ['$runtime|anthropic|m', { authType: '', modelId: '$runtime|anthropic|m' }, 'anthropic:m'],
  ['$runtime||m', { authType: '', modelId: '$runtime||m' }, '$runtime||m'],
])('the selection key %j', (key, selection, selector) => {
  expect(parseModelSelectionKey(key)).toEqual(selection);
  expect(encodeAuxModelSelector(key)).toBe(selector);
});

test('a model that could not be saved is in use, and its address shows no password', () => {
  const settings = load();
  settings.user.path = '/dev/null/settings.json';
  const config = createConfig();
  config.contentGeneratorConfig = {
    model: 'm',
    authType: 'openai',
    baseUrl: 'https://u:p4ss@host/v1',
    apiKey: 'sk-1234567890',
  };
  const outcome = { config, settings, modelId: 'm', isRuntime: false, persistScope: undefined };
  const text = handleModelSwitchSuccess(outcome);
  expect(text).toContain(
    'authType: (none)\nUsing model: m\nBase URL: https://host/v1\nAPI key: sk-',
  );
  expect(text).toContain('The model is in use, but it was not saved');
  expect(text).not.toMatch(/p4ss|4567/);
});

test.each([
  ['Bash(git *)', 'allow', {}],
  ['Bash(git *', 'deny', { error: expect.any(String) }],
  ['Bash', 'allow', { warning: expect.stringContaining('any program') }],
  ['Bash', 'deny', {}],
  ['Bosh(git *)', 'deny', { warning: expect.stringContaining('Bosh') }],
  ['mcp__notes', 'deny', {}],
] as const)('before it is saved, the rule %s to %s is judged', (rule, type, verdict) => {
  expect(judgeNewRule(rule, type, ['run_shell_command'])).toEqual(verdict);
});

test('a deleted rule is gone from every file', () => {
  const permissions = { deny: ['Read(a)', 'Read(b)'] };
  files.write(files.userFile, { permissions });
  files.write(files.workspaceFile, { permissions });
  deletePermissionRule(createConfig(), load(), 'Read(a)', 'deny');
  expect(load().merged.permissions?.deny).toEqual(['Read(b)']);
});

test('folders that another session has added or removed meanwhile stay so', () => {
  const include = (...includeDirectories: string[]) =>
    files.write(files.workspaceFile, { context: { includeDirectories } });
  const included = () => JSON.parse(files.read(files.workspaceFile)).context.includeDirectories;
  const added = join(files.project, 'added');
  include('/removed');
  const config = createConfig();
  const settings = load();
  include('/theirs');
  addWorkspaceDirectory(config, settings, added);
  expect(included()).toEqual(['/theirs', added]);
  include('/theirs', added, '/later');
  removeWorkspaceDirectory(config, settings, added);
  expect(included()).toEqual(['/theirs', '/later']);
});

test('folders are meant from where the session works, and kept in the project alone', async () => {
  files.write(join(files.project, '../other/inner/x'), '');
  files.write(files.userFile, { context: { includeDirectories: ['/mine'] } });
  const config = createConfig();
  const settings = load();
  const base = files.project;
  const other = join(base, '../other');
  const present = config.getWorkspaceContext().getDirectories();
  expect(await getPathCompletions('add ', '../other/', base)).toEqual([
    { value: 'add ../other/', isDirectory: true },
    { value: 'add ../other/inner/', isDirectory: true },
  ]);
  expect(validateWorkspaceDirectory('../other', present, base)).toEqual({ resolved: other });
  expect(validateWorkspaceDirectory('../other/inner', [other], base)).toHaveProperty('error');

  addWorkspaceDirectory(config, settings, other);
  const included = () => JSON.parse(files.read(files.workspaceFile)).context.includeDirectories;
  expect(included()).toEqual([other]);
  expect(removeWorkspaceDirectory(config, settings, other)).toBe(true);
  expect(included()).toEqual([]);
  expect(config.getWorkspaceContext().getDirectories()).toEqual(present);
});
