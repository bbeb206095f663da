import type { SetSessionConfigOptionRequest } from '@agentclientprotocol/sdk';
import { SESSION_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { EFFORT_OPTION_ID } from '@tarn-code/core/models/reasoning/effortOption';
import {
  applyReasoningSelection,
  clearReasoningRequestOverrides,
  getConfiguredModelReasoning,
  getDefaultReasoningConfig,
  isReasoningSelectionSupported,
  parseReasoningSelection,
  REASONING_EFFORT_DEFAULT,
  type ReasoningSelection,
} from '@tarn-code/core/models/reasoning/reasoningSelection';
import { readMember } from '@tarn-code/core/utils/json/members';
import { SettingScope } from '../config/settings/settings.ts';
import { invalidParams } from './requestErrors.ts';
import type { Session } from './session/acpSession.ts';
import { buildAvailableModels, MODE_OPTION_ID, MODEL_OPTION_ID } from './sessionPayloads.ts';

/** Gives the `_meta` of the answer, where there is something to say. */
export async function changeConfigOption(
  session: Session,
  { configId, value, _meta }: SetSessionConfigOptionRequest,
): Promise<{ _meta?: Record<string, unknown> }> {
  if (typeof value !== 'string') throw invalidParams(`${configId} takes one of its values.`);
  switch (configId) {
    case MODE_OPTION_ID:
      session.choices.setMode(value);
      return {};
    case MODEL_OPTION_ID:
      // `session/set_model` also takes the name alone.
      if (!buildAvailableModels(session.config).availableModels.some(it => it.modelId === value)) {
        throw invalidParams(`There is no model "${value}" to choose.`);
      }
      return { _meta: { tarnModelSwitch: { modelId: await session.choices.setModel(value) } } };
    case EFFORT_OPTION_ID: {
      const selection = selectEffort(session, value);
      if (readMember(_meta, SESSION_META_KEYS.persistReasoningSelection) !== true) return {};
      writeReasoningSelection(session, selection);
      return { _meta: { [SESSION_META_KEYS.reasoningSelectionPersisted]: true } };
    }
    default:
      throw invalidParams(`Unknown configuration option: ${configId}`);
  }
}

/** A daemon may also want to plan before, and later sessions to begin in the same mode. */
export function changeSessionMode(session: Session, modeId: string, meta: unknown): void {
  const planMode = readMember(meta, SESSION_META_KEYS.planMode);
  const isPersisted = readMember(meta, SESSION_META_KEYS.persistApprovalMode) === true;
  session.choices.setMode(modeId, {
    ...(typeof planMode === 'boolean' && { planMode }),
    ...(isPersisted && { save: () => writeApprovalMode(session, modeId) }),
  });
}

/** In the home folder, the settings of the project are those of the user. */
function writeApprovalMode({ settings }: Session, mode: string): void {
  if (!settings.isTrusted) throw invalidParams('The folder is not trusted, so it sets nothing');
  const scope = settings.workspaceSettingsActive ? SettingScope.Workspace : SettingScope.User;
  settings.setValue(scope, 'tools.approvalMode', mode, undefined, { throwOnWriteFailure: true });
}

function selectEffort(session: Session, value: string): ReasoningSelection {
  const { config, settings } = session;
  const selection = parseReasoningSelection(value);
  const generator = config.getContentGeneratorConfig();
  const modelId = generator?.model ?? config.getModel();
  const configured = getConfiguredModelReasoning(config, modelId);
  const isSupported =
    selection !== undefined &&
    isReasoningSelectionSupported(modelId, selection, generator?.thinkingMandatory, configured);
  if (!isSupported) throw invalidParams(`${modelId} has no reasoning effort "${value}".`);
  if (generator && configured && !configured.toggleOnly) clearReasoningRequestOverrides(generator);
  applyReasoningSelection(config, selection, getDefaultReasoningConfig(config, settings));
  session.choices.noteEffort(selection);
  return selection;
}

/** Fails before anything has changed when the file can't be written. */
function writeReasoningSelection({ settings }: Session, selection: ReasoningSelection): void {
  const value = selection === REASONING_EFFORT_DEFAULT ? undefined : selection;
  settings.setValue(SettingScope.User, 'model.reasoningEffort', value, undefined, {
    throwOnWriteFailure: true,
  });
}
