/*
 * Decides which of the program's own tools a session gets, and gives the registry a factory for
 * each, so that a tool is built only when somebody asks for it. The catalogue is plain data, and
 * registration walks it in order: existence, settings and permission rules are judged once, at
 * that moment. Conditions that may change later go to the registry as functions, which it asks
 * again whenever it lists or looks up tools. The conditions near the end are function
 * declarations, so the catalogue above can name them before they appear.
 */
import type { Config } from '../config/config.ts';
import { getSessionConfig, isDerivedConfig } from '../config/derivedConfig.ts';
import { resolveInteractionMode } from '../engine/prompts/interactionMode.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { hasSmallWindow } from '../models/smallWindow.ts';
import { getTeamIdentity } from '../runtime/asyncContexts.ts';
import { worksForChat } from '../sessions/worksForChat.ts';
import type { DeclarativeTool } from './base/toolBase.ts';
import { isToolEnabled } from './base/toolEnablement.ts';
import { type BuiltinToolName, ToolNames } from './base/toolNames.ts';
import type { ToolRegistry } from './base/toolRegistry.ts';
import { hasOtherSessions } from './messages/recipients.ts';
import { findSearchEndpoint } from './web/searchEndpoints.ts';

/** One line for each tool that comes with the program. */
export interface BuiltinTool {
  /**
   * The registry files the factory, the conditions and the reveal under this name, but looks up a
   * loaded tool's conditions by the tool's own name. The two must agree, or the conditions miss
   * the tool. A second entry of the same name would replace the first one's factory.
   */
  name: BuiltinToolName;
  /** Imports the tool's module when it is called, not before. */
  load: (config: Config) => Promise<DeclarativeTool>;
  /** Held back from the model until tool search finds it. A function is asked when the session starts. */
  deferred?: true | ((config: Config) => boolean);
  /** The same for what may change while the session runs, such as the model. */
  deferredWhile?: (config: Config) => boolean;
  /** Sent from the start, even when the tool or the user's rules hold it back. */
  alwaysSent?: boolean;
  /** Without it, every session has the tool. */
  existsWhen?: (config: Config) => boolean;
  /** The same for what may change while the session runs, such as the provider. */
  offeredWhile?: (config: Config) => boolean;
}

/** The catalogue. */
export const BUILTIN_TOOLS: readonly BuiltinTool[] = [
  {
    name: ToolNames.SHELL,
    // The class is read from the module only after the import has settled, hence the parentheses
    // around the await. The module itself is evaluated once, while each registry that loads the
    // tool gets an instance of its own, bound to its config.
    load: async config => new (await import('./shell/shellTool.ts')).ShellTool(config),
  },
  {
    name: ToolNames.READ_FILE,
    load: async config => new (await import('./files/readFileTool.ts')).ReadFileTool(config),
  },
  {
    name: ToolNames.LIST_DIRECTORY,
    load: async config => new (await import('./search/listDirectoryTool.ts')).LSTool(config),
  },
  {
    name: ToolNames.GLOB,
    load: async config => new (await import('./search/globTool.ts')).GlobTool(config),
  },
  {
    name: ToolNames.GREP_SEARCH,
    load: async config => new (await import('./search/grepTool.ts')).GrepSearchTool(config),
  },
  {
    name: ToolNames.LSP,
    load: async config => new (await import('./lsp/lspTool.ts')).LspTool(config),
    existsWhen: config => config.isLspEnabled(),
    // Without a client the answer is false, so the tool stays out of the lists until a client
    // reports servers. It needs no new registration then, because the registry asks again.
    offeredWhile: config => config.getLspClient()?.hasServers() ?? false,
  },
  {
    name: ToolNames.EDIT,
    load: async config => new (await import('./files/editTool.ts')).EditTool(config),
  },
  {
    name: ToolNames.WRITE_FILE,
    load: async config => new (await import('./files/writeFileTool.ts')).WriteFileTool(config),
  },
  {
    name: ToolNames.NOTEBOOK_EDIT,
    load: async config =>
      new (await import('./files/notebookEditTool.ts')).NotebookEditTool(config),
    // Few projects have notebooks.
    deferred: true,
  },
  {
    name: ToolNames.ASK_USER_QUESTION,
    load: async config =>
      new (await import('./askUserQuestionTool.ts')).AskUserQuestionTool(config),
    // A run without a user has no answer.
    existsWhen: config => resolveInteractionMode(config) !== 'headless',
  },
  {
    name: ToolNames.ENTER_PLAN_MODE,
    load: async config =>
      new (await import('./planMode/enterPlanModeTool.ts')).EnterPlanModeTool(config),
    existsWhen: canChangeSession,
  },
  {
    name: ToolNames.EXIT_PLAN_MODE,
    // The identity is read when the tool is first loaded, not at registration. The registry then
    // keeps the instance, so the choice between the two classes isn't made again. Both are filed
    // under the same name.
    load: async config =>
      getTeamIdentity()?.isPlanFirst
        ? new (await import('./planMode/presentPlanTool.ts')).PresentPlanTool(config)
        : new (await import('./planMode/exitPlanModeTool.ts')).ExitPlanModeTool(config),
    alwaysSent: true,
    // A member that must plan first needs this tool even where canChangeSession says no, as it
    // does for a derived config. The comparison with true turns a missing identity into false.
    existsWhen: config => canChangeSession(config) || getTeamIdentity()?.isPlanFirst === true,
  },
  {
    name: ToolNames.ENTER_WORKTREE,
    load: async config =>
      new (await import('./worktree/enterWorktreeTool.ts')).EnterWorktreeTool(config),
    deferred: true,
    existsWhen: canChangeSession,
  },
  {
    name: ToolNames.EXIT_WORKTREE,
    load: async config =>
      new (await import('./worktree/exitWorktreeTool.ts')).ExitWorktreeTool(config),
    deferred: true,
    existsWhen: canChangeSession,
  },
  {
    name: ToolNames.TODO_WRITE,
    load: async config => new (await import('./todo/todoWriteTool.ts')).TodoWriteTool(config),
    deferredWhile: hasSmallWindow,
    existsWhen: config => config.isTodoWriteEnabled(),
  },
  {
    name: ToolNames.SKILL,
    load: async config => new (await import('./skillTool.ts')).SkillTool(config),
    deferredWhile: hasSmallWindow,
    // Asked only at registration, so the manager has to exist by then. One that is set later
    // doesn't bring the tool.
    existsWhen: config => config.getSkillManager() !== undefined,
  },
  {
    name: ToolNames.AGENT,
    load: async config => (await import('./agent/agentTool.ts')).createAgentTool(config),
    deferredWhile: hasSmallWindow,
    existsWhen: config => config.getSubagentManager() !== undefined,
  },
  {
    name: ToolNames.TASK_STOP,
    load: async config => new (await import('./tasks/taskStopTool.ts')).TaskStopTool(config),
    // A command that does harm has to be stopped at once, without a search for this tool.
    alwaysSent: true,
  },
  {
    name: ToolNames.LIST_AGENTS,
    load: async config => new (await import('./messages/listAgentsTool.ts')).ListAgentsTool(config),
    deferred: writesSeldom,
  },
  {
    name: ToolNames.SEND_MESSAGE,
    load: async config =>
      new (await import('./messages/sendMessageTool.ts')).SendMessageTool(config),
    deferred: writesSeldom,
  },
  {
    name: ToolNames.TEAM_CREATE,
    load: async config => new (await import('./team/teamCreateTool.ts')).TeamCreateTool(config),
    deferred: true,
    existsWhen: isMainSession,
    // The exact opposite of the condition for deleting a team, so the two tools are never offered
    // together: creating a team swaps one for the other in the next list.
    offeredWhile: config => !hasTeam(config),
  },
  {
    name: ToolNames.TEAM_DELETE,
    load: async config => new (await import('./team/teamDeleteTool.ts')).TeamDeleteTool(config),
    existsWhen: isMainSession,
    offeredWhile: hasTeam,
  },
  {
    name: ToolNames.TEAM_PLAN_APPROVAL,
    load: async config =>
      new (await import('./team/teamPlanApprovalTool.ts')).TeamPlanApprovalTool(config),
    existsWhen: isMainSession,
    offeredWhile: hasTeam,
  },
  {
    name: ToolNames.TASK_CREATE,
    // There is no existsWhen here, unlike for the tools that create or delete a team. Agents get
    // the task tools too, as long as their config reports a team.
    load: async config => new (await import('./tasks/taskCreateTool.ts')).TaskCreateTool(config),
    offeredWhile: hasTeam,
  },
  {
    name: ToolNames.TASK_LIST,
    load: async config => new (await import('./tasks/taskListTool.ts')).TaskListTool(config),
    offeredWhile: hasTeam,
  },
  {
    name: ToolNames.TASK_UPDATE,
    load: async config => new (await import('./tasks/taskUpdateTool.ts')).TaskUpdateTool(config),
    offeredWhile: hasTeam,
  },
  {
    name: ToolNames.WEB_FETCH,
    load: async config => new (await import('./web/webFetchTool.ts')).WebFetchTool(config),
    deferredWhile: hasSmallWindow,
  },
  {
    name: ToolNames.WEB_SEARCH,
    load: async config => new (await import('./web/webSearchTool.ts')).WebSearchTool(config),
    // When a change of provider leaves no endpoint, the registry stops offering the tool even if
    // it is loaded already. The instance is kept and comes back with the next endpoint.
    offeredWhile: config => findSearchEndpoint(config) !== undefined,
  },
  {
    name: ToolNames.DISPLAY_IMAGE,
    load: async config =>
      new (await import('./images/displayImageTool.ts')).DisplayImageTool(config),
    existsWhen: config => config.isInteractive(),
    // Few sessions have a picture to show.
    deferred: true,
  },
  {
    name: ToolNames.MONITOR,
    load: async config => new (await import('./shell/monitorTool.ts')).MonitorTool(config),
    // Commands in the background tell of their end without it.
    deferred: true,
  },
  {
    name: ToolNames.CRON_CREATE,
    load: async config => new (await import('./schedule/cronCreateTool.ts')).CronCreateTool(config),
    deferred: true,
    existsWhen: hasSchedules,
  },
  {
    name: ToolNames.CRON_LIST,
    load: async config => new (await import('./schedule/cronListTool.ts')).CronListTool(config),
    deferred: true,
    existsWhen: hasSchedules,
  },
  {
    name: ToolNames.CRON_DELETE,
    load: async config => new (await import('./schedule/cronDeleteTool.ts')).CronDeleteTool(config),
    deferred: true,
    existsWhen: hasSchedules,
  },
  {
    name: ToolNames.LOOP_WAKEUP,
    load: async config => new (await import('./schedule/loopWakeupTool.ts')).LoopWakeupTool(config),
    deferred: true,
    existsWhen: hasSchedules,
  },
  {
    name: ToolNames.CREATE_SUB_SESSION,
    load: async config =>
      new (await import('./subSession/createSubSessionTool.ts')).CreateSubSessionTool(config),
    // The new session would be one of the owner, with all that is his.
    existsWhen: config => config.getSubSessionSpawner() !== undefined && !worksForChat(config),
  },
  {
    name: ToolNames.GET_GOAL,
    load: async config => new (await import('./goals/getGoalTool.ts')).GetGoalTool(config),
    deferred: true,
    existsWhen: isMainSession,
  },
  {
    name: ToolNames.UPDATE_GOAL,
    load: async config => new (await import('./goals/updateGoalTool.ts')).UpdateGoalTool(config),
    deferred: true,
    existsWhen: isMainSession,
  },
  {
    name: ToolNames.PROPOSE_GOAL,
    load: async config => new (await import('./goals/proposeGoalTool.ts')).ProposeGoalTool(config),
    deferred: true,
    existsWhen: isMainSession,
  },
  {
    name: ToolNames.WORKFLOW,
    load: async config => new (await import('./workflowTool.ts')).WorkflowTool(config),
    deferred: true,
    existsWhen: isMainSession,
    // Agents are ruled out for good by existsWhen, while this setting may be switched during the
    // session and counts from the next list on.
    offeredWhile: config => config.isWorkflowsEnabled(),
  },
  {
    name: ToolNames.STRUCTURED_OUTPUT,
    load: async config => {
      // The schema is read at loading, and existsWhen has made sure that there was one at
      // registration. The empty object only stands in if it has gone since, and as a JSON schema
      // it demands nothing.
      const { SyntheticOutputTool } = await import('./structuredOutputTool.ts');
      return new SyntheticOutputTool(config.getJsonSchema() ?? {});
    },
    alwaysSent: true,
    // The schema describes the answer of the main session. An agent doesn't get the tool even if
    // its config reports the same schema.
    existsWhen: config => isMainSession(config) && config.getJsonSchema() !== undefined,
  },
  {
    name: ToolNames.REPORT_FINDINGS,
    load: async config => new (await import('./reportFindingsTool.ts')).ReportFindingsTool(config),
    deferred: true,
  },
  {
    name: ToolNames.ARTIFACT,
    load: async config =>
      new (await import('./artifact/publish/artifactTool.ts')).ArtifactTool(config),
    deferred: true,
  },
  {
    name: ToolNames.RECORD_ARTIFACT,
    load: async config =>
      new (await import('./artifact/recordArtifactTool.ts')).RecordArtifactTool(config),
    existsWhen: config => config.isRecordArtifactEnabled(),
  },
  {
    name: ToolNames.TOOL_SEARCH,
    // The model finds deferred tools through this one, so it must not be held back itself. With
    // alwaysSent it is declared even when a permission rule defers it.
    load: async config => new (await import('./toolSearchTool.ts')).ToolSearchTool(config),
    alwaysSent: true,
  },
];

/** These come with the first resource that a server offers. */
export const RESOURCE_TOOLS: readonly BuiltinTool[] = [
  {
    name: ToolNames.READ_MCP_RESOURCE,
    // Not part of BUILTIN_TOOLS, so registration with the default catalogue leaves it out. It has
    // the same shape and can be passed as a catalogue of its own.
    load: async config =>
      new (await import('./readMcpResourceTool.ts')).ReadMcpResourceTool(config),
  },
];

/** A session without a team pays nothing for its tools. */
function hasTeam(config: Config): boolean {
  // As offeredWhile this is asked anew for each list, so the team tools come and go with the team.
  // Only writesSeldom asks it just once.
  return config.getActiveTeam() !== undefined;
}

/** Agents in the background report by themselves, and few are ever written to. */
function writesSeldom(config: Config): boolean {
  // Used as `deferred`, so the answer of the session's start stays. With no team and no other
  // sessions it is true and the message tools are held back; either one makes it false, and they
  // are sent from the start.
  return !hasTeam(config) && !hasOtherSessions(config);
}

/** A chat has loops of its own: schedules would end with this process. */
function hasSchedules(config: Config): boolean {
  // Both must hold: a session that works for a chat gets no schedule tools even with cron enabled.
  return config.isCronEnabled() && !worksForChat(config);
}

/** Agents work for their own task. */
function isMainSession(config: Config): boolean {
  // Compared by identity, so a derived config doesn't pass, however alike its values are.
  return getSessionConfig(config) === config;
}

/** Agents work in the mode and the folder that they were given, and without a user there is no yes. */
function canChangeSession(config: Config): boolean {
  // Stricter than isMainSession, since someone must be there to agree. A main session that runs
  // headless passes the first test and fails the second, so it gets neither the worktree tools nor
  // the one that enters plan mode.
  return !isDerivedConfig(config) && resolveInteractionMode(config) !== 'headless';
}

/** Registers what this session may have. Nothing is loaded yet. */
export async function registerBuiltinTools(
  config: Config,
  registry: ToolRegistry,
  catalogue: readonly BuiltinTool[] = BUILTIN_TOOLS,
): Promise<void> {
  // One entry after the other, although each may wait for the permission manager. The registry
  // lists names in the order of their registration, and parallel checks would let the fastest
  // answer come first.
  for (const tool of catalogue) {
    const { name, load, deferred, deferredWhile, alwaysSent, existsWhen, offeredWhile } = tool;
    // The checks that need no waiting come first, so the permission manager is never asked about a
    // tool that the session or its settings rule out.
    if (existsWhen && !existsWhen(config)) continue;
    if (!isToolEnabled(name, config.getCoreTools(), config.getExcludeTools())) continue;
    const status = await readRegistrationStatus(config, name);
    if (status === 'disabled') continue;
    // Factories of the registry take no arguments, so the config is bound here. Nothing runs until
    // the registry is asked to load the tool.
    const factory = () => load(config);
    const isDeferred = typeof deferred === 'function' ? deferred(config) : deferred;
    // Either reason is enough, and the registry doesn't tell them apart: isPermissionDeferred is
    // also true for a tool that only its catalogue entry defers. A name that the registry refuses
    // as disabled gets no factory and isn't marked as deferred.
    if (isDeferred || status === 'deferred')
      registry.registerPermissionDeferredFactory(name, factory);
    else registry.registerFactory(name, factory);
    if (deferredWhile) registry.deferWhile(name, () => deferredWhile(config));
    // Set only when the entry has a condition, because the registry offers a name without one. A
    // false answer outweighs a reveal: the tool is then neither listed nor loaded.
    if (offeredWhile) registry.offerOnlyWhile(name, () => offeredWhile(config));
    // A reveal overrides all three ways of deferring: the tool's own wish, the mark set above and
    // deferWhile. It doesn't bring in a tool that was dropped earlier in the loop.
    if (alwaysSent) {
      registry.revealDeferredTool(name);
      // Removing a server's tools also clears the reveals of their names, unless they are pinned.
      registry.pinDeferredToolReveal(name);
    }
  }
}

type RegistrationStatus = 'registered' | 'deferred' | 'disabled';

/**
 * Never rejects, so a failing check costs the session that one tool and the loop goes on with the
 * next.
 */
async function readRegistrationStatus(config: Config, name: string): Promise<RegistrationStatus> {
  try {
    const manager = config.getPermissionManager();
    // The await has to stay inside the try: a promise returned as it is would reject outside, past
    // the catch. Without a manager there are no rules to ask, and the tool is registered normally.
    return manager ? await manager.getToolRegistrationStatus(name) : 'registered';
  } catch (error) {
    // A tool that the rules could not judge is not offered.
    log.warn(`Failed to check permissions for tool "${name}", skipping registration:`, error);
    return 'disabled';
  }
}

/**
 * Declared last, yet ready in time: the function that uses it runs only when called, after the
 * module has been evaluated.
 */
const log = createDebugLogger('TOOLS');
