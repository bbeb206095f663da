/*
 * Checks that a made id is read back into the same two parts, and that malformed ones are refused.
 */
import { expect, test } from 'vitest';
import {
  createVirtualSubagentSessionId,
  parseVirtualSubagentSessionId,
} from './virtualSessionIds.ts';

const parentSessionId = '7c9e6679-7425-40de-944b-e07fc1f90ae7';
const encode = (text: string) => Buffer.from(text).toString('base64url');
/**
 * Joins parts without any check, so the tests can build ids that the real function would refuse to
 * make.
 */
const id = (...parts: string[]) => `subagent-${parts.join('.')}`;

test('the id of a subagent leads back to it', () => {
  const made = createVirtualSubagentSessionId(parentSessionId, 'explore-1a2b3c4d');
  expect(parseVirtualSubagentSessionId(made)).toEqual({
    parentSessionId,
    agentId: 'explore-1a2b3c4d',
  });
  expect(() => createVirtualSubagentSessionId('x', 'a')).toThrow('require valid id parts');
  expect(() => createVirtualSubagentSessionId(parentSessionId, '../x')).toThrow();
});

// `ab` is encoded as `YWI`. `YWI=` decodes to the same text, but encoding that again gives no `=`,
// so it is refused. The 700 letters become 934 characters, over the limit of 768.
test.each([
  ['a real session', parentSessionId],
  ['another form of the same part', id(encode(parentSessionId), `${encode('ab')}=`)],
  ['three parts', id(encode(parentSessionId), encode('a'), encode('b'))],
  ['a way out of the folder', id(encode(parentSessionId), encode('../../x'))],
  ['a parent that is none', id(encode('../x'), encode('a'))],
  ['an id without end', id(encode(parentSessionId), encode('a'.repeat(700)))],
])('%s is no subagent', (_name, given) => {
  expect(parseVirtualSubagentSessionId(given)).toBeUndefined();
});
