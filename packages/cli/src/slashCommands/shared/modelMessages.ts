// What the user reads when a model that he has named can't be used.
import type { AvailableModel } from '@tarn-code/core/models/modelRegistry';
import { t } from '../../i18n/translate.ts';

/**
 * Builds three lines: what is missing, what there is instead, and what to do. The kind both opens
 * the first line and selects the hint, so its exact wording matters.
 */
export function formatUnavailableModelMessage(
  kind: string,
  modelName: string,
  authType: string,
  availableModels: readonly string[],
): string {
  return [
    `${kind} '${modelName}' is not available for auth type '${authType}'.`,
    availableModels.length === 0
      ? `No models are configured for auth type '${authType}'.`
      : `Available models for '${authType}': ${joinOnce(availableModels)}.`,
    getConfigurationHint(kind),
  ].join('\n');
}

const MAIN_MODEL_HINT = 'Run /auth to connect a provider, or add it to settings.modelProviders.';
/**
 * Keys must equal the kind that callers pass, letter for letter.
 */
const CONFIGURATION_HINTS: ReadonlyMap<string, string> = new Map([
  ['Fast model', 'Add it to settings.modelProviders, or run /model --fast to choose one.'],
  ['Vision model', 'Add it to settings.modelProviders, or run /model --vision to choose one.'],
  [
    'Compaction model',
    'Add it to settings.modelProviders, or run /model --compaction to choose one.',
  ],
  [
    'Image model',
    'Add it to settings.modelProviders with "supportsImageGeneration", or run /model --image to choose one.',
  ],
]);

export function getConfigurationHint(kind: string): string {
  // A kind without an entry, such as `Voice model`, gets the hint for the main model.
  return CONFIGURATION_HINTS.get(kind) ?? MAIN_MODEL_HINT;
}

/**
 * Unlike the message above, this one isn't tied to one auth type, and the caller supplies the
 * hint.
 */
export function formatUnavailableAuxModelMessage(
  label: string,
  modelName: string,
  availableModels: readonly string[],
  hint: string,
): string {
  return [
    `${label} '${modelName}' is not configured for any auth type.`,
    availableModels.length === 0
      ? 'No models are configured.'
      : `Configured models: ${joinOnce(availableModels)}.`,
    hint,
  ].join('\n');
}

export function formatAmbiguousVisionModelMessage(
  modelName: string,
  matchingModels: ReadonlyArray<Partial<Pick<AvailableModel, 'id' | 'authType' | 'baseUrl'>>>,
): string {
  // An empty baseUrl is shown as the default endpoint too, not as a gap in the list.
  const endpoints = matchingModels.map(({ baseUrl }) => baseUrl || '(default endpoint)');
  // Models without an authType add no selector, and the set drops repeats.
  const selectors = new Set(
    matchingModels.flatMap(({ authType, id }) => (authType ? `${authType}:${id}` : [])),
  );
  // The first selector serves as the example. It is shown only if there are at least two different
  // ones: when both matches give `openai:m`, the selector couldn't tell their endpoints apart, so
  // the tip is left out.
  const [selector = ''] = selectors;
  return [
    t("Vision model '{{modelName}}' matches multiple configured endpoints.", { modelName }),
    t('Matching endpoints: {{endpoints}}.', { endpoints: endpoints.join(', ') }),
    t('Run /model --vision without an argument and choose the exact endpoint.'),
    ...(selectors.size > 1
      ? [t('For scripts, pass an auth-qualified selector such as {{selector}}.', { selector })]
      : []),
  ].join('\n');
}

export function formatUnavailableVoiceModelMessage(
  modelName: string,
  availableModels: readonly string[],
): string {
  // The voice texts go through translation, and the models are passed as one joined value.
  return [
    t("Voice model '{{modelName}}' is not configured.", { modelName }),
    availableModels.length === 0
      ? t('No models are configured.')
      : t('Configured models: {{models}}.', { models: joinOnce(availableModels) }),
    t(
      'Configure a unique model id in settings.modelProviders or run /model --voice to select an available model.',
    ),
  ].join('\n');
}

/**
 * Drops repeated ids and keeps the order of first appearance: a, b, a becomes `a, b`.
 */
function joinOnce(ids: readonly string[]): string {
  return [...new Set(ids)].join(', ');
}
