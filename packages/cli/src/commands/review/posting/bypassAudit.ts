/** Looks for remarks under the reviewing account that no step of the review has posted. */
import { statSync } from 'node:fs';
import { dovaWhoamiAccount } from '@tarn-code/core/git/platforms/dova';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { readPlan } from '../lib/planFile.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { dovaAccountName, listMrComments } from '../platforms/dovaReader.ts';
import { setGhHost } from '../platforms/ghRunner.ts';
import { listAllPages, readGithubAccount } from '../platforms/githubReader.ts';
import { planPrIdentity } from './composeInputs.ts';
import { isDovaPlace } from './presubmit.ts';
import { readReceipt } from './submitReceipt.ts';

/**
 * Picks out the comments on a pull request or merge request that the reviewing account has written
 * since the plan file was last modified, or has written earlier but changed since then. The
 * finders return raw comments, which are cut down to sanitized text only here. Comments that open
 * with an HTML comment drop out, and on Dova so do those whose ids stand in the receipt. The
 * result is an object of two empty lists when nothing is found, otherwise one text that ends with
 * the warning.
 */
export function runAuditWrites(stepArguments: string[]): unknown {
  const { values } = readStepArguments(stepArguments, { plan: { type: 'string' } });
  const { plan: planPath } = values;
  if (!planPath) throw new ArgumentError('--plan must name the plan of the review');
  const place = planPrIdentity(readPlan(planPath));
  if (!place) return { posted: [], edited: [] };
  const { number, ownerRepo, host } = place;
  // A later write to the plan moves this start forward, and remarks made before that write would
  // then no longer count.
  const since = statSync(planPath).mtime;
  const isDova = isDovaPlace(place);
  let [account, found]: [string, AuditResult] = ['', { posted: [], edited: [] }];
  if (isDova) {
    account = dovaWhoamiAccount();
    const { commentIds } = readReceipt(planPath);
    const comments = listMrComments(number, ownerRepo);
    found = findUnsanctionedDovaComments(comments, account, since.getTime(), commentIds);
  } else {
    setGhHost(host);
    account = readGithubAccount();
    const start = since.toISOString();
    // GitHub filters `since` by the last update, so older remarks that were edited come back too.
    const path = `repos/${ownerRepo}/issues/${number}/comments?since=${encodeURIComponent(start)}`;
    found = findUnsanctionedIssueComments(listAllPages(path), account, start);
  }
  const show = (comment: unknown) =>
    sanitizeLogText(readText(comment, 'body') ?? readText(comment, 'note') ?? '', 200);
  const [posted, edited] = [found.posted.map(show), found.edited.map(show)];
  if (posted.length + edited.length === 0) return { posted, edited };
  const list = [...posted.map(it => `posted: ${it}`), ...edited.map(it => `edited: ${it}`)];
  return `${list.join('\n')}\n\n${bypassAuditFooter(account, isDova ? 'merge request' : 'pull request')}`;
}

interface AuditResult {
  posted: unknown[];
  edited: unknown[];
}

export function findUnsanctionedIssueComments(
  comments: readonly unknown[],
  reviewer: string,
  since: string,
): AuditResult {
  const own = comments.filter(comment => {
    const login = readText(readMember(comment, 'user'), 'login') ?? '';
    const isReviewer = login.toLowerCase() === reviewer.toLowerCase();
    // Without `created_at`, the empty text would sort before the start and pass for an old remark.
    return isReviewer && readText(comment, 'created_at') && !isAutomatic(readText(comment, 'body'));
  });
  // Both times are ISO texts in UTC and compare as such. GitHub leaves out fractions, so with a
  // start of 10:00:00.500Z a remark of 10:00:00Z still counts as posted: `Z` sorts after the dot.
  const at = (comment: unknown, key: string) => readText(comment, key) ?? '';
  return {
    posted: own.filter(comment => at(comment, 'created_at') >= since),
    edited: own.filter(
      comment => at(comment, 'created_at') < since && at(comment, 'updated_at') >= since,
    ),
  };
}

export function findUnsanctionedDovaComments(
  comments: readonly unknown[],
  account: string,
  since: number,
  receipt: readonly number[],
): AuditResult {
  // A missing date becomes NaN, which fails both comparisons below.
  const at = (comment: unknown, key: string) => Date.parse(readText(comment, key) ?? '');
  const own = comments.filter(comment => {
    const id = readMember(comment, 'id');
    const isReviewer =
      dovaAccountName(readMember(comment, 'author')).toLowerCase() === account.toLowerCase();
    // An id that is no number can't be looked up in the receipt, so such a remark counts as known
    // and stays out.
    const isKnown = typeof id !== 'number' || receipt.includes(id);
    const isDated = !Number.isNaN(at(comment, 'createdAt'));
    return isReviewer && !isKnown && isDated && !isAutomatic(readText(comment, 'note'));
  });
  // A remark whose `closed` is 1 is not reported as edited, but it is still reported as posted
  // when it is new.
  return {
    posted: own.filter(comment => at(comment, 'createdAt') >= since),
    edited: own.filter(
      comment =>
        at(comment, 'createdAt') < since &&
        readMember(comment, 'closed') !== 1 &&
        at(comment, 'updatedAt') >= since,
    ),
  };
}

/** Programs that post by themselves mark their remarks so that they find them again. */
function isAutomatic(body: string | undefined): boolean {
  return /^\s*<!--/.test(body ?? '');
}

function bypassAuditFooter(account: string, target: string): string {
  return `warning: The likely cause is benign — the user (from another terminal), another workflow, or a bot posting under the same account (${account}) produces exactly this shape. \`/review\` writes to the ${target} only through \`tarn review submit\`; a write here is a real bypass of that gate only if its content is this review's own output. Relay this warning verbatim in the terminal summary so a human can judge.`;
}
