/*
 * Puts the Vururi wire format behind the common protocol interface. On the way in, its readers
 * pick the system text, the last message, the tools and the wish for a stream out of path and
 * body. On the way out, a finished answer becomes either a series of server-sent events or one
 * JSON object, and both end in the same closing object with finish reason and usage. Function
 * calls leave with a signature that the request check compares when the client sends them back.
 */
import { type FinishedAnswer, joinPieces } from './answer.ts';
import { textOf } from './messageTexts.ts';
import type { Protocol } from './protocol.ts';
import type { ModelRequest, ScriptedUsage } from './scriptTypes.ts';
import { sign } from './signThought.ts';
import {
  checkContentKey,
  checkContentRequest,
  readContents,
  type VururiPart,
} from './vururiChecks.ts';

/** The Vururi API, with the wire paths that its client uses. */
export const vururiContent: Protocol = {
  owns: ({ path }) => /\/v1\/(?:generateContent(?:Stream)?|embedContent)$/.test(path),
  // Embeddings are posted too, but they are no question to the model and must not use up its
  // steps.
  asksModel: ({ method, path }) => method === 'POST' && !path.endsWith('/embedContent'),
  answerWithoutModel({ path, body }) {
    if (!path.endsWith('/embedContent')) return undefined;
    // Wrapping and flattening lets a single text and a list of texts take the same way.
    const texts = [body['contents']].flat().map(String);
    // A vector that a test can predict: "ab" gives [2, 97]. For an empty text the character code
    // is NaN, which JSON would turn into null, hence the 0.
    return { embeddings: texts.map(text => ({ values: [text.length, text.charCodeAt(0) || 0] })) };
  },

  readSystem: ({ body }) => textOfContent(readConfig(body)['systemInstruction']),
  readLastMessage: ({ body }) => textOfContent(readContents(body).at(-1)),
  wantsStream: ({ path }) => path.endsWith('/generateContentStream'),
  offersTools: ({ body }) => [readConfig(body)['tools'] ?? []].flat().length > 0,

  checkKey: checkContentKey,
  check: checkContentRequest,
  // A type given by the script wins over the name for the status. A status without a name, such as
  // 500, becomes INTERNAL.
  errorBody: ({ message, type }, status) => ({
    error: { code: status, message, status: type ?? ERROR_NAMES[status] ?? 'INTERNAL' },
  }),

  writeStream(answer, request) {
    const send = (members: object) => `data: ${JSON.stringify(members)}\n\n`;
    // The rest is spread into the candidate, beside its content, not into the outer object.
    const chunk = (parts: object[], rest: object = {}) =>
      send({
        responseId: answer.id,
        modelVersion: request.body.model,
        candidates: [{ index: 0, content: { role: 'model', parts }, ...rest }],
      });
    return {
      begin: () => '',
      // A call is sent whole, so its fragments wait for the end.
      piece(piece) {
        // Fragments of a call give an empty string here, so nothing is written for them.
        if ('text' in piece) return chunk([{ text: piece.text }]);
        return 'thought' in piece ? chunk([{ text: piece.thought, thought: true }]) : '';
      },
      // Texts and thoughts have gone out piece by piece already, so the closing event carries just
      // the calls. Repeating the texts would double them for the client.
      end: () => send(writeEnd(answer, request, toCalls(answer))),
      error: error => send(vururiContent.errorBody(error, 500)),
    };
  },

  writeWhole(answer, request) {
    const { text, thoughts } = joinPieces(answer.pieces);
    // The pieces are joined by kind: thoughts come first, then the text, then the calls, whatever
    // their order in the script.
    return writeEnd(answer, request, [
      ...(thoughts ? [{ text: thoughts, thought: true }] : []),
      ...(text ? [{ text }] : []),
      ...toCalls(answer),
    ]);
  },
};

function writeEnd(answer: FinishedAnswer, { body }: ModelRequest, parts: object[]): object {
  // A reason missing from the table becomes OTHER, while an answer without a reason leaves the
  // member out.
  const finishReason = answer.finishReason && (FINISH_REASONS[answer.finishReason] ?? 'OTHER');
  return {
    responseId: answer.id,
    modelVersion: body.model,
    candidates: [
      { index: 0, content: { role: 'model', parts }, ...(finishReason && { finishReason }) },
    ],
    ...(answer.usage && { usageMetadata: toUsage(answer.usage) }),
  };
}

/** Each call is signed and has to come back with its signature. */
function toCalls({ pieces }: FinishedAnswer): object[] {
  // A call without arguments gets an empty object, since parsing an empty string would throw.
  return joinPieces(pieces).toolCalls.map(({ id, name, arguments: text }) => {
    const functionCall = { ...(id && { id }), name, args: JSON.parse(text || '{}') };
    return { functionCall, thoughtSignature: sign(name) };
  });
}

/**
 * A missing or malformed config reads as empty, so callers can look up members without a check.
 */
function readConfig(body: ModelRequest['body']): Record<string, unknown> {
  const config = body['config'];
  return typeof config === 'object' && config !== null ? { ...config } : {};
}

/**
 * Takes a content with parts as well as a plain value. A function response contributes the values
 * of its response object, so { output: "ok" } reads as "ok"; parts without text, such as calls,
 * drop out.
 */
function textOfContent(content: unknown): string {
  if (typeof content !== 'object' || content === null || !('parts' in content)) {
    return textOf(content);
  }
  const parts: VururiPart[] = Array.isArray(content.parts) ? content.parts : [];
  return parts
    .map(({ text, functionResponse }) =>
      functionResponse ? Object.values(functionResponse.response ?? {}).join('\n') : text,
    )
    .filter(Boolean)
    .join('\n');
}

const FINISH_REASONS: Record<string, string> = {
  stop: 'STOP',
  tool_calls: 'STOP',
  length: 'MAX_TOKENS',
  content_filter: 'SAFETY',
};

const ERROR_NAMES: Record<number, string> = {
  400: 'INVALID_ARGUMENT',
  401: 'UNAUTHENTICATED',
  403: 'PERMISSION_DENIED',
  404: 'NOT_FOUND',
  429: 'RESOURCE_EXHAUSTED',
  503: 'UNAVAILABLE',
};

/**
 * Thoughts are reported but not added to the total: input 10, output 5 and thoughts 3 give 15. A
 * count of 0 is still sent; only undefined leaves a member out.
 */
function toUsage({ input, output, cached, thoughts }: ScriptedUsage): object {
  return {
    promptTokenCount: input,
    candidatesTokenCount: output,
    totalTokenCount: input + output,
    ...(cached !== undefined && { cachedContentTokenCount: cached }),
    ...(thoughts !== undefined && { thoughtsTokenCount: thoughts }),
  };
}
