import { defaultModalities } from '../../models/modelModalities.ts';
import type { AvailableModel } from '../../models/modelRegistry.ts';
import { resolveModelId } from '../../models/modelSelector.ts';
import { tokenLimit } from '../../models/tokenLimits.ts';
import { getRuntimeContentGenerator } from '../../runtime/asyncContexts.ts';
import type { ContentGenerator } from '../contentGenerator/contentGenerator.ts';
import type {
  ContentGeneratorConfig,
  RuntimeContentGeneratorView,
} from '../contentGenerator/contentGeneratorConfig.ts';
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
  takesPictures: boolean;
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
  const other = await findOtherView(config, settings, selector);
  if (!other) {
    const model = resolveModelId(selector)?.modelId ?? selector;
    return describeRoute(config, model, contentGenerator, settings);
  }
  const { contentGeneratorConfig: own } = other;
  return describeRoute(config, own.model ?? selector, other.contentGenerator, own);
}

/**
 * For an agent with a model of its own: how large its window is and what it can see follow from that
 * model, and not from the session's. Nothing when it is the session's.
 */
export async function findModelView(
  config: RouteConfig,
  selector: string,
): Promise<RuntimeContentGeneratorView | undefined> {
  const contentGenerator = config.getContentGenerator();
  const settings = config.getContentGeneratorConfig();
  if (!contentGenerator || !settings || selector === settings.model) return undefined;
  const other = await findOtherView(config, settings, selector);
  if (other) return isSameModel(other.contentGeneratorConfig, settings) ? undefined : other;
  const model = resolveModelId(selector)?.modelId ?? selector;
  if (model === settings.model) return undefined;
  const { contextWindowSize: _size, modalities: _modalities, ...rest } = settings;
  return { contentGenerator, contentGeneratorConfig: { ...rest, model } };
}

function isSameModel(one: ContentGeneratorConfig, other: ContentGeneratorConfig): boolean {
  const { model, authType, baseUrl } = one;
  return model === other.model && authType === other.authType && baseUrl === other.baseUrl;
}

/** Nothing for a model that the catalogue does not have. */
async function findOtherView(
  config: RouteConfig,
  settings: ContentGeneratorConfig,
  selector: string,
): Promise<RuntimeContentGeneratorView | undefined> {
  const wanted = resolveModelId(selector);
  const entries = config
    .getAllConfiguredModels()
    .filter(entry => entry.id === wanted?.modelId && !entry.isRuntimeModel);
  const entry = entries.find(
    ({ authType }) => authType === (wanted?.authType ?? settings.authType),
  );
  const { id, authType, baseUrl } = entry ?? (wanted?.authType ? undefined : entries[0]) ?? {};
  if (!id || !authType) return undefined;
  return createRuntimeContentGeneratorView(config, config, id, { authType, baseUrl });
}

function describeRoute(
  config: RouteConfig,
  model: string,
  contentGenerator: ContentGenerator,
  settings: ContentGeneratorConfig | undefined,
): ModelRoute {
  const isOwnModel = settings?.model === model;
  const modalities = (isOwnModel && settings.modalities) || defaultModalities(model);
  return {
    model,
    contentGenerator,
    authType: settings?.authType,
    key: config.getModelRouteIdentity(model, settings),
    contextWindow: (isOwnModel && settings.contextWindowSize) || tokenLimit(model),
    takesPictures: modalities.image === true,
  };
}
