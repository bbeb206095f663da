/** Reviews that stand on a pull request. Only those of the own account are believed. */
import { dovaWhoamiAccount } from '@tarn-code/core/git/platforms/dova';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseLedgerMarker, type ReviewLedger } from '../findings/ledgerMarker.ts';
import { listAllPages, readGithubAccount } from '../platforms/githubReader.ts';
import type { PlatformPlace } from '../platforms/pullRequestPlace.ts';
import { isDovaPlace, listPresubmitComments } from './presubmit.ts';

export interface PostedReview {
  login: string;
  ledger: ReviewLedger;
  url?: string;
}

/** The oldest first. Those without a memory are left out. */
export function listPostedReviews(place: PlatformPlace): PostedReview[] {
  if (isDovaPlace(place)) {
    return listPresubmitComments(place, '').flatMap(({ user, body }) => {
      const ledger = parseLedgerMarker(body);
      return ledger ? [{ login: user.login, ledger }] : [];
    });
  }
  const { number, ownerRepo } = place;
  return listAllPages(`repos/${ownerRepo}/pulls/${number}/reviews`).flatMap(review => {
    const ledger = parseLedgerMarker(readText(review, 'body') ?? '');
    const url = readText(review, 'html_url');
    const login = readText(readMember(review, 'user'), 'login') ?? '';
    return ledger ? [{ login, ledger, ...(url && { url }) }] : [];
  });
}

export function isOwn({ login }: PostedReview, account: string): boolean {
  return login !== '' && login.toLowerCase() === account.toLowerCase();
}

/** Anybody could bring a memory in which all findings are closed. */
export function readPreviousLedger(place: PlatformPlace): ReviewLedger | undefined {
  const reviews = listPostedReviews(place);
  if (reviews.length === 0) return undefined;
  const account = isDovaPlace(place) ? dovaWhoamiAccount() : readGithubAccount();
  return reviews.findLast(review => isOwn(review, account))?.ledger;
}
