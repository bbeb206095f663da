/*
 * Shows one open agent at a time, with the end of its conversation and a field to write to it. The
 * dialog holds only the id of the chosen agent and looks the agent up in the store at each
 * drawing; when the lookup finds nothing, it closes. Messages are read straight from the agent, so
 * a subscription has to trigger the redraws. Submitted text goes to the agent's queue, and drafts
 * are kept there too, so they outlive a switch to another agent.
 */
import { getOpenAgents, type OpenAgent } from '@tarn-code/core/agents/runtime/openAgents';
import { type ReactNode, useEffect, useReducer, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { DrawnRows } from '../../components/messages/DrawnRows.tsx';
import { FrameThrottle } from '../../conversation/frameThrottle.ts';
import { useStore } from '../../hooks/useStore.ts';
import { formatBinding } from '../../input/keyBindings.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import type { AgentQueueStore } from '../../prompt/agentQueueStore.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { getArenaStatusLabel } from '../arena/arenaStatus.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { LineField } from '../parts/LineField.tsx';
import { drawAgentMessages } from './drawAgentMessages.ts';

/** One agent after the other: what it does, and a line to write to it. */
export function OpenAgentsDialog(props: DialogProps<'open-agents'>): ReactNode {
  const { session, onClose } = props;
  const open = getOpenAgents(session.starting.config);
  const agents = useStore(open);
  const [chosenId, setChosenId] = useState(agents[0]?.agentId);
  const chosen = agents.find(({ agentId }) => agentId === chosenId);
  // This one path covers three cases: no agent was open at the start, the chosen one has left the
  // store, or the user has stepped past either end. It runs in an effect because closing changes
  // the state of a parent, which must not happen during drawing.
  useEffect(() => {
    if (!chosen) onClose();
  }, [chosen, onClose]);
  useKeypress(
    key => {
      const isNext = keyMatchers.showAgents(key);
      // Shift+Tab goes back. Other keys are left to the handlers in AgentView.
      if (!isNext && !(key.name === 'tab' && key.shift)) return;
      const direction = isNext ? 1 : -1;
      // Behind the last one comes the conversation itself.
      const isEnd = (isNext ? agents.at(-1) : agents[0])?.agentId === chosenId;
      // With agents A and B, going on from A leads to B, and going on from B sets undefined, which
      // closes the dialog. Going back from A does the same.
      setChosenId(isEnd ? undefined : open.navigate(chosenId, direction)?.agentId);
    },
    { isActive: true },
  );
  // Bridges the one drawing before the effect above closes the dialog.
  if (!chosen) return null;
  // The key makes a new view for each agent. Scroll position, field and subscription start afresh
  // with it, and useNews depends on that because it subscribes only once.
  return <AgentView key={chosenId} {...props} open={chosen} queues={session.agentQueues} />;
}

interface AgentViewProps extends DialogProps<'open-agents'> {
  open: OpenAgent;
  queues: AgentQueueStore;
}

function AgentView({ open, queues, width, height, onClose }: AgentViewProps): ReactNode {
  const { agentId, agent, name } = open;
  const status = agent.getStatus();
  const { queue } = useStore(queues.getAgent(agentId));
  // Serves as the key of the field. Raising it replaces the field by a new one, which is how the
  // text is cleared after sending.
  const [count, setCount] = useState(0);
  // Bound, because the method is handed on as a bare function and would otherwise lose its agent.
  useNews(agent.subscribe.bind(agent));
  useKeypress(
    key => {
      // Cancels the running round only; the dialog stays open.
      if (keyMatchers.stopAgentTurn(key)) agent.cancelRound();
    },
    { isActive: true },
  );
  const hints = describeKeys({
    others: [
      { key: formatBinding('showAgents'), does: t('shows the next one') },
      ...(status === 'running'
        ? [{ key: formatBinding('stopAgentTurn'), does: t('stops its turn') }]
        : []),
    ],
    escape: 'back',
  });
  const label = getArenaStatusLabel(status).text;
  return (
    <DialogFrame title={`${name} · ${label}`} {...{ width, height, hints }} minBodyRows={2}>
      {room => (
        <>
          <LastRows
            rows={drawAgentMessages(agent.getMessages(), agent.streamedText, room.width)}
            height={room.rows - 1 - (queue.length > 0 ? 1 : 0)}
          />
          {queue.length > 0 && (
            <Text color={theme.text.secondary} wrap="truncate">
              {t('Waits for the end of the turn: {{text}}', {
                text: makeVisibleLine(queue.join(' ')),
              })}
            </Text>
          )}
          <LineField
            key={count}
            width={room.width}
            initialText={queues.getDraft(agentId)}
            placeholder={t('Write to {{name}}', { name })}
            onChange={text => queues.setDraft(agentId, text)}
            onSubmit={text => {
              // Blank text is not sent, and the field keeps it.
              if (!text.trim()) return;
              queues.type(agentId, text.trim());
              // Must be emptied before the new field is drawn, since that field takes the draft as
              // its initial text and would show the sent line again.
              queues.setDraft(agentId, '');
              setCount(count + 1);
            }}
            onEscape={onClose}
          />
        </>
      )}
    </DialogFrame>
  );
}

/** The end of a conversation, which stays in sight while it grows. */
function LastRows({
  rows,
  height,
}: {
  rows: ReturnType<typeof drawAgentMessages>;
  /**
   * What is left after the field and, if something is queued, the line that says so. It can be 0
   * or less.
   */
  height: number;
}): ReactNode {
  // Rows between the end of the conversation and the bottom of the view. At 0 the view follows new
  // rows.
  const [back, setBack] = useState(0);
  // With 50 rows and a height of 10 this is 40. At 0 back the rows 40 to 49 are shown, and one
  // page up, at 10 back, the rows 30 to 39. move brings an old position down to the present limit
  // before it adds the step, so that no key press is lost on rows that no longer exist.
  const max = Math.max(0, rows.length - height);
  const move = (step: number) =>
    setBack(from => Math.max(0, Math.min(max, Math.min(from, max) + step)));
  useKeypress(
    key => {
      if (key.name === 'pageup') move(height);
      else if (key.name === 'pagedown') move(-height);
      else if (keyMatchers.selectionUp(key)) move(1);
      else if (keyMatchers.selectionDown(key)) move(-1);
    },
    { isActive: true },
  );
  // Stands behind the hooks, because React needs them to run in the same order at each drawing.
  if (height < 1) return null;
  // Limited again here, since the rows may have become fewer since the last key press.
  const end = rows.length - Math.min(back, max);
  return (
    <Box flexDirection="column" height={height} justifyContent="flex-end">
      <DrawnRows rows={rows.slice(Math.max(0, end - height), end)} />
    </Box>
  );
}

/** Draws again when something is said, but no more often than anybody can read. */
function useNews(subscribe: (listener: () => void) => () => void): void {
  // The number itself is not used. Raising it is what makes React draw again.
  const [, drawAgain] = useReducer((number: number) => number + 1, 0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the view belongs to one agent.
  useEffect(() => {
    const throttle = new FrameThrottle(drawAgain);
    const unsubscribe = subscribe(() => throttle.schedule());
    // Unsubscribing comes first, so that no news can schedule a new drawing after the pending one
    // is cancelled.
    return () => {
      unsubscribe();
      throttle.cancel();
    };
  }, []);
}
