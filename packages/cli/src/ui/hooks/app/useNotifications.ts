/*
 * Watches the tool calls, the approval source and the state of the turn, and notifies the user
 * through the terminal when a question is added or a long turn ends. A hook may supply its own
 * terminal sequence, which takes the place of the usual notification if it could be written.
 */
import { getApprovalSource } from '@tarn-code/core/agents/runtime/approvalSource';
import { fireNotificationHook } from '@tarn-code/core/hooks/notificationHook';
import { useEffect, useRef } from 'react';
import { t } from '../../../i18n/translate.ts';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';
import { getAllWaitingApprovals } from '../../dialogs/approval/waitingApprovals.ts';
import { useFocus } from '../../input/useFocus.ts';
import { writeToTerminal } from '../../terminal/consolePatch.ts';
import { detectTerminal } from '../../terminal/detectTerminal.ts';
import {
  buildTerminalNotification,
  sendNotification,
} from '../../terminal/terminalNotification.ts';

/** Calls a user who looks elsewhere: when something waits for an answer, or a long turn has ended. */
export function useNotifications(session: InterfaceSession, isReady: boolean): void {
  const isFocused = useFocus();
  // The effect does not run again when the focus changes, so its callbacks read the present value
  // through this ref.
  const focus = useRef(isFocused);
  focus.current = isFocused;
  useEffect(() => {
    if (!isReady) return undefined;
    const { config } = session.starting;
    const questions = getApprovalSource(config);
    const { state: turns } = session.turns.screen;
    let waiting = 0;
    let startedAt = 0;

    const tell = async (message: string, type: string) => {
      const { terminalSequence } = config.hasHooksForEvent('Notification')
        ? await fireNotificationHook(config.getMessageBus(), message, type)
        : {};
      // Looked at after the hook, which takes time: the user may have come back meanwhile. The
      // hook itself has run in either case.
      if (focus.current) return;
      const isWritten =
        terminalSequence !== undefined &&
        buildTerminalNotification(writeToTerminal).writeTerminalSequence(terminalSequence);
      if (!isWritten) sendNotification({ message }, detectTerminal(), true);
    };
    const lookAtCalls = () => {
      const { calls } = session.tools.state.get();
      const count = getAllWaitingApprovals(calls, questions.get()).length;
      // Only a rise tells: from 1 to 2 does, from 2 to 1 does not, but the lower count is kept so
      // that the next question tells again.
      if (count > waiting)
        void tell(t('Tarn Code is waiting for your answer'), 'permission_prompt');
      waiting = count;
    };
    const lookAtTurn = () => {
      const isIdle = turns.get().streamingState === 'idle';
      // Keeps the time of the first busy state through all later updates of the same turn.
      if (!isIdle) startedAt ||= Date.now();
      else {
        const isLong = startedAt > 0 && Date.now() - startedAt > LONG_TURN_MS;
        // Back to 0, so further idle updates are not taken for the end of another turn.
        startedAt = 0;
        if (isLong && !focus.current) void tell(t('Tarn Code has finished'), 'idle_prompt');
      }
    };
    const releases = [
      session.tools.state.subscribe(lookAtCalls),
      questions.subscribe(lookAtCalls),
      turns.subscribe(lookAtTurn),
    ];
    return () => {
      for (const release of releases) release();
    };
  }, [session, isReady]);
}

const LONG_TURN_MS = 10_000;
