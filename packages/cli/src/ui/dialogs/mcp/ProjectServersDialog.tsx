/*
 * Puts one question for each server in `parameters.servers` and stores the answers as approvals.
 * `ProjectServersDialog` holds the place in the row of servers, and `OneServer` asks about a
 * single one and calls `onDecided` once its answer is settled. An approval is written right after
 * its question, but the session's servers are brought up to date just once, after the last.
 */
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useState } from 'react';
import { loadMcpApprovals } from '../../../config/mcpServers/mcpApprovals.ts';
import { updateSessionMcpServers } from '../../../config/mcpServers/sessionMcpServers.ts';
import { t } from '../../../i18n/translate.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { useTypingGuard } from '../parts/useTypingGuard.ts';
import { type ServerDecision, ServerQuestion } from './ServerQuestion.tsx';

/** Asks about the servers that a project brings along, one after the other. */
export function ProjectServersDialog(props: DialogProps<'projectServers'>): ReactNode {
  const { session, parameters, onClose } = props;
  const { config, settings } = session.starting;
  const entries = Object.entries(parameters.servers);
  const [index, setIndex] = useState(0);
  const [name = '', server = {}] = entries[index] ?? [];

  const goOn = () => {
    // With three servers the index goes 0, 1, 2; the third answer closes the dialog.
    if (index + 1 < entries.length) return setIndex(index + 1);
    onClose();
    // Nobody waits for this, and the dialog is already closed, so an error goes to the history,
    // where it can still be seen.
    updateSessionMcpServers(config, settings).catch(error =>
      session.history.addItem({ type: 'error', text: getErrorMessage(error) }),
    );
  };
  // The key that has answered one question must not answer the next.
  return <OneServer key={name} {...props} {...{ name, server }} onDecided={goOn} />;
}

interface OneServerProps extends DialogProps<'projectServers'> {
  name: string;
  server: MCPServerConfig;
  onDecided: () => void;
}

function OneServer(props: OneServerProps): ReactNode {
  const { session, name, server, width, height, onPromptKey = () => {}, onDecided } = props;
  const [problem, setProblem] = useState<string>();
  // Belongs to this one question: the next server mounts a new `OneServer` and with it a new
  // guard.
  const guard = useTypingGuard({ isActive: true, takesText: false, onPromptKey });
  const decide = (decision: ServerDecision) => {
    // Holds for Escape too, which also comes through here.
    if (!guard.isOpen()) return;
    try {
      // 'later' stores nothing, so the server is left without a new decision.
      if (decision !== 'later') {
        const folder = session.starting.config.getTargetDir();
        loadMcpApprovals().setState(folder, name, server, decision);
      }
      // Reached after the storing has worked. If that throws, the question stays open with the
      // error in its status, and the user can answer again.
      onDecided();
    } catch (error) {
      setProblem(getErrorMessage(error));
    }
  };
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) decide('later');
    },
    { isActive: true },
  );
  return (
    <DialogFrame
      title={t('This project brings the tool server {{name}}. May it start?', { name })}
      width={width}
      height={height}
      borderColor={theme.status.warning}
      status={problem === undefined ? undefined : { text: problem, isError: true }}
      hints={describeKeys({ move: true, choose: true })}
    >
      {room => (
        <ServerQuestion
          server={server}
          width={room.width}
          height={room.rows}
          isFocused={guard.takesKeys}
          onAnswer={decide}
        />
      )}
    </DialogFrame>
  );
}
