/*
 * Connects the update handler to the session's history and dialogs, and starts a delayed search
 * for a newer version once the session is ready. The idle state reaches the handler through a ref,
 * and becoming idle flushes it.
 */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { useEffect, useRef } from 'react';
import { setUpdateHandler, type UpdateHandler } from '../../../updates/updateHandler.ts';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';

/** Tells of newer versions, but never in the middle of an answer. */
export function useUpdateNotices(
  session: InterfaceSession,
  isReady: boolean,
  isIdle: boolean,
): void {
  // Shared with the handler, which is registered once per session and would otherwise keep the
  // value of its first drawing.
  const isIdleRef = useRef(isIdle);
  const handler = useRef<UpdateHandler>(undefined);
  useEffect(() => {
    const current = setUpdateHandler(
      session.history.addItem,
      parameters =>
        session.requests.send({
          type: 'open_dialog',
          request: { dialog: 'update', parameters },
        }),
      isIdleRef,
    );
    handler.current = current;
    return current.cleanup;
  }, [session]);
  useEffect(() => {
    // Set before the flush, so that the handler finds the new value if it looks.
    isIdleRef.current = isIdle;
    if (isIdle) handler.current?.flush();
  }, [isIdle]);

  useEffect(() => {
    if (!isReady) return;
    const check = async () => {
      const { announceUpdate } = await import('../../../updates/announceUpdate.ts');
      // An unset option counts as false.
      await announceUpdate(session.starting.settings.merged.general?.autoUpdate ?? false);
    };
    const timer = setTimeout(() => {
      check().catch(error => logger.warn('The search for a newer version did not start:', error));
    }, CHECK_DELAY_MS);
    return () => clearTimeout(timer);
  }, [session, isReady]);
}

const CHECK_DELAY_MS = 10_000;

const logger = createDebugLogger('UPDATE');
