/** What every run without a screen does before its first prompt. */
import { statSync } from 'node:fs';
import type { Config } from '@tarn-code/core/config/config';
import type { InitializeOptions } from '@tarn-code/core/config/lifecycle';
import { LazyContentGenerator } from '@tarn-code/core/engine/contentGenerator/lazyContentGenerator';
import type { Conversation } from '@tarn-code/core/engine/conversation/conversation';
import { showWarnings, startSession } from '@tarn-code/core/engine/conversation/startSession';
import { isExitCleanupRunning } from '@tarn-code/core/runtime/exitCleanup';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { FatalConfigError, FatalError } from '@tarn-code/core/utils/errors/fatalErrors';
import { getOwnCommand } from '@tarn-code/core/utils/process/ownCommand';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { requireAuthType } from '../config/credentialCheck.ts';
import {
  describeFailedServers,
  describeWaitingServers,
} from '../config/mcpServers/waitingServers.ts';
import { describeSessionRefusal } from '../diagnostics/sessionRefusal.ts';
import { printHookMessages } from '../hooks/hookMessages.ts';
import { profileCheckpoint } from '../runtime/startupProfiler.ts';

/** Tells the user of anything that went wrong without being an end. */
export async function startHeadlessSession(
  config: Config,
  conversation: Conversation,
  options?: InitializeOptions,
): Promise<void> {
  const sessionId = config.getSessionId();
  profileCheckpoint('config_initialize_start');
  try {
    await startSession(
      config,
      conversation,
      {
        showRecordingFailure: error => writeStderrLine(describeRecordingFailure(config, error)),
        showWarning: writeStderrLine,
      },
      { ...options, onStep: profileCheckpoint },
    );
    profileCheckpoint('config_initialize_end');
  } catch (error) {
    throw describeSessionRefusal(error, sessionId);
  }
  if (config.getOutputFormat() !== 'stream-json') printHookMessages(config);
  await waitForToolServers(config);
}

function describeRecordingFailure(config: Config, error: unknown): string {
  const reason = getErrorMessage(error);
  const saved = statSync(config.getTranscriptPath(), { throwIfNoEntry: false });
  if (!saved?.size) return `Warning: this conversation is not saved. ${reason}`;
  const resume = `${getOwnCommand()} --resume ${config.getSessionId()}`;
  return `Warning: the rest of this conversation is not saved: ${reason}\nThis goes on from the last saved answer: ${resume}`;
}

/** The first prompt may need their tools, and there may be no second one. */
async function waitForToolServers(
  config: Pick<Config, 'waitForMcpReady' | 'getFailedMcpServerNames'> &
    Parameters<typeof describeWaitingServers>[0],
): Promise<void> {
  const waiting = describeWaitingServers(config);
  if (waiting) writeStderrLine(waiting);
  await config.waitForMcpReady();
  const failure = describeFailedServers(config);
  // A run that is ended ends its servers, too.
  if (failure && !isExitCleanupRunning()) writeStderrLine(failure);
}

export async function signIn(config: Config): Promise<void> {
  try {
    await config.refreshAuth(requireAuthType(config), true);
    preloadGenerator(config);
  } catch (error) {
    // They may say why.
    showWarnings(config, writeStderrLine);
    if (error instanceof FatalError) throw error;
    throw new FatalConfigError(getErrorMessage(error), { cause: error });
  }
}

/** The provider's library is loaded while the session waits for git and the disk. */
function preloadGenerator(config: Config): void {
  const generator = config.getContentGenerator();
  // The first request meets the same failure and reports it.
  if (generator instanceof LazyContentGenerator) generator.preload().catch(() => {});
}
