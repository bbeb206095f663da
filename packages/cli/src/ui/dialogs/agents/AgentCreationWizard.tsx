import {
  type SubagentDraft,
  subagentGenerator,
} from '@tarn-code/core/agents/definitions/subagentGenerator';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { Text } from 'ink';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { makeVisible } from '../../../text/visibleText.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { wrapText } from '../../markdown/wrapText.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { LineField } from '../parts/LineField.tsx';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';

interface AgentCreationWizardProps extends DialogProps<'agents'> {
  /** With the name of the agent, when one was made. */
  onDone: (name?: string) => void;
}

/** The user describes an agent, the model writes it, and the user decides where it is kept. */
export function AgentCreationWizard(props: AgentCreationWizardProps): ReactNode {
  const { session, width, height, onDone } = props;
  const { config } = session.starting;
  const [wish, setWish] = useState('');
  const [draft, setDraft] = useState<SubagentDraft>();
  const [error, setError] = useState<string>();
  const [isWriting, setIsWriting] = useState(false);
  const writing = useRef<AbortController>(undefined);
  useEffect(() => () => writing.current?.abort(), []);

  const write = async (text: string) => {
    setWish(text);
    if (!text.trim()) return setError(t('Please enter a value.'));
    const controller = new AbortController();
    writing.current = controller;
    setError(undefined);
    setIsWriting(true);
    try {
      const made = await subagentGenerator(text, config, controller.signal);
      if (!controller.signal.aborted) setDraft(made);
    } catch (failure) {
      if (!controller.signal.aborted) setError(getErrorMessage(failure));
    }
    if (writing.current === controller) setIsWriting(false);
  };
  const save = async (level: 'project' | 'user') => {
    if (!draft) return;
    try {
      await config.getSubagentManager()?.createSubagent(draft, level);
      onDone(draft.name);
    } catch (failure) {
      setError(getErrorMessage(failure));
    }
  };
  useKeypress(
    key => {
      if (!keyMatchers.escape(key)) return;
      writing.current?.abort();
      setIsWriting(false);
      setDraft(undefined);
    },
    { isActive: isWriting || draft !== undefined },
  );

  const hints = describeKeys({ choose: true, escape: 'back' });
  const status = draft && error ? { text: error, isError: true } : undefined;
  return (
    <DialogFrame
      title={draft ? draft.name : t('Describe Your Subagent')}
      {...{ width, height, hints, status }}
    >
      {room => {
        if (isWriting) return <Text>{t('The model writes the agent...')}</Text>;
        if (!draft) {
          return (
            <LineField
              width={room.width}
              initialText={wish}
              error={error}
              onSubmit={text => void write(text)}
              onEscape={() => onDone()}
            />
          );
        }
        const text = makeVisible(`${draft.description}\n\n${draft.systemPrompt}`);
        return (
          <>
            <ScrolledRows
              rows={wrapText(text, room.width, { hard: true }).map(row => ({ text: row }))}
              height={Math.max(1, room.rows - 2)}
              isFocused
            />
            <RadioButtonSelect
              items={[
                { key: 'project', value: 'project', label: t('Save it for this project') } as const,
                { key: 'user', value: 'user', label: t('Save it for all projects') } as const,
              ]}
              onSelect={level => void save(level)}
              leavesPageKeys
            />
          </>
        );
      }}
    </DialogFrame>
  );
}
