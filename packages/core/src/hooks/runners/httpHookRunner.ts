/*
 * Posts a hook's event as JSON to its URL and turns the response into a hook result. Execute drops
 * a run-once hook that is already spent, sets the time limit and calls send, which checks the URL
 * against the list, then the host's addresses, and only then makes the request. Whatever send
 * throws, be it a refused URL, a bad status or an abort, becomes a failed result in execute. The
 * runner keeps the URL settings and the record of spent run-once hooks between calls.
 */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { waitForAbortable } from '../../utils/async/waitForAbortable.ts';
import { normalizeError } from '../../utils/errors/errors.ts';
import { boundedFetch, expectResponse } from '../../utils/network/boundedFetch.ts';
import type { ResolveHost } from '../../utils/network/networkTarget.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { readHookOutput } from '../hookOutputs.ts';
import type {
  HookEventName,
  HookExecutionResult,
  HookInput,
  HookOutput,
  HttpHookConfig,
} from '../hookTypes.ts';
import { getHookKey } from '../hookTypes.ts';
import { validateResolvedHost } from './addressGuard.ts';
import { interpolateEnvVars } from './headerValues.ts';
import {
  getHookTimeout,
  HookCancelledError,
  HookTimeoutError,
  isCutAnswer,
  TOO_LONG_ANSWER,
} from './hookResults.ts';
import { UrlValidator } from './urlValidator.ts';

/** Sends events to web addresses that the user has set up, and takes the response as the answer. */
export class HttpHookRunner {
  private allowPrivateNetwork: boolean;
  private readonly resolve: ResolveHost | undefined;
  private validator: UrlValidator;
  /**
   * Keys of the run-once hooks already taken in the session named by sessionId. The two belong
   * together: a change of session empties the set.
   */
  private readonly onceDone = new Set<string>();
  private sessionId: string | undefined;

  constructor(allowedUrls: readonly string[], allowPrivateNetwork = false, resolve?: ResolveHost) {
    this.validator = new UrlValidator(allowedUrls);
    this.allowPrivateNetwork = allowPrivateNetwork;
    this.resolve = resolve;
  }

  /**
   * Without a second argument the network setting stays as it is. A call reads both settings
   * before its first wait, so a change reaches only calls that start afterwards.
   */
  updateAllowedUrls(
    allowedUrls: readonly string[],
    allowPrivateNetwork = this.allowPrivateNetwork,
  ): void {
    this.validator = new UrlValidator(allowedUrls);
    this.allowPrivateNetwork = allowPrivateNetwork;
  }

  resetOnceHooks(): void {
    this.onceDone.clear();
  }

  async execute(
    hook: HttpHookConfig,
    eventName: HookEventName,
    input: HookInput,
    signal?: AbortSignal,
  ): Promise<HookExecutionResult> {
    const startTime = Date.now();
    const finish = (ending: Pick<HookExecutionResult, 'success' | 'output' | 'error'>) => ({
      hookConfig: hook,
      eventName,
      duration: Date.now() - startTime,
      ...ending,
    });
    // A spent hook counts as a success without output, so it has no say in the event.
    if (hook.once && !this.takeOnce(hook, input.session_id)) return finish({ success: true });

    const timeout = getHookTimeout(hook);
    // The clock starts before the host lookup, so lookup and request share one limit.
    const timer = AbortSignal.timeout(timeout);
    try {
      const limit = signal ? AbortSignal.any([signal, timer]) : timer;
      // The await stands inside the try, so a rejection is caught below, and finish measures the
      // duration after the answer has come.
      return finish({ success: true, output: await this.send(hook, eventName, input, limit) });
    } catch (error) {
      // The caller's signal is asked first: if both it and the timer have fired, the result is a
      // cancellation, not a timeout.
      if (signal?.aborted) return finish({ success: false, error: new HookCancelledError() });
      const cause = timer.aborted ? new HookTimeoutError(timeout) : normalizeError(error);
      return finish({ success: false, error: cause });
    }
  }

  /**
   * Checks and marks in one go without waiting, so two runs at once can't both pass. The mark is
   * set before the request, so a failed hook isn't tried again in that session. Only the latest
   * session is remembered: after a, b and a again, the hook runs three times.
   */
  private takeOnce(hook: HttpHookConfig, sessionId: string): boolean {
    if (sessionId !== this.sessionId) this.resetOnceHooks();
    this.sessionId = sessionId;
    const key = getHookKey(hook);
    if (this.onceDone.has(key)) return false;
    this.onceDone.add(key);
    return true;
  }

  private async send(
    hook: HttpHookConfig,
    eventName: HookEventName,
    input: HookInput,
    signal: AbortSignal,
  ): Promise<HookOutput> {
    if (!this.validator.isAllowed(hook.url)) {
      throw new Error(`HTTP hook blocked: ${hook.url} is not in the list of allowed URLs`);
    }
    const { hostname } = new URL(hook.url);
    // The lookup is given no signal of its own, so the wait around it has to end on abort.
    const host = await waitForAbortable(
      validateResolvedHost(hostname, this.allowPrivateNetwork, this.resolve),
      signal,
    );
    if (!host.ok) throw new Error(host.error);

    const answer = await boundedFetch(hook.url, {
      method: 'POST',
      headers: buildHeaders(hook),
      body: JSON.stringify(input),
      addresses: host.addresses,
      timeoutMs: getHookTimeout(hook),
      maxBytes: MAX_BODY_BYTES,
      // What follows is no answer any more.
      isAnswerCut: true,
      signal,
    });
    const { ok, status, headers, body } = expectResponse(answer);
    // A redirect may lead to a host that was not checked.
    if (!ok) throw new Error(`HTTP hook answered with status ${status}`);
    const contentType = headers.get('content-type') ?? '';
    const text = new TextDecoder().decode(body);
    // Must come before parsing: a cut JSON text would fail to parse and end as an empty output
    // that lets the work go on, even if it began with a refusal. A body of exactly the limit
    // counts as possibly cut too.
    if (isCutAnswer(text, body.length >= MAX_BODY_BYTES)) return TOO_LONG_ANSWER;
    return parseResponse(contentType, text, eventName);
  }
}

const MAX_BODY_BYTES = 1_048_576;

/**
 * Names are put in lower case so that a user's Content-Type replaces the default instead of
 * standing beside it. Of two names that differ only in case, the later wins.
 */
function buildHeaders({ headers, allowedEnvVars = [] }: HttpHookConfig): Record<string, string> {
  const given = Object.entries(headers ?? {}).map(([name, value]) => [
    name.toLowerCase(),
    interpolateEnvVars(String(value), allowedEnvVars),
  ]);
  return { 'content-type': 'application/json', ...Object.fromEntries(given) };
}

export function parseResponse(
  contentType: string,
  body: string,
  eventName: HookEventName,
): HookOutput {
  if (contentType.toLowerCase().includes('application/json')) {
    try {
      // The fields that were read come last, so an answer with continue set to false overrides the
      // default.
      return { continue: true, ...readHookOutput(JSON.parse(body)) };
    } catch {
      log.warn(`Failed to parse JSON response, using empty output (${eventName})`);
      return { continue: true };
    }
  }
  const text = body.trim();
  // Spreading an empty string adds nothing, so a blank body gives no systemMessage.
  return { continue: true, ...(text && { systemMessage: truncateOutput(text) }) };
}

export function truncateOutput(text: string): string {
  if (text.length <= MAX_TEXT_LENGTH) return text;
  log.debug(`Output truncated from ${text.length} to ${MAX_TEXT_LENGTH} characters`);
  const kept = cutText(text, MAX_TEXT_LENGTH);
  // Counts from what was really kept, so the number is right even if cutText keeps less than the
  // limit. The note comes on top, so the result can be longer than 10,000 characters.
  return `${kept}\n... [truncated, ${text.length - kept.length} more characters]`;
}

const MAX_TEXT_LENGTH = 10_000;

const log = createDebugLogger('TRUSTED_HOOKS');
