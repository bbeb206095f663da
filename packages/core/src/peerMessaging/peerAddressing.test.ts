/*
 * Checks how an address finds its peer, and which address is handed out for a peer. Two of the
 * tests share one list of peers whose names and references overlap, so a rule that is too loose
 * would hit a neighbour. Others cover two records of one session and the recipients that stay
 * within the team.
 */
import { expect, test } from 'vitest';
import {
  advertisablePeerAddress,
  isInProcessRecipient,
  resolvePeerTarget,
  suggestPeerNames,
} from './peerAddressing.ts';
import { dedupeSameNameTwins, type PeerSessionInfo } from './peerDiscovery.ts';

const peer = (name: string, ref: string, startedAt = 0): PeerSessionInfo => ({
  name,
  ref,
  startedAt,
  sessionId: ref,
  cwd: '/',
  pid: 1,
  ipcPath: `/${ref}`,
});

const peers = [
  peer('rebuild', '11111111'),
  peer('build-server', '22222222'),
  peer('build', 'abcdabcd'),
  peer('web', 'aaaaaaaa'),
  peer('web', 'bbbbbbbb'),
  peer('odd [abcd]', 'cccccccc'),
];

// Names are compared with case, references without; a name in front of the brackets has to belong
// to the same peer, which is why 'rebuild [abcdabcd]' finds nobody.
test.each([
  [' build ', ['abcdabcd']],
  ['Build', []],
  ['ABCDABCD', ['abcdabcd']],
  ['[ABCDABCD]', ['abcdabcd']],
  ['build [abcdabcd]', ['abcdabcd']],
  ['rebuild [abcdabcd]', []],
  ['web', ['aaaaaaaa', 'bbbbbbbb']],
  ['web[bbbbbbbb]', ['bbbbbbbb']],
  ['odd [abcd]', ['cccccccc']],
  ['', []],
])('"%s" means %j', (address, refs) => {
  const found = resolvePeerTarget(peers, address);
  const matches = found.kind === 'one' ? [found.peer] : 'matches' in found ? found.matches : [];
  expect(matches.map(({ ref }) => ref)).toEqual(refs);
  // The number of expected references gives the kind: 0 none, 1 one, 2 ambiguous.
  expect(found.kind).toBe(['none', 'one', 'ambiguous'][refs.length]);
});

test('a session literally called like the address of another one is ambiguous with it', () => {
  const twins = [peer('build [abcd]', '1111'), peer('build', 'abcd')];
  expect(resolvePeerTarget(twins, 'build [abcd]').kind).toBe('ambiguous');
  // The last bracket is the reference, so the name may contain one of its own.
  expect(advertisablePeerAddress(twins[0]!, twins)).toBe('build [abcd] [1111]');
});

test('the model is given the shortest address that is free', () => {
  const isReserved = (address: string) => address === 'rebuild';
  const addresses = peers.map(each => advertisablePeerAddress(each, peers, isReserved));
  expect(addresses.slice(0, 4)).toEqual([
    'rebuild [11111111]',
    'build-server',
    'build',
    'web [aaaaaaaa]',
  ]);
  // The unfinished '[12' is cut off, and 'bui' is left; 'rebuild' only contains it, so it ranks
  // third and falls to the limit of 2.
  expect(suggestPeerNames(peers, 'BUI [12', 2, isReserved)).toEqual(['build-server', 'build']);
});

test('of two records of one session the newer counts', () => {
  const list = [peer('a', '1', 1), peer('b', '2'), peer('a', '1', 5), peer('a', '1', 3)];
  expect(dedupeSameNameTwins(list).map(({ startedAt }) => startedAt)).toEqual([5, 0]);
});

test.each([
  ['*', false, true],
  ['LEAD', true, true],
  ['lead', false, false],
  ['lead-1', true, true],
  ['tester', true, true],
  ['build', true, false],
])('"%s", with a team %s, stays in the session: %s', (address, hasTeam, isInside) => {
  const hasMember = (name: string) => name === 'tester';
  const team = { leadAgentId: 'lead-1', leaderName: 'lead', hasMember };
  expect(isInProcessRecipient(address, hasTeam ? team : undefined)).toBe(isInside);
});
