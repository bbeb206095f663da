import type { Config } from '@tarn-code/core/config/config';
import { registerCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import type { CliArgs } from '../config/options/parseArguments.ts';
import type { LoadedSettings } from '../config/settings/settings.ts';
import type { SessionStartSource } from '../runtime/sessionStartProfiler.ts';

export interface SessionStart {
  config: Config;
  settings: LoadedSettings;
  args: CliArgs;
}

export interface FrontEnd {
  /** Under this name its start is profiled. An agent for editors starts many sessions. */
  source?: SessionStartSource;
  isInteractive: boolean;
  fits: (args: CliArgs) => boolean;
  /** Gives what runs the session up to its end and says with which status. */
  load: (
    args: CliArgs,
    settings: LoadedSettings,
  ) => Promise<(session: SessionStart) => Promise<number>>;
}

/** The first one that fits serves the session. */
const FRONT_ENDS: readonly FrontEnd[] = [
  {
    isInteractive: false,
    fits: args => args.acp === true,
    load: async () => {
      const { takeStandardOutput } = await import('../acpAgent/protocolOutput.ts');
      const output = takeStandardOutput();
      const { runAcpAgent } = await import('../acpAgent/runAcpAgent.ts');
      return session => runAcpAgent(session, output);
    },
  },
  {
    isInteractive: false,
    source: 'stream-json',
    fits: args => args.inputFormat === 'stream-json',
    load: async args => {
      const [{ runNonInteractiveStreamJson }, { followSettings }] = await Promise.all([
        import('../nonInteractive/streamJson/streamJsonSession.ts'),
        import('../nonInteractive/streamJson/followSettings.ts'),
      ]);
      const prompt = args.prompt ?? args.query?.join(' ') ?? '';
      return session => {
        const { config, settings } = session;
        config.afterStart(() => void followSettings(session));
        return runNonInteractiveStreamJson(config, prompt, settings);
      };
    },
  },
  {
    isInteractive: true,
    source: 'interactive',
    fits: args => !wantsAnswer(args) && Boolean(process.stdin.isTTY && process.stdout.isTTY),
    load: async (_args, settings) => {
      // The terminal answers while the interface is being loaded.
      const { askTerminal } = await import('../ui/startupSequence.ts');
      const { waitForLastAnswer } = await import('../ui/terminal/kittyProtocol.ts');
      const answered = askTerminal();
      // When no interface comes to be, the clean-up still has to read them.
      registerCleanup(waitForLastAnswer);
      const { startInteractiveUI } = await import('../ui/startInteractiveUI.tsx');
      // Side by side with what is still missing. Where a toolkit can't be had, the interface says so.
      if (settings.merged.ui?.renderer === 'native') {
        const { prepareNativeTui } = await import('../ui/nativeTui/startNativeTui.tsx');
        prepareNativeTui().catch(() => {});
      } else {
        import('../ui/renderer/openScreen.tsx').catch(() => {});
      }
      return async session => {
        await answered;
        return startInteractiveUI(session);
      };
    },
  },
  {
    isInteractive: false,
    source: 'headless',
    fits: args => args.promptInteractive === undefined,
    load: async args => {
      const { prepareOneShotRun } = await import('../nonInteractive/oneShotRun.ts');
      return prepareOneShotRun(args);
    },
  },
];

/** Who wants JSON without a question has forgotten the question. */
function wantsAnswer({
  prompt,
  query,
  promptInteractive,
  outputFormat = 'text',
}: CliArgs): boolean {
  if (promptInteractive !== undefined) return false;
  return prompt !== undefined || query !== undefined || outputFormat !== 'text';
}

export function chooseFrontEnd(args: CliArgs): FrontEnd {
  const frontEnd = FRONT_ENDS.find(({ fits }) => fits(args));
  if (frontEnd) return frontEnd;
  throw new FatalConfigError(
    '-i/--prompt-interactive needs a terminal. Ask without one: tarn -p "your question"',
  );
}
