import type { Config } from '../../config/config.ts';
import type { ToolCallRequestInfo, ToolCallResponseInfo } from '../../tools/base/toolTypes.ts';
import { CoreToolScheduler, type CoreToolSchedulerOptions } from './coreToolScheduler.ts';
import type { CompletedToolCall } from './toolCallRecords.ts';

export interface ExecuteToolCallOptions
  extends Pick<
    CoreToolSchedulerOptions,
    'outputUpdateHandler' | 'onToolCallsUpdate' | 'onToolResultFullTurnModel'
  > {
  /** `false` keeps the result out of the session's transcript. */
  recordToolResult?: boolean;
  /** Awaited before the result is handed back; its failure is the caller's result. */
  onAllToolCallsComplete?: (calls: CompletedToolCall[]) => void | Promise<void>;
}

/** Runs one call on a scheduler of its own, without a conversation around it. */
export async function executeToolCall(
  config: Config,
  request: ToolCallRequestInfo,
  signal: AbortSignal,
  options: ExecuteToolCallOptions = {},
): Promise<ToolCallResponseInfo> {
  const [call] = await executeToolCalls(config, [request], signal, options);
  if (!call) throw new Error(`The call of ${request.name} ended without a result.`);
  return call.response;
}

/** The same for all calls of one answer: they form one batch, so that reads run side by side. */
export function executeToolCalls(
  config: Config,
  requests: ToolCallRequestInfo[],
  signal: AbortSignal,
  options: ExecuteToolCallOptions = {},
): Promise<CompletedToolCall[]> {
  if (requests.length === 0) return Promise.resolve([]);
  return new Promise((resolve, reject) => {
    const scheduler = new CoreToolScheduler({
      config,
      getRecorder: () =>
        options.recordToolResult === false ? undefined : config.getChatRecordingService(),
      outputUpdateHandler: options.outputUpdateHandler,
      onToolCallsUpdate: options.onToolCallsUpdate,
      onToolResultFullTurnModel: options.onToolResultFullTurnModel,
      getPreferredEditor: () => undefined,
      onEditorClose: () => {},
      onAllToolCallsComplete: async calls => {
        try {
          await options.onAllToolCallsComplete?.(calls);
          resolve(calls);
        } catch (error) {
          reject(error);
        }
      },
    });
    scheduler.schedule(requests, signal).catch(reject);
  });
}
