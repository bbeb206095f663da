/*
 * Has the chat client replace its history with a summary, and turns the outcome into a history
 * item or a plain message. Before that it waits for the client's start and makes sure there is
 * something to summarise; the pending item stands only while the work runs.
 */
import { CompressionStatus } from '@tarn-code/core/engine/compression/compressionStatus';
import { getStartupContextLength } from '@tarn-code/core/engine/content/startupEntries';
import { admitText } from '@tarn-code/core/engine/conversation/admitText';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import type { CompressionRecord } from '../../ui/history/historyItem.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { ensureSignedIn } from '../shared/ensureSignedIn.ts';
import { projectCompression } from '../shared/resultTexts.ts';

/** Puts a summary in the place of the conversation; the arguments say what it must keep. */
export const compress: CommandAction = async (context, args) => {
  const { services, ui, executionMode, abortSignal } = context;
  const client = services.config?.getLlmClient();
  if (!services.config || !client?.isInitialized()) {
    return failWith(t('The session is still starting.'));
  }
  await client.waitForStart();
  const history = client.getHistoryShallow();
  // The startup entries at the head don't count as conversation: with two of them and a history of
  // two, the answer is NOOP and no request is made.
  if (history.length <= getStartupContextLength(history)) {
    const compressionStatus = CompressionStatus.NOOP;
    return inform(projectCompression({ isPending: false, compressionStatus }));
  }
  ui.setPendingItem({ type: 'compression', compression: { isPending: true } });
  try {
    const wish = args.trim();
    // Blank arguments give `undefined`, not an empty instruction.
    const instructions = wish ? await admitText(wish, services.config, abortSignal) : undefined;
    await ensureSignedIn(services.config);
    const outcome = await client.getChat().tryCompress('manual', instructions, abortSignal);
    // `triggerReason` and `warning` are taken out here so that the rest can be spread into the
    // record below.
    const { triggerReason: _, warning, ...info } = outcome;
    const isDone = info.compressionStatus === CompressionStatus.COMPRESSED;
    if (isDone) await client.noteCompression(abortSignal);
    const compression: CompressionRecord = { isPending: false, ...info };
    const text = projectCompression(compression);
    // An outcome without a text of its own counts as a failure, and its warning, if there is one,
    // says why.
    if (!text) return failWith(warning ?? t('The conversation could not be summarised.'));
    if (executionMode !== 'interactive') return inform([text, warning].filter(Boolean).join('\n'));
    // The transcript has a record of its own for a summary that was made.
    const display = { suppressOnRestore: isDone };
    ui.addItem({ type: 'compression', compression, display }, Date.now());
    if (warning) ui.addItem({ type: 'warning', text: warning }, Date.now());
    return undefined;
  } catch (error) {
    // An error after a cancel is the user's own doing and stays silent.
    return abortSignal?.aborted ? undefined : failWith(getErrorMessage(error));
  } finally {
    ui.setPendingItem(null);
  }
};
