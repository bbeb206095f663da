/** What happens between the start of the program and a session that answers. Free of React. */
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { resolveCliGenerationConfig } from '@tarn-code/core/models/generationConfig';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { FatalError } from '@tarn-code/core/utils/errors/fatalErrors';
import { requireAuthType } from '../config/credentialCheck.ts';
import type { CliArgs } from '../config/options/parseArguments.ts';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { t } from '../i18n/translate.ts';
import { finalizeStartupProfile, profileCheckpoint } from '../runtime/startupProfiler.ts';
import { applyCollapsePolicyAndSummary, keepNewestItems } from './history/collapseOnResume.ts';
import type { HistoryItem, HistoryItemContent } from './history/historyItem.ts';
import { startEarlyInputCapture } from './input/earlyInputCapture.ts';
import { detectAndEnableKittyProtocol } from './terminal/kittyProtocol.ts';
import { detectTerminalThemeAsync } from './terminal/terminalBackground.ts';

/** Asks the terminal what it is, while everything else is still being loaded. */
export async function askTerminal(): Promise<void> {
  startEarlyInputCapture();
  await Promise.all([detectTerminalThemeAsync(), detectAndEnableKittyProtocol()]);
}

export type StartupState =
  | { phase: 'starting' }
  | { phase: 'ready' }
  /** Nothing can be sent in this session. */
  | { phase: 'failed'; message: string };

export interface StartupHost {
  addItem: (item: HistoryItemContent) => void;
  showResumedHistory: (items: readonly HistoryItem[]) => void;
  /** From now on what waits goes out. */
  setState: (state: StartupState) => void;
  /** The session can't reach a model as it is. */
  reportCredentials: (problem: string) => void;
  submit: (prompt: string) => void;
}

export interface StartingSession {
  config: Config;
  settings: LoadedSettings;
  args: CliArgs;
}

/** Runs behind the usable prompt, once. Never fails. */
export async function startSession(
  { config, settings, args }: StartingSession,
  host: StartupHost,
): Promise<void> {
  const sessionId = config.getSessionId();
  config.onChatRecordingFailure(({ error }) =>
    host.addItem({
      type: 'warning',
      text: t('The rest of this conversation is not saved: {{message}}', {
        message: getErrorMessage(error),
      }),
    }),
  );
  const credentialsProblem = await findCredentialsProblem(config);
  profileCheckpoint('config_initialize_start');
  try {
    await config.initialize();
  } catch (error) {
    logger.error('The session could not be started:', error);
    const { describeSessionRefusal } = await import('../entry/sessionRefusal.ts');
    const refusal = describeSessionRefusal(error, sessionId);
    // Its message says everything already that the cause would add.
    const message = refusal instanceof FatalError ? refusal.message : getErrorMessage(refusal);
    host.addItem({ type: 'error', text: message });
    host.setState({ phase: 'failed', message });
    return;
  }
  profileCheckpoint('config_initialize_end');
  finalizeStartupProfile(sessionId);

  if (credentialsProblem !== undefined) host.reportCredentials(credentialsProblem);
  await showResumedSession(config, settings, host);
  for (const text of config.warnings.splice(0)) host.addItem({ type: 'warning', text });
  if (config.getLlmClient()?.hasUnansweredInput()) {
    host.addItem({ type: 'info', text: t('Press Ctrl+Y to retry') });
  }
  host.setState({ phase: 'ready' });
  if (args.promptInteractive?.trim()) host.submit(args.promptInteractive);
}

/** What is missing before a model can be asked; nothing when the session is signed in. */
async function findCredentialsProblem(config: Config): Promise<string | undefined> {
  try {
    await config.refreshAuth(requireAuthType(config), true);
    return undefined;
  } catch (error) {
    return getErrorMessage(error);
  }
}

/** The model, its key or another provider may have been set up since the last look. */
export function findRemainingProblem({
  config,
  args,
}: Pick<StartingSession, 'config' | 'args'>): Promise<string | undefined> {
  const models = config.getModelsConfig();
  models.startWith(resolveCliGenerationConfig({ argv: args, settings: models.getModelSettings() }));
  return findCredentialsProblem(config);
}

async function showResumedSession(
  config: Config,
  { merged }: LoadedSettings,
  host: StartupHost,
): Promise<void> {
  const resumed = config.getResumedSessionData();
  if (resumed) {
    const { buildResumedHistoryItems } = await import('./history/resumedHistory.ts');
    const { collapseOnResume = false, collapsePreviewCount } = merged.ui?.history ?? {};
    config.hydrateSessionRestoreFileHistory();
    const items = keepNewestItems(
      applyCollapsePolicyAndSummary(
        buildResumedHistoryItems(resumed, config),
        collapseOnResume,
        collapsePreviewCount,
      ),
    );
    await prepareCodeColors(items);
    host.showResumedHistory(items);
  }
  config.finalizeSessionRestore();
}

/** Everything is printed at once, and colours that come later would miss what has left the screen. */
async function prepareCodeColors(items: readonly HistoryItem[]): Promise<void> {
  const hasCode = items.some(item => item.type === 'vururi' && /^\s*(?:```|~~~)/m.test(item.text));
  if (!hasCode) return;
  const { loadHighlighter } = await import('./markdown/codeHighlighting.ts');
  // Without it the code is only plain.
  await loadHighlighter().catch(() => {});
}

const logger = createDebugLogger('STARTUP');
