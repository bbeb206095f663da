/** One question to a model, complete in itself: no history, no transcript, no tools. */

import { createDebugLogger } from '../../log/debugLogger.ts';
import { subagentNameContext } from '../../runtime/asyncContexts.ts';
import { MalformedJsonResponseEvent } from '../../telemetry/events/conversationEvents.ts';
import { logMalformedJsonResponse } from '../../telemetry/modelRequestLoggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import type { TelemetryConfig } from '../../telemetry/telemetryConfig.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import type { JsonSchema } from '../../utils/json/schemaCoercion.ts';
import { SchemaValidator } from '../../utils/json/schemaValidator.ts';
import { getResponseText } from '../content/content.ts';
import type { Content } from '../content/contentTypes.ts';
import type {
  GenerateContentConfig,
  GenerateContentRequest,
  GenerateContentResponse,
} from '../contentGenerator/contentGenerator.ts';
import { getOutputLanguageInstruction } from '../prompts/outputLanguage.ts';
import { appendSystemInstruction } from '../prompts/systemPromptLayers.ts';
import { getFailureStatus } from '../retry/errorClassification.ts';
import { type RetryBudget, retryModelCall } from '../retry/retryLoop.ts';
import type { BaseLlmClient, SideModelView } from './baseLlmClient.ts';
import { parseLooseJsonObject } from './looseJson.ts';

export interface SideQueryOptions<Result> {
  /** Names the caller in statistics. */
  purpose: string;
  contents: Content[];
  systemInstruction?: string;
  /** Left out: the session's own. */
  model?: string;
  /**
   * Laid over the system instruction in the request. With a schema, its response type and schema
   * replace those given here.
   */
  config?: Pick<
    GenerateContentConfig,
    'temperature' | 'maxOutputTokens' | 'responseMimeType' | 'responseJsonSchema' | 'thinkingConfig'
  >;
  /** Gives an error text for a result that is of no use. */
  validate?(result: Result): string | null | undefined;
  /** 3 unless told otherwise. Replies that are of no use count too. */
  maxAttempts?: number;
  skipOutputLanguagePreference?: boolean;
  /**
   * Goes to the retry loop as well as into the request itself.
   */
  abortSignal: AbortSignal;
}

export interface SideQueryText {
  text: string;
}

/** What a question beside the conversation asks of a session. */
export interface SideQueryConfig extends TelemetryConfig {
  getBaseLlmClient(): BaseLlmClient;
  getOutputLanguageFilePath?(): string;
}

/** For questions about the conversation itself. */
export interface ConversationQueryConfig extends SideQueryConfig {
  getFastModel(): string | undefined;
  getLlmClient(): { isInitialized(): boolean; getHistoryShallow(): readonly Content[] } | undefined;
}

/** With a schema, the answer is an object of that shape; without, a text. */
export async function runSideQuery<Result extends object = Record<string, unknown>>(
  config: SideQueryConfig,
  options: SideQueryOptions<Result> & { schema: JsonSchema },
): Promise<Result>;
export async function runSideQuery(
  config: SideQueryConfig,
  options: SideQueryOptions<SideQueryText> & { schema?: undefined },
): Promise<SideQueryText>;
/**
 * Callers see only the two signatures above, which tie the type of the result to the presence of a
 * schema. The body works with plain objects, so the schema and `validate` alone vouch for
 * `Result`.
 */
export async function runSideQuery(
  config: SideQueryConfig,
  options: SideQueryOptions<object> & { schema?: JsonSchema },
): Promise<object> {
  const { schema, purpose, maxAttempts = DEFAULT_ATTEMPTS, abortSignal: signal } = options;
  // Resolved once, so that all attempts go to the same model and generator. `failClosed` is not
  // set: a model that no catalogue knows is asked at the session's own endpoint.
  const view = await config.getBaseLlmClient().resolveForModel(options.model ?? config.getModel());
  const request = await buildRequest(config, view, options);
  const { authType } = view.contentGeneratorConfig;
  // One count for all passes of the loop. Nothing here raises it; that is left to
  // `retryModelCall`. A new budget in each pass would start the count again after every useless
  // reply.
  const budget: RetryBudget = { attempts: 0 };

  for (;;) {
    // Each pass sends the same request, and the model is not told what was wrong with its last
    // reply.
    const response = await retryModelCall(() => askModel(view, request, purpose), {
      config,
      model: view.model,
      promptId: purpose,
      authType,
      signal,
      maxAttempts,
      budget,
    });
    const text = getResponseText(response) ?? '';
    // An empty reply is no object and so fails with a schema. Without one it is a valid result, `{
    // text: '' }`, unless `validate` objects.
    const result = schema ? parseLooseJsonObject(text) : { text };
    const problem = schema ? findShapeProblem(schema, result) : undefined;
    // `validate` runs only on a result whose shape is right, after needless nulls were taken out
    // of it. An empty string from it counts as consent, just as null does.
    const objection = problem ?? (result && options.validate?.(result));
    if (result && !objection) return result;
    logger.debug(`The reply to "${purpose}" is of no use: ${objection}`);
    // Only a reply without a readable object is reported as malformed. One that breaks the schema
    // or displeases `validate` is merely logged.
    if (!result) {
      const event = new MalformedJsonResponseEvent(view.model);
      reportSafely(() => logMalformedJsonResponse(config, event));
    }
    if (budget.attempts >= maxAttempts) {
      throw new Error(`Invalid side query response: ${objection}`);
    }
  }
}

const DEFAULT_ATTEMPTS = 3;

async function buildRequest(
  config: SideQueryConfig,
  { model }: SideModelView,
  options: SideQueryOptions<object> & { schema?: JsonSchema },
): Promise<GenerateContentRequest> {
  const { schema, contents, abortSignal } = options;
  const language = options.skipOutputLanguagePreference
    ? undefined
    : await getOutputLanguageInstruction(config);
  const instruction = appendSystemInstruction(options.systemInstruction, language);
  // Also where the provider is asked for the form: many take that request and ignore it.
  const systemInstruction = appendSystemInstruction(instruction, schema && askForShape(schema));
  // Undefined without a schema, and spreading that below adds nothing. It is spread after the
  // caller's `config` so that the schema wins.
  const form = schema && { responseMimeType: 'application/json', responseJsonSchema: schema };
  return {
    model,
    contents,
    config: {
      ...(systemInstruction && { systemInstruction }),
      ...options.config,
      ...form,
      abortSignal,
    },
  };
}

/** In words that every model understands. */
export function askForShape(schema: JsonSchema): string {
  return `${JSON_ONLY}\n${JSON.stringify(schema)}`;
}

const JSON_ONLY =
  'Answer with one JSON object that matches the JSON schema below, and with nothing else.';

/** Under the name of its purpose, so that the figures of the conversation don't count it. */
async function askModel(
  { contentGenerator }: SideModelView,
  request: GenerateContentRequest,
  purpose: string,
): Promise<GenerateContentResponse> {
  const send = (it: GenerateContentRequest) =>
    subagentNameContext.run(purpose, () => contentGenerator.generateContent(it, purpose));
  try {
    // The `await` matters: with a bare `return`, a rejected promise would pass by the `catch`
    // below.
    return await send(request);
  } catch (error) {
    // Only the two form fields are dropped. The shape still stands in words in the system
    // instruction, and the other settings and the abort signal stay.
    const { responseMimeType, responseJsonSchema, ...rest } = request.config ?? {};
    // A request that asked for no form has nothing to take back, and an error without a status
    // becomes 0, which is not in the set.
    if (!responseMimeType || !REFUSED_FORM.has(getFailureStatus(error) ?? 0)) throw error;
    logger.debug(`The provider refuses the form of "${purpose}"; asking in words alone.`);
    // Runs inside the same `askModel` call, so the retry loop sees one outcome for both sends.
    // `request` itself stays as it was: a later attempt tries the form first again.
    return send({ ...request, config: rest });
  }
}

/**
 * Such a status can have other causes than the form. Then the second send is one request more, and
 * if it fails, its error is what the retry loop gets.
 */
const REFUSED_FORM: ReadonlySet<number> = new Set([400, 404, 415, 422, 501]);

function findShapeProblem(schema: JsonSchema, result: object | undefined): string | undefined {
  if (!result) return 'The reply holds no JSON object.';
  // Must come before validation, which could otherwise refuse a null in an optional member. It
  // changes `result` in place, so the caller gets the tidied object.
  dropMissingMembers(schema, result);
  return SchemaValidator.validate(schema, result) ?? undefined;
}

/** Strict providers write null for what may be left out. */
function dropMissingMembers(schema: unknown, value: unknown): void {
  if (!isRecord(schema) || !isRecord(value)) return;
  const { properties, required } = schema;
  if (!isRecord(properties)) return;
  // Walks the members that the schema names, so members unknown to it are left alone. Only
  // `properties` is followed: objects inside arrays keep their nulls.
  for (const [name, property] of Object.entries(properties)) {
    // With `a` and `b` in `properties` and only `a` in `required`, `{"a": null, "b": null}`
    // becomes `{"a": null}`. The null in `a` is left for the validator to judge.
    const isRequired = Array.isArray(required) && required.includes(name);
    if (value[name] === null && !isRequired) delete value[name];
    else dropMissingMembers(property, value[name]);
  }
}

const logger = createDebugLogger('SIDE_QUERY');
