/*
 * Lists the endpoints of a provider with their addresses and reports the highlighted and the
 * chosen one to the flow.
 */
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { DescriptiveRadioButtonSelect } from '../parts/DescriptiveRadioButtonSelect.tsx';
import type { SetupStepProps } from './SetupSteps.tsx';

/** For a provider with several endpoints. */
export function BaseUrlSelectStep({ provider, flow, height }: SetupStepProps): ReactNode {
  // A provider with a single address, or none, gives an empty list. The flow remembers the
  // highlight as an index into these options, so their order must match the rows.
  const options = Array.isArray(provider.baseUrl) ? provider.baseUrl : [];
  return (
    <DescriptiveRadioButtonSelect
      items={options.map(({ id, label, url }) => ({
        key: id,
        value: url,
        title: t(label),
        description: url,
      }))}
      initialIndex={flow.state.baseUrlOptionIndex}
      itemGap={1}
      maxRows={height}
      onHighlight={url => flow.highlightBaseUrl(options.findIndex(option => option.url === url))}
      onSelect={flow.selectBaseUrl}
    />
  );
}
