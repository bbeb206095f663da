import { readMember } from '@tarn-code/core/utils/json/members';
import express, { type ErrorRequestHandler, type RequestHandler } from 'express';

/** All routes read JSON, but for the upload of an attachment, which takes the bytes as they come. */
export function createJsonBodyParser(): RequestHandler {
  const parse = express.json({ limit: '10mb' });
  return (request, response, next) =>
    request.method === 'POST' && /^\/session\/[^/]+\/attachments\/?$/i.test(request.path)
      ? next()
      : parse(request, response, next);
}

export const translateBodyErrors: ErrorRequestHandler = (error, _request, response, next) => {
  const status = readMember(error, 'status');
  // The library marks what was wrong with the body; errors of routes have no such type.
  const type = readMember(error, 'type');
  if (typeof type !== 'string' || typeof status !== 'number' || status >= 500) return next(error);
  // The caller has gone in the middle of its upload, and nobody reads an answer.
  if (type === 'request.aborted') return response.destroy();
  response
    .status(status)
    .json({ error: BODY_ERRORS[type] ?? 'The request body could not be read' });
};

const BODY_ERRORS: Readonly<Record<string, string>> = {
  'entity.parse.failed': 'Invalid JSON in request body',
  'entity.too.large': 'Request body too large (max 10 MB)',
  'encoding.unsupported': 'Unsupported content encoding',
  'charset.unsupported': 'Unsupported charset',
};
