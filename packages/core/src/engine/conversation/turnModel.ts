import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { InputModalities } from '../../models/modelModalities.ts';
import { tokenLimit } from '../../models/tokenLimits.ts';
import { turnModalitiesContext } from '../../runtime/asyncContexts.ts';
import type { LlmChat } from '../chat/llmChat.ts';
import { findModelView } from '../chat/modelRoute.ts';
import { computeThresholds } from '../compression/thresholds.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import type { FullTurnAnswer } from '../scheduler/toolResultImages.ts';
import { isAtEndpoint } from '../visionBridge/selectModel.ts';

/**
 * The model that answers one turn, when that is not the session's: a command has named it, or a tool
 * has returned pictures that the session's own model can't see.
 */
export class TurnModel {
  readonly promptId: string | undefined;
  private readonly config: Config;
  private readonly isNamed: boolean;
  private current: string | undefined;
  private modalities: Promise<InputModalities | undefined> | undefined;
  private move: Promise<boolean> | undefined;

  constructor(config: Config, promptId?: string, named?: string) {
    this.promptId = promptId;
    this.config = config;
    this.isNamed = named !== undefined;
    this.current = named;
  }

  /** Nothing for that of the session. */
  get selector(): string | undefined {
    return this.current;
  }

  /** Tools return what the model takes that reads their results. */
  async runCalls<Result>(run: () => Promise<Result>): Promise<Result> {
    const { config, current } = this;
    if (current === undefined) return run();
    this.modalities ??= findSettings(config, current).then(settings => settings?.modalities);
    return turnModalitiesContext.run(await this.modalities, run);
  }

  /**
   * Whether the rest of the turn goes to the model that sees the pictures of a tool. If not, that model
   * describes them. Calls that run side by side ask at the same time, and get the same answer.
   */
  async mayMoveTo(selector: string, chat: LlmChat): Promise<FullTurnAnswer> {
    if (this.move) return (await this.move) && 'moved-already';
    this.move = this.judgeMove(selector, chat);
    const isMoving = await this.move;
    if (isMoving) this.current = selector;
    return isMoving;
  }

  private async judgeMove(selector: string, chat: LlmChat): Promise<boolean> {
    const { config } = this;
    // The author of the command wants its model.
    if (this.isNamed) return false;
    const settings = await findSettings(config, selector);
    if (!settings?.modalities?.image) return false;
    return isWhereSessionIs(config, settings) && fits(config, settings, chat);
  }
}

/**
 * The whole conversation would go along. Another provider gets the pictures that it has to describe,
 * and nothing else that the user has not sent there himself.
 */
function isWhereSessionIs(config: Config, settings: ContentGeneratorConfig): boolean {
  const { authType, baseUrl } = config.getContentGeneratorConfig() ?? {};
  const chosen = config.getDefaultVisionBridgeModel();
  return [settings, chosen].every(model => model && isAtEndpoint(model, authType, baseUrl));
}

/** A picture is not worth a summary of all that was said before it. */
function fits(config: Config, settings: ContentGeneratorConfig, chat: LlmChat): boolean {
  const window = settings.contextWindowSize || tokenLimit(settings.model ?? '');
  const { auto } = computeThresholds(window, config.getAutoCompactThreshold());
  return chat.estimatePromptTokens() < auto;
}

async function findSettings(
  config: Config,
  selector: string,
): Promise<ContentGeneratorConfig | undefined> {
  try {
    const view = await findModelView(config, selector);
    return view ? view.contentGeneratorConfig : config.getContentGeneratorConfig();
  } catch (error) {
    // The request to the model will say it, if there is one.
    log.debug(`The model "${selector}" can't be used:`, error);
    return undefined;
  }
}

const log = createDebugLogger('CONVERSATION');
