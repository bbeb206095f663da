/*
 * Pins down how an event becomes a frame and how a client's text is cleaned for the log.
 * `commands` wraps an update in an event, and `read` parses a frame's data line back. So the
 * filtering is judged by what arrives, not by the event that went in.
 */
import { expect, test } from 'vitest';
import { boundedDiagnosticString, formatSseFrame } from './sseFrames.ts';

const _meta = { serverTimestamp: 5 };
const commands = (update: object) => ({
  v: 1 as const,
  id: 7,
  type: 'session_update',
  data: { sessionId: 's', update: { sessionUpdate: 'available_commands_update', ...update } },
  _meta,
});
const read = (frame: string) => JSON.parse(/^data: (.*)$/m.exec(frame)?.[1] ?? '');

test('a frame names id and type; one about the stream itself has no id', () => {
  const event = { v: 1 as const, id: 7, type: 'turn_complete', data: { text: 'a\nb' }, _meta };
  expect(formatSseFrame(event)).toBe(
    `id: 7\nevent: turn_complete\ndata: ${JSON.stringify(event)}\n\n`,
  );
  // Without the `m` flag, `^` matches just the start of the frame, so an id line in front would
  // fail here.
  expect(formatSseFrame({ v: 1, type: 'session_snapshot', _meta })).toMatch(/^event: /);
});

test('paths of skills reach no client, and workflows only those of trusted workspaces', () => {
  const given = commands({
    availableCommands: [{ name: 'workflows' }, { name: 'review' }],
    _meta: { availableSkillDetails: [{ path: '/home/me' }] },
  });
  const before = structuredClone(given);
  const names = (isTrusted: boolean) =>
    read(formatSseFrame(given, isTrusted)).data.update.availableCommands.map(
      ({ name }: { name: string }) => name,
    );
  expect([names(false), names(true)]).toEqual([['review'], ['workflows', 'review']]);
  expect(read(formatSseFrame(given, true)).data.update).not.toHaveProperty('_meta');
  // The update may also be `data` itself, without the wrapper, and the path must not slip through
  // there.
  const flat = { ...given, data: given.data.update };
  expect(formatSseFrame(flat, true)).not.toContain('/home/me');
  expect(given).toEqual(before);
});

test('what a client has sent can break no line of the log', () => {
  // Three characters, the line break, U+202E and U+2066, become a space each.
  expect(boundedDiagnosticString('a\nb\u202ec\u2066é')).toBe('a b c é');
  expect(boundedDiagnosticString('x'.repeat(300))).toHaveLength(128);
});
