/*
 * Tests the move of old provider records and the offer of changed model lists on settings files in
 * a test home. The tests write files, act on loaded settings and load them again, so the checks
 * see what was really saved.
 */
import { getDefaultModelIds } from '@tarn-code/core/models/providerSetup/providerCatalogue';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { loadSettings } from '../../../config/settings/settingsLoader.ts';
import { migrateProviderMetadata } from './providerMetadata.ts';
import {
  declineProviderUpdate,
  findAllPendingUpdates,
  installProviderUpdate,
} from './providerUpdates.ts';

const files = useTestHome();
const load = () => loadSettings(files.project, { workspaceTrusted: true });
const entry = (id: string) => ({ id, name: `[OpenAI] ${id}`, envKey: 'OPENAI_API_KEY' });

test('old records move once, and never undo newer answers', () => {
  files.write(files.userFile, { openai: { version: 'old', baseUrl: 'https://a' } });
  const newer = { openai: { version: 'new', ignoredVersion: 'x' } };
  files.write(files.workspaceFile, { modelProviders: {}, providerMetadata: newer });
  // The second round loads what the first has saved, as a second start would.
  for (const _start of [1, 2]) migrateProviderMetadata(load());
  expect(load().merged.providerMetadata?.['openai']).toEqual({
    ...newer.openai,
    baseUrl: 'https://a',
  });
  expect(files.read(files.userFile)).not.toContain('openai');
});

test('an update brings the new models and keeps what the user has added', () => {
  // Three cases in one list: own-model has the provider's key but is not in its list, gpt-5.4 is
  // in both, and elsewhere uses another key and so does not belong to the provider.
  const openai = [entry('own-model'), entry('gpt-5.4'), { id: 'elsewhere', envKey: 'X' }];
  files.write(files.userFile, {
    modelProviders: { openai },
    model: { name: 'own-model' },
    providerMetadata: { openai: { version: 'old' } },
  });
  const settings = load();
  const [update] = findAllPendingUpdates(settings, 'own-model');
  expect(update).toMatchObject({
    metadataKey: 'openai',
    diff: { removed: ['own-model'], currentModelAffected: true },
  });
  for (const answer of ['later', 'ignore'] as const) {
    declineProviderUpdate(settings, update!, answer);
    expect(findAllPendingUpdates(load(), '')).toEqual([]);
  }
  // Nothing to switch to: own-model counts as removed in the diff, yet it stays installed because
  // users may edit this provider's models.
  expect(installProviderUpdate(settings, update!)).toBeUndefined();
  const { merged } = load();
  // The new list comes first and the kept entries follow in their old order. The old gpt-5.4 entry
  // has given way to the one from the list.
  expect(merged.modelProviders?.['openai']?.map(({ id }) => id)).toEqual([
    ...getDefaultModelIds(update!.provider),
    'own-model',
    'elsewhere',
  ]);
  expect(merged.model?.name).toBe('own-model');
});
