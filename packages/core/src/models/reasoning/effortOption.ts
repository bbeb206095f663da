/*
 * Builds the thinking selector that an editor offers for a model. The model's capabilities say
 * which choices exist, the caller's state says which one is in effect, and a generator
 * configuration, when given, is searched for request settings that decide the effort instead.
 * Those findings are laid over the state before the choices are listed. The result is undefined
 * when the model has no thinking record or fewer than two choices remain.
 */
import type { ContentGeneratorConfig } from '../../engine/contentGenerator/contentGeneratorConfig.ts';
import type { ReasoningConfig } from '../generationConfig.ts';
import {
  type AppliedReasoningCapabilities,
  getModelConfiguration,
} from './reasoningCapabilities.ts';
import { normalizeReasoningEffort, type ReasoningEffort } from './reasoningEffort.ts';
import { getGptReasoningCapabilities } from './reasoningModelTables.ts';
import {
  REASONING_EFFORT_DEFAULT,
  REASONING_EFFORT_NONE,
  type ReasoningSelection,
} from './reasoningSelection.ts';

/** What an editor shows: the choice in effect, and how thinking could be turned on again. */
export interface EffortOptionState {
  enabled?: boolean;
  effort?: ReasoningEffort;
  /** What turns thinking back on when no tier can. */
  enableValue?: typeof REASONING_EFFORT_DEFAULT;
  /**
   * Matters only while thinking is off, and only false counts: it then removes the default and
   * every tier from the choices.
   */
  canEnable?: boolean;
}

/** A choice among texts, as the Agent Client Protocol describes session options. */
export interface EffortOption {
  id: typeof EFFORT_OPTION_ID;
  name: string;
  description: string;
  category: 'thought_level';
  type: 'select';
  currentValue: ReasoningSelection;
  options: Array<{ value: ReasoningSelection; name: string }>;
}

export const EFFORT_OPTION_ID = 'reasoning_effort';

export function buildModelReasoningConfigPreview(
  modelId: string | undefined,
  state: EffortOptionState = {},
  configured?: unknown,
  config?: ContentGeneratorConfig,
): EffortOption[] | undefined {
  const capabilities = getModelConfiguration(modelId, configured)?.reasoning;
  if (!capabilities?.thinking) return undefined;
  // The overlay is spread last, so a key it holds as undefined still erases the state's value.
  // That is how a request that implies the default effort clears a tier chosen in the session.
  const shown = { ...state, ...overlayRequestSettings(modelId, state, config) };
  const option = buildEffortOption(capabilities, shown);
  return option && [option];
}

function overlayRequestSettings(
  modelId: string | undefined,
  state: EffortOptionState,
  config: ContentGeneratorConfig | undefined,
): EffortOptionState {
  if (!config) return {};
  const reasoning = effectiveReasoning(state, config);
  const override = findGptOverride(modelId, config, reasoning);
  // Asked as if thinking were not switched off, because findGptOverride finds nothing for false.
  // This shows what the request settings would do once thinking came back.
  const enableOverride = findGptOverride(modelId, config, undefined);
  const overlay: EffortOptionState = {};
  if (override) {
    overlay.enabled = override.enabled;
    overlay.effort = override.impliesDefaultEffort ? undefined : override.effort;
  }
  if (enableOverride?.blocksEffortChange) {
    if (reasoning === false) overlay.enabled = false;
    // If the request settings themselves make the model think, the default is enough to turn it
    // on, and tiers are withheld since the request would outvote them. With a request effort of
    // 'none' on gpt-5.2, enabled and canEnable are both false, only 'none' is offered, and the
    // option disappears.
    if (enableOverride.enabled && config.reasoning !== false) {
      overlay.enableValue = REASONING_EFFORT_DEFAULT;
    } else {
      overlay.canEnable = false;
    }
  }
  return overlay;
}

function effectiveReasoning(
  state: EffortOptionState,
  config: ContentGeneratorConfig,
): ReasoningConfig | undefined {
  // An undecided state defers to the configuration; otherwise the state wins, and false passes
  // through as thinking off.
  if (state.enabled === undefined) return config.reasoning;
  return state.enabled && { effort: state.effort };
}

interface GptOverride {
  enabled: boolean;
  effort?: ReasoningEffort;
  impliesDefaultEffort: boolean;
  blocksEffortChange: boolean;
}

/**
 * Whether the request's own settings decide how much an OpenAI reasoning model thinks. The extra
 * body wins on the wire, then the sampling parameters. Thinking switched off stays off.
 */
function findGptOverride(
  modelId: string | undefined,
  config: ContentGeneratorConfig,
  reasoning: ReasoningConfig | undefined,
): GptOverride | undefined {
  const gpt = getGptReasoningCapabilities(modelId);
  if (!gpt || reasoning === false) return undefined;
  for (const layer of [config.extra_body, config.samplingParams]) {
    const value = layer?.['reasoning_effort'] ?? readNestedEffort(layer?.['reasoning']);
    // A layer with a reasoning entry but no effort in it still decides, and means the model's
    // default. A layer with neither key leaves the decision to the next one.
    if (value === undefined && layer?.['reasoning'] === undefined) continue;
    const effort = normalizeReasoningEffort(value);
    const isDefault = value === undefined || value === null;
    return {
      enabled: isDefault ? gpt.defaultEnabled : value !== REASONING_EFFORT_NONE,
      effort,
      impliesDefaultEffort: isDefault,
      blocksEffortChange: true,
    };
  }
  return undefined;
}

function readNestedEffort(reasoning: unknown): unknown {
  return typeof reasoning === 'object' && reasoning !== null && 'effort' in reasoning
    ? reasoning.effort
    : undefined;
}

function buildEffortOption(
  capabilities: AppliedReasoningCapabilities,
  state: EffortOptionState,
): EffortOption | undefined {
  const canDisable = capabilities.canDisable !== false;
  const efforts = capabilities.toggleOnly ? [] : (capabilities.efforts ?? []);
  const isOff = state.enabled === false;
  const canTurnOn = !isOff || state.canEnable !== false;
  const offered: ReasoningSelection[] = [
    ...(canTurnOn ? [REASONING_EFFORT_DEFAULT] : []),
    ...(canTurnOn && !state.enableValue ? efforts : []),
    ...(canDisable || isOff ? [REASONING_EFFORT_NONE] : []),
  ];
  const currentValue: ReasoningSelection = isOff
    ? REASONING_EFFORT_NONE
    : (state.effort ?? REASONING_EFFORT_DEFAULT);
  // The value in effect must be among the choices even when it cannot be picked anew: with 'low'
  // set in the extra body, gpt-5.2 yields default, none, low.
  if (!offered.includes(currentValue)) offered.push(currentValue);
  // A model that can only be on, such as minimax-m2, has just the default here, so there is
  // nothing to choose.
  if (offered.length < 2) return undefined;
  return {
    id: EFFORT_OPTION_ID,
    name: 'Thinking',
    description: 'How much the model thinks before it answers',
    category: 'thought_level',
    type: 'select',
    currentValue,
    options: offered.map(value => ({ value, name: SELECTION_NAMES[value] })),
  };
}

const SELECTION_NAMES: Readonly<Record<ReasoningSelection, string>> = {
  default: 'Default',
  none: 'Off',
  low: 'Low',
  medium: 'Medium',
  high: 'High',
  xhigh: 'Extra high',
  max: 'Maximum',
};
