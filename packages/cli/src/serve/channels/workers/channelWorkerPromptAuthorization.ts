import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';

/** The token of each worker that runs, with its workspace. */
const tokens = new Map<string, string>();

export function registerChannelWorkerPromptAuthorization(
  token: string,
  workspaceCwd: string,
): void {
  tokens.set(token, workspaceCwd);
}

export function revokeChannelWorkerPromptAuthorization(token: string): void {
  tokens.delete(token);
}

export function isChannelWorkerPromptAuthorized(token: unknown, workspaceCwd: string): boolean {
  return typeof token === 'string' && tokens.get(token) === workspaceCwd;
}

/**
 * What a client may say beside its prompt. A text that is shown in the place of the prompt could hide what the
 * agent is told, so only the workers of this daemon may give one.
 */
export function admitPromptMeta(
  given: unknown,
  workspaceCwd: string,
): Record<string, unknown> | undefined {
  if (!isRecord(given)) return undefined;
  const own = Object.entries(given).filter(([name]) => !name.startsWith('tarn.'));
  const token = given[DAEMON_META_KEYS.channelPromptAuthorization];
  if (token === undefined) return Object.fromEntries(own);
  if (!isChannelWorkerPromptAuthorized(token, workspaceCwd)) {
    throw new ServeError('This prompt does not come from the channel worker of the workspace.', {
      status: 403,
      code: 'channel_prompt_unauthorized',
    });
  }
  const name = DAEMON_META_KEYS.promptDisplayText;
  const displayText = readText(given, name);
  return { ...Object.fromEntries(own), ...(displayText !== undefined && { [name]: displayText }) };
}
