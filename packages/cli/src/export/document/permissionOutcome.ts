/** What became of a question for permission, in one of five words. */
import type { PermissionOutcome } from './documentTypes.ts';

/**
 * The words are in lower case because they are compared after `normalize`. No word stands in two
 * sets, so the order of the rows doesn't matter.
 */
const OUTCOMES: ReadonlyArray<readonly [PermissionOutcome, ReadonlySet<string>]> = [
  [
    'approved',
    new Set([
      'allow',
      'allowed',
      'approve',
      'approved',
      'accept',
      'accepted',
      'confirm',
      'confirmed',
      'proceed',
      'proceed_once',
      'proceed_once_and_switch_to_default',
      'proceed_always_project',
      'proceed_always_user',
      'allow_once',
      'allow_always',
      'success',
      'succeeded',
    ]),
  ],
  [
    'rejected',
    new Set([
      'reject',
      'rejected',
      'deny',
      'denied',
      'decline',
      'declined',
      'refuse',
      'refused',
      'reject_once',
      'reject_always',
    ]),
  ],
  ['cancelled', new Set(['cancel', 'cancelled', 'aborted'])],
  ['expired', new Set(['expired', 'timeout'])],
];

export interface PermissionOption {
  optionId: string;
  kind?: string;
}

/** Takes a word, or "selected:" and the id of an option. Lossy when the word is none that is known. */
export function classifyPermissionResolutionForExport(
  resolution: string,
  options: readonly PermissionOption[] = [],
): { value: PermissionOutcome; lossy: boolean } {
  const colon = resolution.indexOf(':');
  let token = normalize(colon < 0 ? resolution : resolution.slice(0, colon));
  // Without a colon, `selected` names no option and is looked up like any other word, which makes
  // it lossy.
  if (token === 'selected' && colon >= 0) {
    // Cut at the first colon only, so an id may contain colons. Its case is kept, since ids are
    // compared exactly.
    const optionId = resolution.slice(colon + 1).trim();
    const option = options.find(it => it.optionId === optionId);
    if (!option) return { value: 'resolved', lossy: true };
    // The kind says more than the id, which is used only when the kind is absent or empty: `x`
    // with `Allow_Once ` becomes `allow_once` and so `approved`.
    token = normalize(option.kind || optionId);
  }
  const found = OUTCOMES.find(([, tokens]) => tokens.has(token));
  // Only the word `resolved` itself may end up as `resolved` without loss.
  return found
    ? { value: found[0], lossy: false }
    : { value: 'resolved', lossy: token !== 'resolved' };
}

function normalize(text: string): string {
  return text.trim().toLowerCase();
}
