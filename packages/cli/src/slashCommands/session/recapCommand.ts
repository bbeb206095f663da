/*
 * Asks for a short recap of the session and shows it as a history item, or returns it as a message
 * outside interactive mode. Cancelling ends it without a word.
 */
import { generateSessionRecap } from '@tarn-code/core/engine/sideRequests/sessionRecap';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { ensureSignedIn } from '../shared/ensureSignedIn.ts';

/** Tells where the conversation stands. */
export const recap: CommandAction = async ({ services, ui, executionMode, abortSignal }) => {
  const { config } = services;
  if (!config) return failWith(t('Config not loaded.'));
  const isInteractive = executionMode === 'interactive';
  // Only the interactive screen can have other work under way, shown by the idle flag or a pending
  // item. Other modes go straight on.
  if (isInteractive && (!ui.isIdleRef.current || ui.pendingItem)) {
    return failWith(t('Cannot run /recap while another operation is in progress.'));
  }
  const signal = abortSignal ?? new AbortController().signal;
  try {
    await ensureSignedIn(config);
    const text = await generateSessionRecap(config, signal);
    if (signal.aborted) return undefined;
    // No text is not an error; it is told as plain information.
    if (!text) return inform(t('Not enough conversation context for a recap yet.'));
    if (!isInteractive) return inform(text);
    ui.addItem({ type: 'away_recap', text }, Date.now());
    return undefined;
  } catch (error) {
    return signal.aborted ? undefined : failWith(getErrorMessage(error));
  }
};
