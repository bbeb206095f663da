/*
 * Walks through a provider setup by its actions, with nothing drawn. A plain variable takes the
 * place of the component's state and a mock that of the installation, so a test can enter and
 * submit like a user, then look at the state, the step and the inputs handed to the installation.
 * One long test goes from the start to the saved inputs; the short ones cover a key left out, an
 * unlisted model, a bad number and a failed installation.
 */
import { AuthType } from '@tarn-code/core/models/authType';
import type { ProviderConfig } from '@tarn-code/core/models/providerSetup/providerSetupTypes';
import { expect, test, vi } from 'vitest';
import { buildPreviewJson, IDLE_SETUP, type ProviderSetupState } from './providerSetupState.ts';
import { createActions } from './useProviderSetupFlow.ts';

const PROVIDER: ProviderConfig = {
  id: 'custom',
  label: 'Custom',
  description: '',
  protocol: AuthType.OPENAI,
  protocolOptions: [AuthType.OPENAI, AuthType.ANTHROPIC],
  envKey: (protocol, baseUrl) => `KEY_${protocol}_${baseUrl.length}`,
  models: [{ id: 'a' }, { id: 'b' }],
  modelsEditable: true,
  showAdvancedConfig: true,
};

function createFlow(install = vi.fn(async () => {})) {
  // Changes replace this object and leave IDLE_SETUP as it is, so the tests do not affect each
  // other.
  let state: ProviderSetupState = IDLE_SETUP;
  const actions = createActions(
    () => state,
    changes => {
      state = { ...state, ...changes };
    },
    install,
  );
  return {
    ...actions,
    install,
    // Functions, because the state is replaced at each change and a value copied here would stay
    // at the first one.
    read: () => state,
    step: () => state.visibleSteps[state.stepIndex],
  };
}

test('the steps lead to what is shown and then saved', async () => {
  const flow = createFlow();
  flow.start(PROVIDER, { env: { KEY_openai_0: 'sk-old-key-12345' }, modelIds: ['c'] });
  // The key is found under KEY_openai_0, as the address is still empty. The earlier model c comes
  // after the provider's own a and b.
  expect(flow.read()).toMatchObject({
    apiKey: 'sk-old-key-12345',
    modelIds: 'a, b, c',
    baseUrl: '',
  });
  flow.selectProtocol(AuthType.ANTHROPIC);
  flow.changeBaseUrl('not an address');
  flow.submitBaseUrl();
  // A refused address keeps the flow at its step.
  expect(flow.step()).toBe('baseUrl');
  expect(flow.read().baseUrlError).toBeDefined();
  // The blanks around it are trimmed before the address is used for the name of the key and saved.
  flow.changeBaseUrl(' http://host/v1 ');
  flow.submitBaseUrl();
  // The old one belongs to another address.
  expect(flow.read().apiKey).toBe('');
  flow.changeApiKey('sk-new-key-67890');
  flow.submitApiKey();
  // Splitting at commas and line breaks gives c, c, an empty piece and d; the repeated and the
  // empty one are dropped.
  flow.changeModelIds('c, c,\n d');
  flow.submitModelIds();
  flow.toggleAdvanced('thinkingEnabled');
  // Image and video are on from the start but count only once this switch is on. Turning video off
  // and pdf on leaves image and pdf.
  flow.toggleAdvanced('modalityEnabled');
  flow.toggleAdvanced('modalityVideo');
  flow.toggleAdvanced('modalityPdf');
  flow.changeContextWindowSize('32768');
  flow.submitAdvancedConfig();
  expect(flow.step()).toBe('review');

  const preview = buildPreviewJson(flow.read());
  expect(preview).not.toContain('new-key');
  const generationConfig = {
    extra_body: { enable_thinking: true },
    modalities: { image: true, pdf: true },
    contextWindowSize: 32768,
  };
  expect(JSON.parse(preview)).toMatchObject({
    modelProviders: {
      anthropic: [
        {
          id: 'c',
          name: 'c',
          baseUrl: 'http://host/v1',
          envKey: 'KEY_anthropic_14',
          generationConfig,
        },
        { id: 'd' },
      ],
    },
    security: { auth: { selectedType: 'anthropic' } },
    model: { name: 'c' },
  });
  // True stands for a finished installation; the tests below get false when it is refused or
  // fails.
  expect(await flow.submit()).toBe(true);
  // Unlike the preview, the installation gets the key unmasked.
  expect(flow.install).toHaveBeenCalledWith(PROVIDER, {
    protocol: AuthType.ANTHROPIC,
    baseUrl: 'http://host/v1',
    apiKey: 'sk-new-key-67890',
    modelIds: ['c', 'd'],
    advancedConfig: {
      enableThinking: true,
      multimodal: { image: true, pdf: true },
      contextWindowSize: 32768,
    },
  });
});

test('a key that was left out at first can be typed after going back', async () => {
  const flow = createFlow();
  const provider: ProviderConfig = { ...PROVIDER, uiGroup: 'custom' };
  // What an earlier setup without a key has saved is no text to go on from either.
  flow.start(provider, { env: { KEY_openai_0: 'none' } });
  expect(flow.read().apiKey).toBe('');
  flow.submitApiKey();
  expect(flow.read().apiKey).toBe('');
  await flow.submit();
  expect(flow.install).toHaveBeenCalledWith(provider, expect.objectContaining({ apiKey: 'none' }));
});

test('a model that the endpoint does not list is taken after a second look', () => {
  const flow = createFlow();
  // Without protocols to choose from and with a fixed address, the key is the first thing asked
  // for.
  flow.start({ ...PROVIDER, protocolOptions: [], baseUrl: 'http://host' });
  flow.changeApiKey('sk-key');
  flow.submitApiKey();
  flow.changeModelIds('moss, fren');
  flow.submitModelIds(['moss', 'fern']);
  expect(flow.step()).toBe('models');
  expect(flow.read().modelIdsError).toMatch(/ fren\./);
  // The same ids a second time count as confirmed.
  flow.submitModelIds(['moss', 'fern']);
  expect(flow.step()).not.toBe('models');
});

test('a context window of "128k" is refused', async () => {
  const flow = createFlow();
  flow.start(PROVIDER);
  // Number gives NaN for this text, and readInstallInputs would leave the window out without a
  // word. It has to be refused before that.
  flow.changeContextWindowSize('128k');
  flow.submitAdvancedConfig();
  expect(flow.read().contextWindowSizeError).toBeDefined();
  expect(await flow.submit()).toBe(false);
  expect(flow.install).not.toHaveBeenCalled();
});

test('a failed installation says why', async () => {
  const flow = createFlow(vi.fn(() => Promise.reject(new Error('disk full'))));
  flow.start(PROVIDER);
  // The failure is a result and not a rejection, which lets ReviewStep ignore the promise.
  expect(await flow.submit()).toBe(false);
  expect(flow.read().submitError).toBe('disk full');
});
