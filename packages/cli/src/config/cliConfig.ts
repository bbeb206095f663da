/*
 * Builds the Config of a session from merged settings, command line, environment and what the
 * front end supplies. loadCliConfig prepares process-wide state first, then settles approval mode
 * and models, and spreads many partial parameter objects into one constructor call, where later
 * ones win. Afterwards it adjusts the finished object and collects warnings. Mistakes in options
 * tend to throw, while many in settings become warnings, so that a session can still start.
 */
import { randomUUID } from 'node:crypto';
import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import { Config } from '@tarn-code/core/config/config';
import {
  normalizeConfigOutputFormat,
  normalizeMaxSubagentDepth,
  validateMaxSessionTurns,
} from '@tarn-code/core/config/normalisers';
import type { ConfigParameters } from '@tarn-code/core/config/parameters';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { WorkspaceContext } from '@tarn-code/core/files/workspaceContext';
import { rememberGitKeysOf } from '@tarn-code/core/git/gitKeys';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { resolveCliGenerationConfig } from '@tarn-code/core/models/generationConfig';
import { type ModelChange, ModelsConfig } from '@tarn-code/core/models/modelsConfig';
import { isSafeModeEnv } from '@tarn-code/core/runtime/envKeys';
import { loadMemoryPressureConfig } from '@tarn-code/core/runtime/memoryPressure/memoryPressureConfig';
import { rememberKeysIn } from '@tarn-code/core/secrets/namedKeys';
import { parseCallerSuppliedSessionId } from '@tarn-code/core/sessions/sessionId';
import { CHAT_SOURCE_TYPE } from '@tarn-code/core/sessions/worksForChat';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { resolveProxyUrl } from '@tarn-code/core/utils/network/proxy';
import { isDebugEnv } from '../utils/debugMode.ts';
import { chooseApprovalMode } from './approvalModeChoice.ts';
import { closeProjectEnvironment, rememberEnvironmentKeys } from './environment/environmentKeys.ts';
import { parseMcpConfig } from './mcpConfigArgument.ts';
import { isServerApproved } from './mcpServers/mcpApprovals.ts';
import { readSessionMcpServers } from './mcpServers/sessionMcpServers.ts';
import { assertModelEntriesHaveIds } from './modelEntryCheck.ts';
import type { CliArgs } from './options/parseArguments.ts';
import { createPermissionRuleWriter } from './permissionRuleWriter.ts';
import {
  resolveGoalCheckpointTimeoutSeconds,
  resolveMaxSubagentDepth,
  resolveMaxToolCalls,
  resolveMaxWallTimeSeconds,
  validateGoalTokenBudget,
} from './runLimits.ts';
import { applyRuntimeFolder } from './runtimeFolder.ts';
import { readHookDeclarations } from './settings/hookDeclarations.ts';
import { describeBrokenOuterSettings, readOuterRules } from './settings/outerRules.ts';
import type { LoadedSettings } from './settings/settings.ts';
import { takeNewsOfUnknownKeys, type WarningPlace } from './settings/unknownKeys.ts';
import { readPlainParameters } from './settingsParameters.ts';
import { getDefaultValue, type Settings } from './settingsSchema/settingsSchema.ts';
import { findUnknownSideModels } from './sideModels.ts';
import { explainRefusedDestination } from './trust/keyDestinations.ts';
import {
  isFolderTrustEnabled,
  isWorkspaceTrusted,
  rereadTrustedFolders,
} from './trust/trustedFolders.ts';
import { describeFaultyRules, describeFaultyTexts, describeUnknownTools } from './unknownTools.ts';
import { resolveWebSearchSettings } from './webSearchSettings.ts';

/** What the front end knows beside settings and arguments. Its parameters win over both. */
export interface CliHost {
  /**
   * Spread last into the constructor call. The target folder, the session's source and the
   * interactive flag are also read before that, to decide other values.
   */
  parameters?: ConfigParameters;
  /**
   * loadCliConfig uses process.env when this is left out.
   */
  env?: NodeJS.ProcessEnv;
  onModelChange?: (change: ModelChange) => void;
  /** Tool servers that the program which drives the session brings along. */
  mcpServers?: Record<string, MCPServerConfig>;
  /** Left out where nobody reads the warnings of this `Config`. */
  warningPlace?: WarningPlace;
}

/** Makes one `Config` of settings, arguments and environment. Asks no network, starts no program. */
export async function loadCliConfig(
  settings: LoadedSettings,
  argv: CliArgs,
  host: CliHost = {},
): Promise<Config> {
  const { merged } = settings;
  // Stands first, so that an unreadable exclusion ends the start before anything has been changed.
  assertExclusionsAreReadable(argv);
  const { env = process.env } = host;
  const targetDir = host.parameters?.targetDir ?? process.cwd();
  applyRuntimeFolder(merged, targetDir);
  rememberEnvironmentKeys();
  rememberGitKeysOf(targetDir);
  // The option is passed ahead of the setting, and the resolved address is used twice: for the
  // keys below and for the Config.
  const proxy = resolveProxyUrl(argv.proxy, merged.proxy);
  // A proxy address can carry a name and a password, so it is passed along with the settings of
  // system and user.
  rememberKeysIn([settings.system.settings, settings.user.settings, proxy]);

  let lastFolder = targetDir;
  // Rereads the stored decisions only when asked about another folder than last time. The call
  // below for the target folder therefore rereads nothing, while going from A to B and back
  // rereads twice. It takes settings.merged anew at each call and not the copy above.
  const readFolderTrust = (folder: string) => {
    if (folder !== lastFolder) rereadTrustedFolders();
    lastFolder = folder;
    return isWorkspaceTrusted(settings.merged, undefined, folder).isTrusted;
  };
  const isForChat = host.parameters?.sessionSourceType === CHAT_SOURCE_TYPE;
  // Settled before the Config is made, since the choice of tool servers below depends on the mode.
  const approvalMode = chooseApprovalMode(argv, merged, readFolderTrust(targetDir), isForChat);
  const models = createModelsConfig(settings, argv, host);
  // Several callbacks below refer to this constant itself. They may only be called once the
  // constructor has returned, because reading it earlier throws a ReferenceError. The order of the
  // spreads matters as well: a later one replaces equal names, even with undefined.
  const config: Config = new Config({
    ...readPlainParameters(merged),
    ...readFrontEnd(argv),
    jsonSchema: await readJsonSchema(argv.jsonSchema),
    targetDir,
    readFolderTrust,
    // Asks the Config for its folder at each call, so the answer follows a change of folder.
    explainRefusedDestination: used =>
      explainRefusedDestination(settings, config.getTargetDir(), used),
    // Looks at the mode of the moment and not the one at the start. In "yolo" every server counts
    // as approved, and the stored approvals aren't consulted.
    isAgentServerApproved: (name, server) =>
      config.getApprovalMode() === ApprovalMode.YOLO ||
      isServerApproved(config.getTargetDir(), name, server),
    folderTrustFeature: isFolderTrustEnabled(merged),
    warnings: [...settings.migrationWarnings, ...approvalMode.warnings, ...models.warnings],
    approvalMode: approvalMode.mode,
    modelsConfig: models.modelsConfig,
    proxy,

    maxWallTimeSeconds: resolveMaxWallTimeSeconds(argv, merged),
    maxToolCalls: resolveMaxToolCalls(argv, merged),
    maxSubagentDepth: normalizeMaxSubagentDepth(resolveMaxSubagentDepth(argv, merged)),
    maxSessionTurns: validateMaxSessionTurns(argv.maxSessionTurns ?? -1),
    goalCheckpointTimeoutSeconds: resolveGoalCheckpointTimeoutSeconds(merged),
    goalTokenBudget: validateGoalTokenBudget(
      merged.model?.goalTokenBudget ?? getDefaultValue('model.goalTokenBudget'),
    ),
    webSearchSettings: resolveWebSearchSettings(merged, env),

    ...readPermissionRules(merged, argv, targetDir),
    // A function, so that rules are read when they are needed. It returns those of the workspace
    // and the command line only. Allow rules of the user's own settings are not among them.
    readProjectAllowRules: () => [
      ...(settings.workspace.settings.permissions?.allow ?? []),
      ...(argv.allowTools ?? []),
    ],
    persistPermissionRule: createPermissionRuleWriter(settings, () => config.getTargetDir()),
    ...readHookDeclarations(settings),

    memoryPressureConfig: loadMemoryPressureConfig(env),
    ...readRestrictedModes(argv, env),
    ...readToolServers(settings, argv, { targetDir, approvalMode: approvalMode.mode, host }),
    // A run for one prompt is over before another program asks for it.
    runtimeStatusEnabled:
      host.parameters?.interactive || argv.acp || argv.inputFormat === 'stream-json',
    ...host.parameters,
  });
  await closeProjectEnvironment(config, merged);
  addIncludedDirectories(config, merged.context?.includeDirectories);
  // Done before the Config is handed out, so that no caller meets the refused folder.
  leaveOutForeignPlansFolder(config);
  // Added after construction, so they are kept even if the host's parameters bring a list of
  // warnings that replaces the one above.
  config.warnings.push(
    ...describeBrokenOuterSettings(targetDir, merged),
    ...describeFaultyRules(readPermissionRules(merged, argv, targetDir)),
    ...describeUnknownTools(merged),
    ...(host.warningPlace ? takeNewsOfUnknownKeys(settings, host.warningPlace) : []),
  );
  // Takes the finished Config, so it comes last.
  config.warnings.push(...findUnknownSideModels(config));
  return config;
}

function createModelsConfig(
  settings: LoadedSettings,
  argv: CliArgs,
  { env, onModelChange }: CliHost,
): { modelsConfig: ModelsConfig; warnings: string[] } {
  const { merged } = settings;
  // Gets the loaded settings and not the merged ones, because its error names the file with the
  // faulty entry. It throws before any model is resolved.
  assertModelEntriesHaveIds(settings);
  const start = resolveCliGenerationConfig({ argv, settings: merged, env });
  // isNamedForThisRun is true if either a model or a sign-in type was given as an option; an empty
  // string doesn't count.
  const modelsConfig = new ModelsConfig({
    modelProvidersConfig: merged.modelProviders,
    providerProtocolConfig: merged.providerProtocol,
    generationConfig: start.generationConfig,
    generationConfigSources: start.sources,
    initialAuthType: start.authType,
    initialRegistryBaseUrl: start.registryBaseUrl,
    isNamedForThisRun: Boolean(argv.model || argv.authType),
    // A function, so that the models see the merged settings as they are at the time of the call.
    getModelSettings: () => settings.merged,
    onModelChange,
  });
  return { modelsConfig, warnings: start.warnings };
}

/**
 * The names are those of the Config's parameters, so the result can be spread into the constructor
 * call directly.
 */
export interface PermissionRules {
  permissionsAllow: readonly string[];
  permissionsAsk: readonly string[];
  permissionsDeny: readonly string[];
}

/** Those of the settings and of the command line. */
export function readPermissionRules(
  merged: Settings,
  argv: Pick<CliArgs, 'allowTools' | 'excludeTools'>,
  folder: string,
): PermissionRules {
  // Each missing list becomes an empty one. The defaults apply to undefined only.
  const { permissions: { allow = [], ask = [], deny = [] } = {}, excludeTools = [] } = merged;
  // Outer rules add to "ask" and "deny" but never to "allow", so they can only make a session
  // stricter. Excluded tools are plain deny rules: with "Bash(rm *)" denied, "WebFetch" excluded
  // in the settings and "Bash" by option, the list holds the three in that order.
  const outer = readOuterRules(folder, merged);
  return {
    permissionsAllow: [...allow, ...(argv.allowTools ?? [])],
    permissionsAsk: [...ask, ...outer.ask],
    permissionsDeny: [...deny, ...outer.deny, ...excludeTools, ...(argv.excludeTools ?? [])],
  };
}

/** A script relies on them, and its warnings are read when the command has run already. */
function assertExclusionsAreReadable({ excludeTools = [] }: CliArgs): void {
  // Only the first fault is reported, as it already ends the start.
  const [fault] = describeFaultyTexts(excludeTools, '--exclude-tools');
  if (fault) throw new FatalConfigError(fault);
}

/** It belongs into the project. Left as it is, it would fail only when the first plan is saved. */
function leaveOutForeignPlansFolder(config: Config): void {
  // Called only to see whether it throws; the path itself isn't used.
  try {
    Storage.getPlansDir(config.getTargetDir(), config.plansDirectory);
  } catch (error) {
    // The message needs the refused value, so it has to be written before the next line clears it.
    config.warnings.push(`"${config.plansDirectory}" is not used: ${getErrorMessage(error)}`);
    config.plansDirectory = undefined;
  }
}

/**
 * An option that wasn't given still appears here as undefined. As this is spread after the plain
 * parameters of the settings, it would hide a value of the same name there, so a name should come
 * from one of the two only.
 */
function readFrontEnd(argv: CliArgs): ConfigParameters {
  return {
    ...chooseSession(argv),
    startWorktree: argv.worktree,
    experimentalZedIntegration: argv.acp,
    sdkMode: argv.inputFormat === 'stream-json',
    inputFormat: argv.inputFormat,
    outputFormat: normalizeConfigOutputFormat(argv.outputFormat),
    includePartialMessages: argv.includePartialMessages,
    screenReader: argv.screenReader,
    restoreAskUserQuestion: argv.restoreAskUserQuestion,
    overrideExtensions: argv.extensions,
  };
}

/** What checks it is loaded only then. */
async function readJsonSchema(
  argument: string | undefined,
): Promise<ConfigParameters['jsonSchema']> {
  // Only a missing option is skipped. An empty text goes to the parser.
  if (argument === undefined) return undefined;
  return (await import('./jsonSchemaArgument.ts')).parseJsonSchema(argument);
}

function chooseSession({
  resume,
  sessionId,
}: CliArgs): Pick<ConfigParameters, 'sessionId' | 'sessionOrigin'> {
  // Refused even if both name the same session, since one means going on and the other beginning.
  if (resume !== undefined && sessionId !== undefined) {
    throw new FatalConfigError(
      '--resume goes on with a session and --session-id begins one. Use one of them.',
    );
  }
  // At most one of the two is set by now, so the order between them doesn't matter.
  const given = parseCallerSuppliedSessionId(resume ?? sessionId);
  // Without an id the session gets a random one. The origin tells the cases apart later: "new"
  // here, "chosen" for --session-id and "resumed" for --resume.
  if (given.kind === 'absent') return { sessionId: randomUUID(), sessionOrigin: 'new' };
  if (given.kind === 'valid') {
    const sessionOrigin = resume === undefined ? 'chosen' : 'resumed';
    return { sessionId: given.sessionId, sessionOrigin };
  }
  // Names the option the user typed. The hint to list sessions is added for --resume only, as a
  // new session has nothing to choose from.
  const option = resume === undefined ? '--session-id' : '--resume';
  throw new FatalConfigError(
    `${option} needs the id of a session, like 1b4e28ba-2fa1-41d2-883f-0016d3cca427.${resume === undefined ? '' : '\nChoose one from: tarn sessions list'}`,
  );
}

/**
 * Has to be spread after the hook declarations: in bare and safe mode it sets both kinds of hooks
 * to undefined on purpose, which removes them. In other cases the conditional spreads add no key,
 * so earlier values stay. Team memory sync is switched off by bare mode alone.
 */
function readRestrictedModes(argv: CliArgs, env: NodeJS.ProcessEnv): ConfigParameters {
  const safeMode = isSafeMode(argv, env);
  return {
    debugMode: argv.debug ?? isDebugEnv(env),
    safeMode,
    bareMode: argv.bare,
    lspEnabled: !argv.bare && !safeMode,
    ...(argv.bare ? { enableTeamMemorySync: false } : {}),
    ...(argv.bare || safeMode ? { cronEnabled: false, workflowsEnabled: false } : {}),
    ...(argv.bare || safeMode ? { userHooks: undefined, projectHooks: undefined } : {}),
  };
}

function isSafeMode(argv: CliArgs, env: NodeJS.ProcessEnv): boolean {
  // The option wins in both directions: an explicit false turns safe mode off even when the
  // variable asks for it.
  return argv.safeMode ?? isSafeModeEnv(env);
}

/** Servers of the command line are the user's word of the moment: they count in every mode. */
function readToolServers(
  settings: LoadedSettings,
  argv: CliArgs,
  { targetDir, approvalMode, host }: { targetDir: string; approvalMode: string; host: CliHost },
): ConfigParameters {
  // On equal names the servers of the driving program replace those of --mcp-config, as they are
  // spread last. Either side may be undefined and then adds nothing.
  const topTierMcpServers = { ...parseMcpConfig(argv.mcpConfig), ...host.mcpServers };
  // Bare and safe mode both count as restricted. The mode passed in is the chosen one, so a "yolo"
  // that was lowered for a distrusted folder doesn't count here.
  const { servers, allowed, excluded, pending } = readSessionMcpServers(settings, {
    cwd: targetDir,
    cliServers: topTierMcpServers,
    isRestricted: argv.bare || isSafeMode(argv, host.env ?? process.env),
    isYolo: approvalMode === ApprovalMode.YOLO,
  });
  return {
    topTierMcpServers,
    mcpServers: servers,
    allowedMcpServers: allowed,
    excludedMcpServers: excluded,
    mcpServersPendingApproval: new Set(pending),
  };
}

/**
 * Each folder is handled by itself: one that can't be used gives a warning, and the rest are still
 * added.
 */
function addIncludedDirectories(config: Config, directories: readonly string[] = []): void {
  for (const directory of directories) {
    // Relative entries start from the target folder, which need not be the folder the process runs
    // in.
    const absolute = Storage.resolvePath(directory, config.getTargetDir());
    try {
      // Throws for an unusable folder, so that it never reaches the workspace.
      WorkspaceContext.resolveAndValidateDir(absolute);
      config.getWorkspaceContext().addDirectory(absolute);
    } catch (error) {
      config.warnings.push(`context.includeDirectories: ${getErrorMessage(error)}`);
    }
  }
}
