/** A question about the conversation, beside it: the model knows all that was said and calls no tools. */
import type { Config } from '../../config/config.ts';
import { joinAnswerText } from '../../engine/chat/answerParts.ts';
import { LlmChat } from '../../engine/chat/llmChat.ts';
import type { CacheSafeParams } from '../../engine/conversation/cacheSafeParams.ts';
import { parseLooseJsonObject } from '../../engine/sideRequests/looseJson.ts';
import { askForShape } from '../../engine/sideRequests/sideQuery.ts';
import { AuthType } from '../../models/authType.ts';
import { resolveModelId } from '../../models/modelSelector.ts';
import { runUnseen, subagentNameContext } from '../../runtime/asyncContexts.ts';
import type { JsonSchema } from '../../utils/json/schemaCoercion.ts';
import { SchemaValidator } from '../../utils/json/schemaValidator.ts';
import { takeRecentHistory, writeOutCalls } from './forkHistory.ts';

export interface ForkQuestion {
  /** Names it in statistics. */
  name: string;
  config: Config;
  cacheSafeParams: CacheSafeParams;
  userMessage: string;
  /** The answer is then an object of this shape. */
  jsonSchema?: JsonSchema;
  /** That of the conversation if not given. */
  model?: string;
  disableModelFallbacks?: boolean;
  abortSignal: AbortSignal;
}

export interface ForkAnswer {
  text: string;
  jsonResult?: Record<string, unknown>;
  /** The one that has answered. */
  model: string;
}

export async function runForkedQuery(question: ForkQuestion): Promise<ForkAnswer> {
  const { name, config, cacheSafeParams, userMessage, jsonSchema, abortSignal } = question;
  let model = question.model ?? cacheSafeParams.model;
  // Another model has nothing of it in its cache, and tools would only tempt it.
  const chat = createForkedChat(config, cacheSafeParams, model === cacheSafeParams.model);
  const request = {
    message: jsonSchema ? `${userMessage}\n\n${askForShape(jsonSchema)}` : userMessage,
    config: { abortSignal },
    ...(question.disableModelFallbacks && { allowFallback: false }),
  };
  await runUnseen(() =>
    subagentNameContext.run(name, async () => {
      for await (const event of chat.sendMessageStream(model, request, name)) {
        if (event.type === 'model_fallback') model = event.toModel;
      }
    }),
  );
  const text = joinAnswerText(chat.peekLastHistoryEntry()?.parts ?? []).trim();
  const result = jsonSchema && parseLooseJsonObject(text);
  const isFitting = result && SchemaValidator.validate(jsonSchema, result) === null;
  // A setting may name the provider too.
  const answeredBy = resolveModelId(model)?.modelId ?? model;
  return { text, model: answeredBy, ...(isFitting && { jsonResult: result }) };
}

/** For another model. */
const MAX_HISTORY = 40;

function createForkedChat(
  config: Config,
  { generationConfig, history }: CacheSafeParams,
  preserveTools: boolean,
): LlmChat {
  const { tools, ...settings } = generationConfig;
  // Here a provider looks for the conversation in its cache only under the same rules for thinking.
  const mustThink =
    preserveTools && config.getContentGeneratorConfig()?.authType === AuthType.ANTHROPIC;
  const forked = {
    ...settings,
    ...(preserveTools && tools && { tools }),
    ...(!mustThink && { thinkingConfig: { includeThoughts: false } }),
  };
  // What the model has in its cache costs less than a shorter history that begins elsewhere.
  const known = preserveTools ? history : writeOutCalls(takeRecentHistory(history, MAX_HISTORY));
  return new LlmChat(config, forked, known, undefined, undefined, { isForkedChat: true });
}
