import { getErrorMessage } from '../errors/errors.ts';
import { readMember, readText } from '../json/members.ts';

/** Why a program has failed, on one line: the reason it gives, or else its first words. */
export function describeChildFailure(
  error: unknown,
  program: string = readText(error, 'path') ?? 'a program',
): string {
  if (readMember(error, 'code') === 'ETIMEDOUT' || readMember(error, 'killed') === true) {
    return `${program} did not answer in time`;
  }
  const lines = String(readMember(error, 'stderr') ?? '')
    .split('\n')
    .map(line => line.trim());
  const reason = lines.find(line => /^(?:fatal|error):/.test(line)) ?? lines.find(Boolean);
  return reason ?? getErrorMessage(error);
}
