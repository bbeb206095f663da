/*
 * Has a model summarise the conversation and writes the result to a file in or for the project,
 * with a pending item that tells the stage. The order keeps costs down: client and history are
 * checked first, then the target, and only then come sign-in and generation.
 */
import { getStartupContextLength } from '@tarn-code/core/engine/content/startupEntries';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import { failWith } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { ensureSignedIn } from '../shared/ensureSignedIn.ts';
import {
  assertSummaryTarget,
  generateProjectSummary,
  resolveSummaryTarget,
  writeProjectSummary,
} from '../shared/projectSummary.ts';
import { showResult } from '../shared/showResult.ts';

/** Keeps the state of the work in a file. The next start offers to go on from there. */
export const summary: CommandAction = async (context, args) => {
  const { services, ui, abortSignal } = context;
  const { config } = services;
  const client = config?.getLlmClient();
  if (!config || !client?.isInitialized()) return failWith(t('The session is still starting.'));
  // The history is read only after this wait, so that the startup entries can be told from the
  // conversation.
  await client.waitForStart();
  const history = client.getHistoryShallow();
  if (history.length <= getStartupContextLength(history)) {
    return failWith(t('There is no conversation to summarise yet.'));
  }
  const showStage = (stage: 'generating' | 'saving') =>
    ui.setPendingItem({ type: 'summary', summary: { isPending: true, stage } });
  try {
    const target = await resolveSummaryTarget(config.getTargetDir(), args.trim());
    // Nobody should pay for a summary that can't be kept.
    await assertSummaryTarget(target);
    showStage('generating');
    await ensureSignedIn(config);
    // Works on the history read above, so messages added to a later list are not looked up again
    // here.
    const markdown = await generateProjectSummary(config, history, abortSignal);
    showStage('saving');
    const { filePathForDisplay: filePath } = await writeProjectSummary(markdown, target);
    return showResult(context, { type: 'summary', summary: { isPending: false, filePath } });
  } catch (error) {
    // After a cancel the error is dropped; without a signal each error is reported.
    return abortSignal?.aborted ? undefined : failWith(getErrorMessage(error));
  } finally {
    // Runs on success, failure and cancel alike, so no stage is left standing on the screen.
    ui.setPendingItem(null);
  }
};
