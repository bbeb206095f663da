/** Whether the user wants this very review posted. What a model says or writes is not his word. */
import { Storage } from '@tarn-code/core/config/storage/storage';
import { getSkillArgsPath } from '@tarn-code/core/skills/skillArgsFile';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { readTarget, tokenizeArgs } from '../lib/reviewArguments.ts';
import type { PlatformPlace } from '../platforms/pullRequestPlace.ts';

export interface AuthorizationFacts {
  /** The user has agreed to the command itself, which says so. */
  isAuthorized: boolean;
  /** `review.comment`. */
  commentsByDefault: boolean;
  /** What the user has typed behind the command, if he has. */
  typed: string | undefined;
  place: PlatformPlace;
}

/** Why nothing may be posted. Nothing when it may. */
export function refuseWrite(facts: AuthorizationFacts): string | undefined {
  const { isAuthorized, commentsByDefault, typed, place } = facts;
  if (isAuthorized) return undefined;
  const tokens = tokenizeArgs(typed ?? '');
  if (typed !== undefined && !namesPlace(tokens, place)) {
    return `the user has asked for the review of another target than pull request ${place.number} of ${place.ownerRepo}`;
  }
  if (commentsByDefault || tokens.includes('--comment')) return undefined;
  return 'the user has not asked for the review to be posted. Ask him, or tell him how: by --comment behind /review';
}

function namesPlace(
  tokens: readonly string[],
  { number, ownerRepo, host }: PlatformPlace,
): boolean {
  const words = tokens.filter((token, index) => {
    return token !== '' && !token.startsWith('-') && tokens[index - 1] !== '--effort';
  });
  try {
    const target = readTarget(words[0]);
    if (target.type === 'pr-number') return target.number === number;
    if (target.type !== 'pr-url' || target.number !== number) return false;
    const { host: typedHost, pathname } = new URL(target.url);
    const typedRepo = pathname.replace(/\/(?:pull|(?:-\/)?merge_requests?)\/.*/, '').slice(1);
    const isSameHost = host === undefined || typedHost.replace(/^www\./, '') === host;
    return isSameHost && typedRepo.toLowerCase() === ownerRepo.toLowerCase();
  } catch {
    return false;
  }
}

/** Written by the user's own command, and cleared when the model starts the skill by itself. */
export function readTypedArguments(): string | undefined {
  const sessionId = process.env['TARN_CODE_SESSION_ID'];
  if (!sessionId) return undefined;
  const session = {
    getSessionId: () => sessionId,
    getSessionRuntimeBaseDir: () => Storage.getRuntimeBaseDir(),
  };
  return readTextIfPresent(getSkillArgsPath(session, 'review'));
}
