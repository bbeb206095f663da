/*
 * Works out which pull request a step is about, from a plan file or from the arguments, but not
 * from both. Values from either source pass the same checks before they are returned.
 */
import { readPlan } from '../lib/planFile.ts';
import { ArgumentError } from '../lib/stepArguments.ts';
import { assertHost, assertOwnerRepo, readPositiveInteger } from '../lib/validators.ts';
import { detectPlatformKind } from './platform.ts';

export interface PlatformPlace {
  number: number;
  ownerRepo: string;
  host?: string;
}

interface PlaceOptions {
  plan?: string | undefined;
  repo?: string | undefined;
  host?: string | undefined;
}

/** The pull request of a plan, unless the arguments name one themselves. */
export function readPlace(
  { plan, repo, host }: PlaceOptions,
  numberText: string | undefined,
): PlatformPlace {
  // Steps with a plan may run unasked, and must not read whatever else the user can.
  if (plan !== undefined && (repo ?? host ?? numberText) !== undefined) {
    throw new ArgumentError('--plan names the pull request already: leave out all others');
  }
  const planned = plan === undefined ? undefined : readPlan(plan);
  // Text such as `0` or `12a` gives undefined here and ends in the error for a missing number.
  const place = {
    number: numberText === undefined ? planned?.prNumber : readPositiveInteger(numberText),
    ownerRepo: repo ?? planned?.ownerRepo,
    host: host ?? planned?.host,
  };
  if (place.number === undefined) {
    throw new ArgumentError(
      planned ? 'this review is of no pull request' : 'the number of a pull request is missing',
    );
  }
  // The host must be checked first, since it then selects the platform. That in turn decides the
  // form of ownerRepo: `a/b/c` passes for Dova but not for GitHub.
  if (place.host !== undefined) assertHost(place.host);
  const kind = detectPlatformKind(place.host === undefined ? {} : { host: place.host });
  assertOwnerRepo(place.ownerRepo ?? '', kind);
  return {
    number: place.number,
    ownerRepo: place.ownerRepo ?? '',
    ...(place.host !== undefined && { host: place.host }),
  };
}
