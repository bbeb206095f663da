/** What every run without a screen does before its first prompt. */
import type { Config } from '@tarn-code/core/config/config';
import type { InitializeOptions } from '@tarn-code/core/config/lifecycle';
import { LazyContentGenerator } from '@tarn-code/core/engine/contentGenerator/lazyContentGenerator';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { FatalConfigError, FatalError } from '@tarn-code/core/utils/errors/fatalErrors';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { requireAuthType } from '../config/credentialCheck.ts';
import { describeSessionRefusal } from '../entry/sessionRefusal.ts';
import { profileCheckpoint } from '../runtime/startupProfiler.ts';
import { printHookMessages } from './hookMessages.ts';

/** Tells the user of anything that went wrong without being an end. */
export async function startSession(config: Config, options?: InitializeOptions): Promise<void> {
  const sessionId = config.getSessionId();
  config.onChatRecordingFailure(({ error }) =>
    writeStderrLine(
      `Warning: the rest of this conversation is not saved: ${getErrorMessage(error)}\nThis goes on from the last saved answer: tarn --resume ${sessionId}`,
    ),
  );
  profileCheckpoint('config_initialize_start');
  try {
    await config.initialize(options);
    profileCheckpoint('config_initialize_end');
  } catch (error) {
    throw describeSessionRefusal(error, sessionId);
  }
  // No history is shown, so what an earlier run has left goes on at once.
  config.hydrateSessionRestoreFileHistory();
  config.finalizeSessionRestore();
  if (config.getOutputFormat() !== 'stream-json') printHookMessages(config);
  printWarnings(config);
  await waitForToolServers(config);
}

/** The first prompt may need their tools, and there may be no second one. */
async function waitForToolServers(
  config: Pick<Config, 'waitForMcpReady' | 'getFailedMcpServerNames'>,
): Promise<void> {
  await config.waitForMcpReady();
  const failed = config.getFailedMcpServerNames();
  if (failed.length === 0) return;
  writeStderrLine(
    `Warning: MCP server(s) failed to start: ${failed.join(', ')}. Continuing with built-in tools and any servers that did connect.`,
  );
}

/** Each once, when it has come up. */
export function printWarnings({ warnings }: Pick<Config, 'warnings'>): void {
  for (const warning of new Set(warnings.splice(0))) writeStderrLine(warning);
}

export async function signIn(config: Config): Promise<void> {
  try {
    await config.refreshAuth(requireAuthType(config), true);
    preloadGenerator(config);
  } catch (error) {
    // They may say why.
    printWarnings(config);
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
