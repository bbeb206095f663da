/*
 * Signs in, has the insights generated from past sessions, writes them as an HTML page below the
 * runtime folder and, on a screen, tries to open that page. While this runs, progress goes through
 * the pending item, which is cleared at the end. The returned path links the steps: undefined
 * means that there was nothing to report, a path means that the page is on disk.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Config } from '@tarn-code/core/config/config';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { getProjectsFolder } from '@tarn-code/core/telemetry/usage/usageHistory';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteFile } from '@tarn-code/core/utils/files/atomicWrite';
import {
  openBrowserSecurely,
  shouldAttemptBrowserLaunch,
} from '@tarn-code/core/utils/process/openBrowser';
import { t } from '../../i18n/translate.ts';
import { generateInsights } from '../../insights/insightData.ts';
import { renderInsightHTML } from '../../insights/insightPage.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction, CommandContext } from '../model/slashCommand.ts';
import { ensureSignedIn } from '../shared/ensureSignedIn.ts';
import { showResult } from '../shared/showResult.ts';

/** Makes a page of figures and findings about the user's past sessions, and opens it. */
export const insight: CommandAction = async context => {
  const { services, ui, executionMode, abortSignal } = context;
  const { config } = services;
  if (!config) return failWith(t('The session is still starting.'));
  try {
    const path = await writeReport(config, context);
    if (path === undefined) return inform(t('There are no sessions to report on yet.'));
    // Outside an interactive session the browser is not even tried, and the result then says that
    // the page was not opened.
    const isOpened = executionMode === 'interactive' && (await openPage(path));
    return showResult(context, { type: 'insight_ready', path, isOpened });
  } catch (error) {
    // What was found so far is kept for the next report.
    if (abortSignal?.aborted) return undefined;
    return showResult(context, { type: 'insight_error', text: getErrorMessage(error) });
  } finally {
    // Runs on success, failure and abort alike; otherwise the last progress would stay on the
    // screen.
    ui.setPendingItem(null);
  }
};

/** Nothing without a session. */
async function writeReport(
  config: Config,
  { ui, executionMode, abortSignal: signal = new AbortController().signal }: CommandContext,
): Promise<string | undefined> {
  await ensureSignedIn(config);
  const folder = join(Storage.getRuntimeBaseDir(), 'insights');
  const data = await generateInsights(config, getProjectsFolder(), join(folder, 'facets'), {
    signal,
    onProgress: (stage, percentage) =>
      ui.setPendingItem({ type: 'insight_progress', stage, percentage }),
    onRequests: (count, model) => {
      const text =
        count === 1
          ? t('Texts of your sessions go to the model {{model}} in one request.', { model })
          : t('Texts of your sessions go to the model {{model}} in {{count}} requests.', {
              model,
              count: String(count),
            });
      // On a screen the notice becomes a lasting entry, since the next progress report would take
      // the place of a pending one.
      if (executionMode !== 'interactive') ui.setPendingItem({ type: 'info', text });
      else ui.addItem({ type: 'info', text: `${text} ${t('Escape stops.')}` }, Date.now());
    },
  });
  if (data.sessions === 0) return undefined;
  // An existing folder is no error, but the mode only applies to folders that are created here.
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const path = join(folder, 'report.html');
  // The name is fixed, so a new report replaces the one before. Only the owner may read it.
  await atomicWriteFile(path, renderInsightHTML(data), { mode: 0o600, noFollow: true });
  return path;
}

async function openPage(path: string): Promise<boolean> {
  if (!shouldAttemptBrowserLaunch()) return false;
  try {
    const options = { allowFile: true, allowedFilePaths: [path] };
    // The conversion escapes what a URL can't hold, so a space in the path becomes `%20`.
    await openBrowserSecurely(pathToFileURL(path).href, options);
    return true;
  } catch {
    // The path is shown in either case.
    return false;
  }
}
