import { createDebugLogger } from '../../log/debugLogger.ts';
import { AuthType } from '../../models/authType.ts';
import { rememberKeysIn } from '../../secrets/namedKeys.ts';
import { rememberUsedKeys } from '../../secrets/usedKeys.ts';
import { loadHttpClient } from '../../utils/network/httpClient.ts';
import type { AnthropicHost } from '../anthropicContentGenerator/anthropicContentGenerator.ts';
import type { LoggingHost } from '../loggingContentGenerator/loggingContentGenerator.ts';
import type { ProviderHost } from '../openaiContentGenerator/provider/defaultProvider.ts';
import type { ContentGenerator } from './contentGenerator.ts';
import type { ContentGeneratorConfig } from './contentGeneratorConfig.ts';
import { LazyContentGenerator } from './lazyContentGenerator.ts';
import { ModelConfigError } from './modelConfigErrors.ts';

export interface CreateContentGeneratorOptions {
  /** Only a sign-in that is stored already counts; the user is not asked. */
  requireCachedCredentials?: boolean;
}

/** The session for which a generator works. */
export type GeneratorOwner = LoggingHost &
  ProviderHost &
  AnthropicHost & {
    readonly explainRefusedDestination: (config: ContentGeneratorConfig) => string | undefined;
  };

interface GeneratorRow {
  /** Refuses at once what would otherwise fail with the first question. */
  prepare?(config: ContentGeneratorConfig, options: CreateContentGeneratorOptions): Promise<void>;
  load(): Promise<CreateGenerator>;
}

type CreateGenerator = (config: ContentGeneratorConfig, owner: GeneratorOwner) => ContentGenerator;

/** The library of a provider is loaded with the first request, not when a model is chosen. */
const CONTENT_GENERATORS: Readonly<Record<AuthType, GeneratorRow>> = {
  [AuthType.OPENAI]: { load: loadOpenAIGenerator },
  [AuthType.TARN_OAUTH]: {
    async prepare(_config, { requireCachedCredentials = false }) {
      const { ensureSignedIn } = await import('../oauth/ensureSignedIn.ts');
      await ensureSignedIn(!requireCachedCredentials);
    },
    load: loadOpenAIGenerator,
  },
  [AuthType.ANTHROPIC]: { load: loadAnthropicGenerator },
  [AuthType.VURURI]: { load: loadVururiGenerator },
  [AuthType.VERTEX_AI]: {
    async prepare({ apiKey }) {
      if (apiKey || process.env['GOOGLE_CLOUD_PROJECT']) return;
      throw new ModelConfigError(
        'Vertex AI needs a key or a project. Set GOOGLE_API_KEY, or GOOGLE_CLOUD_PROJECT to use application default credentials.',
      );
    },
    load: loadVururiGenerator,
  },
};

async function loadOpenAIGenerator(): Promise<CreateGenerator> {
  const { OpenAIContentGenerator } = await import(
    '../openaiContentGenerator/openaiContentGenerator.ts'
  );
  return (config, owner) => new OpenAIContentGenerator(config, owner);
}

async function loadAnthropicGenerator(): Promise<CreateGenerator> {
  const { AnthropicContentGenerator } = await import(
    '../anthropicContentGenerator/anthropicContentGenerator.ts'
  );
  return (config, owner) => new AnthropicContentGenerator(config, owner);
}

async function loadVururiGenerator(): Promise<CreateGenerator> {
  const [{ LlmContentGenerator }, { buildVururiClientOptions }] = await Promise.all([
    import('../vururiContentGenerator/vururiContentGenerator.ts'),
    import('../vururiContentGenerator/clientOptions.ts'),
  ]);
  return (config, owner) =>
    new LlmContentGenerator(buildVururiClientOptions(config, owner), config, owner);
}

async function createLoggedGenerator(
  { load }: GeneratorRow,
  config: ContentGeneratorConfig,
  owner: GeneratorOwner,
): Promise<ContentGenerator> {
  const [create, { LoggingContentGenerator }] = await Promise.all([
    load(),
    import('../loggingContentGenerator/loggingContentGenerator.ts'),
    // Before the library makes its first header.
    loadHttpClient(),
  ]);
  return new LoggingContentGenerator(create(config, owner), owner, config);
}

export async function createContentGenerator(
  config: ContentGeneratorConfig,
  owner: GeneratorOwner,
  options: CreateContentGeneratorOptions = {},
): Promise<ContentGenerator> {
  const { authType, apiKey, customHeaders } = config;
  rememberUsedKeys(apiKey);
  rememberKeysIn(customHeaders);
  const refusal = owner.explainRefusedDestination(config);
  if (refusal) throw new ModelConfigError(refusal);
  const row = CONTENT_GENERATORS[authType];
  await row.prepare?.(config, options);
  return new LazyContentGenerator(async () => {
    try {
      return await createLoggedGenerator(row, config, owner);
    } catch (error) {
      throw wrapProviderLoadError(error, authType);
    }
  });
}

/** An update that replaced the program's files under a running process asks for a restart. */
export function wrapProviderLoadError(error: unknown, authType: AuthType): unknown {
  const missing = findMissingModule(error);
  if (!missing) return error;
  // The name of the file would tell the user nothing, so it is only in the log.
  logger.error('A file of the program is missing:', missing);
  return new Error(
    `Tarn Code was updated in the background and needs to be restarted.\nPlease exit and restart Tarn Code to use the '${authType}' provider.`,
  );
}

const logger = createDebugLogger('PROVIDER_LOADING');

function findMissingModule(error: unknown): Error | undefined {
  const seen = new Set<unknown>();
  for (let cause = error; cause instanceof Error && !seen.has(cause); cause = cause.cause) {
    seen.add(cause);
    if ('code' in cause && isMissingFile(cause.code, cause.message)) return cause;
  }
  return undefined;
}

/** A missing package, as opposed to a file of the program, is no sign of an update. */
function isMissingFile(code: unknown, message: string): boolean {
  // The first one is that of the program's own loader.
  return (
    code === 'ERR_PROGRAM_REPLACED' ||
    ((code === 'ERR_MODULE_NOT_FOUND' || code === 'MODULE_NOT_FOUND') &&
      !message.startsWith('Cannot find package'))
  );
}
