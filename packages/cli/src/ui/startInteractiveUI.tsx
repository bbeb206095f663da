import { statSync } from 'node:fs';
import path from 'node:path';
import type { Config } from '@tarn-code/core/config/config';
import { registerCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { isValidSessionId } from '@tarn-code/core/sessions/sessionId';
import { uiTelemetryService } from '@tarn-code/core/telemetry/usage/uiTelemetry';
import { getOwnCommand } from '@tarn-code/core/utils/process/ownCommand';
import { quoteForShell } from '@tarn-code/core/utils/process/processRunner';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeMultilineForDisplay } from '@tarn-code/core/utils/text/sanitizeText';
import { printHookMessages } from '../hooks/hookMessages.ts';
import { t } from '../i18n/translate.ts';
import { profileCheckpoint } from '../runtime/startupProfiler.ts';
import { type Farewell, keepFarewell } from '../runtime/waitingParent.ts';
import { openSideChannel, type SideChannel } from '../sideChannel/openSideChannel.ts';
import { AppContainer } from './AppContainer.tsx';
import { InterfaceSession } from './conversation/interfaceSession.ts';
import { chooseScreen } from './renderer/chooseScreen.tsx';
import { reportRenderError } from './renderer/lastRenderError.ts';
import { OverflowProvider } from './renderer/OverflowProvider.tsx';
import type { StartingSession } from './startupSequence.ts';
import { setWindowTitle } from './terminal/titleContent.ts';
import { applyChosenTheme } from './themes/chosenTheme.ts';

/** Runs the full-screen interface until the user leaves it, and gives the status of the process. */
export async function startInteractiveUI(session: StartingSession): Promise<number> {
  const { config, settings, args } = session;
  const themeProblem = applyChosenTheme(settings.merged);
  if (themeProblem) config.warnings.push(themeProblem);
  // The last to run: the transcript is complete by then, and the terminal as it was.
  const startFolder = config.getTargetDir();
  config.afterStart(keepFarewell(() => describeWayBack(config, startFolder)));
  let isScreenLeft = false;
  let slowEnd: NodeJS.Timeout | undefined;
  registerCleanup(async () => {
    clearTimeout(slowEnd);
    if (isScreenLeft) await describeSession(config);
    sayGoodbye(config, startFolder);
  });

  const sideChannel = openSideChannel(args, config, message => config.warnings.push(message));
  let redraw = () => {};
  const conversation = new InterfaceSession(session, {
    leave: () => screen.terminal.leave(),
    enter: () => screen.terminal.enter(),
  });
  const { screen, closed } = await chooseScreen(
    session,
    each => (
      <OverflowProvider>
        <AppContainer
          session={conversation}
          screen={each}
          sideChannel={sideChannel}
          onRedrawReady={ready => {
            redraw = ready;
          }}
        />
      </OverflowProvider>
    ),
    {
      config,
      setTitle: () => setWindowTitle(settings, path.basename(config.getTargetDir())),
      onReturn: () => redraw(),
    },
  );
  isScreenLeft = screen.leavesNothing === true;
  profileCheckpoint('first_frame');
  const takeDown = async () => {
    await closeInterface(sideChannel, screen.close);
    slowEnd ??= setTimeout(explainSlowEnd, SLOW_END_MS);
  };
  registerCleanup(takeDown);
  // Ending the session takes its time, and the newest routine comes first: so nobody has to watch.
  config.afterStart(() => registerCleanup(takeDown));

  const { hasFailed } = await closed;
  return hasFailed ? 1 : 0;
}

/** Notes of the last turn, a hook or a tool server may take some seconds, with nothing on the screen. */
function explainSlowEnd(): void {
  if (!process.stdout.isTTY) return;
  writeStdoutLine(`\n${t('The session is still ending. Press Ctrl+C twice to leave at once.')}`);
}

const SLOW_END_MS = 1_000;

/** Only the first of several calls has something to do. */
async function closeInterface(sideChannel: SideChannel, close: () => void): Promise<void> {
  try {
    sideChannel.closeInput();
    await sideChannel.closeOutput();
  } finally {
    close();
  }
}

/** For a terminal on which nothing of the conversation is left. */
async function describeSession(config: Config): Promise<void> {
  const metrics = uiTelemetryService.getSessionMetrics(config.getSessionId());
  if (!process.stdout.isTTY || !metrics) return;
  const duration = Date.now() - uiTelemetryService.getSessionStartTime();
  const { projectQuit } = await import('../slashCommands/shared/resultTexts.ts');
  writeStdoutLine(projectQuit(duration, metrics));
}

function sayGoodbye(config: Config, startFolder: string): void {
  reportRenderError();
  // Those for the end of the session ran when there was no interface any more.
  printHookMessages(config);
  const cancelled = config.getCronScheduler()?.scheduler.getExitSummary();
  if (cancelled) writeStdoutLine(`\n${sanitizeMultilineForDisplay(cancelled)}`);
  const wayBack = describeWayBack(config, startFolder);
  if (wayBack && hasContent(wayBack.transcript)) writeStdoutLine(wayBack.text);
}

function describeWayBack(config: Config, startFolder: string): Farewell | undefined {
  const sessionId = config.getSessionId();
  if (!process.stdout.isTTY || !config.getChatRecordingService()) return undefined;
  if (!isValidSessionId(sessionId)) return undefined;
  // The shell is still where the program was started, and a session is found in its own folder.
  const folder = config.getStorage().getProjectRoot();
  const change = folder === startFolder ? '' : `cd ${quoteForShell(folder)}\n`;
  // Who was protected should not go on without noticing.
  ownCommand ??= getOwnCommand();
  const command = `${ownCommand}${process.env['SANDBOX'] ? ' --sandbox' : ''}`;
  return {
    text: `\n${t('To continue this session, run')}\n${change}${command} --resume ${sessionId}`,
    transcript: config.getTranscriptPath(),
  };
}

/** The parent is told the way back now and then, and this looks through many folders. */
let ownCommand: string | undefined;

function hasContent(file: string): boolean {
  try {
    return statSync(file).size > 0;
  } catch {
    return false;
  }
}
