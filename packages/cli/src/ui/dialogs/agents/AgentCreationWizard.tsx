/*
 * Walks the user through creating an agent, with one draft that useSteps carries from step to
 * step. The model can fill the draft from a description, or the user enters the fields by hand;
 * the final step previews it and saves. Typed values pass through enter, which checks them before
 * moving on, while write runs the generator and can be aborted. Escape is shared out between a
 * central key handler and the fields that answer it themselves.
 */
import { subagentGenerator } from '@tarn-code/core/agents/definitions/subagentGenerator';
import { findNameFault } from '@tarn-code/core/agents/definitions/subagentValidator';
import { admitText } from '@tarn-code/core/engine/conversation/admitText';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { editText, useLaunchEditor } from '../../editors/useLaunchEditor.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { Text } from '../../renderer/elements.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { drawText } from '../parts/drawText.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { LineField } from '../parts/LineField.tsx';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { useSteps } from '../parts/useSteps.ts';
import { ColorField, ToolsField } from './AgentFields.tsx';
import {
  type AgentDraft,
  EMPTY_DRAFT,
  getStepTitle,
  isStepNeeded,
  toFields,
  WIZARD_STEPS,
} from './agentSteps.ts';

interface AgentCreationWizardProps extends DialogProps<'agents'> {
  /** With the name of the agent, when one was made. */
  onDone: (name?: string) => void;
}

/** Leads to a new agent. The model writes it from a description, or the user does. */
export function AgentCreationWizard(props: AgentCreationWizardProps): ReactNode {
  const { session, width, height, onDone } = props;
  const { config, settings } = session.starting;
  const { step, values, change, next, back } = useSteps(WIZARD_STEPS, EMPTY_DRAFT, isStepNeeded);
  const [error, setError] = useState<string>();
  const [isWriting, setIsWriting] = useState(false);
  const writing = useRef<AbortController>(undefined);
  // Aborts a running generation when the wizard is unmounted. The ref is read at that moment, so
  // the latest controller gets the signal.
  useEffect(() => () => writing.current?.abort(), []);
  const launchEditor = useLaunchEditor(settings, session.terminal);

  // An error belongs to the step it arose on, so it is cleared first. When back() reports that it
  // did not move, the wizard closes without a name.
  const leave = () => {
    setError(undefined);
    if (!back()) onDone();
  };
  // Refuses blank text, and for a name also whatever findNameFault objects to. A passing value
  // goes on trimmed, so " reviewer " becomes "reviewer", and setting an undefined fault clears an
  // earlier message.
  const enter = (text: string, field: 'name' | 'systemPrompt' | 'description') => {
    if (!text.trim()) return setError(t('Please enter a value.'));
    const fault = field === 'name' ? findNameFault(text.trim()) : undefined;
    setError(fault);
    if (!fault) next({ [field]: text.trim() });
  };
  const write = async (wish: string) => {
    // Stored before the check, so that the field can show the same wish again after a failure or
    // an Escape.
    change({ wish });
    if (!wish.trim()) return setError(t('Please enter a value.'));
    const controller = new AbortController();
    writing.current = controller;
    setError(undefined);
    setIsWriting(true);
    try {
      const admitted = await admitText(wish, config, controller.signal);
      const draft = await subagentGenerator(admitted, config, controller.signal);
      // The work may still finish after an abort, so a draft that arrives after Escape is dropped
      // here instead of moving the wizard on.
      if (!controller.signal.aborted) next(draft);
    } catch (failure) {
      if (!controller.signal.aborted) setError(getErrorMessage(failure));
    }
    // If run A was aborted and run B has started, the ref holds B's controller, so A ending late
    // must not end the waiting state of B.
    if (writing.current === controller) setIsWriting(false);
  };
  // Creation comes first because the editor needs the path of the new file. With opensEditor,
  // onDone waits until launchEditor resolves. A rejection of either keeps the wizard open and
  // shows its message.
  const save = async ({ opensEditor }: { opensEditor: boolean }) => {
    try {
      const fields = toFields(values);
      const agent = await config.getSubagentManager()?.createSubagent(fields, values.location);
      if (agent && opensEditor) await launchEditor(agent.filePath);
      onDone(values.name);
    } catch (failure) {
      setError(getErrorMessage(failure));
    }
  };
  useKeypress(
    key => {
      // While the model writes, this handler ignores every key but Escape, which ends the wait at
      // once and leaves the step as it was.
      if (isWriting) {
        if (!keyMatchers.escape(key)) return;
        writing.current?.abort();
        setIsWriting(false);
      } else if (step === 'prompt' && keyMatchers.openExternalEditor(key)) {
        // This branch must stay before the HAS_OWN_ESCAPE one, which covers 'prompt' too and would
        // return first. The edited text passes through enter, so an emptied one is refused like an
        // empty field.
        void editText(values.systemPrompt, launchEditor).then(
          text => enter(text, 'systemPrompt'),
          failure => setError(getErrorMessage(failure)),
        );
      } else if (HAS_OWN_ESCAPE.has(step)) return;
      else if (keyMatchers.escape(key)) leave();
      else if (step === 'final' && keyMatchers.submit(key)) void save({ opensEditor: false });
      else if (step === 'final' && key.sequence === 'e') void save({ opensEditor: true });
    },
    { isActive: true },
  );

  const draw = (room: { rows: number; width: number }): ReactNode => {
    if (isWriting) return <Text>{t('The model writes the agent...')}</Text>;
    // The key gives each text step a field of its own. Without it React could keep the state of
    // the previous one, such as a typed name in the next step.
    const line = (initialText: string, onSubmit: (text: string) => void) => (
      <LineField
        key={step}
        {...{ initialText, error, onSubmit }}
        width={room.width}
        onEscape={leave}
      />
    );
    switch (step) {
      case 'location':
        return (
          <RadioButtonSelect<AgentDraft['location']>
            key={step}
            items={[
              { key: 'project', value: 'project', label: t('Save it for this project') },
              { key: 'user', value: 'user', label: t('Save it for all projects') },
            ]}
            initialIndex={values.location === 'user' ? 1 : 0}
            onSelect={location => void next({ location })}
          />
        );
      case 'method':
        return (
          <RadioButtonSelect<AgentDraft['method']>
            key={step}
            items={[
              { key: 'model', value: 'model', label: t('The model writes it') },
              { key: 'manual', value: 'manual', label: t('Write it by hand') },
            ]}
            initialIndex={values.method === 'manual' ? 1 : 0}
            onSelect={method => void next({ method })}
          />
        );
      case 'describe':
        return line(values.wish, text => void write(text));
      case 'name':
        return line(values.name, text => enter(text, 'name'));
      case 'prompt':
        return line(values.systemPrompt, text => enter(text, 'systemPrompt'));
      case 'description':
        return line(values.description, text => enter(text, 'description'));
      case 'tools':
        return (
          <ToolsField
            {...{ config, width: room.width, height: room.rows, tools: values.tools ?? [] }}
            onChange={tools => change({ tools })}
            onDone={() => void next()}
            onEscape={leave}
          />
        );
      case 'color':
        return (
          <ColorField
            color={values.color}
            maxRows={room.rows}
            onSelect={color => void next({ color })}
          />
        );
      default:
        return (
          <ScrolledRows
            rows={drawText(describeDraft(values), room.width)}
            height={room.rows}
            isFocused
            takesArrows
          />
        );
    }
  };
  const hints = describeKeys({
    move: !['describe', 'name', 'prompt', 'description'].includes(step),
    choose: step === 'final' ? t('saves it') : t('goes on'),
    others: [
      ...(step === 'tools' ? [{ key: t('Space'), does: t('marks a tool') }] : []),
      ...(step === 'prompt' ? [{ key: 'Ctrl+X', does: t('opens your editor') }] : []),
      ...(step === 'final' ? [{ key: 'e', does: t('saves and opens it') }] : []),
    ],
    escape: step === 'location' ? 'close' : 'back',
  });
  // The text steps hand the error to their LineField. The final step has no such field, so a
  // failed save is reported by the frame.
  const status = step === 'final' && error ? { text: error, isError: true } : undefined;
  return (
    <DialogFrame title={getStepTitle(step, values)} {...{ width, height, hints, status }}>
      {draw}
    </DialogFrame>
  );
}

/** Their fields say when they are left. */
const HAS_OWN_ESCAPE: ReadonlySet<string> = new Set([
  'describe',
  'name',
  'prompt',
  'description',
  'tools',
]);

/**
 * An empty list joins to an empty string, so both [] and undefined read as all tools, while
 * ['Read', 'Grep'] gives "Read, Grep".
 */
function describeDraft({ name, description, systemPrompt, tools, color }: AgentDraft): string {
  const facts = [
    `${t('Name')}: ${name}`,
    `${t('Tools')}: ${tools?.join(', ') || t('All tools')}`,
    `${t('Color')}: ${color}`,
  ];
  return [facts.join('\n'), description, systemPrompt].join('\n\n');
}
