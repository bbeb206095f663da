/*
 * Judges a request by the rules of the Vururi protocol and answers with a refusal or with
 * undefined when nothing is wrong. The key check reads only headers and the request check only the
 * body, so the two can run apart. Contents are walked in order and the first problem ends the
 * walk; its message names the index, as in "contents[2]: must have parts". The checks keep no
 * state between requests.
 */
import { hasBrokenCharacter } from './messageTexts.ts';
import type { Refusal } from './protocol.ts';
import type { ModelRequest } from './scriptTypes.ts';
import { sign } from './signThought.ts';

export interface VururiContent {
  role?: string;
  parts?: VururiPart[];
}

export interface VururiPart {
  text?: string;
  thoughtSignature?: string;
  functionCall?: { id?: string; name?: string };
  functionResponse?: { id?: string; name?: string; response?: object };
}

/**
 * Anything but a list counts as no contents, which the request check then refuses as "contents are
 * required".
 */
export function readContents(body: ModelRequest['body']): VururiContent[] {
  return Array.isArray(body['contents']) ? body['contents'] : [];
}

export function checkContentKey(
  { headers }: ModelRequest,
  apiKey: string | undefined,
): Refusal | undefined {
  // The x-api-key header wins over a bearer token. A missing authorization header becomes the text
  // "undefined", which the pattern does not match.
  const key = headers['x-api-key'] ?? /^Bearer (\S+)$/.exec(String(headers['authorization']))?.[1];
  if (!key) return createRefusal(401, 'The request has no credentials.');
  // Without a key in the script, whatever key the client sends will do.
  return apiKey && key !== apiKey ? createRefusal(401, 'The API key is not valid.') : undefined;
}

/** Refuses what the Vururi API refuses. */
export function checkContentRequest({ body }: ModelRequest): Refusal | undefined {
  if (hasBrokenCharacter(body)) return createRefusal(400, 'The request is not valid JSON.');
  const message = body.model ? checkContents(readContents(body)) : 'model is required';
  return message === undefined ? undefined : createRefusal(400, message);
}

function checkContents(contents: VururiContent[]): string | undefined {
  if (contents.length === 0) return 'contents are required';
  for (const [at, content] of contents.entries()) {
    const { role, parts = [] } = content;
    if (role !== 'user' && role !== 'model') return `contents[${at}]: a role is "user" or "model"`;
    if (parts.length === 0) return `contents[${at}]: must have parts`;
    // JSON escapes quotes inside a text, so a message that merely mentions such a name does not
    // match. A real member matches at whatever depth it lies.
    const unknownName = /"(displayName|hiddenThought|argsError|wasOutputTruncated)":/.exec(
      JSON.stringify(parts),
    );
    if (unknownName) return `contents[${at}]: unknown name "${unknownName[1]}"`;
    const changed = parts.find(isSignatureChanged);
    if (changed) return `contents[${at}]: thought signature is not valid`;
    const problem = checkResults(content, contents[at - 1]);
    if (problem) return `contents[${at}]: ${problem}`;
  }
  // The loop compares a turn with the one before it, so calls in the last turn would otherwise go
  // unnoticed.
  const open = contents.at(-1)?.parts?.some(part => part.functionCall);
  return open ? 'the last function calls have no responses' : undefined;
}

/** Calls made by other models have none. Nothing but calls is signed here. */
function isSignatureChanged({ functionCall, thoughtSignature }: VururiPart): boolean {
  return Boolean(thoughtSignature) && thoughtSignature !== sign(functionCall?.name ?? '');
}

/**
 * Compares counts only, not ids or names: two calls followed by one response are refused. The
 * first turn has none before it, so it may hold no responses.
 */
function checkResults({ parts = [] }: VururiContent, previous: VururiContent | undefined) {
  const calls = previous?.parts?.filter(part => part.functionCall).length ?? 0;
  const results = parts.filter(part => part.functionResponse).length;
  return calls === results
    ? undefined
    : `the number of function responses (${results}) must equal that of the function calls (${calls}) of the turn before`;
}

function createRefusal(status: number, message: string): Refusal {
  return { status, error: { message } };
}
