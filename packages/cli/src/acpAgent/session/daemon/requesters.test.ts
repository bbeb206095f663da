/*
 * Checks which prompt is found for a turn that has its own, inherits one or joins two. Each lookup
 * runs inside the async context of its turn, from which `getCurrent` takes the turn's id.
 */
import { todoWorkChainContext } from '@tarn-code/core/runtime/asyncContexts';
import { expect, test } from 'vitest';
import { Requesters } from './requesters.ts';

test('what comes of a prompt is for its sender, and what comes of two prompts for neither', () => {
  const requesters = new Requesters();
  const findAfter = (turnId: string) =>
    todoWorkChainContext.run(turnId, () => requesters.getCurrent());
  requesters.noteTurn('1', 'of the owner', []);
  requesters.noteTurn('2', 'of a chat', []);
  requesters.noteTurn('news of 2', undefined, ['2']);
  requesters.noteTurn('news of nobody', undefined, []);
  const turns = ['1', 'news of 2', 'news of nobody'];
  expect(turns.map(findAfter)).toEqual(['of the owner', 'of a chat', undefined]);
  // The turn goes on in the name of one of them.
  requesters.noteTurn('news of both', undefined, ['1', '2']);
  // Joining both turns also deletes the entries of "1" and "2", so they find nothing either.
  expect(['1', '2', 'news of both'].map(findAfter)).toEqual([undefined, undefined, undefined]);
});
