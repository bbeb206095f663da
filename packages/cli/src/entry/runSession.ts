import { setDefaultResultOrder } from 'node:dns';
import { homedir } from 'node:os';
import type { Config } from '@tarn-code/core/config/config';
import { startEarlyStartupPrefetches } from '@tarn-code/core/engine/transport/preconnect';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { resolveCliGenerationConfig } from '@tarn-code/core/models/generationConfig';
import { exitAfterCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { isValidSessionId } from '@tarn-code/core/sessions/sessionId';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { FatalConfigError, FatalError } from '@tarn-code/core/utils/errors/fatalErrors';
import { resolveProxy } from '@tarn-code/core/utils/network/dispatchers';
import { getOwnCommand } from '@tarn-code/core/utils/process/ownCommand';
import { loadCliConfig } from '../config/cliConfig.ts';
import { preResolveHomeEnvOverrides } from '../config/environment/environment.ts';
import {
  getProjectEnvironment,
  takeBackEnvironment,
} from '../config/environment/environmentFiles.ts';
import { findMeantCommand } from '../config/options/mistypedCommand.ts';
import { type CliArgs, parseArguments, UsageError } from '../config/options/parseArguments.ts';
import { initializeLlmOutputLanguage } from '../config/settings/outputLanguageFile.ts';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { getCorruptionHandOver, loadSettings } from '../config/settings/settingsLoader.ts';
import type { Settings } from '../config/settingsSchema/settingsSchema.ts';
import { findOpenDestination, keepDestinationAnswer } from '../config/trust/keyDestinations.ts';
import { arePathsEquivalent } from '../config/trust/pathComparison.ts';
import {
  isFolderTrustEnabled,
  isWorkspaceTrusted,
  loadTrustedFolders,
} from '../config/trust/trustedFolders.ts';
import type { TrustLevel } from '../config/trust/trustRules.ts';
import { validateDnsResolutionOrder } from '../diagnostics/startupNotices.ts';
import { setLanguageAsync } from '../i18n/setLanguage.ts';
import { createSessionStartProfiler } from '../runtime/sessionStartProfiler.ts';
import {
  followSessionStart,
  profileCheckpoint,
  setStartupInteractiveMode,
} from '../runtime/startupProfiler.ts';
import { getCliVersion } from '../utils/version.ts';
import { firstPositionalArg } from './bootstrapRoute.ts';
import {
  setupAbandonedRunHandler,
  setupUncaughtExceptionHandler,
  setupUnhandledRejectionHandler,
} from './crashHandlers.ts';
import { chooseFrontEnd } from './frontEnds.ts';
import { isSandboxWanted } from './sandboxChoice.ts';
import { getStartupWarnings } from './startupWarnings.ts';
import { initializeWarningHandler } from './warningFilter.ts';

/** Prepares the process for a session, hands it to one front end and ends as that one says. */
export async function runSession(argv: readonly string[], isDebug: boolean): Promise<never> {
  profileCheckpoint('engine_loaded');
  initializeWarningHandler(isDebug);
  preResolveHomeEnvOverrides();
  const given = await parseOrPointToHelp(argv);
  refuseMistypedCommand(given, argv);
  const frontEnd = chooseFrontEnd(given);
  setStartupInteractiveMode(frontEnd.isInteractive);
  if (frontEnd.source) followSessionStart(createSessionStartProfiler(frontEnd.source));
  if (frontEnd.isInteractive && given.resume && isValidSessionId(given.resume)) {
    const { goToFolderOfSession } = await import('./sessionFolder.ts');
    if (!(await goToFolderOfSession(given.resume))) return exitAfterCleanup(0);
  }
  const settings = await loadTrustedSettings(frontEnd.isInteractive);
  if (!settings) return exitAfterCleanup(0);
  const { merged } = settings;
  if (!process.env['SANDBOX'] && isSandboxWanted(given.sandbox, merged.tools?.sandbox)) {
    // Before a front end is loaded: what is piped in, and what the terminal says, is for the one inside.
    return exitAfterCleanup(await runSandboxed(settings, given, argv));
  }
  const start = await frontEnd.load(given, settings);
  profileCheckpoint('front_end_loaded');

  setDefaultResultOrder(validateDnsResolutionOrder(merged.advanced?.dnsResolutionOrder));
  const warnings = getStartupWarnings();
  prepareOutputLanguage(merged);
  profileCheckpoint('settings_loaded');

  const args = await completeArguments(given, merged, frontEnd.isInteractive);
  if (!args) return exitAfterCleanup(0);
  if (frontEnd.isInteractive && !(await judgeKeyDestinations(settings, args))) {
    return exitAfterCleanup(0);
  }
  const config = await createConfig(settings, args, frontEnd.isInteractive);
  await installProxy(args.proxy, merged.proxy);
  startEarlyStartupPrefetches(config);
  setupUncaughtExceptionHandler(config);
  setupUnhandledRejectionHandler();
  setupAbandonedRunHandler();
  profileCheckpoint('config_created');

  config.warnings.unshift(...warnings);
  const code = await start({ config, settings, args });
  // A failure that no code handled in between has set the status already.
  return exitAfterCleanup(code || Number(process.exitCode ?? 0));
}

async function runSandboxed(
  settings: LoadedSettings,
  given: CliArgs,
  argv: readonly string[],
): Promise<number> {
  const [{ runInSandbox }, { stopEarlyInputCapture }] = await Promise.all([
    import('../sandbox/runInSandbox.ts'),
    import('../ui/input/earlyInputCapture.ts'),
  ]);
  stopEarlyInputCapture();
  if (process.stdin.isRaw) process.stdin.setRawMode(false);
  if (!given.acp) return runInSandbox(settings, given, argv);
  const [{ handOverEarlyAnswer }, { takeStandardOutput }] = await Promise.all([
    import('../acpAgent/earlyAnswer.ts'),
    import('../acpAgent/protocolOutput.ts'),
  ]);
  handOverEarlyAnswer();
  return runInSandbox(settings, given, argv, takeStandardOutput());
}

/**
 * The model reads from a file in which language to answer. A home that can't be written stops no
 * session.
 */
function prepareOutputLanguage({ general }: Settings): void {
  try {
    initializeLlmOutputLanguage(general?.outputLanguage);
  } catch (error) {
    logger.warn('The file with the language of the answers could not be written:', error);
  }
}

/**
 * Asks whether the folder is trusted when the user has not decided that yet: asked later, the
 * settings and hooks of the project would be missing until the next start. Nothing when the user
 * leaves instead.
 */
async function loadTrustedSettings(isInteractive: boolean): Promise<LoadedSettings | undefined> {
  const load = () => loadSettings(process.cwd(), { consumeCorruptionEnvVars: true });
  const settings = load();
  await setLanguageAsync(settings.merged.general?.language);
  const isUndecided =
    isFolderTrustEnabled(settings.merged) &&
    isWorkspaceTrusted(settings.merged).isTrusted === undefined;
  // The home folder brings nothing as a project, and the answer would count for every project in it.
  const mayAsk = isInteractive && !arePathsEquivalent(process.cwd(), homedir());
  if (!mayAsk || !isUndecided) return settings;

  const [{ askFolderTrust }, { prepareTheme }] = await Promise.all([
    import('../ui/dialogs/trust/askFolderTrust.tsx'),
    import('../ui/themes/prepareTheme.ts'),
  ]);
  await prepareTheme(settings.merged);
  const answer = await askFolderTrust(process.cwd());
  if (answer === undefined) return undefined;
  const warning = keepTrustAnswer(process.cwd(), answer);
  Object.assign(process.env, getCorruptionHandOver(settings));
  // The project's variables count before the user's, which are in place already.
  takeBackEnvironment();
  const trusted = load();
  if (warning) trusted.migrationWarnings.push(warning);
  await setLanguageAsync(trusted.merged.general?.language);
  return trusted;
}

/** In a home that can't be written the answer counts for this session. Gives what to tell the user. */
function keepTrustAnswer(folder: string, answer: TrustLevel): string | undefined {
  const folders = loadTrustedFolders();
  try {
    folders.setValue(folder, answer);
    return undefined;
  } catch (error) {
    if (error instanceof FatalError) throw error;
    folders.setValueInMemory(folder, answer);
    return `Warning: Your answer about this folder counts for this session only, because it can't be saved: ${getErrorMessage(error)}`;
  }
}

/** Asks before a key of the user goes to a server of the project's choice. False when the user leaves. */
async function judgeKeyDestinations(settings: LoadedSettings, argv: CliArgs): Promise<boolean> {
  const folder = process.cwd();
  if (getProjectEnvironment().size === 0 && !settings.workspaceSettingsActive) return true;
  const { generationConfig } = resolveCliGenerationConfig({ argv, settings: settings.merged });
  for (;;) {
    const destination = findOpenDestination(settings, folder, generationConfig);
    if (!destination) return true;
    const [{ askKeyDestination }, { prepareTheme }] = await Promise.all([
      import('../ui/dialogs/trust/askKeyDestination.tsx'),
      import('../ui/themes/prepareTheme.ts'),
    ]);
    await prepareTheme(settings.merged);
    const isAllowed = await askKeyDestination(destination);
    if (isAllowed === undefined) return false;
    try {
      keepDestinationAnswer(folder, destination, isAllowed);
    } catch (error) {
      settings.migrationWarnings.push(
        `Warning: Your answer about ${destination.source} counts for this session only, because it can't be saved: ${getErrorMessage(error)}`,
      );
    }
  }
}

/** Nothing when the user does not want to go on. */
async function completeArguments(
  args: CliArgs,
  settings: Settings,
  isInteractive: boolean,
): Promise<CliArgs | undefined> {
  if (args.resume === undefined || isValidSessionId(args.resume)) return args;
  const { chooseResumedSession } = await import('./resumeChoice.ts');
  const resume = await chooseResumedSession(settings, args.resume, isInteractive);
  return resume === undefined ? undefined : { ...args, resume };
}

/** What is wrong stands there alone. Sixty lines of help would hide it. */
async function parseOrPointToHelp(argv: readonly string[]): Promise<CliArgs> {
  try {
    return await parseArguments(argv);
  } catch (error) {
    if (!(error instanceof UsageError)) throw error;
    throw new UsageError(`${error.message}\n${getOwnCommand()} --help lists the options.`);
  }
}

/** Before it costs a request. Beside a piped text, a word says what is to be done with it. */
function refuseMistypedCommand({ query = [] }: CliArgs, argv: readonly string[]): void {
  const [word = ''] = query;
  const isAlone = query.length === 1 && firstPositionalArg(argv) === word;
  const meant = isAlone && process.stdin.isTTY ? findMeantCommand(word) : undefined;
  if (!meant) return;
  throw new UsageError(
    `There is no command "${word}". Did you mean: ${meant}\nTo send this word to the model: tarn -p ${word}`,
  );
}

/** Whatever is refused here was given by the user, who needs the sentence and no stack. */
async function createConfig(
  settings: LoadedSettings,
  args: CliArgs,
  interactive: boolean,
): Promise<Config> {
  try {
    const config = await loadCliConfig(settings, args, {
      parameters: { interactive, cliVersion: getCliVersion() },
      // The sessions of an editor have a `Config` of their own, and tell him.
      ...(!args.acp && { warningPlace: interactive ? 'interface' : 'run' }),
    });
    config.modelCommandFinder = async name => {
      const { findModelCommand } = await import('../slashCommands/registry/modelCommands.ts');
      return findModelCommand(config, settings, name);
    };
    return config;
  } catch (error) {
    if (error instanceof FatalError) throw error;
    throw new FatalConfigError(getErrorMessage(error), { cause: error });
  }
}

async function installProxy(ofArguments?: string, ofSettings?: string): Promise<void> {
  try {
    await resolveProxy(ofArguments, ofSettings);
  } catch (error) {
    const source = ofArguments?.trim() ? '--proxy' : 'The setting "proxy"';
    throw new FatalConfigError(
      `${source} can't be used: ${getErrorMessage(error)}. Write it like http://user:password@host:port.`,
      { cause: error },
    );
  }
}

const logger = createDebugLogger('STARTUP');
