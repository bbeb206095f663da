/*
 * Starts, shows and ends an arena, where several models work at one task. Each command is wrapped
 * by `onScreen`, which hands it the services and a way to add rows, and it answers with a dialog
 * or a message. `startArena` either lets the dialog ask first or calls `runArena`, which returns
 * as soon as the manager has started. The results come later from `tellResults`, which nobody
 * awaits, so by then the arena may have been ended.
 */
import type { ArenaManager } from '@tarn-code/core/agents/arena/arenaManager';
import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { Config } from '@tarn-code/core/config/config';
import { admitText } from '@tarn-code/core/engine/conversation/admitText';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { isAuthType } from '@tarn-code/core/models/authType';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import type { HistoryItemContent } from '../../ui/history/historyItem.ts';
import { failWith, inform } from '../model/answers.ts';
import type { ArenaView } from '../model/dialogRequests.ts';
import type { CommandAction, SlashCommandResult } from '../model/slashCommand.ts';

export interface ArenaArguments {
  models: Array<{ modelId: string; authType?: string }>;
  task: string;
}

type ShowItem = (item: HistoryItemContent) => void;

/** `--models a,openai:b "the task"`: the quotes may be missing. */
export function parseArenaArgs(text: string): ArenaArguments {
  // The list of models ends at the first space: `--models a, b fix it` gives the model `a` and the
  // task `b fix it`.
  const option = /--models\s+(\S+)/.exec(text);
  const models = (option?.[1] ?? '')
    .split(',')
    .filter(Boolean)
    .map(piece => {
      const colon = piece.indexOf(':');
      // Without a colon `indexOf` gives -1, and `slice(0, -1)` would cut off the last letter; the
      // `max` makes it an empty text instead.
      const authType = piece.slice(0, Math.max(0, colon));
      // Names of models have colons too: llama3:8b
      return isAuthType(authType)
        ? { authType, modelId: piece.slice(colon + 1) }
        : { modelId: piece };
    });
  // The option may stand before, after or within the task, so what lies on both sides of it is
  // joined.
  const rest = option
    ? text.slice(0, option.index) + text.slice(option.index + option[0].length)
    : text;
  // Each end loses at most one quote, whether or not the other end has one.
  const task = rest.trim().replace(/^["']/, '').replace(/["']$/, '').trim();
  return { models, task };
}

/** Without more words the place where one can go on from here. */
export const arena: CommandAction = onScreen(async (_args, { config }) =>
  openView(config?.getArenaManager()?.isOpen() ? 'status' : 'start'),
);

export const startArena: CommandAction = onScreen(async (args, { config }, show) => {
  const options = parseArenaArgs(args);
  // Models alone or a task alone are enough to go on; the empty dialog opens when both are
  // missing.
  if (!config || (options.models.length === 0 && !options.task)) return openView('start');
  try {
    // The user is asked in the dialog first, with the parsed options filled in.
    // `assertArenaCanStart` runs before that, so what it throws is answered as an error and no
    // dialog opens.
    if (worksMoreFreely(config)) {
      const { assertArenaCanStart } = await import('@tarn-code/core/agents/arena/arenaManager');
      await assertArenaCanStart(config, options);
      return { type: 'dialog', dialog: 'arena', parameters: { view: 'start', asked: options } };
    }
    await runArena(config, options, show);
  } catch (error) {
    return failWith(getErrorMessage(error));
  }
  return inform(describeStart(options));
});

/** Whether the models do unasked what the session asks for. */
export function worksMoreFreely(config: Config): boolean {
  const mode = config.getApprovalMode();
  return mode !== ApprovalMode.AUTO && mode !== ApprovalMode.YOLO;
}

export function describeStart({ models }: ArenaArguments): string {
  return t('{{count}} models are at work. /arena status shows them, Escape stops them.', {
    count: String(models.length),
  });
}

export const showArenaStatus: CommandAction = onScreen(async (_args, { config }) =>
  config?.getArenaManager()?.isOpen() ? openView('status') : failWith(NO_ARENA),
);

export const selectArenaResult: CommandAction = onScreen(async (_args, { config }) => {
  const manager = config?.getArenaManager();
  if (!manager?.isOpen()) return failWith(NO_ARENA);
  // An open arena may still be at work, and a result can be chosen only once it is not.
  if (manager.isRunning()) {
    return failWith(t('The models are still at work. Wait for them, or stop them with Escape.'));
  }
  return openView('select');
});

/** Ends it without taking anything over. */
export const stopArena: CommandAction = onScreen(async (_args, { config }) => {
  if (!config?.getArenaManager()?.isOpen()) return failWith(NO_ARENA);
  try {
    await config.cleanupArenaRuntime(false);
  } catch (error) {
    return failWith(getErrorMessage(error));
  }
  return inform(t('The arena has ended. Nothing was taken over.'));
});

/** Starts an arena, and tells later how it went. Fails when it can't be started. */
export async function runArena(
  config: Config,
  options: ArenaArguments,
  addItem: ShowItem,
): Promise<void> {
  // Whatever is told goes both to the screen and into the recording of the session.
  const show: ShowItem = item => {
    addItem(item);
    recordArenaItem(config, item);
  };
  // An empty task skips `admitText` and stays empty; otherwise the manager gets the admitted text,
  // not the typed one.
  const task = options.task && (await admitText(options.task, config));
  // The service is started on first use. The manager is then read again, as the first reading
  // found none.
  if (!config.getArenaManager()) await config.startService('arenaManager');
  const manager = config.getArenaManager();
  if (!manager) throw new Error('This session can have no arena.');
  const onUpdate = ({ type, message }: { type: 'warning' | 'info'; message: string }) =>
    show({ type, text: message });
  // Listening begins before the start, so that updates sent during it are shown, and ends even
  // when the start throws.
  manager.emitter.on('session_update', onUpdate);
  try {
    await manager.start({ ...options, task });
  } finally {
    manager.emitter.off('session_update', onUpdate);
  }
  // Not awaited, so the command can answer while the models work. The `catch` is needed because no
  // caller is left to receive a rejection.
  void tellResults(manager, show).catch(error =>
    logger.warn('The results of the arena could not be told:', error),
  );
}

async function tellResults(manager: ArenaManager, show: ShowItem): Promise<void> {
  await manager.waitForAllAgentsSettled();
  const results = await manager.getResults();
  // Asked after both waits, since the user may have ended the arena in the meantime; its results
  // are then not announced.
  if (!manager.isOpen()) return;
  const lines = results.map(({ model, approach }) => `- ${model.modelId}: ${approach}`);
  // Who closes the window before a choice finds them there.
  const place = t('The results lie in {{folder}}', { folder: manager.getArenaSessionDir() ?? '' });
  const text = [t('The arena has finished. /arena select takes a result over.'), ...lines, place];
  show({ type: 'info', text: text.join('\n') });
}

/** So that it is there again when the session is resumed. */
export function recordArenaItem(config: Config, item: HistoryItemContent): void {
  try {
    // A failed recording is only logged, so it neither stops the arena nor keeps the row from the
    // screen.
    config.getChatRecordingService()?.recordSlashCommand({
      phase: 'result',
      rawCommand: '/arena',
      outputHistoryItems: [{ ...item }],
    });
  } catch (error) {
    logger.warn('Failed to record arena history item', error);
  }
}

type ArenaAction = (
  args: string,
  services: { config?: Config },
  show: ShowItem,
) => Promise<SlashCommandResult | undefined>;

/**
 * The time is taken when a row is added, not when the command began: the row with the results can
 * come long after.
 */
function onScreen(action: ArenaAction): CommandAction {
  return async ({ services, ui }, args) =>
    action(args, services, item => ui.addItem(item, Date.now()));
}

function openView(view: ArenaView): SlashCommandResult {
  return { type: 'dialog', dialog: 'arena', parameters: { view } };
}

const NO_ARENA = 'No arena session found. Start one with /arena start.';

const logger = createDebugLogger('ARENA');
