/*
 * Picks the input that fits the kind of a pending request: a yes or no for consent, a text field
 * for a setting, a searchable list for the choice of a plugin. Each branch hands the result
 * straight to the answer function of the request, which settles the promise the installation is
 * waiting on. The component therefore holds no state of its own.
 */
import { readText } from '@tarn-code/core/utils/json/members';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { describeConsent } from '../../../slashCommands/shared/extensionConsent.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { Text } from '../../renderer/elements.ts';
import { ConfirmStep } from '../parts/ConfirmStep.tsx';
import { LineField } from '../parts/LineField.tsx';
import { SearchList } from '../parts/SearchList.tsx';
import type { ExtensionRequest } from './extensionRequests.ts';

interface RequestStepProps {
  request: ExtensionRequest;
  width: number;
  height: number;
}

/** One question of an installation. Escape is a no. */
export function RequestStep({ request, width, height }: RequestStepProps): ReactNode {
  switch (request.kind) {
    // Here the answer is a boolean, so ConfirmStep can be given the function as it is.
    case 'consent':
      return (
        <ConfirmStep
          {...{ width, height }}
          question={describeConsent(request.consent)}
          yesLabel={t('Install it')}
          onAnswer={request.answer}
        />
      );
    // Submitting passes the typed text, while Escape calls answer without a value. The two differ:
    // an empty text is still an answer, undefined means the question was left.
    case 'setting':
      return (
        <>
          <Text wrap="truncate">
            {makeVisibleLine(
              [request.setting.name, request.setting.description].filter(Boolean).join(': '),
            )}
          </Text>
          <LineField
            width={width}
            isSecret={request.setting.sensitive}
            onSubmit={request.answer}
            onEscape={() => request.answer()}
          />
        </>
      );
    // The plugin name serves as key, value and label, and it is the value that goes back to the
    // installation. Leaving the list answers undefined, which choosePlugin turns into an error.
    case 'plugin':
      return (
        <SearchList
          {...{ width, height }}
          rows={request.marketplace.plugins.map(plugin => ({
            key: plugin.name,
            value: plugin.name,
            label: plugin.name,
            description: readText(plugin, 'description'),
          }))}
          onSelect={request.answer}
          onEscape={() => request.answer()}
        />
      );
  }
}
