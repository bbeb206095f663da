/*
 * Offers the optional settings of a model as a list in which one row goes on, one opens a text
 * field and the others are switches. The values live in the state of the flow; only whether the
 * field is open is kept here. Choosing and toggling a row both lead to the same function.
 */
import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { LineField } from '../parts/LineField.tsx';
import { SearchList } from '../parts/SearchList.tsx';
import type { SearchRow } from '../parts/searchRows.ts';
import type { ProviderSetupState } from './providerSetupState.ts';
import type { SetupStepProps } from './SetupSteps.tsx';

/**
 * Besides the two rows handled here, the keys are the names that toggleAdvanced takes. They also
 * name the fields of the state that getRows reads to mark a row as switched on.
 */
type Row = 'go-on' | 'window' | Parameters<SetupStepProps['flow']['toggleAdvanced']>[0];

/** What only the user can know of a model that the program has never heard of. */
export function AdvancedConfigStep({ flow, width, height }: SetupStepProps): ReactNode {
  const { state } = flow;
  const [isTyping, setIsTyping] = useState(false);
  // An error keeps the field open even after Enter or Esc has set isTyping to false, so the list
  // returns only once the error is gone from the state.
  if (isTyping || state.contextWindowSizeError) {
    return (
      <LineField
        width={width}
        initialText={state.contextWindowSize}
        placeholder="131072"
        error={state.contextWindowSizeError}
        onChange={flow.changeContextWindowSize}
        onSubmit={() => setIsTyping(false)}
        onEscape={() => setIsTyping(false)}
      />
    );
  }
  const choose = (row: Row) => {
    if (row === 'go-on') flow.submitAdvancedConfig();
    else if (row === 'window') setIsTyping(true);
    else flow.toggleAdvanced(row);
  };
  return (
    <SearchList
      width={width}
      height={height}
      rows={getRows(state)}
      initialKey="go-on"
      onSelect={choose}
      onToggle={choose}
      onEscape={flow.leave}
    />
  );
}

function getRows(state: ProviderSetupState): Array<SearchRow<Row>> {
  const rows: Array<[row: Row, label: string, description?: string]> = [
    ['go-on', t('Go on')],
    ['thinkingEnabled', t('Ask the model to think')],
    ['window', t('Context window'), state.contextWindowSize || t('as the program knows it')],
    ['modalityEnabled', t('Say what the model can read'), t('else the program goes by its name')],
  ];
  // The single kinds are listed only while their main switch is on, so toggling it makes the list
  // four rows longer or shorter.
  if (state.modalityEnabled) {
    rows.push(
      ['modalityImage', t('Pictures')],
      ['modalityPdf', t('PDF files')],
      ['modalityAudio', t('Sound')],
      ['modalityVideo', t('Videos')],
    );
  }
  return rows.map(([row, label, description]) => ({
    key: row,
    value: row,
    label,
    description,
    isCurrent: row !== 'go-on' && row !== 'window' && state[row],
  }));
}
