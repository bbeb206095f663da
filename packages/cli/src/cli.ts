import { chmodSync, statSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { dropProjectSearchPath } from '@tarn-code/core/runtime/searchPath';
import {
  writeStderrLineSafe,
  writeStdoutLine,
} from '@tarn-code/core/utils/process/standardStreams';
import { hasFlag, resolveBootstrapRoute } from './entry/bootstrapRoute.ts';
import { describeThrown, handleCriticalError } from './entry/criticalError.ts';
import { handleUncaughtException } from './entry/earlyCrashHandler.ts';
import { normalizeServeFastPathArgv } from './runtime/launcherArguments.ts';
import { getCliVersion } from './utils/version.ts';

/** The program. Importing this file alone starts nothing. */
export async function runCliEntryPoint(
  run: () => Promise<void> = runCliEntry,
  handleError: (error: unknown) => Promise<void> = handleCriticalError,
): Promise<void> {
  stampCliEntryEnv();
  dropProjectSearchPath();
  process.on('uncaughtException', handleUncaughtException);
  try {
    await run();
  } catch (error) {
    try {
      await handleError(error);
    } catch (handlerError) {
      writeStderrLineSafe('An unexpected critical error occurred:');
      writeStderrLineSafe(`Original error:\n${describeThrown(error)}`);
      writeStderrLineSafe(`Error handler failed:\n${describeThrown(handlerError)}`);
      process.exit(1);
    }
  }
}

/** Each route loads what it needs and nothing else. */
export async function runCliEntry(): Promise<void> {
  const argv = normalizeServeFastPathArgv(process.argv.slice(2));
  switch (resolveBootstrapRoute(argv)) {
    case 'version':
      return writeStdoutLine(getCliVersion());
    case 'help': {
      const { getTopLevelHelp } = await import('./config/options/topLevelHelp.ts');
      return writeStdoutLine(await getTopLevelHelp());
    }
    case 'serve': {
      hideServeToken(argv);
      const { isatty } = await import('node:tty');
      // Who can only press Ctrl+C needs a parent that hears it. A service manager ends by force what does not react.
      if (isatty(0) && !hasFlag(argv, '--help', '-h')) {
        const [{ letParentHearSignals }, { followWaitingParent }] = await Promise.all([
          import('./entry/relaunch.ts'),
          import('./runtime/waitingParent.ts'),
        ]);
        await letParentHearSignals();
        followWaitingParent();
      }
      const { runServeCommand } = await import('./serve/runner/serveCommand.ts');
      return runServeCommand(argv.slice(1));
    }
    case 'mcp': {
      const { runMcpFastPath } = await import('./entry/mcpFastPath.ts');
      return runMcpFastPath(argv);
    }
    case 'review': {
      const { runReviewStep } = await import('./commands/review/reviewCommand.ts');
      return runReviewStep(argv.slice(1));
    }
    case 'default': {
      const { runDefaultRoute } = await import('./entry/defaultRoute.ts');
      return runDefaultRoute(argv);
    }
  }
}

/** The title takes the place of the arguments in the list of processes, which every command can read. */
function hideServeToken(argv: readonly string[]): void {
  if (argv.some(word => /^--token(?:=|$)/.test(word))) process.title = 'tarn serve';
}

/** Tells child processes how to call this program. */
export function stampCliEntryEnv(entryPath: string | undefined = findEntryScript()): void {
  if (process.env['TARN_CODE_CLI'] || entryPath === undefined) return;
  const mode = statSync(entryPath, { throwIfNoEntry: false })?.mode;
  if (mode === undefined) return;
  try {
    if ((mode & EXECUTABLE) !== EXECUTABLE) chmodSync(entryPath, mode | EXECUTABLE);
  } catch {
    // Installed by somebody else. Those who call it may still start it with `node`.
  }
  process.env['TARN_CODE_CLI'] = entryPath;
}

const EXECUTABLE = 0o111;

/** The package's top-level script lies one folder above this one. */
function findEntryScript(): string | undefined {
  return import.meta.url.startsWith('file:')
    ? fileURLToPath(new URL('../index.js', import.meta.url))
    : undefined;
}
