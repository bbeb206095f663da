import type { SubagentConfig } from '@tarn-code/core/agents/definitions/subagentConfig';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { ConfirmStep } from '../parts/ConfirmStep.tsx';
import { DialogFrame, type DialogStatus } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { SearchList } from '../parts/SearchList.tsx';
import { AgentCreationWizard } from './AgentCreationWizard.tsx';

/** The agents that the model can start. Return deletes one of the user's own; the first row makes one. */
export function AgentsDialog(props: DialogProps<'agents'>): ReactNode {
  const { session, parameters, width, height, onClose } = props;
  const manager = session.starting.config.getSubagentManager();
  const [agents, setAgents] = useState<readonly SubagentConfig[]>([]);
  const [isCreating, setIsCreating] = useState(parameters.isNew);
  const [chosen, setChosen] = useState<SubagentConfig>();
  const [status, setStatus] = useState<DialogStatus>();
  const load = useCallback(() => {
    manager?.listSubagents({ force: true }).then(setAgents, error => {
      setStatus({ text: getErrorMessage(error), isError: true });
    });
  }, [manager]);
  useEffect(load, [load]);

  if (isCreating) {
    return (
      <AgentCreationWizard
        {...props}
        onDone={name => {
          setIsCreating(false);
          if (name) setStatus({ text: t('The agent {{name}} is saved.', { name }) });
          load();
        }}
      />
    );
  }
  if (chosen) {
    const remove = async () => {
      try {
        await manager?.deleteSubagent(chosen);
        setStatus(undefined);
      } catch (error) {
        logger.error('Failed to delete agent:', error);
        setStatus({ text: getErrorMessage(error), isError: true });
      }
      load();
    };
    return (
      <DialogFrame title={chosen.name} width={width} height={height}>
        {room => (
          <ConfirmStep
            width={room.width}
            height={room.rows}
            question={t('Are you sure you want to delete agent "{{name}}"?', { name: chosen.name })}
            yesLabel={t('Delete it')}
            onAnswer={isConfirmed => {
              setChosen(undefined);
              if (isConfirmed) void remove();
            }}
          />
        )}
      </DialogFrame>
    );
  }
  const hints = describeKeys({ move: true, choose: true, search: true, escape: 'close' });
  return (
    <DialogFrame title={t('Agents')} width={width} height={height} hints={hints} status={status}>
      {room => (
        <SearchList<SubagentConfig | undefined>
          width={room.width}
          height={room.rows}
          rows={[
            { key: '+', value: undefined, label: t('Create a new agent') },
            ...agents.map(agent => ({
              key: `${agent.level}/${agent.name}`,
              value: agent,
              label: agent.level === 'builtin' ? `${agent.name} ${t('(built-in)')}` : agent.name,
              description: agent.description,
            })),
          ]}
          onSelect={agent => {
            if (!agent) setIsCreating(true);
            else if (agent.level !== 'builtin') setChosen(agent);
          }}
          onEscape={onClose}
        />
      )}
    </DialogFrame>
  );
}

const logger = createDebugLogger('AGENTS_DIALOG');
