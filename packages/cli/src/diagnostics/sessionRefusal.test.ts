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
