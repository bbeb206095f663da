/** Speaks to the Vururi API, whose records are those of the engine. */
import type { RuntimeFetch } from '../../utils/network/dispatchers.ts';
import { sanitizeLogText } from '../../utils/text/sanitizeText.ts';
import type {
  EmbedContentRequest,
  EmbedContentResponse,
  GenerateContentRequest,
  GenerateContentResponse,
} from '../contentGenerator/contentGenerator.ts';
import { StreamGuard, type StreamLimits } from '../contentGenerator/streamGuards.ts';
import { findErrorDetails, ProviderError } from '../openaiContentGenerator/providerError.ts';
import { takeCallArguments } from '../openaiContentGenerator/toolCallArguments.ts';
import { readWholeAnswer } from '../transport/answerLimits.ts';
import { LinkedAbort } from '../transport/linkedAbort.ts';
import { RequestTimeoutError } from '../transport/requestTimeout.ts';
import { readServerSentEvents } from '../transport/sseReader.ts';

export interface VururiClientOptions {
  /** A key, or what gives a token for each request. */
  credentials: { apiKey: string } | { getToken: () => Promise<string> };
  /** Requests made with a token belong to a project. */
  project?: string;
  /**
   * Sent with a token only, like the project; authorize returns before it looks at them when there
   * is a key.
   */
  location?: string;
  httpOptions?: VururiHttpOptions;
  fetch: RuntimeFetch;
  /**
   * Counts until the response headers are there, and for a refusal until its body has been read.
   * The body of an accepted answer falls under streamLimits instead.
   */
  timeoutMs: number;
  streamLimits: StreamLimits;
}

/**
 * Serves the whole client as well as a single request. Where both give a base URL or the same
 * header, the request wins.
 */
export interface VururiHttpOptions {
  headers?: Record<string, string>;
  baseUrl?: string;
}

/** Everything about the wire that is not in the records. */
const WIRE = {
  generateContent: '/v1/generateContent',
  generateContentStream: '/v1/generateContentStream',
  embedContent: '/v1/embedContent',
  keyHeader: 'x-api-key',
  projectHeader: 'x-project',
  locationHeader: 'x-location',
} as const;

/**
 * Each call makes its own LinkedAbort, through which the caller's signal, the timer in post and
 * the stream guard can all end the same request.
 */
export class VururiClient {
  private readonly options: VururiClientOptions;

  constructor(options: VururiClientOptions) {
    this.options = options;
  }

  async generateContent(request: GenerateContentRequest): Promise<GenerateContentResponse> {
    const abort = new LinkedAbort(request.config?.abortSignal);
    try {
      const response = await this.post(WIRE.generateContent, toBody(request), request, abort);
      return checkCalls(await this.readWhole<GenerateContentResponse>(response, abort));
    } finally {
      // Comes after the whole body was read or the request failed, so the link to the caller's
      // signal lasts as long as the work does.
      abort.unlink();
    }
  }

  /**
   * The promise settles once the response has begun. From then on readStream owns the abort and
   * unlinks it when reading ends; the catch here covers only a request that never became a stream.
   */
  async generateContentStream(
    request: GenerateContentRequest,
  ): Promise<AsyncGenerator<GenerateContentResponse>> {
    const abort = new LinkedAbort(request.config?.abortSignal);
    try {
      const response = await this.post(WIRE.generateContentStream, toBody(request), request, abort);
      return this.readStream(response, abort);
    } catch (error) {
      abort.unlink();
      throw error;
    }
  }

  async embedContent({ model, contents }: EmbedContentRequest): Promise<EmbedContentResponse> {
    // No signal of a caller is linked here, so there is nothing to unlink afterwards; the timer
    // and the guard can still abort.
    const abort = new LinkedAbort(undefined);
    const response = await this.post(WIRE.embedContent, { model, contents }, {}, abort);
    const { embeddings = [] } = await this.readWhole<Partial<EmbedContentResponse>>(
      response,
      abort,
    );
    // Vectors belong to their texts by position alone, so a differing count is an error: two texts
    // and one embedding throw. A missing list counts as empty.
    if (embeddings.length !== contents.length) {
      throw new Error(
        `The provider sent ${embeddings.length} embeddings for ${contents.length} texts.`,
      );
    }
    return { embeddings };
  }

  private async post(
    path: string,
    body: object,
    { config }: Pick<GenerateContentRequest, 'config'>,
    abort: LinkedAbort,
  ): Promise<Response> {
    const { httpOptions = {}, fetch, timeoutMs } = this.options;
    const baseUrl = config?.httpOptions?.baseUrl ?? httpOptions.baseUrl ?? '';
    // The credentials are awaited through the abort, so a cancelled call need not sit out a slow
    // token source. The timer below starts only after this wait.
    const headers = new Headers({
      'content-type': 'application/json',
      ...(await abort.wait(this.authorize())),
      ...httpOptions.headers,
    });
    // Headers.set replaces a value whatever the letter case of its name. Spread into the object
    // above, "X-Own" and "x-own" would be two keys, whose values Headers joins into one.
    for (const [name, value] of Object.entries(config?.httpOptions?.headers ?? {})) {
      headers.set(name, value);
    }
    // The timer and the caller abort through the same signal, and fetch fails alike for both. This
    // flag tells them apart, so that only a late request becomes a RequestTimeoutError.
    let isLate = false;
    const timer = setTimeout(() => {
      isLate = true;
      abort.abort();
    }, timeoutMs);
    try {
      // Slashes at the end go, since each path begins with one: "host/api//" gives
      // "host/api/v1/embedContent". The lookbehind lets a match start only at the first slash of a
      // run, which spares the search repeated attempts within a long run.
      const response = await fetch(baseUrl.replace(/(?<!\/)\/+$/, '') + path, {
        method: 'POST',
        headers,
        body: JSON.stringify(body),
        signal: abort.signal,
      });
      // The text is read while the timer still runs, so a refusal whose body never ends is cut off
      // too.
      if (!response.ok) throw new VururiApiError(response, await response.text());
      return response;
    } catch (error) {
      throw isLate ? new RequestTimeoutError(timeoutMs) : error;
    } finally {
      // A stream may well take longer than timeoutMs; without this the timer would abort it in the
      // middle.
      clearTimeout(timer);
    }
  }

  /**
   * Runs for each request, so the token source can hand out a new token when the old one has run
   * out. An empty project or location adds no header.
   */
  private async authorize(): Promise<Record<string, string>> {
    const { credentials, project, location } = this.options;
    if ('apiKey' in credentials) return { [WIRE.keyHeader]: credentials.apiKey };
    return {
      authorization: `Bearer ${await credentials.getToken()}`,
      ...(project && { [WIRE.projectHeader]: project }),
      ...(location && { [WIRE.locationHeader]: location }),
    };
  }

  private async readWhole<T extends object = GenerateContentResponse>(
    response: Response,
    abort: LinkedAbort,
  ): Promise<T> {
    const text = await readWholeAnswer(response, this.createGuard(abort));
    const answer = parseAnswer<T>(text);
    if (answer) return answer;
    // The status was a good one, as post throws for the others. An HTML page from a proxy ends up
    // here, and the type and the start of the body show who answered.
    const type = response.headers.get('content-type') ?? 'unknown';
    throw new Error(
      `The provider sent no answer (HTTP ${response.status}, Content-Type: ${type}). Body prefix: ${sanitizeLogText(text, 300)}`,
    );
  }

  private async *readStream(
    response: Response,
    abort: LinkedAbort,
  ): AsyncGenerator<GenerateContentResponse> {
    try {
      for await (const { data } of readServerSentEvents(response, this.createGuard(abort))) {
        const chunk = parseAnswer<GenerateContentResponse>(data);
        // Data that is neither a record nor the start of one, such as "[DONE]", is skipped and
        // reading goes on.
        if (chunk) yield checkCalls(chunk);
        // A chunk that was cut off ends the answer, which then has no finish reason.
        else if (data.startsWith('{')) return;
      }
    } finally {
      // Also runs when the reader breaks off or a chunk throws.
      abort.unlink();
    }
  }

  private createGuard(abort: LinkedAbort): StreamGuard {
    return new StreamGuard(this.options.streamLimits, () => abort.abort());
  }
}

export class VururiApiError extends Error {
  override name = 'VururiApiError';
  readonly status: number;
  /** They may say when to come back. */
  readonly headers: Headers;

  constructor({ status, headers }: Response, body: string) {
    // A 429 with an empty body reads "429 status code (no body)".
    super(`${status} ${body.trim() || 'status code (no body)'}`);
    this.status = status;
    this.headers = headers;
  }
}

function toBody({ model, contents, config = {} }: GenerateContentRequest): object {
  // These two steer the sending in post and are no part of the body.
  const { abortSignal: _signal, httpOptions: _options, ...rest } = config;
  return { model, contents, config: rest };
}

/** Changes the answer before any caller has it. */
function checkCalls(answer: GenerateContentResponse): GenerateContentResponse {
  // Only the first candidate is looked at. The call is changed in place, so members that
  // takeCallArguments does not return stay as they came.
  for (const { functionCall } of answer.candidates?.[0]?.content?.parts ?? []) {
    if (functionCall) Object.assign(functionCall, takeCallArguments(functionCall.args));
  }
  return answer;
}

/** Nothing for what is no record. Its members are all optional, so each reader checks what it needs. */
function parseAnswer<T extends object>(text: string): T | undefined {
  let value: T;
  try {
    value = JSON.parse(text);
  } catch {
    return undefined;
  }
  // An error can arrive with a good status or in the middle of a stream. Thrown here, it cannot
  // pass for an answer without candidates.
  const details = findErrorDetails(value);
  if (details) throw new ProviderError(details);
  // Texts such as "null" or "12" are valid JSON and still no record.
  return typeof value === 'object' && value !== null ? value : undefined;
}
