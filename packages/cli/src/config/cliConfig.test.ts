/*
 * Checks what becomes of settings files, options and environment variables once they are merged
 * into a Config. Tests that need settings write them into a test home and then call load, which
 * reads the files afresh, so writing has to come first. Others call the parsers for tool servers
 * and web search directly. Expected warnings are compared too, because many mistakes are reported
 * and don't stop the start.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Config } from '@tarn-code/core/config/config';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { beforeEach, describe, expect, test } from 'vitest';
import { type CliHost, loadCliConfig } from './cliConfig.ts';
import { parseMcpConfig } from './mcpConfigArgument.ts';
import type { CliArgs } from './options/parseArguments.ts';
import { loadSettings } from './settings/settingsLoader.ts';
import { resolveWebSearchSettings } from './webSearchSettings.ts';

const testHome = useTestHome();

/**
 * The environment is empty unless a test passes one, so variables of the machine that runs the
 * tests can't change a result.
 */
function load(argv: CliArgs = {}, host: CliHost = {}): Promise<Config> {
  const settings = loadSettings(testHome.project);
  // Merged here and placed last in the call below. Spreading the host alone would replace these
  // defaults as soon as a test passes parameters of its own.
  const parameters = { targetDir: testHome.project, factories: {}, ...host.parameters };
  return loadCliConfig(settings, argv, { env: {}, ...host, parameters });
}

describe('approval mode', () => {
  // Columns: trust in the folder, setting, option, expected mode, number of warnings. The option
  // beats the setting and is read without regard to case or outer spaces. A folder nobody has
  // decided about keeps "yolo"; only explicit distrust lowers it, with a warning. "plan" needs no
  // trust. The unknown "careful" falls back to "default" and is reported.
  test.each([
    ['TRUST', 'AUTO_EDIT', undefined, 'auto-edit', 0],
    ['TRUST', 'yolo', ' AutoEdit ', 'auto-edit', 0],
    [undefined, 'yolo', undefined, 'yolo', 0],
    ['DO_NOT_TRUST', 'yolo', undefined, 'default', 1],
    ['DO_NOT_TRUST', 'default', 'plan', 'plan', 0],
    ['DO_NOT_TRUST', undefined, 'auto', 'default', 1],
    ['TRUST', 'careful', undefined, 'default', 1],
  ])('%s folder, setting %s, option %s: %s', async (trust, setting, option, mode, warnings) => {
    // No trust value means an empty file, which is a folder without a decision and not a
    // distrusted one.
    testHome.write(testHome.trustedFoldersFile, trust ? { [testHome.project]: trust } : {});
    testHome.write(testHome.userFile, { tools: { approvalMode: setting } });
    const config = await load({ approvalMode: option });
    expect(config.getApprovalMode()).toBe(mode);
    // Filtered, so that warnings on other subjects don't disturb the count.
    expect(config.getWarnings().filter(it => it.includes('mode'))).toHaveLength(warnings);
  });

  test.each([
    ['yolo', 'default'],
    ['auto-edit', 'default'],
    ['plan', 'plan'],
  ])('with %s for himself, the user lets chats work in %s', async (approvalMode, mode) => {
    // Trusted, so that a lowered mode can only come from the chat and not from the folder.
    testHome.write(testHome.trustedFoldersFile, { [testHome.project]: 'TRUST' });
    testHome.write(testHome.userFile, { tools: { approvalMode } });
    const config = await load({}, { parameters: { sessionSourceType: 'channel' } });
    expect(config.getApprovalMode()).toBe(mode);
  });

  // The same mistake in a setting only warns. Spaces around the name are accepted, but not one
  // inside it.
  test('a mistake in the option ends the start', async () => {
    await expect(load({ approvalMode: 'auto edit' })).rejects.toThrow(
      'Invalid approval mode "auto edit". Use one of: plan, default, auto-edit, auto, yolo.',
    );
  });
});

test('a rule that nobody can read is told about', async () => {
  // The first rule lacks its closing bracket. The second is sound, and the exact comparison below
  // proves that it isn't reported.
  testHome.write(testHome.userFile, { permissions: { deny: ['Read(./secrets/**', 'Bash(rm *)'] } });
  const warnings = (await load()).getWarnings();
  expect(warnings).toEqual([expect.stringContaining('permissions.deny: "Read(./secrets/**"')]);
});

// One faulty setting for each row, which must give exactly one warning.
test.each([
  [{ plansDirectory: '../plans' }, 'plansDirectory must resolve within the project root.'],
  [{ fastModel: 'gone' }, 'fastModel: "gone" is not used'],
  [{ imageGenerationModel: 'gone' }, 'imageGenerationModel: "gone" can\'t draw.'],
  [{ visionModel: 'openai:' }, 'visionModel: Model selector "openai:" names no model'],
])('%j has no effect, and the user is told', async (settings, told) => {
  testHome.write(testHome.userFile, settings);
  const config = await load();
  expect(config.getWarnings()).toEqual([expect.stringContaining(told)]);
  // Matters for the first row: the refused folder must be gone from the Config, or asking for the
  // path would throw.
  expect(() => config.getPlanFilePath()).not.toThrow();
});

test('rules come from settings and arguments, and an answer is kept for good', async () => {
  testHome.write(testHome.userFile, {
    permissions: { allow: ['Read'], ask: ['Bash(git push *)'], deny: ['Bash(rm *)'] },
    excludeTools: ['WebFetch'],
  });
  // The lists are joined in a fixed order, settings before options. For the denied ones that is
  // permissions.deny, then excludeTools of the settings, then the option.
  const config = await load({ allowTools: ['Edit'], excludeTools: ['Bash'] });
  expect(config.getPermissionsAllow()).toEqual(['Read', 'Edit']);
  expect(config.getPermissionsAsk()).toEqual(['Bash(git push *)']);
  expect(config.getPermissionsDeny()).toEqual(['Bash(rm *)', 'WebFetch', 'Bash']);

  // Loaded before the first rule is saved, so its settings are out of date when it writes. The
  // result shows that its writing keeps the rule saved by the other Config, and that saving
  // "Bash(ls)" twice leaves one entry.
  const other = await load();
  await config.getPersistPermissionRule()?.('user', 'allow', 'Bash(ls)');
  await other.getPersistPermissionRule()?.('user', 'allow', 'Bash(pwd)');
  await other.getPersistPermissionRule()?.('user', 'allow', 'Bash(ls)');
  expect((await load()).getPermissionsAllow()).toEqual(['Read', 'Bash(ls)', 'Bash(pwd)']);
});

test('safe mode leaves the servers of the command line', async () => {
  testHome.write(testHome.userFile, {
    mcpServers: { a: { command: 'a' }, b: { command: 'b' } },
    mcp: { allowed: ['a', 'c*'] },
  });
  // "a" is also in the settings with another command, which shows whose entry wins. "c1" exists
  // only here and fits the allowed pattern "c*".
  const mcpConfig = '{"mcpServers": {"c1": {"url": "http://c"}, "a": {"command": "mine"}}}';
  const names = async (argv: CliArgs, env = {}) =>
    Object.keys((await load(argv, { env })).getMcpServers()).sort();
  // "b" is missing because the allowed list doesn't name it.
  expect(await names({})).toEqual(['a']);
  expect(await names({ mcpConfig })).toEqual(['a', 'c1']);
  expect((await load({ mcpConfig })).getMcpServers()['a']?.command).toBe('mine');
  expect(await names({ safeMode: true })).toEqual([]);
  // Here "a" is the server of the command line, as those of the settings are dropped in safe mode.
  expect(await names({ mcpConfig }, { TARN_CODE_SAFE_MODE: '1' })).toEqual(['a', 'c1']);
});

test('an entry without an id is named with its file', async () => {
  // The first entry is complete, so the error has to point to index 1, the second.
  testHome.write(testHome.userFile, { modelProviders: { openai: [{ id: 'm' }, { name: 'x' }] } });
  await expect(load()).rejects.toThrow(
    `${testHome.userFile}: modelProviders.openai[1] has no "id".`,
  );
});

describe('--mcp-config', () => {
  // writeFileSync creates no folders, so the project folder has to exist.
  beforeEach(() => mkdirSync(testHome.project, { recursive: true }));

  test('takes a file with comments or JSON without', () => {
    const file = join(testHome.project, 'servers.json');
    writeFileSync(file, '{ // mine\n "a": { "command": "x" } }');
    // The servers stand at the top level here, without the "mcpServers" key around them that
    // another test uses. Both forms are accepted.
    expect(parseMcpConfig(file)).toEqual({ a: { command: 'x' } });
    expect(parseMcpConfig('{"a": {"command": "x"}}')).toEqual({ a: { command: 'x' } });
    expect(parseMcpConfig('')).toBeUndefined();
    const start = 'Invalid MCP configuration provided via --mcp-config: ';
    // Comments are allowed in a file only. In JSON given directly they are an error.
    expect(() => parseMcpConfig('{ /* no */ "a": {} }')).toThrow(start);
    expect(() => parseMcpConfig('["a"]')).toThrow(
      `${start}Invalid MCP server configuration format.`,
    );
    // A text far too long for a path still gets the message about the configuration.
    expect(() => parseMcpConfig(`{"a": "${'x'.repeat(5000)}"}`)).toThrow('Invalid MCP server');
  });
});

// Columns: environment, settings, result. A blank variable counts as unset, and "Off" beats an
// enabled setting. With an address from the environment, apiKeyEnv holds the name of a variable
// and never the key: WEB_SEARCH_API_KEY if that has a value, otherwise another name. A model from
// the environment replaces "m".
test.each([
  [{}, {}, undefined],
  [{ ENABLE_WEB_SEARCH: ' ' }, { enabled: true }, { enabled: true }],
  [{ ENABLE_WEB_SEARCH: 'Off' }, { enabled: true }, { enabled: false }],
  [
    { WEB_SEARCH_BASE_URL: 'http://s', WEB_SEARCH_API_KEY: ' ' },
    { model: 'm' },
    { baseUrl: 'http://s', apiKeyEnv: 'LUMERI_API_KEY', model: 'm' },
  ],
  [
    { WEB_SEARCH_BASE_URL: 'http://s', WEB_SEARCH_API_KEY: 'k', WEB_SEARCH_MODEL: 'n' },
    { model: 'm' },
    { baseUrl: 'http://s', apiKeyEnv: 'WEB_SEARCH_API_KEY', model: 'n' },
  ],
])('web search from %o and %o', (env, webSearch, expected) => {
  expect(resolveWebSearchSettings({ tools: { webSearch } }, env)).toEqual(expected);
});

// Each of the three switches is enough to turn language servers off.
test.each([
  [{}, {}, true],
  [{ bare: true }, {}, false],
  [{ safeMode: true }, {}, false],
  [{}, { TARN_CODE_SAFE_MODE: '1' }, false],
])('language servers with %o and %o: %s', async (argv, env, expected) => {
  expect((await load(argv, { env })).isLspEnabled()).toBe(expected);
});
