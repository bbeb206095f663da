/** Asks a model what the user will most likely type next. */
import { writeOutCalls } from '../../agents/fork/forkHistory.ts';
import { runForkedAgent } from '../../agents/fork/runForkedAgent.ts';
import type { Config } from '../../config/config.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import type { Content } from '../content/contentTypes.ts';
import { type CacheSafeParams, getCacheSafeParams } from '../conversation/cacheSafeParams.ts';
import { askForShape, runSideQuery } from '../sideRequests/sideQuery.ts';

/** Nothing when no next step is likely. Fails when the model can't be reached. */
export async function generateSuggestion(
  config: Config,
  signal: AbortSignal,
): Promise<string | undefined> {
  // Stored parameters mean that a request of this session can be continued. Without them the
  // history is sent as a side query, and without a client that history is empty.
  const params = getCacheSafeParams(config.getSessionId());
  if (params) return generateViaForkedQuery(config, params, signal);
  return generateViaBaseLlm(config, config.getLlmClient()?.getHistory(true) ?? [], signal);
}

/** Begins like the last request of the conversation, which the provider still knows. */
export async function generateViaForkedQuery(
  config: Config,
  cacheSafeParams: CacheSafeParams,
  abortSignal: AbortSignal,
  modelOverride?: string,
): Promise<string | undefined> {
  const { text, jsonResult } = await runForkedAgent({
    name: 'prompt-suggestion',
    config,
    cacheSafeParams,
    abortSignal,
    userMessage: SUGGESTION_PROMPT,
    jsonSchema: SUGGESTION_SCHEMA,
    model: modelOverride ?? config.getFastModel() ?? cacheSafeParams.model,
  });
  // The text is parsed only when the agent gives no structured result.
  const answer = jsonResult ?? parseJson(text);
  // Undefined means that the text was no JSON, so the plain text is itself the suggestion. JSON
  // without a string under "suggestion" gives nothing here.
  return answer === undefined ? text || undefined : readSuggestion(answer);
}

/**
 * Has no schema parameter to rely on, so the wanted shape is written into the question, which goes
 * last as a user entry after the history.
 */
export async function generateViaBaseLlm(
  config: Config,
  history: readonly Content[],
  abortSignal: AbortSignal,
  modelOverride?: string,
): Promise<string | undefined> {
  const question = `${SUGGESTION_PROMPT}\n\n${askForShape(SUGGESTION_SCHEMA)}`;
  // With neither an override nor a fast model, the key is left out of the request below instead of
  // being passed as undefined.
  const model = modelOverride ?? config.getFastModel();
  const { text } = await runSideQuery(config, {
    purpose: 'prompt-suggestion',
    abortSignal,
    ...(model && { model }),
    contents: [...writeOutCalls(history), { role: 'user', parts: [{ text: question }] }],
    // It is only a hint, and comes too late after a pause.
    maxAttempts: 1,
  });
  // An answer {"suggestion":""} comes back as an empty string, since ?? replaces only null and
  // undefined. Anything without a string suggestion falls back to the raw text, and an empty text
  // becomes undefined.
  return readSuggestion(parseJson(text)) ?? (text || undefined);
}

/**
 * JSON.parse can't give undefined itself, so undefined tells the callers that the text was no
 * JSON. The text "null" gives null, which counts as parsed.
 */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function readSuggestion(answer: unknown): string | undefined {
  const suggestion = isRecord(answer) ? answer['suggestion'] : undefined;
  return typeof suggestion === 'string' ? suggestion : undefined;
}

/**
 * Goes to the forked agent as a schema and to the side query in words, so both ways are read by
 * readSuggestion.
 */
const SUGGESTION_SCHEMA = {
  type: 'object',
  properties: { suggestion: { type: 'string' } },
  required: ['suggestion'],
};

/**
 * It is sent in the user's role, which is why it first says that the user did not write it.
 */
const SUGGESTION_PROMPT = `This message does not come from the user: the work rests, and the user is reading. Predict what the user will most likely type next in this conversation. It is shown as a proposal in the empty input.
Write it as the user would, as an instruction to you: in the user's language and manner, 2 to 12 words, one line, no full stop. It follows from what the user wants and what is still open: the next step of a plan, a check of what was just done, the answer to your own question. Propose nothing that you would say yourself, no thanks and no praise, nothing that was asked for already, and nothing that begins with "/", "!", "@" or "?".
Give an empty text when no next step is likely: a wrong guess is worse than none. Call no tools.`;
