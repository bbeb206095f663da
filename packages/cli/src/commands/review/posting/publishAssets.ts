/** Puts pictures that reviewers have made where a review can show them: into a repository for such things. */
import { basename } from 'node:path';
import { GITHUB_HOST } from '@tarn-code/core/git/platforms/platformHosts';
import { readRegularFile } from '@tarn-code/core/utils/files/regularFile';
import { readText } from '@tarn-code/core/utils/json/members';
import { describeChildFailure } from '@tarn-code/core/utils/process/childFailure';
import { readPlan } from '../lib/planFile.ts';
import { writeReviewRecord } from '../lib/reviewRecords.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { assertReadablePath } from '../lib/stepFiles.ts';
import { execGhWithRetry, setGhHost } from '../platforms/ghRunner.ts';

/**
 * Checks a whole batch of picture files, then uploads them through the GitHub API and hands back
 * Markdown image links. The arguments, the plan and the repository setting are checked first, then
 * the extension, size and first bytes of the files, so a failure up to there leaves the repository
 * untouched. After that the host is set, the branch of the pull request is found or made, and the
 * files are put there one by one. The links keep the order of the arguments and are also recorded
 * as `assets.json`.
 */
export function runPublishAssets(stepArguments: string[]) {
  const { values, positionals } = readStepArguments(
    stepArguments,
    { plan: { type: 'string' } },
    Number.POSITIVE_INFINITY,
  );
  const { plan: planPath } = values;
  if (!planPath) throw new ArgumentError('--plan must name the plan of the review');
  const plan = readPlan(planPath);
  const { prNumber, runId, host = GITHUB_HOST } = plan;
  if (prNumber === undefined) throw new ArgumentError('this review is of no pull request');
  if (positionals.length === 0) throw new ArgumentError('name the pictures');
  const repository = parseAssetsRepo(process.env['TARN_REVIEW_ASSETS_REPO'] ?? '');
  const files = positionals.map(path => {
    assertReadablePath(path);
    // Only the last part of the path goes on, so no local directory shows up in the repository or
    // in a link.
    return { name: basename(path), content: readRegularFile(path, MAX_BATCH_BYTES) };
  });
  // All are looked at before the first one leaves.
  const fault = validateAssetBatch(
    files.map(({ name, content }) => ({ name, size: content.length })),
  );
  const contentFault = files.map(it => validateAssetContent(it.name, it.content)).find(Boolean);
  if (fault ?? contentFault) throw new Error(fault ?? contentFault);

  // None of the calls below names a host, so it has to be set before the first of them.
  setGhHost(host);
  // Runs on the same pull request share a branch, and the directory named by `runId` keeps their
  // files apart.
  const branch = `review-pr-${prNumber}`;
  ensureBranch(repository, branch);
  const links = files.map(({ name, content }) => {
    // Encoded once for both uses, the API path and the link: `my shot.png` becomes
    // `my%20shot.png`.
    const remotePath = `${runId}/${encodeURIComponent(name)}`;
    putContent(repository, branch, remotePath, content.toString('base64'), prNumber);
    // A bracket in the name could end the alt text early, so `a[1].png` gets the label `a_1_.png`.
    const label = name.replace(/[^\w. -]/g, '_');
    return `![${label}](https://${host}/${repository}/blob/${branch}/${remotePath}?raw=true)`;
  });
  writeReviewRecord(planPath, plan, 'assets.json', { links });
  return { links };
}

type ImageFormat = 'png' | 'jpeg' | 'gif' | 'webp';

/**
 * Two extensions lead to `jpeg`, so the claim can be compared directly with what
 * `sniffImageFormat` finds. The keys also make up the list in the refusal message.
 */
const FORMATS: Readonly<Record<string, ImageFormat>> = {
  png: 'png',
  jpg: 'jpeg',
  jpeg: 'jpeg',
  gif: 'gif',
  webp: 'webp',
};
const MAX_FILE_BYTES = 5 * 1_024 * 1_024;
const MAX_BATCH_BYTES = 20 * 1_024 * 1_024;

/** By its first bytes. */
export function sniffImageFormat(header: Uint8Array): ImageFormat | undefined {
  // Latin-1 gives one character for each byte, which lets bytes above 127 be compared as text.
  // Sixteen bytes are just enough for the longest pattern, the one for WebP: 4 + 4 + 4 + 4.
  const start = Buffer.from(header.subarray(0, 16)).toString('latin1');
  if (start.startsWith('\x89PNG\r\n')) return 'png';
  if (start.startsWith('\xff\xd8\xff')) return 'jpeg';
  if (/^GIF8[79]a/.test(start)) return 'gif';
  // The first part tells a picture from other things that such a container may hold.
  return /^RIFF[\s\S]{4}WEBPVP8[ LX]/.test(start) ? 'webp' : undefined;
}

function claimedFormat(name: string): ImageFormat | undefined {
  const extension = /\.([^.]+)$/.exec(name)?.[1]?.toLowerCase() ?? '';
  // A plain lookup would also find inherited members, for an extension such as `constructor`.
  return Object.hasOwn(FORMATS, extension) ? FORMATS[extension] : undefined;
}

/** What is wrong. Nothing when all is well. */
export function validateAssetContent(name: string, header: Uint8Array): string | undefined {
  const claimed = claimedFormat(name);
  if (!claimed) return refuseExtension(name);
  // Just the start is looked at, so a caller can pass the full content as `header`.
  const found = sniffImageFormat(header);
  if (found === claimed) return undefined;
  return `content is ${found ?? 'not a recognized image'} but the extension claims ${claimed} — evidence is admitted by content, not by name`;
}

function refuseExtension(name: string): string {
  return `${name}: only ${Object.keys(FORMATS).join(', ')} files can be published`;
}

function validateAssetBatch(
  files: ReadonlyArray<{ name: string; size: number }>,
): string | undefined {
  let total = 0;
  for (const { name, size } of files) {
    if (!claimedFormat(name)) return refuseExtension(name);
    if (size <= 0) return `${name}: empty file`;
    if (size > MAX_FILE_BYTES) {
      return `${name}: ${size} bytes exceeds the per-file cap of ${MAX_FILE_BYTES} bytes`;
    }
    total += size;
    // Reaching the cap exactly is allowed: four files of 5 MiB make 20 MiB and pass, and one more
    // byte in a fifth is refused.
    if (total > MAX_BATCH_BYTES) return `total size exceeds ${MAX_BATCH_BYTES} bytes`;
  }
  return undefined;
}

export function parseAssetsRepo(value: string): string {
  const repository = value.trim();
  if (repository === '') {
    throw new ArgumentError(
      'TARN_REVIEW_ASSETS_REPO is not set. Designate an assets repository (owner/repo you can push to — a dedicated image-host repository, or a fork or scratch repo rather than the repository under review, whose clones would fetch the image branches) to publish review evidence images. In CI, note that the PR-review workflow blanks a designation pointing at the repository under review, so a set repository variable can still arrive here as unset.',
    );
  }
  const parts = repository.split('/');
  // The names `.` and `..` would be steps in the API path, not names, though their characters are
  // allowed.
  const isName = (part: string) => /^[\w.-]+$/.test(part) && !/^\.{1,2}$/.test(part);
  if (parts.length === 2 && parts.every(isName)) return repository;
  throw new ArgumentError(
    `TARN_REVIEW_ASSETS_REPO must be owner/repo, got ${JSON.stringify(value)}.`,
  );
}

/** It begins at the head of the main branch. */
function ensureBranch(repository: string, branch: string): void {
  const refs = `repos/${repository}/git`;
  try {
    // The answer isn't used. That the call succeeds is proof enough of the branch.
    execGhWithRetry(['api', `${refs}/ref/heads/${branch}`]);
    return;
  } catch (error) {
    // Only a 404 means that the branch is absent. After any other failure its state is unknown, so
    // nothing is created.
    if (!/\b404\b/.test(describeChildFailure(error))) throw error;
  }
  const main = execGhWithRetry(['api', `repos/${repository}`, '--jq', '.default_branch']);
  const head = execGhWithRetry(['api', `${refs}/ref/heads/${main}`, '--jq', '.object.sha']);
  const input = JSON.stringify({ ref: `refs/heads/${branch}`, sha: head });
  execGhWithRetry(['api', '-X', 'POST', `${refs}/refs`, '--input', '-'], { input });
}

/**
 * Tries the file as a new one first. If the failure reads as if the path were taken, it fetches
 * the blob id of what is there and puts again with that id, which GitHub requires for replacing a
 * file. So a repeated run can overwrite its own pictures.
 */
function putContent(
  repository: string,
  branch: string,
  remotePath: string,
  content: string,
  number: number,
): void {
  const place = `repos/${repository}/contents/${remotePath}`;
  const file = { message: `review evidence for PR #${number}`, content, branch };
  const put = (body: object) =>
    execGhWithRetry(['api', '-X', 'PUT', place, '--input', '-'], { input: JSON.stringify(body) });
  try {
    put(file);
  } catch (error) {
    const said = `${describeChildFailure(error)} ${readText(error, 'message') ?? ''}`;
    if (!/HTTP 422|"sha"|sha wasn't supplied|already exists/i.test(said)) throw error;
    const sha = readBlobId(place, branch);
    // Without an id there is nothing to replace, and the first error tells more than the failed
    // lookup.
    if (!sha) throw error;
    put({ ...file, sha });
  }
}

function readBlobId(place: string, branch: string): string | undefined {
  try {
    const query = `${place}?ref=${encodeURIComponent(branch)}`;
    const sha = execGhWithRetry(['api', query, '--jq', '.sha']);
    // jq prints a missing field as the word `null`, which must not be sent on as an id.
    return sha === 'null' ? undefined : sha;
  } catch {
    return undefined;
  }
}
