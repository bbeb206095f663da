/** Gives an agent a config of its own: its tools see its folder, its approval mode and its model. */

import type { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import { deriveStayingConfig, deriveWorktreeConfig } from '../../config/derivedConfig.ts';
import { keepInherited } from '../../config/sessionState.ts';
import { findModelView } from '../../engine/chat/modelRoute.ts';
import type { RuntimeContentGeneratorView } from '../../engine/contentGenerator/contentGeneratorConfig.ts';
import { deriveApprovalModeConfig } from '../../permissions/modes/setApprovalMode.ts';
import { getRuntimeContentGenerator } from '../../runtime/asyncContexts.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import type { SubagentConfig } from '../definitions/subagentConfig.ts';
import {
  limitForeignApprovalMode,
  reconcileResumedApprovalMode,
  resolveSubagentApprovalMode,
} from './approvalMode.ts';
import { applyPersistedCliFlagOverrides, type PersistedCliFlags } from './persistedCliFlags.ts';
import { selectAgentTools } from './toolSurface.ts';

/** How many agents stand above, and which one directly: none for the main conversation. */
export const agentPlaceOf = keepInherited<{
  depth: number;
  agentId?: string;
  name?: string;
}>({ depth: 0 });

export function canStartAgents(config: Config): boolean {
  return agentPlaceOf.get(config).depth < (config.getMaxSubagentDepth() ?? DEFAULT_MAX_DEPTH);
}

const DEFAULT_MAX_DEPTH = 3;

export interface Equipment {
  definition: SubagentConfig;
  agentId: string;
  /** From what the user was told when he had it started. */
  approvalMode?: ApprovalMode | undefined;
  /** Those of an earlier run. */
  earlierMode?: string | undefined;
  model?: string | undefined;
  persistedCliFlags?: PersistedCliFlags | undefined;
  /** If that is not the folder of the session or agent that starts this one. */
  workingDirectory?: string | undefined;
}

export interface EquippedAgent {
  own: Config;
  /** That of its own model, else that of the agent which has started it. Absent for the session's model. */
  runtimeView: RuntimeContentGeneratorView | undefined;
  cleanup: () => void;
}

export async function equipAgent(config: Config, equipment: Equipment): Promise<EquippedAgent> {
  const { definition, agentId, earlierMode, workingDirectory, persistedCliFlags } = equipment;
  const { model = definition.model } = equipment;
  const parentMode = config.getApprovalMode();
  const isTrusted = config.isTrustedFolder() === true;
  const wantedMode = resolveSubagentApprovalMode(parentMode, definition.approvalMode, isTrusted);
  const currentMode = limitForeignApprovalMode(wantedMode, parentMode, definition.level);
  const ownMode = earlierMode
    ? reconcileResumedApprovalMode(earlierMode, currentMode)
    : currentMode;
  const mode = equipment.approvalMode ?? ownMode;
  const filtering = config.getFileFilteringOptions();
  const place = workingDirectory
    ? deriveWorktreeConfig(config, workingDirectory, filtering)
    : deriveStayingConfig(config, filtering);
  const { config: own, cleanup } = deriveApprovalModeConfig(place, mode);
  try {
    if (persistedCliFlags) applyPersistedCliFlagOverrides(own, persistedCliFlags);
    agentPlaceOf.set(own, {
      depth: agentPlaceOf.get(config).depth + 1,
      agentId,
      name: definition.name,
    });
    const available = config.getToolRegistry()?.getAllToolNames() ?? [];
    const tools = selectAgentTools(definition, available).filter(
      name => name !== ToolNames.AGENT || canStartAgents(own),
    );
    const refused = available.filter(name => !tools.includes(name));
    const disabled = new Set([...config.getDisabledTools(), ...refused]);
    own.getDisabledTools = () => disabled;
    // Its calls stay out of the session's transcript.
    own.chatRecordingService = undefined;
    // What it is told, the conversation does not know.
    own.conditionalRules = config.getConditionalRules()?.forAgent();
    let runtimeView = getRuntimeContentGenerator();
    if (model) {
      const grades = config.getSubagentManager()?.getAvailableModelGrades() ?? {};
      const chosen = Object.hasOwn(grades, model) ? (grades[model] ?? model) : model;
      // A grade that the settings do not allow is no model either.
      const isGradeAlone = chosen === model && isGrade(config, model);
      if (isGradeAlone) {
        config.warnings.push(
          `The agent ${definition.name} works with the model of the session: agents.allowedGrades leaves out "${model}".`,
        );
      } else {
        own.getModel = () => chosen;
        // What is wrong with it, its first request will say.
        runtimeView = await findModelView(own, chosen).catch(() => undefined);
      }
    }
    await rebuildToolRegistryOnOverride(own, config);
    return { own, runtimeView, cleanup };
  } catch (error) {
    cleanup();
    throw error;
  }
}

function isGrade(config: Config, name: string): boolean {
  const { modelGrades = {} } = config.getAgentsSettings();
  return Object.hasOwn(modelGrades, name) && modelGrades[name] !== name;
}

/** A registry of its own, with the tools that the base's servers have brought. */
export async function rebuildToolRegistryOnOverride(own: Config, base: Config): Promise<void> {
  const inherited = base.getToolRegistry();
  const registry = await own.createToolRegistry();
  if (registry && inherited) registry.copyDiscoveredToolsFrom(inherited);
  own.toolRegistry = registry;
}
