import { expect, test } from 'vitest';
import { getSettingDefinition } from '../../config/settingsSchema/settingsSchema.ts';
import { parseUiScopeFlags } from '../shared/uiScopeFlags.ts';
import { describeSetting, isSensitiveKey } from './settingsListing.ts';

test.each([
  ['security.auth.apiKey', 'sk-1', '****'],
  ['security.auth.apiKey', undefined, '(not set)'],
  ['proxy', 'http://user:p4ss@host', '****'],
  ['telemetry.otlpEndpoint', 'http://user:p4ss@host/?token=x', 'http://host/?token=[redacted]'],
  ['general.vimMode', true, 'true'],
])('%s with %s', (key, value, shown) => {
  expect(describeSetting(key, getSettingDefinition(key)!, value)).toBe(shown);
});

test.each([
  ['a.apiKey', true],
  ['a.X-Auth-Key', true],
  ['a.oauthAccessTokens', true],
  ['a.keyboard', false],
  ['a.author', false],
])('%s is a secret: %s', (key, isSecret) => expect(isSensitiveKey(key)).toBe(isSecret));

test.each([
  ['--project --global de', { scope: 'User', remaining: 'de', hasProject: true, hasGlobal: true }],
  ['a --project b', { scope: 'Workspace', remaining: 'a b', hasGlobal: false }],
  ['--projectx de', { remaining: '--projectx de', hasProject: false }],
])('the flags in "%s"', (input, flags) => expect(parseUiScopeFlags(input)).toMatchObject(flags));
