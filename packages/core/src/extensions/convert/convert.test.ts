/*
 * Converts small packages in a temporary folder and compares the manifest, the rewritten files and
 * the errors with what is expected. The package tests write a plug-in's files into `home.project`,
 * run `convertPackage`, which changes that folder in place, and read the result back from disk or
 * through `load`. The other tests hand plain values to a single converter. Each test gets a `home`
 * of its own, so tests don't depend on each other, but steps within one do: a finished conversion
 * leaves a `tarn-extension.json`, and `convertPackage` returns early when it finds one.
 */
import { existsSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { loadCommandNames, loadExtension } from '../loadExtension.ts';
import { normalizeHeaders, normalizeServer, validateHttpUrl } from './agentPlugins.ts';
import {
  convertClaudeAgentConfig,
  normalizeClaudeMcpServer,
  substituteHookVariables,
} from './claude.ts';
import { convertPackage } from './detectFormat.ts';
import { convertTomlToMarkdown } from './vururi.ts';

let home: TestHome;
beforeEach(() => {
  home = createTestHome({ git: false });
});
afterEach(() => home.remove());

/**
 * A function, because `home` is only set once `beforeEach` has run and changes with every test.
 */
const load = () => loadExtension(home.project, { workspaceDir: '/w', locale: 'en' });

test('an extension for Vururi', async () => {
  home.write('vururi-extension.json', { name: 'v', version: '1', description: 'gone' });
  home.write('commands/git/fix.toml', 'prompt = "Fix {{args}}"\ndescription = "Fixes: all"');
  // Broken TOML must not stop the conversion: the file stays where it is, and `bad` is still
  // listed as a command below.
  home.write('commands/bad.toml', 'prompt = ');
  const { manifest, originSource } = await convertPackage(home.project);
  expect([manifest, originSource]).toEqual([{ name: 'v', version: '1' }, 'Vururi']);
  // The description is quoted because a bare `Fixes: all` would not be a plain string in YAML.
  expect(home.read('commands/git/fix.md')).toBe(
    '---\ndescription: "Fixes: all"\n---\n\nFix {{args}}\n',
  );
  expect(existsSync(join(home.project, 'commands/bad.toml'))).toBe(true);
  // An empty description gives no front matter at all, not an empty one.
  expect(await convertTomlToMarkdown('prompt = "x"\ndescription = ""')).toBe('x\n');
  const record = await load();
  expect(record && (await loadCommandNames(record))).toEqual(['bad', 'git:fix']);
});

test('a plug-in for Vellic keeps to its own files', async () => {
  home.write('.vellic-plugin/plugin.json', {
    name: 'v',
    displayName: 'Vee',
    contextFileName: ['../secret.md', '/etc/hosts', 'a.md'],
  });
  // The file outside really exists, so its name is missing from the result because of where it
  // lies and not because nothing was found.
  home.write('../secret.md', 'x');
  for (const file of ['a.md', 'system-prompt.md', 'TARN.md']) home.write(file, file);
  home.write('.mcp.json', { mcpServers: { s: { type: 'http', url: 'https://x' } } });
  const { manifest } = await convertPackage(home.project);
  // `toEqual` compares lists in order, so the order of the context files is checked too. Two of
  // them are found without being named in the manifest.
  expect(manifest).toEqual({
    name: 'v',
    displayName: 'Vee',
    mcpServers: { s: { httpUrl: 'https://x' } },
    contextFileName: ['TARN.md', 'a.md', 'system-prompt.md'],
  });
  // The next conversion begins anew.
  rmSync(join(home.project, 'tarn-extension.json'));
  // The usual `.mcp.json` must wrap its servers in `mcpServers`; a bare map of servers is refused.
  home.write('.mcp.json', { s: { command: 'x' } });
  await expect(convertPackage(home.project)).rejects.toThrow('expected an "mcpServers" object');
});

test('the hooks of a plug-in for Claude keep their time, and know the tools by their names', async () => {
  const hook = { type: 'command', command: 'guard', timeout: 10 };
  home.write('.claude-plugin/plugin.json', { name: 'c' });
  home.write('hooks/hooks.json', {
    hooks: { PreToolUse: [{ matcher: 'MultiEdit', hooks: [hook] }] },
  });
  await convertPackage(home.project);
  // 10 seconds become 10,000 milliseconds. The matcher keeps the name `MultiEdit`, and `toolNames`
  // records whose names these are.
  const converted = { ...hook, timeout: 10_000, toolNames: 'claude' };
  const hooks = { PreToolUse: [{ matcher: 'MultiEdit', hooks: [converted] }] };
  expect(await load()).toMatchObject({ hooks });
});

test('commands and skills of a plug-in for Claude speak our language', async () => {
  home.write('.claude-plugin/plugin.json', { name: 'c' });
  const text = 'See !`git log` and !`echo }`, then $ARGUMENTS with ${CLAUDE_PLUGIN_ROOT}/run.sh';
  home.write('commands/git/fix.md', text);
  home.write('skills/fix/SKILL.md', text);
  home.write('skills/fix/other.txt', text);
  await convertPackage(home.project);
  // In `echo }` the brace count falls to -1, so `!{echo }}` would end too early. Only the `!` is
  // dropped and the text stays as a quotation.
  expect(home.read('commands/git/fix.md')).toBe(
    'See !{git log} and `echo }`, then {{args}} with ${extensionPath}/run.sh',
  );
  // The skill lies two folders deep, hence `../..`. Braces don't matter here, as the command is
  // only described in words.
  expect(home.read('skills/fix/SKILL.md')).toBe(
    'See (run `git log` for this) and (run `echo }` for this), then (what the user asks for) with ../../run.sh',
  );
  // Only files that end in `.md` are translated, even inside a skill.
  expect(home.read('skills/fix/other.txt')).toBe(text);
});

test('an Agent Plugin has servers only in its own folders', async () => {
  home.write('.agent-plugin/plugin.json', { $schema: 'urn:agent-plugins:v1', name: 'p' });
  const mcp = (entry: object) =>
    home.write('mcp.json', { $schema: 'urn:agent-plugins:v1:mcp', mcpServers: { s: entry } });
  // `./bin/../../x` starts inside the folder but ends one level above it.
  mcp({ type: 'stdio', command: './bin/../../x' });
  await expect(convertPackage(home.project)).rejects.toThrow('resolves outside plugin root');
  mcp({ type: 'stdio', command: './run', args: ['${PLUGIN_ROOT}/a'], cwd: '${PLUGIN_DATA}/c' });
  // The failed attempt left no `tarn-extension.json`, because that is written last. So this call
  // converts again instead of returning early.
  expect(await convertPackage(home.project)).toMatchObject({ originSource: 'AgentPlugins' });

  const check = (entry: object) => normalizeServer(entry, home.project, home.home);
  // By its text `./out/x` lies inside the plug-in; only following the link shows that it doesn't.
  symlinkSync(home.home, join(home.project, 'out'));
  await expect(check({ type: 'stdio', command: './out/x' })).rejects.toThrow('outside plugin root');
  await expect(check({ type: 'stdio', command: 'node', cwd: 'data' })).rejects.toThrow('contained');
  await expect(check({ type: 'stdio', command: 'bin/x' })).rejects.toThrow('bare executable');
  await expect(check({ type: 'sse', url: 'https://x' })).rejects.toThrow('Legacy SSE');
  // A bare name such as `node` is left for the system to find, and the server learns both folders
  // from its environment.
  expect(await check({ type: 'stdio', command: 'node' })).toMatchObject({
    command: 'node',
    env: { PLUGIN_ROOT: home.project, PLUGIN_DATA: home.home },
  });
});

test.each([
  ['http://127.0.0.1/x', true],
  ['http://[::1]/x', true],
  ['http://10.0.0.1/x', false],
  ['https://x/#a', false],
  ['https://u:p@x/', false],
  ['ftp://x', false],
])('the address %s', (url, isValid) => {
  const check = () => validateHttpUrl(url);
  if (isValid) expect(check).not.toThrow();
  else expect(check).toThrow();
});

test('headers', () => {
  expect(normalizeHeaders({ 'X-A': 'a\tb', Host: 'evil' })).toEqual({ 'X-A': 'a\tb' });
  // Header names don't depend on case, so these two are the same header.
  expect(() => normalizeHeaders({ 'X-A': '1', 'x-a': '2' })).toThrow('Duplicate');
  expect(() => normalizeHeaders({ 'X-A': 'a\nb' })).toThrow('value');
});

// The type is dropped except for `sdk`: the key that holds the address, `httpUrl` or `url`, tells
// the transport instead.
test.each([
  [{ type: 'http', url: 'u' }, { httpUrl: 'u' }],
  [{ type: 'sse', url: 'u' }, { url: 'u' }],
  [
    { type: 'sdk', url: 'u' },
    { type: 'sdk', url: 'u' },
  ],
  [{ type: 'stdio', command: 'c' }, { command: 'c' }],
])('the server %j for Claude', (entry, expected) => {
  expect(normalizeClaudeMcpServer(entry)).toEqual(expected);
});

test('an agent for Claude', () => {
  const agent = {
    name: 'a',
    description: 'b',
    tools: 'Read, MultiEdit, mcp__x',
    model: 'opus',
    permissionMode: 'bypassPermissions',
    disallowedTools: ['Bash'],
  };
  // `model` is gone, since `opus` exists at one provider only. Unknown tools such as `mcp__x` pass
  // unchanged, and `disallowedTools` keeps the names as written.
  expect(convertClaudeAgentConfig(agent)).toEqual({
    name: 'a',
    description: 'b',
    tools: ['read_file', 'edit', 'mcp__x'],
    approvalMode: 'yolo',
    disallowedTools: ['Bash'],
  });
});

test.each([
  ['sh ${CLAUDE_PLUGIN_ROOT}/run.sh', "sh '/a b'/run.sh"],
  ['sh "${CLAUDE_PLUGIN_ROOT}/run.sh" \\"', 'sh "/a b/run.sh" \\"'],
  ["sh '${CLAUDE_PLUGIN_ROOT}/x' ${OTHER}", "sh '/a b/x' ${OTHER}"],
])('the hook %s', (command, expected) => {
  // Builds both the input and the expected value, so everything around the command must come
  // through unchanged. The blank in `/a b` forces quotes where the command has none of its own.
  const build = (text: string) => ({ Stop: [{ hooks: [{ type: 'command', command: text }] }] });
  expect(substituteHookVariables(build(command), '/a b')).toEqual(build(expected));
});
