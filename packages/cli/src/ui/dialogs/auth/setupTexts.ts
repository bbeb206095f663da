// What the steps of connecting a provider are called. Both interfaces use these functions.
import type {
  ProviderConfig,
  ProviderModelSpec,
} from '@tarn-code/core/models/providerSetup/providerSetupTypes';
import { t } from '../../../i18n/translate.ts';
import type { DialogHint } from '../parts/dialogLayout.ts';
import { describeKeys } from '../parts/keyHints.ts';

export function getStepLabel(
  step: string | undefined,
  provider: Pick<ProviderConfig, 'baseUrl' | 'uiLabels'>,
): string {
  switch (step) {
    case 'protocol':
      return t('Protocol');
    case 'baseUrl': {
      const title = provider.uiLabels?.baseUrlStepTitle;
      if (title) return t(title);
      return Array.isArray(provider.baseUrl) ? t('Endpoint') : t('Base URL');
    }
    case 'apiKey':
      return t('API Key');
    case 'models':
      return t('Model IDs');
    case 'advancedConfig':
      return t('Advanced Config');
    case 'review':
      return t('Review');
    default:
      return '';
  }
}

/** One line about a model: its id, and what it can do. */
export function formatModelOptionLabel(model: ProviderModelSpec): string {
  const { id, contextWindowSize, enableThinking, modalities } = model;
  const kinds = MODALITY_DISPLAY_ORDER.filter(kind => modalities?.[kind]);
  const details = [
    ...(contextWindowSize ? [`${contextWindowSize.toLocaleString('en-US')} tokens`] : []),
    ...(enableThinking ? ['thinking'] : []),
    ['text', ...kinds].join('/'),
  ];
  return `${id.padEnd(MODEL_DESCRIPTION_COLUMN)} ${details.join(', ')}`;
}

const MODEL_DESCRIPTION_COLUMN = 32;
export const MODALITY_DISPLAY_ORDER = ['image', 'pdf', 'audio', 'video'] as const;

/** Under a step where something is chosen. */
export const NAV_HINT_SELECT = (): DialogHint[] =>
  describeKeys({ move: true, choose: true, escape: 'back' });

/** Under a step where something is typed. */
export const NAV_HINT_INPUT = (): DialogHint[] =>
  describeKeys({ choose: t('goes on'), escape: 'back' });
