import { isDeepStrictEqual } from 'node:util';
import type { SessionConfigOption } from '@agentclientprotocol/sdk';
import {
  ApprovalMode,
  isStricterMode,
  readApprovalMode,
} from '@tarn-code/core/config/approvalMode';
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { parseAcpModelOption } from '@tarn-code/core/models/acpModelOptions';
import type { ReasoningSelection } from '@tarn-code/core/models/reasoning/reasoningSelection';
import { recordDaemonSessionModelFromConfig } from '@tarn-code/core/sessions/recording/sessionModelRecord';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readText } from '@tarn-code/core/utils/json/members';
import type { AcpClient } from '../acpClient.ts';
import { invalidParams } from '../requestErrors.ts';
import { buildConfigOptions, readCurrentModelId } from '../sessionPayloads.ts';
import { changeMode, describeMode, MODE_UPDATE_METHOD, type ModeChange } from './modes.ts';

/** Mode, model and effort of a session: what the client chooses, and is told when they change. */
export class SessionChoices {
  private selection: { effort: ReasoningSelection; reasoning: unknown } | undefined;
  private toldOptions: readonly SessionConfigOption[] = [];
  private readonly id: string;
  private readonly config: Config;
  private readonly client: AcpClient;
  private readonly onModeChange: (isAboutPlan: boolean) => void;
  private lastMode: string;
  /** That which the transcript knows, or else a session begins with anyway. */
  private recordedMode: string | undefined;

  constructor(
    id: string,
    config: Config,
    client: AcpClient,
    onModeChange: (isAboutPlan: boolean) => void,
  ) {
    this.id = id;
    this.config = config;
    this.client = client;
    this.onModeChange = onModeChange;
    this.lastMode = config.getApprovalMode();
    this.recordedMode = this.lastMode;
  }

  /**
   * A session that was left in a stricter mode than it would begin with comes back in that one. A
   * looser one has to be chosen anew: what the user allowed yesterday, he may not expect today.
   */
  restoreMode(records: readonly ChatRecord[]): void {
    const { config } = this;
    const record = records.findLast(({ subtype }) => subtype === 'session_mode');
    // From plan mode, a session goes back to the one before it.
    for (const member of ['planExecutionMode', 'mode']) {
      const left = readApprovalMode(readText(record?.systemPayload, member));
      if (!left) continue;
      this.recordedMode = left;
      if (isStricterMode(left, config.getApprovalMode())) config.setApprovalMode(left);
    }
    this.lastMode = config.getApprovalMode();
  }

  /** With a prompt, or after one: a session in which nothing was said leaves no transcript. */
  recordMode({ hasPrompt = this.hasConversation() } = {}): void {
    const { config } = this;
    const mode = config.getApprovalMode();
    if (!hasPrompt || mode === this.recordedMode) return;
    const planExecutionMode = config.getPlanExecutionMode() ?? config.getPrePlanMode();
    config
      .getChatRecordingService()
      ?.recordSessionMode({ mode, ...(planExecutionMode && { planExecutionMode }) });
    this.recordedMode = mode;
  }

  /** What was recorded may stand on a branch that was left. */
  noteHistoryChange(): void {
    this.recordedMode = undefined;
    this.recordMode();
  }

  private hasConversation(): boolean {
    return Boolean(this.config.getChatRecordingService()?.getTurnParentUuids().length);
  }

  setMode(modeId: string, options: ModeChange = {}): void {
    const before = this.config.getApprovalMode();
    this.lastMode = changeMode(this.config, modeId, options);
    this.recordMode();
    const modes: readonly string[] = [before, this.lastMode];
    if (before !== this.lastMode) this.onModeChange(modes.includes(ApprovalMode.PLAN));
    this.client.notify(MODE_UPDATE_METHOD, describeMode(this.config, this.id));
    this.tellOptions();
  }

  /** After each prompt: a tool, an answer or a command of the user may have changed something. */
  async tellOwnChanges(): Promise<void> {
    await this.tellOwnModeChange();
    if (!isDeepStrictEqual(this.buildOptions(), this.toldOptions)) this.tellOptions();
  }

  private async tellOwnModeChange(): Promise<void> {
    const currentModeId = this.config.getApprovalMode();
    if (currentModeId === this.lastMode) return;
    this.lastMode = currentModeId;
    this.recordMode();
    const legacyFrameSent = await this.client
      .sendUpdate(this.id, { sessionUpdate: 'current_mode_update', currentModeId })
      .then(
        () => true,
        error => {
          logger.debug('current_mode_update notification failed', error);
          return false;
        },
      );
    const description = describeMode(this.config, this.id);
    this.client.notify(MODE_UPDATE_METHOD, { ...description, legacyFrameSent });
  }

  /** Gives the id under which the model is listed. */
  async setModel(modelId: string): Promise<string> {
    const wanted = parseAcpModelOption(modelId).modelId;
    if (!this.config.getAllConfiguredModels().some(({ id }) => id === wanted)) {
      throw invalidParams(`There is no model "${modelId}" to choose.`);
    }
    try {
      await this.config.setModel(modelId);
    } catch (error) {
      throw invalidParams(getErrorMessage(error));
    }
    // The first prompt records it as well.
    if (this.hasConversation()) await recordDaemonSessionModelFromConfig(this.config);
    this.tellOptions();
    return readCurrentModelId(this.config) ?? modelId;
  }

  /** "Default" can't be told from the effort that it stands for. */
  noteEffort(effort: ReasoningSelection): void {
    this.selection = { effort, reasoning: this.readReasoning() };
    this.tellOptions();
  }

  /** For an answer to the client, which needs no further word then. */
  giveOptions(): SessionConfigOption[] {
    const options = this.buildOptions();
    this.toldOptions = options;
    return options;
  }

  buildOptions(): SessionConfigOption[] {
    const { config, selection } = this;
    // A command may have changed the effort since it was chosen.
    const isCurrent = isDeepStrictEqual(selection?.reasoning, this.readReasoning());
    return buildConfigOptions(config, isCurrent ? selection?.effort : undefined);
  }

  private readReasoning(): unknown {
    return structuredClone(this.config.getContentGeneratorConfig()?.reasoning);
  }

  private tellOptions(): void {
    const configOptions = this.giveOptions();
    this.client
      .sendUpdate(this.id, { sessionUpdate: 'config_option_update', configOptions })
      .catch(error => logger.debug('config_option_update failed', error));
  }
}

const logger = createDebugLogger('ACP');
