/*
 * Checks which advice a refused session gets. The unlock command may appear only when somebody
 * holds the lock; after a real failure, such as a full disk, freeing it would not help.
 */
import {
  SessionTranscriptIdentityUnavailableError,
  SessionWriterConflictError,
  SessionWriterUnavailableError,
} from '@tarn-code/core/sessions/lock/writerErrors';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { expect, test } from 'vitest';
import { describeSessionRefusal } from './sessionRefusal.ts';

test.each([
  ['another owner', new SessionWriterConflictError(), true],
  ['an owner that never finishes', new SessionWriterUnavailableError(), true],
  ['a full disk', new SessionWriterUnavailableError(undefined, { cause: 'ENOSPC' }), false],
  ['a file system without numbers', new SessionTranscriptIdentityUnavailableError(), false],
])('the way out of a lock is named for %s', (_name, error, isNamed) => {
  const text = getErrorMessage(describeSessionRefusal(error, 'ID'));
  expect(text.includes('tarn sessions unlock ID')).toBe(isNamed);
});

test.each([
  ['acp', true],
  ['interactive', false],
] as const)(
  'a session of another tarn (%s) is looked for in the right place',
  (kind, isBrowser) => {
    // The kind of owner picks the hint: only `acp` sends the user to an editor, a browser page or
    // a chat.
    const text = getErrorMessage(
      describeSessionRefusal(new SessionWriterConflictError(kind), 'ID'),
    );
    expect(text.includes('a page in the browser')).toBe(isBrowser);
  },
);
