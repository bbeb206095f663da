// Imports next to nothing at once: the parent that only waits for its child runs this file too.
import { isatty } from 'node:tty';
import { findSubcommand } from '../config/options/subcommands.ts';
import {
  followWaitingParent,
  isUpdatedByHost,
  type RelaunchWish,
} from '../runtime/waitingParent.ts';
import { isDebugEnv } from '../utils/debugMode.ts';
import { argvSafeForFastPath, firstPositionalArg, hasFlag } from './bootstrapRoute.ts';
import { findProgramFormat, type ProgramFormat } from './programFormat.ts';
import {
  getHeapRelaunchArgs,
  type RelaunchOptions,
  relaunchOnExitCode,
  runProgramAgain,
  runToEnd,
} from './relaunch.ts';
import { isSandboxWanted } from './sandboxChoice.ts';

/** A subcommand, a help that the short way could not give, or a session. */
export async function runDefaultRoute(argv: readonly string[]): Promise<void> {
  const subcommand = findSubcommand(firstPositionalArg(argv));
  const wantsHelp = hasFlag(argv, '--help', '-h');
  const isDebug = isDebugEnv() || hasFlag(argv, '--debug', '-d');

  const format = subcommand || wantsHelp ? undefined : findProgramFormat(argv);
  const writeCancelled = format && (() => writeCancelledResult(format));

  if (!subcommand && !wantsHelp && !getsMemoryOtherwise(argv)) {
    const heapArguments = getHeapRelaunchArgs(isDebug);
    if (heapArguments.length > 0) await runInChild(heapArguments, writeCancelled);
  }
  if (writeCancelled) {
    const { oweResult } = await import('../runtime/owedResult.ts');
    oweResult(writeCancelled);
  }
  followWaitingParent();

  if (wantsHelp && !subcommand) {
    const [{ getTopLevelHelp }, { writeStdoutLine }] = await Promise.all([
      import('../config/options/topLevelHelp.ts'),
      import('@tarn-code/core/utils/process/standardStreams'),
    ]);
    return writeStdoutLine(await getTopLevelHelp());
  }
  const isAgent = !subcommand && hasFlag(argv, '--acp', '--acp');
  // First of all: the profilers already need a large part of the program.
  if (isAgent) {
    const { answerEarly } = await import('../acpAgent/earlyAnswer.ts');
    await answerEarly();
  }
  const [{ initStartupProfiler }, { initCpuProfiler }] = await Promise.all([
    import('../runtime/startupProfiler.ts'),
    import('../runtime/cpuProfiler.ts'),
  ]);
  initStartupProfiler();
  initCpuProfiler();

  if (subcommand) {
    const [{ preResolveHomeEnvOverrides }, { runSubcommand }] = await Promise.all([
      import('../config/environment/environment.ts'),
      import('./runSubcommand.ts'),
    ]);
    preResolveHomeEnvOverrides();
    return runSubcommand(subcommand.name, argv);
  }
  if (opensScreen(argv)) {
    const { startEarlyInputCapture } = await import('../ui/input/earlyInputCapture.ts');
    startEarlyInputCapture();
    // Side by side with the engine it is there sooner. The front end that needs it meets a failure
    // again.
    import('../ui/startInteractiveUI.tsx').catch(() => {});
  }
  const { runSession } = await import('./runSession.ts');
  try {
    await runSession(argv, isDebug);
  } catch (error) {
    if (isAgent) {
      const { answerFailedStart } = await import('../acpAgent/earlyAnswer.ts');
      await answerFailedStart(error instanceof Error ? error.message : String(error));
    }
    throw error;
  }
}

async function writeCancelledResult(format: ProgramFormat): Promise<void> {
  const { writeCancelledStart } = await import('../nonInteractive/startFailure.ts');
  await writeCancelledStart(format);
}

/** The child does the work. Between two of its starts this process may put a newer version in place. */
function runInChild(
  heapArguments: readonly string[],
  onLostStart?: () => Promise<void>,
): Promise<never> {
  let wish: RelaunchWish | undefined;
  const run = (programArguments?: readonly string[]) => {
    wish = undefined;
    const onWish = (told: RelaunchWish) => {
      wish = told;
    };
    return runProgramAgain(heapArguments, { programArguments, onWish, onLostStart });
  };
  const options: RelaunchOptions = {
    onUpdateRelaunch: async () => {
      const { updateBeforeRelaunch } = await import('../updates/updateBeforeRelaunch.ts');
      return updateBeforeRelaunch(wish, programArguments =>
        runToEnd(() => run(programArguments), options),
      );
    },
  };
  return relaunchOnExitCode(run, isUpdatedByHost() ? {} : options);
}

/** What is typed from now on is for the interface. In doubt the terminal is left as it is. */
function opensScreen(argv: readonly string[]): boolean {
  return (
    // Making the streams would take longer, and a single answer may not need them.
    isatty(0) &&
    isatty(1) &&
    argvSafeForFastPath(argv) &&
    // `hasFlag` finds no option that takes a value.
    !argv.some(token => SCREENLESS.has(token.replace(/=.*/s, ''))) &&
    (Boolean(process.env['SANDBOX']) ||
      !isSandboxWanted(hasFlag(argv, '--sandbox', '--sandbox') || undefined))
  );
}

const SCREENLESS = new Set(['--', '--prompt', '-p', '--input-format', '--output-format', '-o']);

/**
 * The daemon starts its agents with a heap of their own, and so does the parent that starts a
 * container.
 */
function getsMemoryOtherwise(argv: readonly string[]): boolean {
  return (
    hasFlag(argv, '--acp', '--acp') ||
    Boolean(process.env['SANDBOX']) ||
    isSandboxWanted(hasFlag(argv, '--sandbox', '--sandbox') || undefined)
  );
}
