/*
 * Builds owner records from this process and machine and checks the state that `findOwner` derives
 * from place, id and start token.
 */
import { hostname } from 'node:os';
import { expect, test } from 'vitest';
import { readLocalBootId, readProcStartToken } from './processIdentity.ts';
import { findOwner, getProcessPlace, getProcessPlaceKey } from './processOwner.ts';

/**
 * Linux hands out no ids above 2 ** 22, so no process can hold this one.
 */
const FREE_PID = 2 ** 22 + 1;
const boot = readLocalBootId() ?? '';

test.each([
  ['this process', { pid: process.pid, place: getProcessPlace() }, 'running'],
  ['one without a place', { pid: process.pid }, 'running'],
  ['one that has ended', { pid: FREE_PID, place: getProcessPlaceKey() }, 'gone'],
  ['one in a container', { pid: FREE_PID, place: `a1b2c3 ${boot} 4026539999` }, 'elsewhere'],
  ['one of another machine', { pid: process.pid, place: 'other 1-2 4026531836' }, 'elsewhere'],
  ['one of an earlier boot', { pid: process.pid, place: `${hostname()} 1-2 4026531836` }, 'gone'],
] as const)('%s: %j is %s', (_name, owner, state) => {
  expect(findOwner(owner)).toBe(state);
});

// The process is alive and no place is given, so only the differing start token can make it
// `gone`.
test.runIf(readProcStartToken(process.pid))('an id can have gone to a later process', () => {
  expect(findOwner({ pid: process.pid, start: '1-2:3' })).toBe('gone');
});
