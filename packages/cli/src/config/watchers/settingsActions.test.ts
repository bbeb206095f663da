/*
 * Starts sessions on settings files in a test home, rewrites the files and waits until the running
 * config shows the effect. The helper start writes and loads the user's settings, builds the
 * config, begins to watch and returns the list in which notices gather. Tests share the config
 * through one variable, which start fills and which is shut down after each test. A change is
 * noticed with some delay, so the first check after a write polls for up to five seconds.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Config } from '@tarn-code/core/config/config';
import { PermissionManager } from '@tarn-code/core/permissions/permissionManager';
import { changeWorkingDirectory } from '@tarn-code/core/sessions/lifecycle/changeFolder';
import { BackgroundShellRegistry } from '@tarn-code/core/shell/background/backgroundShellRegistry';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { afterEach, expect, test, vi } from 'vitest';
import { loadCliConfig } from '../cliConfig.ts';
import { loadSettings } from '../settings/settingsLoader.ts';
import { changeSettings } from './changeSettings.ts';
import { startWatchers } from './startWatchers.ts';

const files = useTestHome();
let config: Config;
afterEach(() => config.shutdown());

async function start(settings: object): Promise<string[]> {
  files.write(files.userFile, settings);
  const loaded = loadSettings(files.project);
  // Stands for the command line, so listRules shows this rule although no settings file names it.
  const args = { allowTools: ['Bash(make)'] };
  config = await loadCliConfig(loaded, args, { parameters: { targetDir: files.project } });
  // Has to be there before a change arrives, because updatePermissions leaves the rules of a
  // missing manager alone.
  config.permissionManager = new PermissionManager(config);
  const notices: string[] = [];
  const notify = (_kind: string, text: string) => void notices.push(text);
  await startWatchers({ config, settings: loaded, args }, { notify });
  return notices;
}

const listRules = () =>
  config
    .getPermissionManager()
    ?.listRules()
    .map(({ rule, type }) => `${type} ${rule.raw}`);

test('rules follow the file, also those of earlier answers, but not those of the start', async () => {
  await start({ permissions: { allow: ['Bash(ls)'], deny: ['Bash(rm *)'] } });
  // An answer "always" goes two ways, into the file here and into the manager in the next line.
  // The write below names neither it nor "ls", so both have to go, while the rules of the session
  // and of the command line stay.
  await config.getPersistPermissionRule()?.('user', 'allow', 'Bash(always)');
  config.getPermissionManager()?.addPersistentRule('Bash(always)', 'allow');
  config.getPermissionManager()?.addSessionRule('Bash(today)', 'allow');
  files.write(files.userFile, { permissions: { allow: ['Bash(new)'], ask: ['Bash(git push)'] } });
  await vi.waitFor(
    () =>
      expect(listRules()).toEqual([
        'ask Bash(git push)',
        'allow Bash(today)',
        'allow Bash(make)',
        'allow Bash(new)',
      ]),
    5_000,
  );
});

test('an answer that is written just then hides no change of somebody else', async () => {
  await start({});
  files.write(files.userFile, { permissions: { deny: ['Bash(rm *)'] } });
  // Saved right after the foreign write, without waiting for the watcher to tell of it.
  await config.getPersistPermissionRule()?.('user', 'allow', 'Bash(always)');
  await vi.waitFor(() => expect(listRules()).toContain('deny Bash(rm *)'), 5_000);
  // The answer is added to what the file holds by now; writing back the settings of the start
  // would lose the deny rule.
  expect(JSON.parse(files.read(files.userFile))).toEqual({
    permissions: { deny: ['Bash(rm *)'], allow: ['Bash(always)'] },
  });
});

test('an answer for the project goes where the session works by then', async () => {
  const other = join(files.home, 'other');
  mkdirSync(other);
  await start({});
  // Changed after the start, so the rule reaches this folder only if the target is looked up when
  // the answer is saved.
  config.targetDir = other;
  await config.getPersistPermissionRule()?.('project', 'allow', 'Bash(always)');
  expect(JSON.parse(files.read(join(other, '.tarn', 'settings.json')))).toEqual({
    permissions: { allow: ['Bash(always)'] },
  });
});

test('limits follow the file and go back to the usual ones; a mistake is told', async () => {
  const notices = await start({ model: { maxToolCallsPerTurn: 9 } });
  files.write(files.userFile, {
    context: { toolResultsKeepRecent: 2, autoCompactThreshold: 70 },
    tools: { shell: { defaultTimeoutMs: 7 } },
  });
  await vi.waitFor(() => expect(config.getShellDefaultTimeoutMs()).toBe(7), 5_000);
  expect(config.getToolResultsKeepRecent()).toBe(2);
  // The new file no longer names this limit, so the 9 of the start gives way to the usual 200.
  expect(config.getMaxToolCallsPerTurn()).toBe(200);
  // Only the 70 is told as a mistake. Its neighbours in the same write, 2 and 7, are in force.
  expect(notices).toEqual([expect.stringContaining("'context.autoCompactThreshold'")]);
  files.write(files.userFile, {});
  await vi.waitFor(() => expect(config.getToolResultsKeepRecent()).toBe(5), 5_000);
});

test('what refers to the environment gets its new values', async () => {
  // The text of the reference stays the same in both files. That the header ends as "new" shows
  // that the environment was reloaded before the servers were updated.
  const headers = { key: '$REFERRED' };
  await start({ env: { REFERRED: 'old' }, mcpServers: { a: { httpUrl: 'http://a', headers } } });
  files.write(files.userFile, {
    env: { REFERRED: 'new' },
    mcpServers: { a: { httpUrl: 'http://b', headers } },
  });
  await vi.waitFor(
    () =>
      expect(config.getMcpServers()['a']).toEqual({ httpUrl: 'http://b', headers: { key: 'new' } }),
    5_000,
  );
});

test('folders come and go, but never the first one, nor one that was added by hand', async () => {
  const folders = ['one', 'two', 'own'].map(name => join(files.project, name));
  for (const folder of folders) mkdirSync(folder);
  const [, two, own] = folders;
  // The "." is the project folder itself, which has to stay although the next list leaves it out.
  await start({ context: { includeDirectories: ['one', '.'] } });
  // No settings file lists this folder, so updateFolders has no reason to remove it.
  config.getWorkspaceContext().addDirectory(own ?? '');
  files.write(files.userFile, { context: { includeDirectories: ['two'] } });
  await vi.waitFor(
    () => expect(config.getWorkspaceContext().getDirectories()).toEqual([files.project, own, two]),
    5_000,
  );
});

test('folders and rules of a project are left with it, although a server of it runs on', async () => {
  const other = join(files.home, 'other');
  const own = join(files.home, 'own');
  const old = join(files.project, 'old');
  const fresh = join(other, 'fresh');
  for (const folder of [other, own, old, fresh]) mkdirSync(folder);
  files.write('.tarn/settings.json', {
    context: { includeDirectories: ['old'] },
    permissions: { deny: ['Bash(npm *)'] },
  });
  files.write(join(other, '.tarn/settings.json'), {
    context: { includeDirectories: ['fresh'] },
  });
  await start({ security: { folderTrust: { enabled: false } } });
  config.getWorkspaceContext().addDirectory(own);
  expect(config.getWorkspaceContext().getDirectories()).toEqual([files.project, old, own]);
  config.backgroundShellRegistry = new BackgroundShellRegistry();
  // A command that still runs in the old folder must not keep the folders and rules of that
  // project in force.
  config.backgroundShellRegistry.register({
    shellId: 'server',
    command: 'npm start',
    cwd: files.project,
    status: 'running',
    startTime: 0,
    outputPath: join(files.home, 'output'),
    stop: () => undefined,
  });
  // As a skill of the project does.
  config.permissionManager?.addSessionRule('Bash(deploy)', 'allow', { trustGated: true });
  expect(listRules()).toEqual(['deny Bash(npm *)', 'allow Bash(deploy)', 'allow Bash(make)']);
  // The process of the test run keeps its own working directory.
  await changeWorkingDirectory(config, other, { skipProcessChdir: true });
  // The folder added by hand moves along, while "old" came from the settings of the project that
  // was left and is replaced by "fresh".
  expect(config.getWorkspaceContext().getDirectories()).toEqual([other, own, fresh]);
  // The deny rule goes with the settings of the old project and the deploy rule is bound to its
  // trust, so the rule of the command line is left.
  expect(listRules()).toEqual(['allow Bash(make)']);
});

test('the model hears of another language for its answers', async () => {
  await start({ general: { outputLanguage: 'German' } });
  files.write(files.userFile, { general: { outputLanguage: 'French' } });
  // The language reaches the model together with the context files, so it shows up in this text.
  await vi.waitFor(() => expect(config.getUserMemory()).toContain('French'), 5_000);
});

test('context files of other names take the place of the old ones', async () => {
  // The file is there from the start, but its text is expected only once the settings name it.
  files.write(join(files.project, 'NOTES.md'), 'Mind the moss.');
  await start({});
  files.write(files.userFile, { context: { fileNames: 'NOTES.md' } });
  await vi.waitFor(() => expect(config.getUserMemory()).toContain('Mind the moss.'), 5_000);
});

test('a choice that can not be saved says what to do about it', async () => {
  await start({});
  const settings = loadSettings(files.project);
  // The settings were loaded while the file was still whole, so the mistake comes to light when
  // the choice is saved.
  files.write(files.userFile, '{ half');
  const key = 'ui.theme';
  const save = () => settings.setValues([{ scope: 'User', key, value: 'Dracula' }]);
  await expect(
    changeSettings(
      { config, settings, args: {} },
      { notify() {} },
      { scope: 'User', keys: [key], save },
    ),
  ).rejects.toThrow(`Correct the mistake in ${files.userFile} first`);
});

test('an action that fails is shown and stops no other', async () => {
  const notices = await start({});
  // The action for the models stands before the one for permissions, so the deny rule proves that
  // the loop went on after the failure.
  files.write(files.userFile, {
    modelProviders: { openai: [{ name: 'Without an id' }] },
    permissions: { deny: ['Bash(rm *)'] },
  });
  await vi.waitFor(() => expect(listRules()).toContain('deny Bash(rm *)'), 5_000);
  // The notice lists all keys of the failed action, also "providerProtocol", which the file does
  // not set.
  expect(notices).toEqual([
    `The changed settings "modelProviders, providerProtocol" are not used yet: ${files.userFile}: modelProviders.openai[0] has no "id".`,
  ]);
});
