/*
 * Pins down how mergeSettings folds four scopes into one view, and which strategy
 * getMergeStrategyForPath finds for a key. Nearly all cases go through the local merge helper,
 * which fills absent scopes with empty objects and passes a trusted workspace; the untrusted case
 * calls mergeSettings directly. The inputs hold wrong kinds on purpose, since settings files are
 * written by hand. The expected lists also fix the order of entries, which follows the order in
 * which the scopes are folded: system defaults, user, workspace, system.
 */
import { describe, expect, test } from 'vitest';
import type { Settings } from '../settingsSchema/settingsSchema.ts';
import { getMergeStrategyForPath, mergeSettings } from './settingsMerge.ts';

interface Scopes {
  system?: object;
  systemDefaults?: object;
  user?: object;
  workspace?: object;
}

/** Files hold what people write, whatever the types say. */
function merge({ system = {}, systemDefaults = {}, user = {}, workspace = {} }: Scopes): Settings {
  // The spreads copy the top level only. Nested sections are still shared with the caller, so a
  // merge that wrote into them would show up in the caller's objects.
  return mergeSettings({ ...system }, { ...systemDefaults }, { ...user }, { ...workspace }, true);
}

describe('mergeSettings', () => {
  test('follows the precedence of the scopes and leaves its input alone', () => {
    const scopes = {
      systemDefaults: { ui: { theme: 'defaults', hideTips: true, hideBanner: true } },
      user: { ui: { theme: 'user', hideBanner: false }, permissions: { deny: ['a'] } },
      workspace: { ui: { theme: 'workspace' }, permissions: { deny: ['b', 'a'] } },
      system: { permissions: { deny: ['c'] } },
    };
    // A deep copy is needed here: a plain reference or a shallow copy would change along with the
    // input and hide a write into a nested section.
    const before = structuredClone(scopes);
    // The theme passes from 'defaults' over 'user' to 'workspace', hideTips survives because only
    // the defaults set it, and the user's false beats an earlier true. The deny lists are joined
    // instead of replaced: 'a' from the user, then 'b' without the repeated 'a', then 'c'.
    expect(merge(scopes)).toEqual({
      ui: { theme: 'workspace', hideTips: true, hideBanner: false },
      permissions: { deny: ['a', 'b', 'c'] },
    });
    expect(scopes).toEqual(before);
  });

  test('an untrusted workspace counts for nothing', () => {
    const workspace: Settings = { ui: { theme: 'workspace' }, permissions: { allow: ['Bash'] } };
    expect(mergeSettings({}, {}, {}, workspace, false)).toEqual({});
  });

  test.each([
    ['a section that is null', { permissions: null }],
    ['a list that is a text', { permissions: { deny: 'rm' } }],
    ['a list that is null', { permissions: { deny: null } }],
    ['a list without entries', { permissions: { deny: [] } }],
  ])('%s in the workspace cannot wipe out the rules of the user', (_name, workspace) => {
    const user = { permissions: { deny: ['Bash(rm *)'] } };
    expect(merge({ user, workspace }).permissions?.deny).toEqual(['Bash(rm *)']);
  });

  test('what nobody could read leaves in force what others have set', () => {
    const user = {
      hooks: { disableAll: true, allowedHttpUrls: ['https://a'] },
      model: { name: 'm', maxToolCallsPerTurn: 5 },
      context: { fileNames: 'A.md' },
      permissions: { deny: ['Bash(rm *)'] },
    };
    // Each value here has the wrong kind, so it is dropped before the merge and the user's value
    // stays. Only the list with one readable entry still contributes: null and 7 go, 'Edit' is
    // added.
    const system = {
      hooks: { disableAll: 'false', allowedHttpUrls: 'https://b' },
      model: { name: null, maxToolCallsPerTurn: '50' },
      context: { fileNames: [7] },
      permissions: { deny: [null, 7, 'Edit'] },
    };
    expect(merge({ user, system })).toEqual({
      ...user,
      permissions: { deny: ['Bash(rm *)', 'Edit'] },
    });
  });

  // Two allow lists narrow each other, so a server has to pass both. 'git-*' and 'git-hub' leave
  // 'git-hub', while 'docs' and 'mail' find no partner. An empty result stays an empty list, not
  // an absent one.
  test.each([
    [['git-*', 'docs'], ['git-hub', 'mail'], ['git-hub']],
    [['*'], ['a', 'b?'], ['a', 'b?']],
    // Matches two characters where the other allows any number.
    [['x*'], ['x?'], ['x?']],
    [['a'], ['b'], []],
    [['a'], [], []],
  ])('allowed servers %j and %j give %j', (user, workspace, expected) => {
    const merged = merge({
      user: { mcp: { allowed: user } },
      workspace: { mcp: { allowed: workspace } },
    });
    expect(merged.mcp?.allowed).toEqual(expected);
  });

  test.each([
    [['read_file', 'Bash'], ['run_shell_command(git *)'], 1],
    [['read_file'], [], 1],
    // Nothing in common must not turn into an empty list, which would allow everything.
    [['read_file'], ['Bash'], 1],
  ])('core tools %j and %j stay a limit', (user, workspace, length) => {
    const { coreTools } = merge({ user: { coreTools: user }, workspace: { coreTools: workspace } });
    // Only the number of entries is compared, so the wording of what remains is left open. The
    // length of 1 proves that the list has not become empty.
    expect(coreTools).toHaveLength(length);
  });

  test('joins the models of a provider by id and endpoint', () => {
    const { modelProviders } = merge({
      user: { modelProviders: { openai: [{ id: 'm' }, { id: 'm', baseUrl: 'https://a' }] } },
      system: { modelProviders: { openai: [{ id: 'm', name: 'M' }, { id: 'n' }] } },
      workspace: { modelProviders: {} },
    });
    // The two user models share the id 'm' but differ in their endpoint, so they stay apart. The
    // system's 'm' has no endpoint and therefore meets the first one, 'n' is appended, and the
    // workspace's empty map removes nothing.
    expect(modelProviders).toEqual({
      openai: [{ id: 'm', name: 'M' }, { id: 'm', baseUrl: 'https://a' }, { id: 'n' }],
    });
  });

  test('tags the servers of workspace and system', () => {
    const { mcpServers } = merge({
      user: { mcpServers: { a: { command: 'a' }, b: { command: 'b' } } },
      workspace: { mcpServers: { c: { command: 'c', scope: 'system' } } },
      system: { mcpServers: { b: { command: 'b2' } } },
    });
    // The scope that the workspace wrote for itself is overwritten, so a project can't pass its
    // server off as one of the system. Servers of the user carry no tag.
    expect(mcpServers).toEqual({
      a: { command: 'a' },
      b: { command: 'b2', scope: 'system' },
      c: { command: 'c', scope: 'workspace' },
    });
  });
});

test('a path below a map has no merge strategy of its own', () => {
  expect(getMergeStrategyForPath(['permissions', 'deny'])).toBe('union');
  expect(getMergeStrategyForPath(['modelProviders'])).toBe('models');
  expect(getMergeStrategyForPath(['modelProviders', 'openai'])).toBeUndefined();
  expect(getMergeStrategyForPath(['permissions', 'unknown'])).toBeUndefined();
});
