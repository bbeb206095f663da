import { ALL_PROVIDERS } from '@tarn-code/core/models/providerSetup/providerCatalogue';
import { expect, test, vi } from 'vitest';
import { createMinimalSettings } from '../config/settings/testSettings.ts';
import { collectSystemInfo } from '../diagnostics/systemInfo.ts';
import { formatAuth, getSystemInfoFields } from './systemInfoFields.ts';

test('what is not known is left out, and no password gets through', () => {
  vi.stubEnv('SANDBOX', '');
  const info = collectSystemInfo(undefined, createMinimalSettings());
  const fields = getSystemInfoFields({
    ...info,
    modelVersion: 'm-1',
    proxy: 'http://u:p4ss@host:3128',
    baseUrl: 'https://api.test/v1?key=p4ss',
  });
  expect(fields.map(({ label }) => label)).toEqual([
    'Tarn Code',
    'Runtime',
    'OS',
    'Base URL',
    'Model',
    'Fast Model',
    'Proxy',
    'Memory Usage',
  ]);
  expect(fields).toContainEqual({ label: 'Fast Model', value: 'm-1' });
  expect(fields).toContainEqual({ label: 'Proxy', value: 'host:3128' });
  expect(JSON.stringify(fields)).not.toContain('p4ss');
  vi.unstubAllEnvs();
});

test.each([
  ['', '', ''],
  ['openai', 'https://own.test/v1', 'API Key - openai'],
  ['tarn-oauth', '', 'Tarn OAuth'],
  ['oauth-personal', '', 'Tarn OAuth'],
])('signed in with "%s" at "%s"', (selectedAuthType, baseUrl, text) => {
  expect(formatAuth({ selectedAuthType, baseUrl, apiKeyEnvKey: 'OWN_KEY' })).toBe(text);
});

test('a provider of the catalogue is called by its name', () => {
  const provider = ALL_PROVIDERS.find(
    ({ baseUrl, envKey, models }) =>
      models && typeof baseUrl === 'string' && typeof envKey === 'string',
  )!;
  const { label, baseUrl, envKey } = provider;
  const credentials = { baseUrl: String(baseUrl), apiKeyEnvKey: String(envKey) };
  expect(formatAuth({ selectedAuthType: 'openai', ...credentials })).toBe(label);
});
