/*
 * Checks what a title needs, then leaves the work to `generateSessionTitle`, which gets the
 * history and a callback through which it can ask the model. A failed check gives a result with
 * its reason, and no request goes out.
 */
import {
  type GeneratedTitle,
  generateSessionTitle,
} from '../../sessions/recording/titleGeneration.ts';
import { getStartupContextLength } from '../content/startupEntries.ts';
import { type ConversationQueryConfig, runSideQuery } from './sideQuery.ts';

/** Has the fast model find a title for the running session. */
export async function proposeSessionTitle(
  config: ConversationQueryConfig,
  signal: AbortSignal,
): Promise<GeneratedTitle> {
  const model = config.getFastModel();
  // Without this check, `runSideQuery` would fall back to the session's own model.
  if (!model) return { ok: false, reason: 'no_fast_model' };
  const client = config.getLlmClient();
  if (!client?.isInitialized()) return { ok: false, reason: 'no_client' };
  const history = client.getHistoryShallow();
  return generateSessionTitle({
    history,
    startupContextLength: getStartupContextLength(history),
    signal,
    // The dialog travels as the only message.
    async ask(systemInstruction, dialog) {
      const { text } = await runSideQuery(config, {
        purpose: 'session-title',
        model,
        systemInstruction,
        contents: [{ role: 'user', parts: [{ text: dialog }] }],
        skipOutputLanguagePreference: true,
        abortSignal: signal,
      });
      return text;
    },
  });
}
