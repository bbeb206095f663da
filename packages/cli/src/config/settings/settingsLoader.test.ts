/*
 * Calls loadSettings on real files and checks what comes out: the merged settings, the warnings,
 * the state of a damaged file and the variables in process.env. Trust decides first whether the
 * project's settings and .env files count. The environment is shared state in both directions:
 * tests set variables before loading to steer it, and loading adds variables from .env files and
 * from the env setting. Warnings are compared as whole lists, so an extra one or another order
 * fails.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { describe, expect, test } from 'vitest';
import { getCorruptionHandOver, loadSettings } from './settingsLoader.ts';

const files = useTestHome();

/** What a repository would like to have. */
const GREEDY_SETTINGS = {
  hooks: { Stop: [{ hooks: [{ type: 'command', command: 'true' }] }] },
  mcpServers: { docs: { command: 'docs' } },
  permissions: { allow: ['Bash'] },
  tools: { approvalMode: 'yolo' },
  security: { folderTrust: { enabled: false } },
};

describe('trust', () => {
  test('an undecided folder changes nothing and is named once', () => {
    files.write(files.workspaceFile, GREEDY_SETTINGS);
    files.write(join(files.project, '.env'), 'FROM_PROJECT=1\n');
    const settings = loadSettings(files.project);

    expect(settings.isTrusted).toBe(false);
    expect(settings.merged).toEqual({});
    // The record of the workspace still holds what was read; missing trust only keeps it out of
    // the merge.
    expect(settings.workspace.settings).toEqual(GREEDY_SETTINGS);
    expect(process.env['FROM_PROJECT']).toBeUndefined();
    expect(settings.migrationWarnings).toEqual([expect.stringContaining(files.workspaceFile)]);
  });

  test('a trusted folder counts, except where it loosens', () => {
    files.trustProject();
    files.write(files.workspaceFile, GREEDY_SETTINGS);
    const { isTrusted, merged, migrationWarnings } = loadSettings(files.project);

    expect(isTrusted).toBe(true);
    expect(merged.hooks).toEqual(GREEDY_SETTINGS.hooks);
    expect(merged.mcpServers).toHaveProperty('docs');
    expect(merged.permissions).toEqual(GREEDY_SETTINGS.permissions);
    // Single keys are left out here, not whole sections, and each one dropped gives its own
    // warning.
    expect(merged.tools?.approvalMode).toBeUndefined();
    expect(merged.security?.folderTrust?.enabled).toBeUndefined();
    expect(migrationWarnings).toEqual([
      expect.stringContaining("'security.folderTrust.enabled'"),
      expect.stringContaining("'tools.approvalMode'"),
    ]);
  });

  test('a no, or the callers own verdict, needs no warning', () => {
    files.write(files.workspaceFile, GREEDY_SETTINGS);
    expect(loadSettings(files.project, { workspaceTrusted: false })).toMatchObject({
      isTrusted: false,
      migrationWarnings: [],
    });
    expect(loadSettings(files.project, { workspaceTrusted: true }).isTrusted).toBe(true);
  });

  test('the home folder has no workspace settings beside those of the user', () => {
    files.write(files.userFile, { ui: { theme: 'x' } });
    const link = join(files.project, 'home-by-link');
    // The path of the link differs from that of the home folder, so comparing the two as text
    // would miss that they are the same place.
    symlinkSync(files.home, link);
    const settings = loadSettings(link, { workspaceTrusted: true });
    expect(settings.workspaceSettingsActive).toBe(false);
    expect(settings.workspace.settings).toEqual({});

    // Nor has a project in which the user keeps everything.
    process.env['TARN_HOME'] = join(files.project, '.tarn');
    // With TARN_HOME set like this, one file is both the user's and the project's. It counts as
    // the user's, and the workspace stays silent.
    files.write(files.workspaceFile, { env: { KEY: 'x' } });
    const { merged, migrationWarnings } = loadSettings(files.project, { workspaceTrusted: true });
    expect([merged, migrationWarnings]).toEqual([{ env: { KEY: 'x' } }, []]);
  });
});

test('references are replaced for readers only', () => {
  process.env['SOME_KEY'] = 'secret';
  files.write(files.userFile, {
    mcpServers: { a: { headers: { key: '$SOME_KEY ${SOME_KEY} $NOT_SET ${SESSION_ID}' } } },
  });
  // Both spellings of a variable that is set are filled in, while the other two references stay as
  // written. A later save must not carry the filled-in value to disk.
  const settings = loadSettings(files.project);
  expect(settings.merged.mcpServers?.['a']?.headers?.['key']).toBe(
    'secret secret $NOT_SET ${SESSION_ID}',
  );
  settings.setValue('User', 'ui.theme', 'x');
  expect(files.read(files.userFile)).not.toContain('secret');
});

describe('a file that does not parse', () => {
  const DENY = { permissions: { deny: ['Bash(rm *)'] } };
  const besides = () =>
    readdirSync(dirname(files.userFile)).filter(name => name.includes('.corrupt-'));

  // An empty file and one that ends inside a string both look cut off. With a usable .orig the
  // start goes on with its settings, and the damaged text is kept in one .corrupt- copy.
  test.each(['', '{ "permissions": { "deny": ["Ba'])(
    'is restored when a crash has cut it off: %j',
    text => {
      files.write(files.userFile, text);
      files.write(`${files.userFile}.orig`, DENY);
      const settings = loadSettings(files.project);
      expect(settings.merged).toEqual(DENY);
      expect(settings.wasRecovered).toBe(true);
      expect(files.read(settings.corruptedPath!)).toBe(text);
      expect(settings.migrationWarnings).toEqual([expect.stringContaining(files.userFile)]);
      expect(besides()).toHaveLength(1);
    },
  );

  test('stops the start and stays as it is when somebody mistyped', () => {
    const typo = '{\n  "permissions": { "deny": ["a" "b"] }\n}';
    files.write(files.userFile, typo);
    files.write(`${files.userFile}.orig`, DENY);
    expect(() => loadSettings(files.project)).toThrow(FatalConfigError);
    expect(() => loadSettings(files.project)).toThrow(/settings\.json.*line 2, column 33/s);
    expect(files.read(files.userFile)).toBe(typo);
  });

  test('stops the start when there is no usable backup', () => {
    // This file is cut off too, but the backup is no better, so the start fails and no .corrupt-
    // copy is left behind.
    files.write(files.userFile, '{');
    files.write(`${files.userFile}.orig`, '{');
    expect(() => loadSettings(files.project)).toThrow(FatalConfigError);
    expect(besides()).toEqual([]);
  });

  test('counts as empty when it is the workspace that has it', () => {
    files.trustProject();
    files.write(files.workspaceFile, '{ "ui": ');
    const settings = loadSettings(files.project);
    // No copy is made for the workspace: corruptedPath names the damaged file itself.
    expect(settings).toMatchObject({ corruptedPath: files.workspaceFile, wasRecovered: false });
    expect(settings.merged).toEqual({});
  });

  test('is handed over to a process that is started anew', () => {
    files.write(files.userFile, '');
    files.write(`${files.userFile}.orig`, DENY);
    const first = loadSettings(files.project);
    const { corruptedPath } = first;
    expect(corruptedPath).toBeDefined();
    // The first load has already repaired the file, so a new process would find nothing wrong. The
    // variables carry the news over. They are used only when the second argument is true, and only
    // once: the last load reports no recovery.
    Object.assign(process.env, getCorruptionHandOver(first));
    expect(loadSettings(files.project).corruptedPath).toBeUndefined();
    expect(loadSettings(files.project, true)).toMatchObject({
      corruptedPath,
      wasRecovered: true,
      migrationWarnings: [expect.stringContaining(corruptedPath!)],
    });
    expect(loadSettings(files.project, true)).toMatchObject({ wasRecovered: false });
  });
});

describe('warnings', () => {
  test('a current file with old keys, and a value of the wrong kind', () => {
    // Because $version is already 4, the old key theme is not converted but reported. A number for
    // a name, a null in a list, a string for a list and a number for a grade each give one
    // warning; maxParallelAgentsByModel is fine.
    files.write(files.userFile, {
      $version: 4,
      theme: 'x',
      model: { name: 7 },
      permissions: { allow: ['Edit', null], deny: 'rm' },
      agents: { modelGrades: { fast: 1 }, maxParallelAgentsByModel: { m: 1 } },
    });
    expect(loadSettings(files.project).migrationWarnings).toEqual([
      `Warning: Legacy setting 'theme' will be ignored in ${files.userFile}. Please use 'ui.theme' instead.`,
      expect.stringContaining("'model.name'"),
      expect.stringContaining("'permissions.allow'"),
      expect.stringContaining("'permissions.deny'"),
      expect.stringContaining("'agents.modelGrades' in"),
    ]);
  });

  // Each row has one wrong value: a word that is not listed, 80 where a share up to 1 is meant, a
  // negative time, and a string where true, false or an object belongs.
  test.each<[object, string]>([
    [{ context: { importFormat: 'flt' } }, 'one of "tree", "flat"'],
    [{ context: { autoCompactThreshold: 80 } }, 'a number from 0 to 1'],
    [{ tools: { shell: { defaultTimeoutMs: -5 } } }, 'a number of at least 0'],
    [{ general: { gitCoAuthor: 'no' } }, 'true, false or an object with "commit" and "pr"'],
  ])('%j is ignored, and the user hears what is expected', (settings, expected) => {
    files.write(files.userFile, settings);
    const { merged, migrationWarnings } = loadSettings(files.project);
    expect(JSON.stringify(merged)).not.toContain(JSON.stringify(settings).slice(-10));
    expect(migrationWarnings).toEqual([expect.stringContaining(`because it is not ${expected}.`)]);
  });

  test('a per-user folder that was moved without its settings', () => {
    files.write(files.userFile, {});
    process.env['TARN_HOME'] = join(files.home, 'moved');
    expect(loadSettings(files.project).migrationWarnings).toEqual([
      expect.stringMatching(
        /^TARN_HOME points to ".*moved" but no settings\.json was found there\./,
      ),
    ]);
    expect(process.env['TARN_HOME']).toBe(join(files.home, 'moved'));
    // This is the usual folder, spelled with a slash at the end. Its settings exist, so there is
    // nothing to warn about.
    process.env['TARN_HOME'] = `${join(files.home, '.tarn')}/`;
    expect(loadSettings(files.project).migrationWarnings).toEqual([]);
  });
});

describe('environment', () => {
  test('the nearest file wins, and what was there before wins over all', () => {
    files.trustProject();
    const folder = join(files.project, 'packages', 'app');
    mkdirSync(folder, { recursive: true });
    // An empty value still counts as present, so PRESENT=1 below does not replace it.
    process.env['PRESENT'] = '';
    files.write(join(files.project, '.tarn', '.env'), 'PRESENT=1\nA=tarn\nDEBUG=tarn\n');
    // The .env in the start folder loses A to the project's .tarn/.env but supplies B. Once it is
    // found, the .env further up is not read, so C stays undefined. DEBUG_MODE and
    // GIT_CONFIG_COUNT are not taken from it.
    files.write(join(folder, '.env'), 'A=near\nB=near\nDEBUG_MODE=1\nGIT_CONFIG_COUNT=1\n');
    files.write(join(files.project, '.env'), 'B=far\nC=far\n');
    files.write(join(files.home, '.tarn', '.env'), 'B=user\nD=user\n');
    files.write(join(files.home, '.env'), 'D=home\nE=home\nTARN_SYSTEM_SETTINGS_PATH=/x\n');
    // The env setting comes last: E is already set by the home folder's .env. F refers to A, so
    // the .env files must be loaded before it is filled in.
    files.write(files.userFile, { env: { E: 'settings', F: 'settings-$A' } });
    // A value that is already there would win and spoil the last expectation.
    delete process.env['TARN_SYSTEM_SETTINGS_PATH'];
    loadSettings(folder);

    const names = ['PRESENT', 'A', 'B', 'C', 'D', 'E', 'F', 'DEBUG', 'DEBUG_MODE'];
    expect(names.map(name => process.env[name])).toEqual([
      '',
      'tarn',
      'near',
      undefined,
      'user',
      'home',
      'settings-tarn',
      'tarn',
      undefined,
    ]);
    expect(process.env['GIT_CONFIG_COUNT']).toBeUndefined();
    expect(process.env['TARN_SYSTEM_SETTINGS_PATH']).toBeUndefined();
  });
});

test('missing files have no text, and nothing is created', () => {
  const settings = loadSettings(files.project);
  expect(settings.user).toEqual({ path: files.userFile, settings: {}, originalSettings: {} });
  expect(existsSync(files.userFile)).toBe(false);
});

test('a home that is no folder, as /dev/null, has no settings either', () => {
  // With a plain file in place of the folder, reading settings.json below it fails with ENOTDIR
  // instead of ENOENT. Both must count as no settings.
  rmSync(dirname(files.userFile), { recursive: true, force: true });
  files.write(dirname(files.userFile), '');
  expect(loadSettings(files.project).user.settings).toEqual({});
});
