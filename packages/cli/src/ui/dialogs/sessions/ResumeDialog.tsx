/*
 * Shows the session picker and submits `/resume` with the chosen id, so that the change takes the
 * same path as a typed command. Sessions that were already matched are handed on as the initial
 * list.
 */
import { getCachedGitBranch } from '@tarn-code/core/git/repository';
import type { ReactNode } from 'react';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { SessionPicker } from './SessionPicker.tsx';

/** Changes to another saved session in the same window, as the command with its id does. */
export function ResumeDialog({ session, parameters, onClose }: DialogProps<'resume'>): ReactNode {
  const { config } = session.starting;
  const service = config.getSessionService();
  if (!service) return null;
  return (
    <SessionPicker
      sessionService={service}
      onSelect={sessionId => {
        // Closes first, so that the dialog is gone before the command runs and can show something
        // of its own.
        onClose();
        void session.submit(`/resume ${sessionId}`);
      }}
      onCancel={onClose}
      currentBranch={getCachedGitBranch(config.getTargetDir())}
      {...(parameters.matchedSessions && { initialSessions: parameters.matchedSessions })}
      enablePreview
    />
  );
}
