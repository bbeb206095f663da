import type { AvailableModel } from '../../models/modelRegistry.ts';
import { resolveModelId } from '../../models/modelSelector.ts';
import { tokenLimit } from '../../models/tokenLimits.ts';
import { getRuntimeContentGenerator } from '../../runtime/asyncContexts.ts';
import type { ContentGenerator } from '../contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import type { GeneratorOwner } from '../contentGenerator/contentGeneratorFactory.ts';
import {
  createRuntimeContentGeneratorView,
  type GeneratorBase,
} from '../contentGenerator/runtimeContentGenerator.ts';

/** A model together with the way to it. */
export interface ModelRoute {
  model: string;
  contentGenerator: ContentGenerator;
  authType: string | undefined;
  /** Names the route wherever something is remembered of it. */
  key: string;
  /** Tokens. */
  contextWindow: number;
}

/** What the way to a model asks of a session. */
export type RouteConfig = GeneratorBase &
  GeneratorOwner & {
    getContentGenerator(): ContentGenerator | undefined;
    getAllConfiguredModels(): AvailableModel[];
    getModelRouteIdentity(modelId?: string, settings?: ContentGeneratorConfig): string;
  };

/** A model of the catalogue is asked where the catalogue says; others where the session asks. */
export async function findModelRoute(config: RouteConfig, selector: string): Promise<ModelRoute> {
  const view = getRuntimeContentGenerator();
  const contentGenerator = view?.contentGenerator ?? config.getContentGenerator();
  const settings = view?.contentGeneratorConfig ?? config.getContentGeneratorConfig();
  if (!contentGenerator) throw new Error('No model can be asked before you have signed in.');
  if (!settings || selector === settings.model) {
    return describeRoute(config, selector, contentGenerator, settings);
  }

  const wanted = resolveModelId(selector);
  const entries = config
    .getAllConfiguredModels()
    .filter(entry => entry.id === wanted?.modelId && !entry.isRuntimeModel);
  const entry = entries.find(
    ({ authType }) => authType === (wanted?.authType ?? settings.authType),
  );
  const { id, authType, baseUrl } = entry ?? (wanted?.authType ? undefined : entries[0]) ?? {};
  if (!id || !authType) {
    return describeRoute(config, wanted?.modelId ?? selector, contentGenerator, settings);
  }
  const other = await createRuntimeContentGeneratorView(config, config, id, { authType, baseUrl });
  return describeRoute(config, id, other.contentGenerator, other.contentGeneratorConfig);
}

function describeRoute(
  config: RouteConfig,
  model: string,
  contentGenerator: ContentGenerator,
  settings: ContentGeneratorConfig | undefined,
): ModelRoute {
  const isOwnModel = settings?.model === model;
  return {
    model,
    contentGenerator,
    authType: settings?.authType,
    key: config.getModelRouteIdentity(model, settings),
    contextWindow: (isOwnModel && settings.contextWindowSize) || tokenLimit(model),
  };
}
