/*
 * Draws the open agents in one row, with the key that shows them at the right end. It follows two
 * stores, the open agents and the questions that wait for approval, so a change in either draws
 * the row again. Each agent in the list also gets an AgentQueueFlusher, which stays mounted just
 * as long as the agent is listed.
 */
import { getApprovalSource } from '@tarn-code/core/agents/runtime/approvalSource';
import { getOpenAgents, type OpenAgent } from '@tarn-code/core/agents/runtime/openAgents';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { joinVisibleLines, makeVisibleLine } from '../../../text/visibleText.ts';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';
import { getArenaStatusLabel } from '../../dialogs/arena/arenaStatus.ts';
import { useStore } from '../../hooks/useStore.ts';
import { formatBinding } from '../../input/keyBindings.ts';
import { AgentQueuesContext } from '../../prompt/agentQueues.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { AgentQueueFlusher } from '../prompt/AgentQueueFlusher.tsx';
import { getColorForDisplay } from './agentColor.ts';

/** Who works beside the conversation, in one row. Nothing when nobody does. */
export function AgentLine({
  session,
  width,
}: {
  session: InterfaceSession;
  width: number;
}): ReactNode {
  const { config } = session.starting;
  const agents = useStore(getOpenAgents(config));
  const questions = useStore(getApprovalSource(config));
  // Comes after both useStore calls, since hooks must run in the same order whether or not there
  // are agents.
  if (agents.length === 0) return null;
  return (
    <AgentQueuesContext value={session.agentQueues}>
      {agents.map(({ agentId }) => (
        <AgentQueueFlusher key={agentId} agentId={agentId} />
      ))}
      <Box width={width} justifyContent="space-between">
        <Text wrap="truncate">
          {agents.map((agent, index) => (
            <AgentName
              key={agent.agentId}
              agent={agent}
              isFirst={index === 0}
              isAsking={questions.has(agent.agentId)}
            />
          ))}
        </Text>
        <Text color={theme.text.secondary} wrap="truncate">
          {` ${t('{{key}} shows them', { key: formatBinding('showAgents') })}`}
        </Text>
      </Box>
    </AgentQueuesContext>
  );
}

interface AgentNameProps {
  agent: OpenAgent;
  isFirst: boolean;
  isAsking: boolean;
}

function AgentName({ agent, isFirst, isAsking }: AgentNameProps): ReactNode {
  const { name, work } = agent;
  const color = getColorForDisplay(agent.color);
  const status = agent.agent.getStatus();
  // The role 'secondary' is a text colour, while the other roles are looked up among the status
  // colours. A waiting question replaces the icon but keeps this colour.
  const { icon, color: role } = getArenaStatusLabel(status);
  // What an agent works at is shown only while it runs; text left over from earlier work stays
  // hidden once its status changes.
  const isBusy = status === 'running' && work !== undefined;
  return (
    <>
      {isFirst ? '' : '  '}
      <Text color={role === 'secondary' ? theme.text.secondary : theme.status[role]}>
        {isAsking ? '⚠' : icon}
      </Text>{' '}
      <Text {...(color && { color })}>{makeVisibleLine(name)}</Text>
      {isBusy && <Text color={theme.text.secondary}>{` ${joinVisibleLines(work)}`}</Text>}
    </>
  );
}
