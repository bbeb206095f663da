import { getCachedGitBranch } from '@tarn-code/core/git/repository';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { Text } from 'ink';
import { type ReactNode, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { describeBlockingWork } from '../../../slashCommands/work/blockingWork.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { theme } from '../../themes/semanticColors.ts';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { SessionPicker } from './SessionPicker.tsx';

/** Changes to another saved session in the same window. */
export function ResumeDialog({ session, parameters, onClose }: DialogProps<'resume'>): ReactNode {
  const { config } = session.starting;
  const service = config.getSessionService();
  const [problem, setProblem] = useState<string>();
  const isOpening = useRef(false);
  const open = async (sessionId: string) => {
    if (isOpening.current) return;
    const blocked = describeBlockingWork(config, t('Work in the background is still running:'));
    if (blocked) return setProblem(blocked);
    isOpening.current = true;
    try {
      await session.changeSession(sessionId);
      onClose();
    } catch (error) {
      setProblem(getErrorMessage(error));
    } finally {
      isOpening.current = false;
    }
  };
  if (!service) return null;
  return (
    <>
      {problem !== undefined && (
        <Text color={theme.status.error} wrap="truncate">
          {makeVisibleLine(problem.replaceAll('\n', ' '))}
        </Text>
      )}
      <SessionPicker
        sessionService={service}
        onSelect={sessionId => void open(sessionId)}
        onCancel={onClose}
        currentBranch={getCachedGitBranch(config.getTargetDir())}
        {...(parameters.matchedSessions && { initialSessions: parameters.matchedSessions })}
        enablePreview
      />
    </>
  );
}
