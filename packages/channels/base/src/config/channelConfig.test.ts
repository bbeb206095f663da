import { afterEach, expect, test, vi } from 'vitest';
import { findGroupConfig, parseChannelConfig } from './channelConfig.ts';
import { listReferencedVariables } from './envReferences.ts';

const parse = (fields: object) =>
  parseChannelConfig('work', { type: 'telegram', ...fields }, '/projects/app', {
    resolveEnvVars: 'available',
    kind: { requiredConfigFields: ['botToken'] },
  });

afterEach(() => void vi.unstubAllEnvs());

test('an entry is complete afterwards, with the values of its variables', () => {
  vi.stubEnv('MY_TOKEN', '1:abc');
  const config = parse({
    botToken: '$MY_TOKEN',
    cwd: 'docs',
    allowedUsers: [12, '13'],
    own: '$$x',
  });
  expect(config).toMatchObject({
    cwd: '/projects/app/docs',
    sessionScope: 'user',
    senderPolicy: 'pairing',
    groupPolicy: 'disabled',
    allowedUsers: ['12', '13'],
    own: { botToken: '1:abc', own: '$x' },
  });
});

const TARGETS = { targets: { t: { chatId: '1', senderId: '2' } } };
const webhooks = (source: object) => ({ webhooks: { sources: { ci: { ...TARGETS, ...source } } } });

test.each([
  [{ botToken: undefined }, 'field "botToken" is required.'],
  [{ botToken: '$MISSING_ONE' }, 'MISSING_ONE is not set (referenced as $MISSING_ONE). Set the'],
  [{ botToken: '$TARN_SERVER_TOKEN' }, 'belongs to Tarn Code itself'],
  [{ approvalMode: 'fast' }, 'field "approvalMode" must be one of: plan, default'],
  [{ memoryScope: { mode: 'all' } }, 'field "memoryScope.mode" must be "metadata-only".'],
  [webhooks({}), 'must define exactly one of "secret" or "secretEnv".'],
  [
    webhooks({ secret: 'a', secretEnv: 'B' }),
    'must define exactly one of "secret" or "secretEnv".',
  ],
  [webhooks({ secretEnv: 'a b' }), 'must be an environment variable name'],
  [
    { multiSession: true, sessionScope: 'single' },
    'requires sessionScope "user" when multiSession',
  ],
  [{ multiSession: true, groups: { '*': { groupHistoryLimit: 2 } } }, 'group "*" cannot use'],
])('%j is refused', (fields, message) => {
  expect(() => parse({ botToken: '1:a', ...fields })).toThrow(message);
});

test('a group from outside finds only what was written for it', () => {
  const config = parse({ botToken: '1:a', groups: { '-5': { requireMention: false } } });
  expect(findGroupConfig(config, '-5')).toEqual({ requireMention: false });
  expect(findGroupConfig(config, 'constructor')).toBeUndefined();
});

test('every variable that an entry names is found', () => {
  const entry = { botToken: '$ONE', own: '$$no', ...webhooks({ secretEnv: 'TWO' }) };
  expect(listReferencedVariables(entry)).toEqual(['ONE', 'TWO']);
});
