/** The config of an agent that the user does not see, and that may do nothing but look after memories. */
import { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import { deriveConfig } from '../../config/derivedConfig.ts';
import { PermissionManager } from '../../permissions/permissionManager.ts';
import type { PermissionCheckContext } from '../../permissions/ruleMatchers.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { findSecret } from '../../utils/text/secretPatterns.ts';
import {
  createPinnedMemoryRoots,
  evaluateScopedDecision,
  isAllowedMemoryPath,
  isProtectedPinnedMemoryPath,
  type MemoryScopeOptions,
  mergePermissionDecision,
  type PinnedMemoryRoot,
} from './memoryPathDecisions.ts';
import { MEMORY_WRITE_TOOLS } from './writtenScopes.ts';

export function createMemoryScopedConfig(config: Config, options: MemoryScopeOptions): Config {
  const { includeProjectMemory = true, includeUserMemory = true } = options;
  const projectRoot = config.getProjectRoot();
  const scope: MemoryScope = {
    projectRoot,
    options,
    pinnedRoots: createPinnedMemoryRoots(projectRoot, includeProjectMemory, includeUserMemory),
  };
  const parent = config.getPermissionManager() ?? new PermissionManager(config);
  const permissions = scopePermissions(parent, scope);
  return deriveConfig<Config>(createHiddenConfig(config), {
    getPermissionManager: () => permissions,
  });
}

/**
 * A view of the session that leaves no trace in it: nothing of it is recorded or can be undone, and
 * the user is not asked. Its approval mode is always the same, whatever the user has chosen for his work.
 */
export function createHiddenConfig(config: Config): Config {
  return deriveConfig<Config>(createHiddenRememberConfig(config, { disableHooks: true }), {
    approvalMode: ApprovalMode.DEFAULT,
    getApprovalMode: () => ApprovalMode.DEFAULT,
    getShouldAvoidPermissionPrompts: () => true,
    getFileHistoryService: nothing,
    getGoalRuntime: nothing,
    getMemoryManager: nothing,
    getMcpClientManager: nothing,
    getSkillManager: nothing,
    getCronScheduler: nothing,
    getConditionalRules: nothing,
    // A command that goes on in the background would show up in the user's list.
    getBackgroundShellRegistry: nothing,
    getMonitorRegistry: nothing,
    isImageGenerationEnabled: () => false,
    startActiveTodoWorkChain: nothing,
    startAutomaticActiveTodoWorkChain: nothing,
  });
}

/** For a run that leaves no transcript. */
export function createHiddenRememberConfig(
  config: Config,
  { disableHooks = false }: { disableHooks?: boolean } = {},
): Config {
  return deriveConfig<Config>(config, {
    getChatRecordingService: nothing,
    getTranscriptPath: () => '',
    ...(disableHooks && {
      getDisableAllHooks: () => true,
      getHookSystem: nothing,
      getMessageBus: nothing,
    }),
  });
}

function nothing(): undefined {
  return undefined;
}

interface MemoryScope {
  projectRoot: string;
  options: MemoryScopeOptions;
  pinnedRoots: readonly PinnedMemoryRoot[];
}

/** The session's own rules still count where they are stricter. */
function scopePermissions(parent: PermissionManager, scope: MemoryScope): PermissionManager {
  const { projectRoot, options, pinnedRoots } = scope;
  const scoped: PermissionManager = Object.create(parent);
  return Object.assign(scoped, {
    hasRelevantRules: () => true,
    async evaluate(context: PermissionCheckContext) {
      const decision = await evaluateScopedDecision(context, projectRoot, options, pinnedRoots);
      const isHarmful = (await showsForeignFiles(parent, context)) || holdsSecret(context);
      if (decision === 'deny' || isHarmful) return 'deny';
      return mergePermissionDecision(decision, await parent.evaluate(context), options);
    },
    findMatchingDenyRule: (context: PermissionCheckContext) =>
      parent.findMatchingDenyRule(context) ?? describeScope(context, scope),
  } satisfies Partial<PermissionManager>);
}

/** A command that only reads can still read keys, and what is read could end up in a memory. */
async function showsForeignFiles(
  parent: PermissionManager,
  context: PermissionCheckContext,
): Promise<boolean> {
  const { toolName, command, cwd, projectRoot = '', owner } = context;
  if (toolName !== ToolNames.SHELL || !command) return false;
  return (await parent.findClosedReads(command, cwd ?? projectRoot, owner)).length > 0;
}

/** Memories go with later requests, to whatever provider is in use by then. */
export function holdsSecret({ toolName, toolParams = {} }: PermissionCheckContext): boolean {
  if (!MEMORY_WRITE_TOOLS.has(toolName)) return false;
  const texts = [toolParams['content'], toolParams['new_string']];
  return texts.some(text => typeof text === 'string' && findSecret(text) !== undefined);
}

/** Why a call is refused; nothing for one that the scope doesn't mind. */
function describeScope(
  context: PermissionCheckContext,
  { projectRoot, options, pinnedRoots }: MemoryScope,
): string | undefined {
  const { toolName, filePath } = context;
  if (holdsSecret(context)) return `ManagedMemory(${toolName}: no secrets)`;
  switch (toolName) {
    case ToolNames.SHELL:
      return `ManagedMemory(${toolName}: ${options.allowShell ? 'only commands that read' : 'never'})`;
    case ToolNames.EDIT:
    case ToolNames.WRITE_FILE:
      if (options.protectPinnedMemory && isProtectedPinnedMemoryPath(filePath, pinnedRoots)) {
        return `ManagedMemory(${toolName}: pinned memories stay as they are)`;
      }
      break;
    case ToolNames.READ_FILE:
    case ToolNames.GREP_SEARCH:
    case ToolNames.LIST_DIRECTORY:
      if (!options.restrictReadsToMemoryPaths) return undefined;
      break;
    default:
      return undefined;
  }
  return isAllowedMemoryPath(filePath, projectRoot, options)
    ? undefined
    : `ManagedMemory(${toolName}: only within the memory folders)`;
}
