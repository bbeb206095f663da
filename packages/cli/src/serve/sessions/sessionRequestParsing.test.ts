import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { expect, test } from 'vitest';
import * as parsing from './sessionRequestParsing.ts';

const attempt = (parse: () => unknown) => {
  try {
    return parse();
  } catch (error) {
    return error instanceof ServeError ? error.code : error;
  }
};

test.each<[string, () => unknown, unknown]>([
  [
    'a page size as a text',
    () => parsing.parseHistoryPageSize({ historyPageSize: '50' }),
    'invalid_transcript_limit',
  ],
  ['a page size', () => parsing.parseHistoryPageSize({ historyPageSize: 50 }), 50],
  ['a limit of 0', () => parsing.parseTranscriptLimitQuery('0'), 'invalid_transcript_limit'],
  [
    'a limit with a sign',
    () => parsing.parseTranscriptLimitQuery('+5'),
    'invalid_transcript_limit',
  ],
  ['a start of 0', () => parsing.parseTranscriptStartQuery('0'), 0],
  [
    'a start too large',
    () => parsing.parseTranscriptStartQuery('9'.repeat(20)),
    'invalid_transcript_cursor',
  ],
  ['a blank cursor', () => parsing.parseTranscriptCursorQuery(' '), 'invalid_transcript_cursor'],
  ['a cursor with blanks around it', () => parsing.parseTranscriptCursorQuery(' c '), ' c '],
  [
    'two cursors',
    () => parsing.parseTranscriptCursorQuery(['a', 'b']),
    'invalid_transcript_cursor',
  ],
  [
    'a long anchor',
    () => parsing.parseTranscriptTurnAnchorQuery('r'.repeat(201)),
    'invalid_turn_anchor',
  ],
  [
    'a source of the daemon',
    () => parsing.parseRequestedSessionSource({ sourceType: 'standalone', sourceId: 5 }),
    'reserved_session_source',
  ],
  [
    'a spoken call',
    () => parsing.parseRequestedSessionSource({ sourceType: 'live_voice' }),
    'reserved_session_source',
  ],
  [
    'an id without a type',
    () => parsing.parseRequestedSessionSource({ sourceId: 'x' }),
    'invalid_session_source',
  ],
  ['no source', () => parsing.parseRequestedSessionSource({}), {}],
])('%s', (_name, parse, expected) => {
  expect(attempt(parse)).toEqual(expected);
});

test.each([
  [{ type: 'image', data: 'AA==', mimeType: 'image/png' }, undefined],
  [{ type: 'image', attachmentId: 'a', size: 3, mimeType: 'image/png' }, undefined],
  [{ type: 'image', data: 'AA==', mimeType: 'image/svg+xml' }, 'svg'],
  [{ type: 'image', attachmentId: 'a' }, 'incomplete'],
  ['text', 'not-object'],
])('media block %j: %s', (block, fault) => {
  expect(parsing.findMediaBlockFault(block)).toBe(fault);
});

test('a failed turn is described in one line, without keys', () => {
  expect(parsing.describePromptTurnFailure(new TypeError('no'))).toBe('[TypeError] no');
  const dump = parsing.describePromptTurnFailure({
    code: 7,
    headers: { authorization: 'Bearer sk-abcdefghijklmnopqrstuvwxyz' },
  });
  expect(dump).toMatch(/^\[code 7\] \{.*\}$/);
  expect(dump).not.toContain('sk-abcdef');
});

test('a page over the limit is refused, and one that just fits is sent', () => {
  const page = { text: 'é' };
  const bytes = Buffer.byteLength(JSON.stringify(page));
  expect(parsing.serializeWorkspaceTranscriptResponse(page, 's', bytes)).toBe('{"text":"é"}');
  expect(() => parsing.serializeWorkspaceTranscriptResponse(page, 's', bytes - 1)).toThrow(
    /exceeds the page budget/,
  );
});
