/*
 * Checks which environment variables reach started programs, which ones a project may set, and how
 * numeric limits are read. The filters return new objects, so the cases never touch the real
 * environment. Withheld pairs stay in module-level sets that nothing here clears, so each test
 * that registers one uses a name of its own. The tables for names and numbers depend on no such
 * state.
 */
import { expect, test } from 'vitest';
import {
  isLoaderEnvKey,
  keepFromChildren,
  keepFromCommands,
  leaveOutClosedVariables,
  mayProjectSetEnvKey,
  parsePositiveIntegerEnv,
  scrubChildEnvironment,
} from './envKeys.ts';

test('children get the variables of the user, never those of the daemon', () => {
  const env = { PATH: '/bin', TARN_DAEMON_TOKEN: 'd', TARN_CODE_MESSAGING_TOKEN: 'm', OLD: '1' };
  // The daemon's names are filtered after the overrides are merged, so even an override can't
  // bring TARN_SERVER_TOKEN in.
  const child = scrubChildEnvironment(env, { TARN_SERVER_TOKEN: 's', OLD: undefined, NEW: '2' });
  expect(child).toEqual({ PATH: '/bin', TARN_CODE_MESSAGING_TOKEN: 'm', NEW: '2' });
  expect(env.TARN_DAEMON_TOKEN).toBe('d');
});

test('a key of the settings goes only to a server that names it', () => {
  keepFromChildren('MY_KEY', 'of settings');
  const env = { MY_KEY: 'of settings', PATH: '/bin' };
  expect(scrubChildEnvironment(env)).toEqual({ PATH: '/bin' });
  // Withheld pairs are dropped before the overrides apply, so the same pair survives when it is
  // passed explicitly.
  expect(scrubChildEnvironment(env, { MY_KEY: env.MY_KEY })).toEqual(env);
  expect(scrubChildEnvironment({ MY_KEY: 'exported' })).toEqual({ MY_KEY: 'exported' });
});

test('commands of each session get nothing of the files that are closed to it', () => {
  keepFromCommands('DB_HOST', 'of one project');
  keepFromCommands('DB_HOST', 'of the other');
  for (const value of ['of one project', 'of the other']) {
    expect(leaveOutClosedVariables({ DB_HOST: value, PATH: '/bin' })).toEqual({ PATH: '/bin' });
  }
  expect(leaveOutClosedVariables({ DB_HOST: 'exported' })).toEqual({ DB_HOST: 'exported' });
});

test('on Windows an override replaces the name in any case', () => {
  const child = scrubChildEnvironment({ Path: 'old' }, { PATH: 'new' }, 'win32');
  expect(child).toEqual({ PATH: 'new' });
});

// 12345678901234567 consists of digits but exceeds the largest safe integer, so it yields the
// fallback 99, just as 0 does.
test.each([
  [' 007 ', 7],
  ['0', 99],
  ['+5', 99],
  ['1e3', 99],
  ['1.5', 99],
  ['12345678901234567', 99],
  ['', 99],
  [undefined, 99],
])('%j is %d', (value, expected) => {
  expect(parsePositiveIntegerEnv(value, 99)).toBe(expected);
});

test.each([
  ['node_options', true],
  ['LD_AUDIT', true],
  ['ENVIRONMENT', false],
  ['OLD_PATH', false],
])('%s chooses what code a program loads: %s', (key, expected) => {
  expect(isLoaderEnvKey(key)).toBe(expected);
});

// GIT_CONFIG_KEY_ passes because the pattern wants a digit at its end. A TARN_ name is refused
// unless a pattern admits it, so unknown ones fail too.
test.each([
  ['GIT_CONFIG_KEY_12', false],
  ['GIT_CONFIG_KEY_', true],
  ['Path', false],
  ['SSH_AUTH_SOCK', false],
  ['TARN_LUMERI_BASE_URL', false],
  ['grpc_proxy', false],
  ['OTEL_EXPORTER_OTLP_INSECURE', false],
  ['TAR_OPTIONS', false],
  ['XDG_CONFIG_HOME', false],
  ['npm_config_userconfig', false],
  ['_JAVA_OPTIONS', false],
  ['TARN_CODE_WARNINGS_FILE', false],
  ['TARN_SYSTEM_MD', false],
  ['TARN_CODE_MERMAID_MMD_CLI', false],
  ['TARN_CODE_OF_TOMORROW', false],
  ['TARN_MODEL', true],
  ['TARN_CUSTOM_API_KEY_OPENAI_HTTPS_H_V1_1A', true],
  ['DATABASE_URL', true],
  ['OPENAI_API_KEY', true],
  ['GIT_AUTHOR_NAME', true],
  ['GIT_BRANCH', true],
])('a project may set %s: %s', (key, expected) => {
  expect(mayProjectSetEnvKey(key)).toBe(expected);
});
