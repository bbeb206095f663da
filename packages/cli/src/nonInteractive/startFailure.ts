import { randomUUID } from 'node:crypto';
import type { ProgramFormat } from '../entry/programFormat.ts';
import type { BaseJsonOutputAdapter } from '../programOutput/baseJsonOutputAdapter.ts';
import { createOutputAdapter } from '../programOutput/createOutputAdapter.ts';
import { CANCELLED_MESSAGE } from './errorExits.ts';

/** The result of a run that has not come to its prompt. */
export function emitStartFailure(
  adapter: BaseJsonOutputAdapter,
  errorMessage: string,
): Promise<void> {
  adapter.emitResult({
    isError: true,
    errorMessage,
    durationMs: 0,
    apiDurationMs: 0,
    numTurns: 0,
  });
  return adapter.waitForOutput();
}

/** For the time before there is a session: its id is that of none. */
export async function writeCancelledStart(format: ProgramFormat): Promise<void> {
  const sessionId = randomUUID();
  const adapter = await createOutputAdapter({
    getSessionId: () => sessionId,
    getModel: () => '',
    getOutputFormat: () => format,
    getIncludePartialMessages: () => false,
  });
  await emitStartFailure(adapter, CANCELLED_MESSAGE);
}
