/** A model that judges one call in the user's place. */
import type { Config } from '../../config/config.ts';
import { getContextLengthExceededInfo } from '../../engine/chat/streamFailures.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import { getTypedPrompts } from '../../engine/conversation/typedPrompts.ts';
import { parseLooseJsonObject } from '../../engine/sideRequests/looseJson.ts';
import { runSideQuery } from '../../engine/sideRequests/sideQuery.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { sanitizeLine } from '../../utils/text/sanitizeText.ts';
import { buildClassifierSystemPrompt, formatPendingActionPrompt } from './classifierPrompt.ts';
import { buildClassifierTranscript } from './classifierTranscript.ts';

/**
 * A real answer and a failure both come back in this shape. `shouldBlock` is true for a failure as
 * well, so whoever must tell a refusal from a silence has to look at `unavailable`.
 */
export interface ClassifierVerdict {
  shouldBlock: boolean;
  reason: string;
  /** There is no verdict. */
  unavailable?: true;
  model: string;
  /**
   * Counted from the start of `classifyToolCall`, so after a second stage it covers both requests.
   */
  durationMs: number;
  stage: Stage;
}

type Stage = 1 | 2;

export const STAGE1_TIMEOUT_MS = 15_000;
export const STAGE2_TIMEOUT_MS = 45_000;
/**
 * A smaller setting is not raised to this floor but replaced by the default of its stage.
 */
const MIN_TIMEOUT_MS = 1_000;
const MAX_REASON_CHARS = 500;
const STAGE1_TOKENS = 200;
const STAGE2_TOKENS = 1_000;

/** The first stage is quick. Only a "no" is thought over, and then the second word counts. */
export async function classifyToolCall(
  config: Config,
  toolName: string,
  args: Record<string, unknown>,
  signal: AbortSignal,
): Promise<ClassifierVerdict> {
  const startedAt = Date.now();
  const contents = describeCall(config, toolName, args);
  // Declared outside the `try`, so that the `catch` can name the stage that failed.
  let stage: Stage = 1;
  try {
    // An error in this request goes straight to the `catch`: the second stage does not make up for
    // a first one that timed out.
    const first = await askJudge(config, contents, stage, signal);
    // Only `block: false` settles the matter here. A refusal and an unreadable answer
    // (`undefined`) both go on to stage 2, whose answer then replaces the first.
    const verdict = first?.block === false ? first : undefined;
    if (!verdict) stage = 2;
    const answer = verdict ?? (await askJudge(config, contents, stage, signal));
    if (!answer) {
      const error = new Error('The answer is no verdict.');
      return failUnavailable('Classifier returned no verdict', error, stage, startedAt, config);
    }
    const { block: shouldBlock, reason } = answer;
    return { shouldBlock, reason, stage, ...describeAttempt(config, startedAt) };
  } catch (error) {
    // When the caller has cancelled, his reason is thrown and there is no verdict. Without this
    // line a cancellation would look like a classifier that can't be reached.
    signal.throwIfAborted();
    return failUnavailable('Classifier unavailable', error, stage, startedAt, config);
  }
}

function describeCall(config: Config, toolName: string, args: Record<string, unknown>): Content[] {
  const history = config.getLlmClient()?.getHistoryShallow() ?? [];
  // The call itself and those beside it have not been carried out.
  const earlier = history.at(-1)?.role === 'model' ? history.slice(0, -1) : history;
  // Without a registry no tool can be asked for its view, and `projectFunctionArgs` falls back on
  // the plain arguments, or on none for names that begin with `mcp__`.
  const toolRegistry = config.getToolRegistry() ?? { getTool: () => undefined };
  const transcript = buildClassifierTranscript({
    typedPrompts: getTypedPrompts(config),
    history: earlier,
    toolRegistry,
    getTrustedAnswer: id => config.getTrustedUserAnswers()?.get(id),
  });
  const pending = { text: formatPendingActionPrompt(toolName, args, toolRegistry) };
  // Some providers refuse turns of the same side in a row.
  return [{ role: 'user', parts: [...transcript.flatMap(({ parts = [] }) => parts), pending] }];
}

async function askJudge(
  config: Config,
  contents: Content[],
  stage: Stage,
  signal: AbortSignal,
): Promise<{ block: boolean; reason: string } | undefined> {
  const settings = resolveClassifierSettings(config);
  const limit = new AbortController();
  const timeoutMs = stage === 1 ? settings.stage1TimeoutMs : settings.stage2TimeoutMs;
  // This error becomes the reason of the abort, which the `catch` below throws on, so that the log
  // names the time limit instead of a bare abort.
  const timer = setTimeout(() => limit.abort(new Error(`No answer in ${timeoutMs}ms`)), timeoutMs);
  // Without thinking its budget is set to 0. With it `thinkingConfig` is left out, while the token
  // limit of the stage stays the same.
  const isThinking = stage === 2 && settings.stage2ThinkingEnabled;
  try {
    const { text } = await runSideQuery(config, {
      purpose: `auto-mode-classifier-${stage}`,
      contents,
      systemInstruction: buildClassifierSystemPrompt(config),
      maxAttempts: 1,
      skipOutputLanguagePreference: true,
      config: {
        temperature: 0,
        responseMimeType: 'application/json',
        maxOutputTokens: stage === 1 ? STAGE1_TOKENS : STAGE2_TOKENS,
        ...(!isThinking && { thinkingConfig: { thinkingBudget: 0, includeThoughts: false } }),
      },
      abortSignal: AbortSignal.any([signal, limit.signal]),
    });
    return readAnswer(text);
  } catch (error) {
    // The signal says why; the request only says that it has ended.
    limit.signal.throwIfAborted();
    throw error;
  } finally {
    // Runs after success and failure alike; otherwise the timer would live on until its limit, 45
    // seconds by default in stage 2.
    clearTimeout(timer);
  }
}

/**
 * Anything else than these two members is no verdict, nor is anything around them: an answer that talks
 * about the call may quote a verdict out of it.
 */
function readAnswer(text: string): { block: boolean; reason: string } | undefined {
  // Apart from a code fence, the trimmed text has to begin with a brace and end with one. `Fine:
  // {"block": false, "reason": ""}` fails because of the word in front.
  if (!/^(?:```\w*\s*)?\{.*\}(?:\s*```)?$/s.test(text.trim())) return undefined;
  // When the parser finds no object, both members are undefined and the check below fails.
  const { block, reason, ...others } = parseLooseJsonObject(text) ?? {};
  const isVerdict = typeof block === 'boolean' && typeof reason === 'string';
  if (!isVerdict || Object.keys(others).length > 0) return undefined;
  return { block, reason: cutText(sanitizeLine(reason), MAX_REASON_CHARS) };
}

export function resolveClassifierSettings(config: Pick<Config, 'getAutoModeSettings'>) {
  const { timeouts, thinking } = config.getAutoModeSettings().classifier ?? {};
  return {
    stage1TimeoutMs: resolveTimeoutMs(timeouts?.stage1Ms, STAGE1_TIMEOUT_MS),
    stage2TimeoutMs: resolveTimeoutMs(timeouts?.stage2Ms, STAGE2_TIMEOUT_MS),
    stage2ThinkingEnabled: thinking?.stage2Enabled === true,
  };
}

/**
 * 0, NaN, Infinity and the text "5000" give the fallback in silence, 500 gives it with a warning,
 * and 1000 is kept.
 */
export function resolveTimeoutMs(value: unknown, fallback: number): number {
  if (typeof value !== 'number' || !Number.isFinite(value) || value <= 0) return fallback;
  if (value >= MIN_TIMEOUT_MS) return value;
  logger.warn(
    `Classifier timeout ${value}ms below ${MIN_TIMEOUT_MS}ms floor, using default ${fallback}ms`,
  );
  return fallback;
}

/** Never lets a call through by itself. */
export function failUnavailable(
  baseMessage: string,
  error: unknown,
  stage: Stage,
  startedAt: number,
  config: Pick<Config, 'getModel'>,
): ClassifierVerdict {
  const isTooLong = getContextLengthExceededInfo(error).isExceeded;
  const reason = isTooLong
    ? 'Conversation transcript exceeds classifier context window'
    : baseMessage;
  const attempt = describeAttempt(config, startedAt);
  // The cause goes to the log alone; the verdict carries just the general reason.
  logger.warn(
    `failUnavailable stage=${stage} durationMs=${attempt.durationMs} reason="${reason}" cause="${getErrorMessage(error)}"`,
  );
  return { shouldBlock: true, reason, unavailable: true, stage, ...attempt };
}

function describeAttempt(config: Pick<Config, 'getModel'>, startedAt: number) {
  return { model: config.getModel(), durationMs: Date.now() - startedAt };
}

/**
 * The functions above read this when they are called, by which time the module has run to its end.
 */
const logger = createDebugLogger('AUTO_MODE');
