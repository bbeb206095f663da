import {
  type BackgroundWorkItem,
  listBackgroundWork,
  listBlockingWork,
} from '@tarn-code/core/agents/background/backgroundWork';
import type { Config } from '@tarn-code/core/config/config';
import { Conversation } from '@tarn-code/core/engine/conversation/conversation';
import { showWarnings } from '@tarn-code/core/engine/conversation/startSession';
import {
  isExitCleanupRunning,
  registerCleanup,
  registerSignalHandler,
} from '@tarn-code/core/runtime/exitCleanup';
import { ONE_OFF_RUN } from '@tarn-code/core/sessions/records/recordKinds';
import { IDLE_TIMEOUT } from '@tarn-code/core/shell/background/monitorRegistry';
import {
  FatalBudgetExceededError,
  FatalCancellationError,
  FatalConfigError,
  FatalTurnLimitedError,
} from '@tarn-code/core/utils/errors/fatalErrors';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { CliArgs } from '../config/options/parseArguments.ts';
import { getHeadlessYoloSafetyWarning } from '../diagnostics/startupNotices.ts';
import type { SessionStart } from '../entry/frontEnds.ts';
import { tidyUpBesides } from '../housekeeping/tidyUpBesides.ts';
import {
  createOutputAdapter,
  keepStdoutForProtocol,
  reportChatRecordingFailureToAdapter,
} from '../programOutput/createOutputAdapter.ts';
import { oweResult, takeOverResult } from '../runtime/owedResult.ts';
import { finalizeStartupProfile, profileCheckpoint } from '../runtime/startupProfiler.ts';
import { isSlashCommand } from '../slashCommands/model/matchSlashCommand.ts';
import { makeVisibleLine } from '../text/visibleText.ts';
import { BackgroundNews } from './backgroundNews.ts';
import {
  CANCELLED_MESSAGE,
  describeError,
  handleBudgetExceededError,
  handleCancellationError,
  handleError,
  handleMaxTurnsExceededError,
} from './errorExits.ts';
import { readPipedInput } from './pipedInput.ts';
import { runNonInteractive } from './runNonInteractive.ts';
import { signIn, startHeadlessSession } from './sessionStart.ts';
import { emitStartFailure } from './startFailure.ts';

/** Answers the one prompt of the command line. Its input is read while the session is still made. */
export function prepareOneShotRun(args: CliArgs): (session: SessionStart) => Promise<number> {
  const prompt = readPrompt(args);
  // Whoever waits for it below gets the error; until then nobody does.
  prompt.catch(() => {});
  return session => runOneShot(session, prompt);
}

interface OneShotPrompt {
  /** What the user has typed, or else piped in. */
  text: string;
  /** What was piped in beside the typed text: it may come from anywhere. */
  pipedText?: string;
  /** Most commands answer by themselves, also where no model is set up. */
  isCommand: boolean;
}

async function readPrompt(args: CliArgs): Promise<OneShotPrompt> {
  const given = args.prompt ?? args.query?.join(' ') ?? '';
  const hasPrompt = given.trim() !== '';
  const input = await readPipedInput(process.stdin, hasPrompt ? { firstByteMs: 500 } : {});
  const piped = input.replace(/(?<!\n)\n+$/, '');
  const text = hasPrompt ? given : piped;
  const isBeside = hasPrompt && piped.trim() !== '';
  if (text.trim()) {
    return { text, isCommand: isSlashCommand(text), ...(isBeside && { pipedText: piped }) };
  }
  throw new FatalConfigError('There is no prompt. Give one with: tarn -p "your question"');
}

async function runOneShot(
  { config, settings }: SessionStart,
  prompt: Promise<OneShotPrompt>,
): Promise<number> {
  const abortController = new AbortController();
  const unregister = registerSignalHandler(signal => {
    // The second time somebody is in a hurry.
    if (signal !== 'SIGINT' || abortController.signal.aborted) return false;
    abortController.abort();
    return true;
  });
  const adapter = await createOutputAdapter(config);
  // A signal has come before, and its result is being written.
  if (isExitCleanupRunning()) return 1;
  oweResult(() => emitStartFailure(adapter, CANCELLED_MESSAGE));
  if (config.getOutputFormat() !== 'text') {
    keepStdoutForProtocol();
    config.onChatRecordingFailure(failure => reportChatRecordingFailureToAdapter(adapter, failure));
  }
  const conversation = new Conversation({ config, audience: 'none' });
  // A program that reads along no longer has ended, or has enough. The work must not go on unseen.
  const cancel = () => abortController.abort();
  if (config.getOutputFormat() === 'stream-json') process.stdout.once('close', cancel);
  try {
    const safetyWarning = getHeadlessYoloSafetyWarning(config);
    if (safetyWarning) writeStderrLine(safetyWarning);
    const { text, pipedText, isCommand } = await Promise.race([
      prepare(config, conversation, prompt),
      rejectOnAbort(abortController.signal),
    ]);
    tidyUpBesides(config, settings);
    const news = new BackgroundNews(() => news.tellProgram(adapter));
    news.follow(config);
    const beginModelWork = async () => {
      await signIn(config);
      markOneOffRun(config, text);
    };
    if (!isCommand) markOneOffRun(config, text);
    const promptId = conversation.nextPromptId();
    if (!takeOverResult()) return 1;
    const run = runNonInteractive(config, settings, text, promptId, {
      adapter,
      conversation,
      abortController,
      ...(pipedText !== undefined && { pipedText }),
      ...(isCommand ? { signIn: beginModelWork } : { isPlainText: true }),
    });
    // Whatever else ends the process, the run still writes its result.
    registerCleanup(() => {
      abortController.abort();
      return run.catch(() => {});
    });
    const code = await run;
    reportCutOffWork(config);
    // The answer is out. Only somebody who has asked for it waits until it was learned from.
    await Promise.race([
      config.getMemoryManager()?.tasks.drain(),
      waitForAbort(abortController.signal),
    ]);
    showWarnings(config, writeStderrLine);
    return code;
  } catch (error) {
    const isEnding = isExitCleanupRunning();
    const reason = isEnding ? CANCELLED_MESSAGE : describeError(error, config);
    if (takeOverResult()) await emitStartFailure(adapter, reason);
    // Whoever ends the process has said why.
    if (isEnding) return 1;
    return await endWith(error, config);
  } finally {
    unregister();
    process.stdout.off('close', cancel);
  }
}

/** A deployment that is cut off must not be taken for a finished one. */
function reportCutOffWork(config: Config): void {
  const report = (reason: string, work: readonly { label: string }[]) => {
    const labels = work.map(({ label }) => `- ${makeVisibleLine(label)}`);
    if (labels.length > 0) writeStderrLine([reason, ...labels].join('\n'));
  };
  report('Stopped before its end, as the run is over:', listBlockingWork(config));
  const isSilent = ({ kind, status, error }: BackgroundWorkItem) =>
    kind === 'monitor' && (status === 'cancelled' || error === IDLE_TIMEOUT);
  report('Watched no longer:', listBackgroundWork(config).filter(isSilent));
}

/**
 * Lists of sessions keep what scripts have asked apart. Who names an id wants to go on with it, and
 * so does the user whose goal has paused.
 */
function markOneOffRun(config: Config, typedText: string): void {
  if (config.sessionOrigin !== 'new' || /^\s*\/goal\b/.test(typedText)) return;
  void config.getChatRecordingService()?.recordSessionSource(ONE_OFF_RUN);
}

/** Waits for the prompt, and for a session that can answer it. */
async function prepare(
  config: Config,
  conversation: Conversation,
  prompt: Promise<OneShotPrompt>,
): Promise<OneShotPrompt> {
  const given = await prompt;
  if (!given.isCommand) await signIn(config);
  await startHeadlessSession(config, conversation);
  profileCheckpoint('session_ready');
  finalizeStartupProfile(config.getSessionId());
  return given;
}

function waitForAbort(signal: AbortSignal): Promise<void> {
  return rejectOnAbort(signal).catch(() => {});
}

/** Nobody who cancels should have to wait for somebody else's pipe or server. */
function rejectOnAbort(signal: AbortSignal): Promise<never> {
  return new Promise((_resolve, reject) => {
    const cancel = () => reject(new FatalCancellationError(CANCELLED_MESSAGE));
    if (signal.aborted) cancel();
    else signal.addEventListener('abort', cancel, { once: true });
  });
}

function endWith(error: unknown, config: Config): Promise<never> {
  if (error instanceof FatalCancellationError) return handleCancellationError(config);
  if (error instanceof FatalTurnLimitedError) return handleMaxTurnsExceededError(config);
  if (error instanceof FatalBudgetExceededError) return handleBudgetExceededError(config, error);
  return handleError(error, config);
}
