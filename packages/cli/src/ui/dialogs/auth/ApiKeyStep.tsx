/*
 * Draws the field for a provider's key, masked as a secret, under a line that links to the
 * provider's documentation. The text, its error and the handlers come from the flow, so nothing is
 * kept here.
 */
import { resolveDocumentationUrl } from '@tarn-code/core/models/providerSetup/providerCatalogue';
import type { ProviderConfig } from '@tarn-code/core/models/providerSetup/providerSetupTypes';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { Text } from '../../renderer/elements.ts';
import { supportsHyperlinks } from '../../terminal/hyperlinkSupport.ts';
import { hyperlink } from '../../terminal/osc.ts';
import { theme } from '../../themes/semanticColors.ts';
import { LineField } from '../parts/LineField.tsx';
import type { SetupStepProps } from './SetupSteps.tsx';

export function ApiKeyStep({ provider, flow, width }: SetupStepProps): ReactNode {
  const { state, changeApiKey, submitApiKey, leave } = flow;
  return (
    <>
      <DocumentationLine provider={provider} baseUrl={state.baseUrl} />
      <LineField
        width={width}
        initialText={state.apiKey}
        placeholder={
          provider.uiGroup === 'custom'
            ? t('Empty for a server that needs none')
            : (provider.apiKeyPlaceholder ?? 'sk-...')
        }
        error={state.apiKeyError}
        isSecret
        onChange={changeApiKey}
        onSubmit={submitApiKey}
        onEscape={leave}
      />
    </>
  );
}

/**
 * The address depends on the base URL as well as the provider. Without one, nothing is drawn and
 * no row is taken.
 */
export function DocumentationLine({
  provider,
  baseUrl,
}: {
  provider: ProviderConfig;
  baseUrl: string;
}): ReactNode {
  const url = resolveDocumentationUrl(provider, baseUrl);
  if (!url) return null;
  // The address is part of the visible text, so it can still be read where the terminal has no
  // hyperlinks and the line is printed plainly.
  const line = `${t('Documentation')}: ${url}`;
  return (
    <Text color={theme.text.link} wrap="truncate">
      {supportsHyperlinks() ? hyperlink(line, url) : line}
    </Text>
  );
}
