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
  reasoningSelection: ReasoningSelection | undefined;
  private readonly id: string;
  private readonly config: Config;
  private readonly client: AcpClient;
  private lastMode: string;

  constructor(id: string, config: Config, client: AcpClient) {
    this.id = id;
    this.config = config;
    this.client = client;
    this.lastMode = config.getApprovalMode();
  }

  setMode(modeId: string): void {
    this.lastMode = changeMode(this.config, modeId);
    this.client.notify(MODE_UPDATE_METHOD, describeMode(this.config, this.id));
    this.tellOptions();
  }

  /** After each turn: a tool or an answer of the user may have changed the mode. */
  async tellOwnModeChange(): Promise<void> {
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
    this.tellOptions();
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

  tellOptions(): void {
    const configOptions = buildConfigOptions(this.config, this.reasoningSelection);
    this.client
      .sendUpdate(this.id, { sessionUpdate: 'config_option_update', configOptions })
      .catch(error => logger.debug('config_option_update failed', error));
  }
}

const logger = createDebugLogger('ACP');
