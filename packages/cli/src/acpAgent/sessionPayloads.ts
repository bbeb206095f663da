/** What a client shows of a session: its modes, its models, its options. */
import type { SessionConfigOption, SessionModeState } from '@agentclientprotocol/sdk';
import { APPROVAL_MODES, ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { Config } from '@tarn-code/core/config/config';
import {
  ACP_ROUTE_ID_PREFIX,
  buildAcpModelOptions,
  getCurrentAcpModelId,
} from '@tarn-code/core/models/acpModelOptions';
import { buildModelReasoningConfigPreview } from '@tarn-code/core/models/reasoning/effortOption';
import type { AppliedReasoningCapabilities } from '@tarn-code/core/models/reasoning/reasoningCapabilities';
import {
  getConfiguredModelReasoning,
  parseReasoningSelection,
  REASONING_EFFORT_DEFAULT,
  REASONING_EFFORT_NONE,
  type ReasoningSelection,
} from '@tarn-code/core/models/reasoning/reasoningSelection';
import { tokenLimit } from '@tarn-code/core/models/tokenLimits';
import {
  formatApprovalModeDescription,
  formatApprovalModeName,
} from '../slashCommands/settings/approvalModeTexts.ts';

export interface ModelsPayload {
  /**
   * Empty when no id can be told for the model in use. A client that needs a valid choice should
   * look for it in `availableModels`.
   */
  currentModelId: string;
  availableModels: Array<{
    modelId: string;
    name: string;
    description: string | null;
    /**
     * The size in the model's own entry wins. The limit looked up by `model.id` stands in when the
     * entry has none.
     */
    _meta: { contextLimit: number };
  }>;
}

export function buildAvailableModels(config: Config): ModelsPayload {
  return {
    currentModelId: readCurrentModelId(config) ?? '',
    availableModels: buildAcpModelOptions(config.getAllConfiguredModels()).map(
      ({ modelId, model }) => ({
        modelId,
        name: model.label,
        description: model.description ?? null,
        _meta: { contextLimit: model.contextWindowSize ?? tokenLimit(model.id) },
      }),
    ),
  };
}

/**
 * Matches against options built from the same configured models as in `buildAvailableModels`, so
 * that both speak of the same ids. Undefined means that there is no match.
 */
export function readCurrentModelId(config: Config): string | undefined {
  const options = buildAcpModelOptions(config.getAllConfiguredModels());
  const runtime = config.getActiveRuntimeModelSnapshot();
  // A runtime model goes before the configured one, so this has to be asked first:
  // `config.getModel()` is not looked at while a snapshot is active.
  if (runtime) return getCurrentAcpModelId(options, runtime.id, runtime.authType);
  return getCurrentAcpModelId(
    options,
    config.getModel().trim(),
    config.getAuthType(),
    config.getCurrentModelRegistryBaseUrl(),
  );
}

export function buildModesData(config: Config): SessionModeState {
  const currentModeId = config.getApprovalMode();
  // Outside plan mode the spread adds nothing, and `_meta` is missing. In plan mode it names the
  // mode for carrying out the plan, or the mode before planning when none was picked.
  return {
    currentModeId,
    availableModes: APPROVAL_MODES.map(id => ({
      id,
      name: formatApprovalModeName(id),
      description: formatApprovalModeDescription(id),
    })),
    ...(currentModeId === ApprovalMode.PLAN && {
      _meta: { planExecutionMode: config.getPlanExecutionMode() ?? config.getPrePlanMode() },
    }),
  };
}

export const MODE_OPTION_ID = 'mode';
export const MODEL_OPTION_ID = 'model';

/**
 * All choices of a session in one list: a client that gets any leaves the older forms aside, so none
 * may be missing here.
 */
export function buildConfigOptions(
  config: Config,
  selection?: ReasoningSelection,
): SessionConfigOption[] {
  // The older forms come from the same two builders, so the list and those forms agree on ids and
  // current values.
  const { currentModeId, availableModes } = buildModesData(config);
  const { currentModelId, availableModels } = buildAvailableModels(config);
  // The model choice is put in only if the current id is among the models offered, because a
  // select must not point at a value that it doesn't list. With models `a` and `b` and the current
  // id `c`, the list holds the mode and, where there are any, the effort options.
  return [
    {
      id: MODE_OPTION_ID,
      name: 'Mode',
      category: 'mode',
      type: 'select',
      description: 'What runs without a question',
      currentValue: currentModeId,
      options: availableModes.map(({ id, ...texts }) => ({ value: id, ...texts })),
    },
    ...(availableModels.some(({ modelId }) => modelId === currentModelId)
      ? [
          {
            ...({ id: MODEL_OPTION_ID, name: 'Model', category: 'model', type: 'select' } as const),
            currentValue: currentModelId,
            options: availableModels.map(({ modelId, name, description }) => ({
              value: modelId,
              name,
              description,
            })),
          },
        ]
      : []),
    ...(buildEffortOptions(config, selection) ?? []),
  ];
}

/**
 * Works out what to show as chosen from the caller's selection or the generator's settings, then
 * has the preview built from it. Undefined means that the model offers no such option, and
 * `buildConfigOptions` adds nothing.
 */
function buildEffortOptions(
  config: Config,
  selection: ReasoningSelection | undefined,
): SessionConfigOption[] | undefined {
  const generator = config.getContentGeneratorConfig();
  const { reasoning } = generator ?? {};
  // A selection from the caller goes before the stored setting. `false` has no effort to read, so
  // it is parsed like a missing setting.
  const chosen =
    selection ?? parseReasoningSelection(reasoning === false ? undefined : reasoning?.effort);
  // The parsing above can't tell `false` from a missing setting, so being switched off is found
  // out here on its own.
  const isOff = selection === REASONING_EFFORT_NONE || reasoning === false;
  // "None" and "default" are choices but no levels. With no stored setting, choosing the default
  // gives `{ enabled: true }` and choosing none gives `{ enabled: false }`, both without an
  // effort.
  const effort =
    chosen === REASONING_EFFORT_NONE || chosen === REASONING_EFFORT_DEFAULT ? undefined : chosen;
  return buildModelReasoningConfigPreview(
    generator?.model ?? config.getModel(),
    { enabled: !isOff, ...(effort && { effort }) },
    getModelReasoningConfiguration(config),
    generator,
  );
}

/** What the model's own entry says of its thinking. */
export function getModelReasoningConfiguration(
  config: Config,
  currentAcpModelId: string | undefined = readCurrentModelId(config),
): AppliedReasoningCapabilities | undefined {
  // The configured entry says nothing of a runtime model or of an id with the route prefix, so
  // both leave before it is read. An explicit `undefined` as the second argument also makes the
  // current id be looked up.
  if (config.getActiveRuntimeModelSnapshot()) return undefined;
  if (currentAcpModelId?.startsWith(ACP_ROUTE_ID_PREFIX)) return undefined;
  return getConfiguredModelReasoning(config);
}
