/*
 * Picks the view for the step that a provider setup has reached and hands it the provider, the
 * flow and the space to fill. What the user enters lives in the flow's state: the protocol and
 * address views here read from it and report back through the flow's methods. Escape is answered
 * here for the steps that are lists, while the address field is given the flow's leave itself.
 */
import { AuthType } from '@tarn-code/core/models/authType';
import type { ProviderConfig } from '@tarn-code/core/models/providerSetup/providerSetupTypes';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DescriptiveRadioButtonSelect } from '../parts/DescriptiveRadioButtonSelect.tsx';
import { LineField } from '../parts/LineField.tsx';
import { AdvancedConfigStep } from './AdvancedConfigStep.tsx';
import { ApiKeyStep, DocumentationLine } from './ApiKeyStep.tsx';
import { BaseUrlSelectStep } from './BaseUrlSelectStep.tsx';
import { ModelIdsStep } from './ModelIdsStep.tsx';
import { ReviewStep } from './ReviewStep.tsx';
import type { useProviderSetupFlow } from './useProviderSetupFlow.ts';

export interface SetupStepProps {
  provider: ProviderConfig;
  /** `leave` goes a step back, or out of the first one. */
  flow: ReturnType<typeof useProviderSetupFlow> & { leave: () => void };
  width: number;
  height: number;
}

/** Draws the step that the flow is at. */
export function SetupSteps(props: SetupStepProps): ReactNode {
  const { provider, flow } = props;
  const { step } = flow.state;
  // The fields have a way back of their own.
  const isList = step === 'protocol' || (step === 'baseUrl' && Array.isArray(provider.baseUrl));
  // One press must be answered once. ReviewStep, for example, listens for escape itself, so with
  // this active beside it a single press would call leave twice.
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) flow.leave();
    },
    { isActive: isList },
  );
  switch (step) {
    case 'protocol':
      return <ProtocolStep {...props} />;
    case 'baseUrl':
      // An array of addresses is chosen from; with any other kind of baseUrl the address is typed.
      return isList ? <BaseUrlSelectStep {...props} /> : <BaseUrlInputStep {...props} />;
    case 'apiKey':
      return <ApiKeyStep {...props} />;
    case 'models':
      return <ModelIdsStep {...props} />;
    case 'advancedConfig':
      return <AdvancedConfigStep {...props} />;
    case 'review':
      return <ReviewStep {...props} />;
    default:
      return null;
  }
}

function ProtocolStep({ provider, flow, height }: SetupStepProps): ReactNode {
  // The default covers a provider without options, which then offers its own protocol alone.
  const { protocol, protocolOptions = [protocol] } = provider;
  // The order comes from getProtocolItems and not from the provider: options of Anthropic and
  // OpenAI still show OpenAI first.
  const items = getProtocolItems().filter(({ value }) => protocolOptions.includes(value));
  // The index counts within the filtered items. It is -1 when the state's protocol is not among
  // them, and the list then starts at 0.
  const chosen = items.findIndex(({ value }) => value === flow.state.protocol);
  return (
    <DescriptiveRadioButtonSelect
      items={items}
      initialIndex={Math.max(0, chosen)}
      maxRows={height}
      onSelect={flow.selectProtocol}
    />
  );
}

/** Both interfaces offer them in this order. */
export function getProtocolItems() {
  // Built at each call, so that the texts are translated when they are asked for and not once when
  // the module loads.
  return [
    {
      key: 'openai',
      value: AuthType.OPENAI,
      title: t('OpenAI-compatible'),
      description: t('Nearly all servers and proxies speak it'),
    },
    {
      key: 'anthropic',
      value: AuthType.ANTHROPIC,
      title: t('Anthropic-compatible'),
      description: t('For endpoints that take Claude requests'),
    },
    {
      key: 'vururi',
      value: AuthType.VURURI,
      title: t('Vururi-compatible'),
      description: t('For endpoints that take Vururi requests'),
    },
  ];
}

function BaseUrlInputStep({ provider, flow, width, height }: SetupStepProps): ReactNode {
  const { state, changeBaseUrl, submitBaseUrl, leave } = flow;
  // The introduction is the first thing to go when space is short: it needs a height of 3 or more.
  // The field starts from the flow's state, so an address that was typed before is there again
  // after going back.
  return (
    <>
      {height > 2 && (
        <Text color={theme.text.secondary} wrap="truncate">
          {t('Enter the API endpoint for this protocol.')}
        </Text>
      )}
      <LineField
        width={width}
        initialText={state.baseUrl}
        placeholder={state.baseUrlPlaceholder}
        error={state.baseUrlError}
        onChange={changeBaseUrl}
        onSubmit={submitBaseUrl}
        onEscape={leave}
      />
      <DocumentationLine provider={provider} baseUrl={state.baseUrl} />
    </>
  );
}
