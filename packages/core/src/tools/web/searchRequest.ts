/** The wire form of a search, and nothing else of it: the provider's `responses` endpoint, streamed. */
import { readServerSentEvents } from '../../engine/transport/sseReader.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import { networkFetch } from '../../utils/network/dispatchers.ts';
import { readBoundedBody } from '../../utils/network/readBody.ts';
import { cutText } from '../../utils/text/formatters.ts';
import type { SearchEndpoint } from './searchEndpoints.ts';

const TIMEOUT_MS = 60_000;
const MAX_ERROR_LENGTH = 300;
const MAX_ERROR_BYTES = 64 * 1024;

export type StreamItem = Readonly<Record<string, unknown>>;

/** Grows while the answer comes, so that a broken stream leaves what has arrived. */
export interface SearchStream {
  items: StreamItem[];
  text: string;
  /**
   * Set by the completion event, if need be to an empty record, so its presence also says that the
   * answer is whole.
   */
  usage?: Readonly<Record<string, unknown>>;
}

export interface Finding {
  title: string;
  url: string;
  snippet?: string;
}

export interface SearchData {
  searchCallCount: number;
  usage?: SearchStream['usage'];
  findings: Finding[];
  text: string;
}

/**
 * Fills the caller's stream instead of returning a result. When it throws, the caller still holds
 * the items and the text that came before.
 */
export async function streamSearch(
  { baseUrl, apiKey, model, readsPages }: SearchEndpoint,
  query: string,
  stream: SearchStream,
  signal: AbortSignal,
): Promise<void> {
  const limit = AbortSignal.timeout(TIMEOUT_MS);
  // An address that ends in `/v1`, `/v1/` or `/v1//` leads to the same `/v1/responses`. The
  // lookbehind lets a match begin only at the first slash of a run, so a long run isn't tried
  // again from each of its slashes.
  const response = await networkFetch(`${baseUrl.replace(/(?<!\/)\/+$/, '')}/responses`, {
    method: 'POST',
    // The key must not follow to another place.
    redirect: 'error',
    headers: { authorization: `Bearer ${apiKey}`, 'content-type': 'application/json' },
    body: JSON.stringify({
      model,
      input: query,
      stream: true,
      tools: [{ type: 'web_search' }, ...(readsPages ? [{ type: 'web_extractor' }] : [])],
    }),
    signal: AbortSignal.any([signal, limit]),
  });
  if (!response.ok) {
    // A body that can't be read counts as empty, so that the status is still reported.
    const body = await readBoundedBody(response, MAX_ERROR_BYTES).catch(() => Buffer.alloc(0));
    const reason = cutText(readFailure(body.toString('utf8')), MAX_ERROR_LENGTH);
    // Without a reason the message is just `HTTP 502`, with no colon left hanging.
    throw new Error(`HTTP ${response.status}${reason && `: ${reason}`}`);
  }
  for await (const { data } of readServerSentEvents(response)) takeEvent(stream, JSON.parse(data));
  // A connection may close quietly in the middle of an answer; only the completion event tells the
  // difference.
  if (!stream.usage) throw new Error('The stream ended before the search was complete.');
}

/**
 * Events of other types are passed over. Text grows by deltas, while items are taken only once
 * they are done.
 */
function takeEvent(stream: SearchStream, event: unknown): void {
  if (!isRecord(event)) return;
  const { type } = event;
  if (type === 'response.output_text.delta') stream.text += readText(event, 'delta') ?? '';
  if (type === 'response.output_item.done' && isRecord(event['item'])) {
    stream.items.push(event['item']);
  }
  if (type === 'response.completed') {
    stream.usage = toRecord(readMember(readMember(event, 'response'), 'usage'));
  }
  if (type === 'error' || type === 'response.failed') {
    // Written as JSON again because `readFailure` takes the raw text of a body. A failed response
    // carries its error inside `response`; a plain error event is read itself.
    throw new Error(
      readFailure(JSON.stringify(event['response'] ?? event)) || 'The search failed.',
    );
  }
}

/**
 * Merges the sources of the search calls with the citations in the answer, one finding for each
 * address. Sources come first, and the first mention wins, so a later citation of the same address
 * adds nothing. Entries without an address are dropped, and a missing title is replaced by the
 * address.
 */
export function collectSearchData(
  items: readonly StreamItem[],
  text: string,
  usage?: SearchStream['usage'],
): SearchData {
  const calls = items.filter(({ type }) => type === 'web_search_call');
  const sources = calls.flatMap(call => readList(call['action'], 'sources'));
  const cited = items
    .flatMap(item => readList(item, 'content'))
    .flatMap(content => readList(content, 'annotations'));
  const findings = new Map<string, Finding>();
  for (const source of [...sources, ...cited]) {
    const url = readText(source, 'url');
    if (!url || findings.has(url)) continue;
    const snippet = readText(source, 'snippet');
    findings.set(url, {
      url,
      title: readText(source, 'title') ?? url,
      ...(snippet && { snippet }),
    });
  }
  return {
    searchCallCount: calls.length,
    findings: [...findings.values()],
    text,
    ...(usage && { usage }),
  };
}

function toRecord(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

/**
 * Anything that is no list gives an empty one, and entries that are no records are left out, so
 * calls can be chained over data of unknown shape.
 */
function readList(value: unknown, name: string): Array<Record<string, unknown>> {
  const list = isRecord(value) ? value[name] : undefined;
  return Array.isArray(list) ? list.filter(isRecord) : [];
}

/**
 * Takes the message from `error`, or from the top level if there is none. JSON without a message
 * gives an empty text, and the callers put their own words in its place.
 */
function readFailure(body: string): string {
  try {
    const parsed: unknown = JSON.parse(body);
    const error = readMember(parsed, 'error') ?? parsed;
    return readText(error, 'message') ?? '';
  } catch {
    // Markup, such as the error page of a gateway, would tell the reader nothing.
    return body.startsWith('<') ? '' : body.trim();
  }
}
