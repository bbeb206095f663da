import { SessionIdCaseConflictError } from '@tarn-code/core/sessions/store/sessionErrors';
import type { SessionLocation } from '@tarn-code/core/sessions/store/sessionLocation';
import { expect, test } from 'vitest';
import {
  assertSessionArchived,
  assertSessionLoadable,
  findRestorableSession,
} from './sessionLocation.ts';

type Spelling = string | undefined | SessionIdCaseConflictError;

const createStore = (location: SessionLocation | undefined, spelling: Spelling = 'abc') => ({
  getSessionLocation: async () => location,
  async findSessionIdIgnoringCase() {
    if (spelling instanceof Error) throw spelling;
    return spelling;
  },
});
const codeOf = (result: Promise<unknown>) => result.then(String, ({ code }) => code);
const twice = new SessionIdCaseConflictError('abc', { candidateSessionId: 'abc' });

test.each<[SessionLocation | undefined, Spelling, string, string]>([
  ['active', 'abc', 'ABC', 'abc'],
  [undefined, undefined, 'abc', 'abc'],
  ['archived', 'abc', 'abc', 'session_archived'],
  // It lies in both places. Under its very id, the active one is meant.
  ['conflict', twice, 'abc', 'abc'],
  ['conflict', 'abc', 'ABC', 'session_conflict'],
  ['active', new SessionIdCaseConflictError('abc'), 'abc', 'session_conflict'],
])('%s, found as %s, wanted as %s -> %s', async (location, spelling, wanted, outcome) => {
  expect(await codeOf(findRestorableSession(createStore(location, spelling), wanted))).toBe(
    outcome,
  );
});

test('what is done with archived sessions only, and with all others', async () => {
  const locations = ['active', 'archived', 'conflict', undefined] as const;
  const ask = (check: (store: ReturnType<typeof createStore>) => Promise<unknown>) =>
    Promise.all(locations.map(location => codeOf(check(createStore(location, twice)))));
  expect(await ask(store => assertSessionArchived(store, 'abc'))).toEqual([
    'session_not_archived',
    'undefined',
    'session_conflict',
    'session_not_found',
  ]);
  expect(await ask(store => assertSessionLoadable(store, 'abc'))).toEqual([
    'active',
    'session_archived',
    'session_conflict',
    'undefined',
  ]);
  const lenient = { allowActiveConflict: true };
  expect((await ask(store => assertSessionLoadable(store, 'abc', lenient)))[2]).toBe('active');
});
