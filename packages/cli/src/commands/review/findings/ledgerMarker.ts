/**
 * The memory of a review travels in the review itself, in a comment that no reader sees. So the next round
 * finds it on whatever machine it runs.
 */

import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import type { ReviewEffort } from '../diff/planTypes.ts';
import { asEffort } from '../lib/effortMemory.ts';
import { besidePlan } from '../lib/reviewPaths.ts';
import {
  isLedgerClosure,
  isLedgerFinding,
  type LedgerClosure,
  type LedgerFinding,
  normalizeLedgerFinding,
} from './findingsLedger.ts';
import { LEDGER_MAX_ROUND } from './ledgerIds.ts';

export interface ReviewLedger {
  v: 1;
  /** The capture from which the review comes. */
  run: string;
  round: number;
  /** The commit that was reviewed. */
  head: string;
  /** All of the change up to there was read, and how thoroughly. A later round may look at what is new. */
  whole?: ReviewEffort;
  /** What is still open. */
  findings: LedgerFinding[];
  closed: LedgerClosure[];
  /** Findings that were new in the round, and how many of them earlier mending had brought. */
  fresh: number;
  induced: number;
  /** In how many rounds in a row mending has brought at least half of the new findings. */
  streak: number;
  /** Not all findings had room. */
  cut?: true;
}

/** A title with `-->` would end the comment. */
export function writeLedgerMarker(ledger: ReviewLedger): string {
  const steps: Array<(current: ReviewLedger) => ReviewLedger> = [
    it => ({ ...it, closed: it.closed.slice(-50) }),
    it => shortenTitles(it, 80),
    it => ({ ...it, cut: true, findings: it.findings.filter(({ sev }) => sev === 'C') }),
    it => shortenTitles(it, 40),
    it => ({ ...it, closed: [] }),
  ];
  let current = ledger;
  let marker = render(current);
  while (marker.length > MAX_MARKER_CHARS) {
    const step = steps.shift();
    const half = Math.floor(current.findings.length / 2);
    current = step?.(current) ?? { ...current, findings: current.findings.slice(0, half) };
    marker = render(current);
  }
  return marker;
}

const MAX_MARKER_CHARS = 16_000;

function shortenTitles(ledger: ReviewLedger, length: number): ReviewLedger {
  const findings = ledger.findings.map(it => ({ ...it, title: cutText(it.title, length) }));
  return { ...ledger, findings };
}

function render(ledger: ReviewLedger): string {
  const json = JSON.stringify(ledger).replace(/[<>-]/g, sign => {
    return `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`;
  });
  return `<!-- review-ledger ${json} -->`;
}

const MARKER = /<!-- review-ledger (\{[^<>]*\}) -->/g;

/** The last one counts: a review ends with its own. */
export function parseLedgerMarker(body: string): ReviewLedger | undefined {
  const json = Array.from(body.matchAll(MARKER), ([, found = '']) => found).at(-1);
  return json === undefined ? undefined : readLedger(parseJson(json));
}

function readLedger(value: unknown): ReviewLedger | undefined {
  if (!isRecord(value) || value['v'] !== 1) return undefined;
  const { run, head, findings, closed } = value;
  const round = readCount(value['round']);
  if (round < 1 || round > LEDGER_MAX_ROUND || typeof run !== 'string') return undefined;
  if (typeof head !== 'string' || !Array.isArray(findings)) return undefined;
  const whole = asEffort(value['whole']);
  return {
    v: 1,
    run,
    round,
    head,
    ...(whole && { whole }),
    findings: findings
      .filter((entry): entry is LedgerFinding => isLedgerFinding(entry, round))
      .map(normalizeLedgerFinding),
    closed: (Array.isArray(closed) ? closed : []).filter((entry): entry is LedgerClosure =>
      isLedgerClosure(entry, round),
    ),
    fresh: readCount(value['fresh']),
    induced: readCount(value['induced']),
    streak: readCount(value['streak']),
    ...(value['cut'] === true && { cut: true as const }),
  };
}

function readCount(value: unknown): number {
  return Number.isSafeInteger(value) && Number(value) >= 0 ? Number(value) : 0;
}

export const PREVIOUS_LEDGER_FILE = 'prev-ledger.json';

/** What the capture has written beside the plan. */
export function readWrittenLedger(planPath: string): ReviewLedger | undefined {
  const text = readTextIfPresent(besidePlan(planPath, PREVIOUS_LEDGER_FILE));
  return text === undefined ? undefined : readLedger(parseJson(text));
}
