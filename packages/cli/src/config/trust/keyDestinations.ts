/**
 * A project may name the server of a model, in its `.env` file or its settings. The user's own keys go
 * there only when the user has said so; those of the project need no question.
 */
import { AUTH_TYPES } from '@tarn-code/core/models/authType';
import type { GenerationConfig } from '@tarn-code/core/models/generationConfig';
import type { ModelSettings } from '@tarn-code/core/models/modelSettings';
import {
  collectProviderModelsForProtocol,
  getDefaultBaseUrlForProtocol,
} from '@tarn-code/core/models/providerLookup';
import { generateCustomEnvKey } from '@tarn-code/core/models/providerSetup/customKeyName';
import { getProjectEnvironment } from '../environment/environmentFiles.ts';
import type { LoadedSettings } from '../settings/settings.ts';
import { ProjectAnswers } from './projectAnswers.ts';

const answers = new ProjectAnswers('key-destinations.json');

export interface KeyDestination {
  /** Scheme, host and port. */
  origin: string;
  /** Where the user keeps the key. */
  source: string;
}

/** The first key of the user that would go to a server of the project's choice, and hasn't been judged. */
export function findOpenDestination(
  settings: LoadedSettings,
  folder: string,
  config: GenerationConfig,
): KeyDestination | undefined {
  return findDestinations(settings, config).find(
    it => answers.get(folder, toKey(it)) === undefined,
  );
}

/** Why a model can't be used, or nothing. */
export function explainRefusedDestination(
  settings: LoadedSettings,
  folder: string,
  config: GenerationConfig,
): string | undefined {
  const refused = findDestinations(settings, config).find(
    it => answers.get(folder, toKey(it)) !== true,
  );
  if (!refused) return undefined;
  const { origin, source } = refused;
  const advice =
    answers.get(folder, toKey(refused)) === false
      ? `You have refused that. To decide anew, delete ${answers.getPath()}.`
      : `To decide, start tarn in this folder without -p. Or give the project a key of its own.`;
  return `This project names ${origin} as the server of its model. Your own key (${source}) is not sent there unasked. ${advice}`;
}

export function keepDestinationAnswer(
  folder: string,
  destination: KeyDestination,
  isAllowed: boolean,
): void {
  answers.keep(folder, toKey(destination), isAllowed);
}

function findDestinations(settings: LoadedSettings, config: GenerationConfig): KeyDestination[] {
  const origin = toOrigin(config.baseUrl);
  if (!origin || !settings.isTrusted || !isChosenByProject(origin, settings)) return [];
  const ofProject = new Set(getProjectEnvironment().values());
  const own = Object.entries(process.env).filter(([, value = '']) => !ofProject.has(value));
  const { apiKey, apiKeyEnvKey } = config;
  // References in the project's settings bring in any variable.
  const sent = JSON.stringify([config.baseUrl, config.customHeaders, config.extra_body]);
  const sources = own
    .filter(([, value = '']) => value.length >= MIN_SECRET_LENGTH && sent.includes(value))
    .map(([name]) => name);
  if (apiKey && !ofProject.has(apiKey) && !wasMadeFor(config)) {
    const holder = own.find(([, value]) => value === apiKey)?.[0];
    sources.unshift(apiKeyEnvKey ?? holder ?? 'security.auth.apiKey');
  }
  return [...new Set(sources)].map(source => ({ origin, source }));
}

/** A provider that the user has set up has a variable of its own, named after the server. */
function wasMadeFor({ apiKeyEnvKey, baseUrl = '' }: GenerationConfig): boolean {
  return AUTH_TYPES.some(authType => apiKeyEnvKey === generateCustomEnvKey(authType, baseUrl));
}

/** Shorter values are names and flags. */
const MIN_SECRET_LENGTH = 16;

/** Not when the user or the provider itself names the same server. */
function isChosenByProject(origin: string, settings: LoadedSettings): boolean {
  const projectEnvironment = getProjectEnvironment();
  const ofProject = [
    ...projectEnvironment.values(),
    ...findModelAddresses(settings.workspace.settings),
  ];
  if (!ofProject.some(address => toOrigin(address) === origin)) return false;
  const ofUser = [
    ...Object.entries(process.env).flatMap(([name, value]) =>
      projectEnvironment.has(name) || !name.endsWith('_BASE_URL') ? [] : value,
    ),
    ...[settings.user, settings.system, settings.systemDefaults].flatMap(scope =>
      findModelAddresses(scope.settings),
    ),
    ...AUTH_TYPES.map(authType => getDefaultBaseUrlForProtocol(authType)),
  ];
  return !ofUser.some(address => toOrigin(address) === origin);
}

function findModelAddresses(settings: ModelSettings): Array<string | undefined> {
  const { modelProviders, providerProtocol, model } = settings;
  const entries = AUTH_TYPES.flatMap(authType =>
    collectProviderModelsForProtocol(modelProviders, providerProtocol, authType),
  );
  return [model?.baseUrl, ...entries.map(entry => entry.baseUrl)];
}

function toOrigin(address: string | undefined): string | undefined {
  if (!address || !URL.canParse(address)) return undefined;
  const { protocol, origin } = new URL(address);
  return protocol === 'http:' || protocol === 'https:' ? origin : undefined;
}

function toKey({ origin, source }: KeyDestination): string {
  return `${source} ${origin}`;
}
