/*
 * Lets the user pick a model for one purpose and saves the pick through applyModelSelection. The
 * rows come from modelRows.ts, followed by one extra row that leads to the auth dialog. Moving
 * through the list sets the highlighted model, whose details are drawn below when there is room. A
 * failed pick shows its error and keeps the dialog open; a successful one records its message, if
 * it has one, and closes.
 */
import type { AvailableModel } from '@tarn-code/core/models/modelRegistry';
import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { buildModelSelectionKey } from '../../../slashCommands/shared/modelSelectionKey.ts';
import { applyModelSelection } from '../../../slashCommands/shared/persistModelSelection.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { DetailRow } from '../parts/DetailRow.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { SearchList } from '../parts/SearchList.tsx';
import type { SearchRow } from '../parts/searchRows.ts';
import { buildModelRows, describeModel, modelDialogTitle } from './modelRows.ts';

/** Chooses the model of the session, or one for a side task. */
export function ModelDialog(props: DialogProps<'model'>): ReactNode {
  const { session, parameters, onClose } = props;
  const { purpose, persistScope } = parameters;
  const { config, settings } = session.starting;
  // Built once, when the dialog opens, so the order of the rows stays the same until it closes.
  const [rows] = useState(() => buildModelRows(config, purpose, { ...settings.merged }));
  // Undefined when no model is offered, and also while the row that connects a model is
  // highlighted. No details are drawn in either case.
  const [highlighted, setHighlighted] = useState<AvailableModel | undefined>(rows[0]?.value);
  const [problem, setProblem] = useState<string>();
  const choose = async (model: AvailableModel | undefined) => {
    // The row with the key "auth" carries no model. Picking it asks for the other dialog and saves
    // nothing.
    if (!model) {
      session.requests.send({ type: 'open_dialog', request: { dialog: 'auth' } });
      return;
    }
    // It gets the models from rows, not from shown, so the row without a model is never among
    // them.
    const result = await applyModelSelection(
      config,
      settings,
      rows.map(({ value }) => value),
      purpose,
      buildModelSelectionKey(model),
      persistScope,
    );
    if (!result.success) return setProblem(result.error);
    // A success without a message closes the dialog and records nothing.
    if (result.message)
      session.recordDialogResult('/model', { type: 'info', text: result.message });
    onClose();
  };
  const shown: Array<SearchRow<AvailableModel | undefined>> = [
    ...rows,
    { key: 'auth', value: undefined, label: t('Connect a Model'), group: t('More') },
  ];
  return (
    <DialogFrame
      {...props}
      title={modelDialogTitle(purpose, persistScope)}
      status={problem === undefined ? undefined : { text: problem, isError: true }}
      hints={describeKeys({ move: true, choose: true, search: true, escape: 'close' })}
    >
      {room => {
        // Four details and the margin above them take 5 rows, so with 14 rows the list keeps 9.
        // With 13 it gets all 13 and no details are drawn.
        const details = highlighted && room.rows >= LEAST_ROWS ? describeModel(highlighted) : [];
        return (
          <>
            <SearchList
              width={room.width}
              height={room.rows - (details.length > 0 ? details.length + 1 : 0)}
              rows={shown}
              onHighlight={setHighlighted}
              onSelect={model => void choose(model)}
              onEscape={onClose}
            />
            {details.length > 0 && (
              <Box flexDirection="column" marginTop={1}>
                {details.map(([label, value]) => (
                  <DetailRow
                    key={label}
                    label={label}
                    value={<Text wrap="truncate">{makeVisibleLine(value)}</Text>}
                  />
                ))}
              </Box>
            )}
          </>
        );
      }}
    </DialogFrame>
  );
}

/** With fewer, the list needs them itself. */
const LEAST_ROWS = 14;
