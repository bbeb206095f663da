/*
 * Shows one agent as a small tree of menus and reports changes through callbacks instead of saving
 * them itself. The current step picks the title, the content and the key hints, and goBack climbs
 * one level at a time until it leaves through onBack. Marked tools are collected in local state
 * and handed over when their step is confirmed, while a color is handed over as soon as it is
 * chosen.
 */
import type { SubagentFields } from '@tarn-code/core/agents/definitions/definitionFile';
import type { SubagentConfig } from '@tarn-code/core/agents/definitions/subagentConfig';
import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { getColorForDisplay } from '../../components/agents/agentColor.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { useLaunchEditor } from '../../editors/useLaunchEditor.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { Text } from '../../renderer/elements.ts';
import { ConfirmStep } from '../parts/ConfirmStep.tsx';
import { DialogFrame, type DialogStatus } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { drawText } from '../parts/drawText.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { ColorField, ToolsField } from './AgentFields.tsx';
import { describeAgent } from './agentSteps.ts';

type Step = 'actions' | 'viewer' | 'options' | 'tools' | 'color' | 'delete';

interface AgentManagerProps extends Pick<DialogProps<'agents'>, 'session' | 'width' | 'height'> {
  agent: SubagentConfig;
  status: DialogStatus | undefined;
  onChange: (fields: Partial<Pick<SubagentFields, 'tools' | 'color'>>) => void;
  onDelete: () => void;
  /** Its file may have changed. */
  onEdited: () => void;
  onBack: () => void;
}

/** One agent: what it is, and what of it can be changed. */
export function AgentManager(props: AgentManagerProps): ReactNode {
  const { session, width, height, agent, status, onChange, onDelete, onEdited, onBack } = props;
  const { config, settings } = session.starting;
  const [step, setStep] = useState<Step>('actions');
  // A working copy until the tools step is confirmed, so Escape reports nothing. A missing list
  // starts as [], which ToolsField shows as all tools.
  const [tools, setTools] = useState<readonly string[]>(agent.tools ?? []);
  const launchEditor = useLaunchEditor(settings, session.terminal);
  // Agents of other levels can only be viewed, because the actions step then leaves out the
  // entries for editing and deleting.
  const isOwn = agent.level === 'project' || agent.level === 'user';
  // Tools and color lie below options, so the way out of 'tools' is 'options', then 'actions',
  // then onBack. Viewer and delete return straight to 'actions'.
  const goBack = () => {
    if (step === 'actions') onBack();
    else setStep(step === 'tools' || step === 'color' ? 'options' : 'actions');
  };
  // Off on the tools and delete steps, whose components call goBack through callbacks of their
  // own.
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) goBack();
    },
    { isActive: step !== 'tools' && step !== 'delete' },
  );

  const { name } = agent;
  const titles: Readonly<Record<Step, string>> = {
    actions: t('Choose Action'),
    viewer: name,
    options: t('Edit {{name}}', { name }),
    tools: t('Edit Tools: {{name}}', { name }),
    color: t('Edit Color: {{name}}', { name }),
    delete: t('Delete {{name}}', { name }),
  };
  const draw = (room: { rows: number; width: number }): ReactNode => {
    switch (step) {
      case 'actions':
        return (
          <RadioButtonSelect<Step>
            key={step}
            items={[
              { key: 'viewer', value: 'viewer', label: t('View it') },
              ...(isOwn
                ? ([
                    { key: 'options', value: 'options', label: t('Edit it') },
                    { key: 'delete', value: 'delete', label: t('Delete it') },
                  ] as const)
                : []),
            ]}
            onSelect={setStep}
          />
        );
      case 'viewer': {
        // The color line takes one row from the text, so 10 rows leave 9 for scrolling, and all 10
        // when there is no color to show. Math.max keeps at least one row when the room is very
        // low.
        const color = getColorForDisplay(agent.color);
        return (
          <>
            {color && <Text color={color}>{`● ${agent.color}`}</Text>}
            <ScrolledRows
              rows={drawText(describeAgent(agent), room.width)}
              height={Math.max(1, room.rows - (color ? 1 : 0))}
              isFocused
              takesArrows
            />
          </>
        );
      }
      case 'options':
        return (
          <RadioButtonSelect<Step>
            key={step}
            items={[
              { key: 'file', value: 'options', label: t('Open its file in your editor') },
              { key: 'tools', value: 'tools', label: t('Tools') },
              { key: 'color', value: 'color', label: t('Color') },
            ]}
            onSelect={chosen => {
              // The value 'options' names the step that is already shown, so here it stands for
              // opening the file. onEdited runs even when the editor fails, and the menu stays
              // where it is.
              if (chosen === 'options') void launchEditor(agent.filePath).finally(onEdited);
              else setStep(chosen);
            }}
          />
        );
      case 'tools':
        return (
          <ToolsField
            {...{ config, width: room.width, height: room.rows, tools }}
            onChange={setTools}
            onDone={() => {
              onChange({ tools });
              goBack();
            }}
            onEscape={goBack}
          />
        );
      case 'color':
        return (
          <ColorField
            color={agent.color}
            maxRows={room.rows}
            onSelect={color => {
              // 'auto' is passed on as undefined with the color key still present, which differs
              // from a change that leaves the color out.
              onChange({ color: color === 'auto' ? undefined : color });
              goBack();
            }}
          />
        );
      case 'delete':
        return (
          <ConfirmStep
            width={room.width}
            height={room.rows}
            question={t('Are you sure you want to delete agent "{{name}}"?', { name })}
            yesLabel={t('Delete it')}
            onAnswer={isConfirmed => {
              if (isConfirmed) onDelete();
              goBack();
            }}
          />
        );
    }
  };
  // The viewer has nothing to choose, so it gets no hint for that. Spreading false adds no
  // property.
  const hints = describeKeys({
    move: true,
    escape: 'back',
    ...(step !== 'viewer' && { choose: true }),
    ...(step === 'tools' && { others: [{ key: t('Space'), does: t('marks a tool') }] }),
  });
  return (
    <DialogFrame title={titles[step]} {...{ width, height, status }} hints={hints}>
      {draw}
    </DialogFrame>
  );
}
