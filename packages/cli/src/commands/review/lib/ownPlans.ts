/**
 * Which plans were written by a step of this user. Steps run unasked and do what a plan says, but what lies
 * in the folder of reviews may have come with the repository, or be the words of a stranger.
 */
import { createHash } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { atomicWriteFileSync } from '@tarn-code/core/utils/files/atomicWrite';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { findReviewRoot } from './reviewPaths.ts';

/** Called before the plan is written, so that no other step finds it unknown. */
export function noteOwnPlan(planPath: string, text: string): void {
  const path = getRecordPath(planPath);
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  // Until the new plan is there, the one before it still counts.
  const [last = ''] = readHashes(path);
  atomicWriteFileSync(path, `${hashPlan(text)}\n${last}\n`);
}

export function isOwnPlan(planPath: string, text: string): boolean {
  return readHashes(getRecordPath(planPath)).includes(hashPlan(text));
}

/** In the per-user store, where no repository can bring one along. */
function getRecordPath(planPath: string): string {
  const folder = new Storage(findReviewRoot()).getProjectDir();
  return join(folder, 'review-plans', `${basename(planPath)}.sha256`);
}

function readHashes(path: string): string[] {
  return readTextIfPresent(path)?.split('\n') ?? [];
}

function hashPlan(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}
