/*
 * Shows the list of agents, or in its place the wizard that makes one or the manager of a chosen
 * one. `isCreating` wins over a chosen agent, and a chosen agent over the list. The agents are
 * held here, and `load` reads them again after the wizard ends and after each change, deletion or
 * edit. Failures of loading and changing become the `status` that the list and the agent's page
 * show.
 */
import type { SubagentConfig } from '@tarn-code/core/agents/definitions/subagentConfig';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { DialogFrame, type DialogStatus } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { SearchList } from '../parts/SearchList.tsx';
import { AgentCreationWizard } from './AgentCreationWizard.tsx';
import { AgentManager } from './AgentManager.tsx';

/** The agents that the model can start. The first row makes one; the others are looked at and changed. */
export function AgentsDialog(props: DialogProps<'agents'>): ReactNode {
  const { session, parameters, width, height, onClose } = props;
  const manager = session.starting.config.getSubagentManager();
  const [agents, setAgents] = useState<readonly SubagentConfig[]>([]);
  const [isCreating, setIsCreating] = useState(parameters.isNew);
  // Holds the key and not the agent, so after a reload the page gets the fresh object.
  const [chosen, setChosen] = useState<string>();
  const [status, setStatus] = useState<DialogStatus>();
  const load = useCallback(async () => {
    try {
      // Without a manager the list is empty, which is no error.
      setAgents((await manager?.listAllSubagents({ force: true })) ?? []);
    } catch (error) {
      // The agents of the last successful load stay in the list.
      setStatus({ text: getErrorMessage(error), isError: true });
    }
  }, [manager]);
  useEffect(() => void load(), [load]);

  if (isCreating) {
    return (
      <AgentCreationWizard
        {...props}
        onDone={name => {
          // Runs for a wizard that was left as well: without a name there is no message, but the
          // list is still read again.
          setIsCreating(false);
          if (name) setStatus({ text: t('The agent {{name}} is saved.', { name }) });
          void load();
        }}
      />
    );
  }
  // After a deletion the key finds nothing, and the list comes back without a reset of `chosen`.
  const agent = agents.find(each => getKey(each) === chosen);
  if (agent) {
    // Takes a function, so that an error thrown before the promise exists is caught too. The
    // reload runs after a failure as well, and a success clears an earlier message.
    const change = async (work: () => Promise<unknown> | undefined) => {
      try {
        await work();
        setStatus(undefined);
      } catch (error) {
        logger.error('Failed to change agent:', error);
        setStatus({ text: getErrorMessage(error), isError: true });
      }
      await load();
    };
    return (
      <AgentManager
        {...{ session, width, height, agent, status }}
        onChange={fields => void change(() => manager?.updateSubagent(agent, fields))}
        onDelete={() => void change(() => manager?.deleteSubagent(agent))}
        onEdited={() => void load()}
        onBack={() => setChosen(undefined)}
      />
    );
  }
  // The row for a new agent has the empty string as its value. Keys of agents contain slashes and
  // are not empty, so `onSelect` can tell the two apart.
  const hints = describeKeys({ move: true, choose: true, search: true, escape: 'close' });
  return (
    <DialogFrame title={t('Agents')} width={width} height={height} hints={hints} status={status}>
      {room => (
        <SearchList<string>
          width={room.width}
          height={room.rows}
          rows={[
            { key: '+', value: '', label: t('Create a new agent') },
            ...agents.map(each => ({
              key: getKey(each),
              value: getKey(each),
              description: each.description,
              label: describeRow(each, agents),
            })),
          ]}
          onSelect={key => (key ? setChosen(key) : setIsCreating(true))}
          onEscape={onClose}
        />
      )}
    </DialogFrame>
  );
}

/**
 * Two agents may share a name on different levels, so the name alone would not do as a key.
 */
function getKey({ level, name, filePath }: SubagentConfig): string {
  return `${level}/${name}/${filePath}`;
}

function describeRow({ name, level }: SubagentConfig, agents: readonly SubagentConfig[]): string {
  // Of the others, a user's agent is marked when a project has one of the same name.
  if (level === 'builtin') return `${name} ${t('(built-in)')}`;
  const isOverridden =
    level === 'user' && agents.some(other => other.level === 'project' && other.name === name);
  return isOverridden ? `${name} ${t('(overridden by project level agent)')}` : name;
}

const logger = createDebugLogger('AGENTS_DIALOG');
