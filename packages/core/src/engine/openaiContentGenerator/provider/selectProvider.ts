/*
 * Picks the provider class for a configured endpoint and creates it. A table pairs a test on the
 * config with a class; the rows are tried from top to bottom, and a default row takes what none of
 * them recognises.
 */
import { AuthType } from '../../../models/authType.ts';
import type { ContentGeneratorConfig } from '../../contentGenerator/contentGeneratorConfig.ts';
import { DefaultOpenAICompatibleProvider, type ProviderHost } from './defaultProvider.ts';
import {
  CerebrasOpenAICompatibleProvider,
  DeepSeekOpenAICompatibleProvider,
  HubbleyOpenAICompatibleProvider,
  MiMoOpenAICompatibleProvider,
  MiniMaxOpenAICompatibleProvider,
  MistralOpenAICompatibleProvider,
  ZaiOpenAICompatibleProvider,
} from './endpointVariants.ts';
import { LumeriOpenAICompatibleProvider } from './lumeriProvider.ts';
import { isDeepSeekHostname, isLumeriEndpoint, isZaiHostname } from './providerHosts.ts';
import { SignedInLumeriProvider } from './signedInProvider.ts';

export function selectProvider(
  config: ContentGeneratorConfig,
  owner: ProviderHost,
): DefaultOpenAICompatibleProvider {
  // The order of the rows decides: a config with TARN_OAUTH gets the signed-in class even if its
  // base URL would satisfy a later row too.
  const [, Provider] = PROVIDERS.find(([recognises]) => recognises(config)) ?? DEFAULT;
  return new Provider(config, owner);
}

/**
 * The class of a row must accept the same two constructor arguments as the default class.
 */
type ProviderRow = readonly [
  recognises: (config: ContentGeneratorConfig) => boolean,
  provider: typeof DefaultOpenAICompatibleProvider,
];

/** The first that recognises the endpoint serves it. */
const PROVIDERS: readonly ProviderRow[] = [
  [config => config.authType === AuthType.TARN_OAUTH, SignedInLumeriProvider],
  [isLumeriEndpoint, LumeriOpenAICompatibleProvider],
  [HubbleyOpenAICompatibleProvider.isHubbleyProvider, HubbleyOpenAICompatibleProvider],
  [config => isDeepSeekHostname(config.baseUrl), DeepSeekOpenAICompatibleProvider],
  [config => isZaiHostname(config.baseUrl), ZaiOpenAICompatibleProvider],
  [MiniMaxOpenAICompatibleProvider.isMiniMaxProvider, MiniMaxOpenAICompatibleProvider],
  [MistralOpenAICompatibleProvider.isMistralProvider, MistralOpenAICompatibleProvider],
  [CerebrasOpenAICompatibleProvider.isCerebrasProvider, CerebrasOpenAICompatibleProvider],
  [MiMoOpenAICompatibleProvider.isMiMoProvider, MiMoOpenAICompatibleProvider],
];
/**
 * Kept apart from the table as the fallback for a search without a result; its test is never
 * called. Both constants are read only when the function runs, so they may stand below it.
 */
const DEFAULT: ProviderRow = [() => true, DefaultOpenAICompatibleProvider];
