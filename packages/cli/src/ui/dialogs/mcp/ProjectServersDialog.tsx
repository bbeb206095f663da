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
export function ProjectServersDialog({
  session,
  parameters: { servers },
  width,
  height,
  onClose,
  onPromptKey = () => {},
}: DialogProps<'projectServers'>): ReactNode {
  const { config, settings } = session.starting;
  const entries = Object.entries(servers);
  const [index, setIndex] = useState(0);
  const [problem, setProblem] = useState<string>();
  const guard = useTypingGuard({ isActive: true, takesText: false, onPromptKey });
  const [name = '', server = {}] = entries[index] ?? [];

  const goOn = () => {
    setProblem(undefined);
    if (index + 1 < entries.length) return setIndex(index + 1);
    onClose();
    updateSessionMcpServers(config, settings).catch(error =>
      session.history.addItem({ type: 'error', text: getErrorMessage(error) }),
    );
  };
  const decide = (decision: ServerDecision) => {
    if (!guard.isOpen()) return;
    try {
      if (decision !== 'later') {
        loadMcpApprovals().setState(config.getTargetDir(), name, server, decision);
      }
      goOn();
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
          key={name}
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
