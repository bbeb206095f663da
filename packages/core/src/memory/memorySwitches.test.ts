/*
 * Checks which switch decides: '0' or '1' in the variable beats the setting, other values leave
 * the setting in force, and bare mode or a provisional workspace beats both.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { Config } from '../config/config.ts';

afterEach(() => vi.unstubAllEnvs());

test.each([
  [{ enableTeamMemorySync: true }, undefined, true],
  [{ enableTeamMemorySync: true }, '0', false],
  [{}, '1', true],
  [{}, 'true', false],
  [{ bareMode: true }, '1', false],
  [{ provisionalWorkspace: true }, '1', false],
])('team memory is synced with %j and %j: %s', (parameters, variable, expected) => {
  vi.stubEnv('TARN_CODE_MEMORY_TEAM_SYNC', variable);
  expect(new Config(parameters).getTeamMemorySyncEnabled()).toBe(expected);
});
