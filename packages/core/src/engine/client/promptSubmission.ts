/** What happens to a typed prompt before it is sent: hooks judge it, and others hear of it. */
import { wrapUserPromptSubmitContext } from '../../hooks/promptContext.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { UserPromptEvent } from '../../telemetry/events/conversationEvents.ts';
import { logUserPrompt } from '../../telemetry/loggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import type { PromptRecord } from '../chat/chatTypes.ts';
import type { Part } from '../content/contentTypes.ts';
import { partToString } from '../content/parts.ts';
import type { LlmClient } from './llmClient.ts';
import { fireUserPromptSubmitHook } from './turnHooks.ts';
import type { TurnOptions } from './turnOptions.ts';

/** Gives the reason when a hook does not let the prompt be sent. */
export async function submitPrompt(
  client: LlmClient,
  message: readonly Part[],
  options: TurnOptions,
  signal: AbortSignal,
): Promise<string | undefined> {
  const { promptId, displayText } = options;
  const text = partToString([...message]);
  const verdict = await fireUserPromptSubmitHook(client.config, text, displayText, signal);
  signal.throwIfAborted();
  if (verdict.blockedBecause !== undefined) return verdict.blockedBecause;
  const { context } = verdict;
  client.lastHookContext = context ? { promptId, context } : undefined;
  notePrompt(client, text, options);
  return undefined;
}

/** Only for a prompt that no hook has refused: of a refused one nothing is kept. */
function notePrompt(
  client: LlmClient,
  text: string,
  { promptId, onAccepted, model }: TurnOptions,
): void {
  const { config } = client;
  onAccepted?.();
  const event = new UserPromptEvent(
    text.length,
    promptId,
    config.getAuthType(),
    text,
    model ?? config.getModel(),
  );
  reportSafely(() => logUserPrompt(config, event));
  client.memories.start(text, client.completedTools.recentNames);
  const history = config.getFileHistoryService();
  if (!history?.isEnabled()) return;
  client.work.snapshot = history.makeSnapshot(promptId).catch(error => {
    logger.warn('The files could not be saved before the work on a prompt:', error);
  });
}

/** What hooks have added to the prompt. One that is sent again keeps what they said the first time. */
export function getHookContext(
  { lastHookContext: last }: LlmClient,
  message: readonly Part[],
  { kind, promptId }: TurnOptions,
): string | undefined {
  if (last?.promptId !== promptId || (kind !== 'prompt' && kind !== 'retry')) return undefined;
  if (message.some(part => part.functionResponse)) return undefined;
  const wrapped = wrapUserPromptSubmitContext(last.context);
  return message.some(part => part.text === wrapped) ? undefined : wrapped;
}

/** For the transcript. */
export function describePrompt(
  { lastHookContext }: LlmClient,
  { kind, displayText, attachmentReferences, daemonPromptId, promptId }: TurnOptions,
): PromptRecord | undefined {
  if (kind !== 'prompt') return undefined;
  const hookContext = lastHookContext?.context;
  return { displayText, hookContext, attachmentReferences, daemonPromptId, promptId };
}

const logger = createDebugLogger('TURN');
