import type { SessionValues } from '../../config/values.ts';
import { AuthType } from '../../models/authType.ts';
import type { RegistryBaseUrl, ResolvedModelConfig } from '../../models/modelRegistry.ts';
import { type ModelSelector, resolveModelId } from '../../models/modelSelector.ts';
import type { ContentGenerator } from '../contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import type { GeneratorOwner } from '../contentGenerator/contentGeneratorFactory.ts';
import {
  createRuntimeContentGeneratorView,
  type GeneratorBase,
} from '../contentGenerator/runtimeContentGenerator.ts';

/** A model with the way to it. */
export interface SideModelView {
  model: string;
  contentGenerator: ContentGenerator;
  contentGeneratorConfig: ContentGeneratorConfig;
}

/** What the client asks of a session. */
export interface BaseClientConfig
  extends GeneratorBase,
    GeneratorOwner,
    Pick<SessionValues, 'getEmbeddingModel'> {
  getContentGenerator(): ContentGenerator | undefined;
  getContentGeneratorConfig(): ContentGeneratorConfig | undefined;
}

/**
 * For small questions beside the conversation: each is complete in itself and leaves no trace in any
 * history. The session's own generator is read anew each time, since a sign-in replaces it.
 */
export class BaseLlmClient {
  private readonly config: BaseClientConfig;
  /** One generator for each other model, as long as its entry in the catalogue and its key are the same. */
  private readonly views = new Map<string, Promise<SideModelView>>();

  constructor(config: BaseClientConfig) {
    this.config = config;
  }

  async generateEmbedding(texts: readonly string[] = []): Promise<number[][]> {
    if (texts.length === 0) return [];
    const { embeddings } = await this.getOwnView().contentGenerator.embedContent({
      model: this.config.getEmbeddingModel(),
      contents: [...texts],
    });
    if (!embeddings?.length) throw new Error('No embeddings found in API response.');
    if (embeddings.length !== texts.length) {
      throw new Error(
        `API returned a mismatched number of embeddings. Expected ${texts.length}, got ${embeddings.length}.`,
      );
    }
    return embeddings.map(({ values }, index) => {
      if (values?.length) return values;
      throw new Error(
        `API returned an empty embedding for input text at index ${index}: "${texts[index]}"`,
      );
    });
  }

  /** Finds a model under the session's auth type first, then under the others. */
  resolveModelAcrossAuthTypes(
    selector: ModelSelector | undefined,
    baseUrl?: RegistryBaseUrl,
  ): ResolvedModelConfig | undefined {
    if (!selector) return undefined;
    const find = (authType: AuthType) =>
      this.config.getResolvedModelConfig(authType, selector.modelId, baseUrl);
    if (selector.authType) return find(selector.authType);
    const own = this.config.getContentGeneratorConfig()?.authType;
    for (const authType of new Set([...(own ? [own] : []), ...LOOKUP_ORDER])) {
      const model = find(authType);
      if (model) return model;
    }
    return undefined;
  }

  /**
   * Takes `model` or `openai:model`. A model that no catalogue knows is asked at the session's own
   * endpoint, unless the caller wants exactly that one or none.
   */
  async resolveForModel(
    wanted: string,
    { failClosed = false }: { failClosed?: boolean } = {},
  ): Promise<SideModelView> {
    const own = this.getOwnView();
    const selector = resolveModelId(wanted);
    if (!selector) return own;
    const { authType, modelId: model } = selector;
    const isOwnAuthType = !authType || authType === own.contentGeneratorConfig.authType;
    if (model === own.model && isOwnAuthType) return own;

    const entry = this.resolveModelAcrossAuthTypes(selector);
    if (entry) return this.getView(entry);
    if (failClosed) throw new Error(`The model "${wanted}" is not configured.`);
    return { ...own, model, contentGeneratorConfig: { ...own.contentGeneratorConfig, model } };
  }

  private getOwnView(): SideModelView {
    const contentGenerator = this.config.getContentGenerator();
    const contentGeneratorConfig = this.config.getContentGeneratorConfig();
    if (!contentGenerator || !contentGeneratorConfig) {
      throw new Error('No model can be asked before you have signed in.');
    }
    return { model: this.config.getModel(), contentGenerator, contentGeneratorConfig };
  }

  private getView(entry: ResolvedModelConfig): Promise<SideModelView> {
    const { envKey } = entry;
    const apiKeys = [
      envKey && process.env[envKey],
      this.config.getContentGeneratorConfig()?.apiKey,
    ];
    const key = JSON.stringify([entry, apiKeys]);
    const known = this.views.get(key);
    if (known) return known;
    const view = this.createView(entry);
    this.views.set(key, view);
    // A missing key may be there the next time.
    view.catch(() => this.views.delete(key));
    return view;
  }

  private async createView(entry: ResolvedModelConfig): Promise<SideModelView> {
    const { config } = this;
    const { id, authType, baseUrl } = entry;
    const overrides = { authType, baseUrl };
    const view = await createRuntimeContentGeneratorView(config, config, id, overrides);
    return { model: id, ...view };
  }
}

const LOOKUP_ORDER: readonly AuthType[] = [
  AuthType.TARN_OAUTH,
  AuthType.OPENAI,
  AuthType.VERTEX_AI,
  AuthType.ANTHROPIC,
  AuthType.VURURI,
];
