import { expect, test } from 'vitest';
import {
  isHardcodedProjectEnvExclusion,
  isLoaderEnvKey,
  parsePositiveIntegerEnv,
  scrubChildEnvironment,
} from './envKeys.ts';

test('children get the variables of the user, never those of the daemon', () => {
  const env = { PATH: '/bin', TARN_DAEMON_TOKEN: 'd', TARN_CODE_MESSAGING_TOKEN: 'm', OLD: '1' };
  const child = scrubChildEnvironment(env, { TARN_SERVER_TOKEN: 's', OLD: undefined, NEW: '2' });
  expect(child).toEqual({ PATH: '/bin', TARN_CODE_MESSAGING_TOKEN: 'm', NEW: '2' });
  expect(env.TARN_DAEMON_TOKEN).toBe('d');
});

test('on Windows an override replaces the name in any case', () => {
  const child = scrubChildEnvironment({ Path: 'old' }, { PATH: 'new' }, 'win32');
  expect(child).toEqual({ PATH: 'new' });
});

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

test.each([
  ['GIT_CONFIG_KEY_12', true],
  ['GIT_CONFIG_KEY_', false],
  ['Path', true],
  ['SSH_AUTH_SOCK', true],
  ['TARN_LUMERI_BASE_URL', true],
  ['grpc_proxy', true],
  ['OTEL_EXPORTER_OTLP_INSECURE', true],
  ['GIT_AUTHOR_NAME', false],
  ['GIT_BRANCH', false],
])('a project may not set %s: %s', (key, expected) => {
  expect(isHardcodedProjectEnvExclusion(key)).toBe(expected);
});
