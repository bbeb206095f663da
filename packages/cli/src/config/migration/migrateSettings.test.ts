import { describe, expect, test } from 'vitest';
import { migrateSettings, needsMigration, normalizeDisableValue } from './migrateSettings.ts';
import { migrateLegacyPermissions } from './permissionLists.ts';

describe('migrateSettings', () => {
  test('brings an old file into the current format', () => {
    const old = {
      $version: 5,
      model: 'some-model',
      theme: 'Dracula',
      telemetry: true,
      allowedTools: ['Read'],
      ui: { theme: 'newer' },
      context: { disableGitIgnore: 'TRUE', disableTarnIgnore: 'perhaps' },
      tools: { core: ['run_shell_command'], exclude: ['WebFetch'], sandbox: true },
      modelProviders: {
        corp: { protocol: 'anthropic', models: [{ id: 'm' }] },
        openai: [{ id: 'n' }],
      },
    };
    const before = structuredClone(old);
    expect(needsMigration(old)).toBe(true);
    const migrated = migrateSettings(old);
    expect(migrated).toEqual({
      $version: 4,
      model: { name: 'some-model' },
      ui: { theme: 'newer' },
      telemetry: { enabled: true },
      context: { respectGitIgnore: false, disableTarnIgnore: 'perhaps' },
      // The old list says which tools exist. It must not become a permission.
      coreTools: ['run_shell_command'],
      permissions: { allow: ['Read'], deny: ['WebFetch'] },
      tools: { sandbox: true },
      modelProviders: { corp: [{ id: 'm' }], openai: [{ id: 'n' }] },
      providerProtocol: { corp: 'anthropic' },
    });
    expect(old).toEqual(before);
    expect(needsMigration({ ...migrated, $version: 3 })).toBe(false);
  });

  test.each([
    [{ $version: 4, theme: 'x' }, false],
    [{ $version: '4', theme: 'x' }, true],
    [{ model: { name: 'x' } }, false],
    [['theme'], false],
    [null, false],
  ])('%j needs migration: %s', (settings, expected) => {
    expect(needsMigration(settings)).toBe(expected);
  });
});

test('the old tool lists join the rules in their order', () => {
  const settings = {
    tools: { allowed: ['A', 'B'], core: ['B', 'C'], sandbox: true },
    permissions: { allow: ['A'] },
  };
  expect(migrateLegacyPermissions(settings)).toEqual({
    tools: { sandbox: true },
    permissions: { allow: ['A', 'B', 'C'] },
  });
  expect(migrateLegacyPermissions({ tools: { core: 'A' } })).toBeUndefined();
});

test.each([
  [undefined, { isPresent: false, isValid: false }],
  [false, { isPresent: true, isValid: true, booleanValue: false }],
  [' True ', { isPresent: true, isValid: true, booleanValue: true }],
  ['yes', { isPresent: true, isValid: false }],
  [null, { isPresent: true, isValid: false }],
])('the disable flag %j', (value, expected) => {
  expect(normalizeDisableValue(value)).toEqual(expected);
});
