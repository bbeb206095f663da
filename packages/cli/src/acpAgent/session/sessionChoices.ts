import { isDeepStrictEqual } from 'node:util';
import type { SessionConfigOption } from '@agentclientprotocol/sdk';
import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { ReasoningSelection } from '@tarn-code/core/models/reasoning/reasoningSelection';
import { recordDaemonSessionModelFromConfig } from '@tarn-code/core/sessions/recording/sessionModelRecord';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { AcpClient } from '../acpClient.ts';
import { invalidParams } from '../requestErrors.ts';
import { buildConfigOptions, readCurrentModelId } from '../sessionPayloads.ts';
import { changeMode, describeMode, MODE_UPDATE_METHOD } from './modes.ts';

/** Mode, model and effort of a session: what the client chooses, and is told when they change. */
export class SessionChoices {
  private selection: { effort: ReasoningSelection; reasoning: unknown } | undefined;
  private toldOptions: readonly SessionConfigOption[] = [];
  private readonly id: string;
  private readonly config: Config;
  private readonly client: AcpClient;
  private readonly onModeChange: (isAboutPlan: boolean) => void;
  private lastMode: string;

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
  }

  setMode(modeId: string): void {
    const before = this.config.getApprovalMode();
    this.lastMode = changeMode(this.config, modeId);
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
    try {
      await this.config.setModel(modelId);
    } catch (error) {
      throw invalidParams(getErrorMessage(error));
    }
    await recordDaemonSessionModelFromConfig(this.config);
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
