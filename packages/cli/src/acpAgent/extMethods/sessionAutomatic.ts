import {
  SERVE_CONTROL_EXT_METHODS,
  TODO_STOP_GUARD_QUEUE_RELEASE_METHOD,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import type { BackgroundNotification } from '../session/automatic/backgroundNotifications.ts';
import { BACKGROUND_TASK_KINDS } from '../session/automatic/storedNotifications.ts';
import { type ExtHandlers, type ExtParams, ofSession } from './extHandler.ts';
import { readChoice, readOptionalString, readRecord, readRequiredString } from './requestFields.ts';

/** What leads to turns that nobody has typed. */
export const SESSION_AUTOMATIC_HANDLERS: ExtHandlers = {
  [SERVE_CONTROL_EXT_METHODS.sessionBackgroundNotification]: ofSession(
    async ({ notifications }, params) => ({
      accepted: await notifications.accept(readNotification(params)),
    }),
  ),
  [TODO_STOP_GUARD_QUEUE_RELEASE_METHOD]: ofSession(async ({ continuation }, { promptId }) => ({
    released: continuation.releaseQueuedPromptWait(readRequiredString(promptId, 'promptId')),
  })),
};

function readNotification(params: ExtParams): BackgroundNotification {
  const { structured } = params;
  const toolUseId = readOptionalString(params['toolUseId'], 'toolUseId');
  const label = readOptionalString(params['label'], 'label');
  return {
    taskId: readRequiredString(params['taskId'], 'taskId'),
    kind: readChoice(params['kind'], 'kind', BACKGROUND_TASK_KINDS),
    status: readRequiredString(params['status'], 'status'),
    modelText: readRequiredString(params['modelText'], 'modelText'),
    displayText: readRequiredString(params['displayText'], 'displayText'),
    ...(toolUseId !== undefined && { toolUseId }),
    ...(label !== undefined && { label }),
    ...(structured !== undefined && { structured: readRecord(structured, 'structured') }),
  };
}
