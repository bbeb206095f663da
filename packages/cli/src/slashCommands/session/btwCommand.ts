/*
 * Puts one question to a forked agent that runs on parameters built from the session's config,
 * then shows question and answer as a history item or, outside interactive mode, returns the
 * answer as a message. The handler owns the pending item and the error handling, while `askBtw`
 * makes the request and reports every obstacle by throwing.
 */
import { runForkedAgent } from '@tarn-code/core/agents/fork/runForkedAgent';
import type { Config } from '@tarn-code/core/config/config';
import { admitText } from '@tarn-code/core/engine/conversation/admitText';
import { buildBtwCacheSafeParams } from '@tarn-code/core/engine/speculation/sideQuestion';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { ensureSignedIn } from '../shared/ensureSignedIn.ts';

/** Answers a question about the conversation, which never learns of it. */
export const btw: CommandAction = async (context, args) => {
  const question = args.trim();
  if (!question) return failWith(t('Write your question behind the command: /btw <question>'));
  // A caller without an abort signal gets one that never fires, so the checks of `signal.aborted`
  // below need no missing case.
  const { ui, executionMode, abortSignal: signal = new AbortController().signal } = context;
  ui.setPendingItem({ type: 'btw', question });
  try {
    const answer = await askBtw(context.services.config, question, signal);
    // A cancelled run may still come back with an answer, which is dropped here.
    if (signal.aborted) return undefined;
    if (executionMode !== 'interactive') return inform(answer);
    // Cleared before the finished item is added, so the question doesn't stand there twice; the
    // `finally` does it for the other ways out.
    ui.setPendingItem(null);
    ui.addItem({ type: 'btw', question, answer }, Date.now());
    return undefined;
  } catch (error) {
    return signal.aborted ? undefined : failWith(getErrorMessage(error));
  } finally {
    ui.setPendingItem(null);
  }
};

export async function askBtw(
  config: Config | undefined,
  question: string,
  signal: AbortSignal,
): Promise<string> {
  if (!config) throw new Error('Config not loaded');
  const cacheSafeParams = buildBtwCacheSafeParams(config);
  if (!cacheSafeParams) throw new Error(t('No conversation context available for /btw'));
  // Only what `admitText` returns goes into the prompt. The history item shows the question as
  // typed.
  const admitted = await admitText(question, config, signal);
  await ensureSignedIn(config);
  const { text } = await runForkedAgent({
    name: 'btw',
    config,
    cacheSafeParams,
    userMessage: buildBtwPrompt(admitted),
    abortSignal: signal,
  });
  return text || t('No response received.');
}

function buildBtwPrompt(question: string): string {
  return `This is a question on the side. The conversation so far is only background for it: do not go on with its work, call no tools and change nothing. The user reads your reply at once, while the work itself goes on without you, and nothing of this exchange is kept.
Give one short and direct answer, in the language of the question, from what you know already. Promise nothing, ask nothing back, and say so if you can't know the answer.

The question: ${question}`;
}
