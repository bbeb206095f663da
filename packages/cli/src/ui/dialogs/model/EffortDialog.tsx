/*
 * Lists the reasoning selections and applies the one the user picks. The pick goes to
 * chooseReasoningEffort together with the config and settings of the session, and the text that
 * comes back is recorded as the result of /effort before the dialog closes. If the call throws,
 * the dialog stays open and shows the error in its status row.
 */
import type { ReasoningSelection } from '@tarn-code/core/models/reasoning/reasoningSelection';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useState } from 'react';
import { getSettingDefinition } from '../../../config/settingsSchema/settingsSchema.ts';
import { t } from '../../../i18n/translate.ts';
import {
  chooseReasoningEffort,
  getReasoningSelection,
  REASONING_SELECTIONS,
} from '../../../slashCommands/settings/effortCommand.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { SearchList } from '../parts/SearchList.tsx';

/** Chooses how much the model thinks. */
export function EffortDialog(props: DialogProps<'effort'>): ReactNode {
  const { session, onClose } = props;
  const { config, settings } = session.starting;
  const [problem, setProblem] = useState<string>();
  // The schema gives only the labels; which rows there are, and their order, comes from
  // REASONING_SELECTIONS. A selection without an option here is shown by its raw value.
  const options = getSettingDefinition('model.reasoningEffort')?.options ?? [];
  const inUse = getReasoningSelection(config);
  const choose = (selection: ReasoningSelection) => {
    try {
      const text = chooseReasoningEffort(config, settings, selection);
      session.recordDialogResult('/effort', { type: 'info', text });
      // Reached only when nothing above has thrown, so a failed choice leaves the list open for
      // another try.
      onClose();
    } catch (error) {
      setProblem(getErrorMessage(error));
    }
  };
  return (
    <DialogFrame
      {...props}
      title={t('Reasoning effort')}
      status={problem === undefined ? undefined : { text: problem, isError: true }}
      hints={describeKeys({ move: true, choose: true, escape: 'close' })}
    >
      {room => (
        <SearchList
          width={room.width}
          height={room.rows}
          rows={REASONING_SELECTIONS.map(selection => ({
            key: selection,
            value: selection,
            isCurrent: selection === inUse,
            label: t(options.find(({ value }) => value === selection)?.label ?? selection),
          }))}
          onSelect={choose}
          onEscape={onClose}
        />
      )}
    </DialogFrame>
  );
}
