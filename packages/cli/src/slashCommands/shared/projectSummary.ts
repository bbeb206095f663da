/** The state of the work in a file, from which a later session can go on. */
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, realpath } from 'node:fs/promises';
import { dirname, join, relative, resolve } from 'node:path';
import type { Config } from '@tarn-code/core/config/config';
import type { Content } from '@tarn-code/core/engine/content/contentTypes';
import { getProjectSummaryPrompt } from '@tarn-code/core/engine/prompts/fixedReminders';
import { runSideQuery } from '@tarn-code/core/engine/sideRequests/sideQuery';
import { decodeBufferWithEncodingInfoAsync } from '@tarn-code/core/files/content/encodingDetection';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteFile } from '@tarn-code/core/utils/files/atomicWrite';
import { openNoFollow } from '@tarn-code/core/utils/files/fileIdentity';
import { readRegularFile, readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isWithinRoot } from '@tarn-code/core/utils/paths/pathContainment';
import { realpathNearestExistingAsync } from '@tarn-code/core/utils/paths/symlinks';
import { t } from '../../i18n/translate.ts';

export interface SummaryTarget {
  summaryPath: string;
  /** The project's own summary, which every new one replaces. */
  isDefaultTarget: boolean;
  /** With links followed. */
  realProjectRoot: string;
  filePathForDisplay: string;
}

export interface WrittenSummary {
  filePathForDisplay: string;
  fullPath: string;
}

export async function generateProjectSummary(
  config: Config,
  history: readonly Content[],
  abortSignal: AbortSignal = new AbortController().signal,
): Promise<string> {
  const instruction = config.getLlmClient()?.getChat().getGenerationConfig().systemInstruction;
  const { text } = await runSideQuery(config, {
    purpose: 'project-summary',
    model: config.getModel(),
    ...(typeof instruction === 'string' && { systemInstruction: instruction }),
    skipOutputLanguagePreference: true,
    contents: [
      ...history.map(({ role, parts }) => ({ role, ...(parts && { parts }) })),
      { role: 'user', parts: [{ text: getProjectSummaryPrompt() }] },
    ],
    abortSignal,
  });
  if (text.trim()) return text;
  throw new Error(t('Failed to generate summary - no text content received from LLM response'));
}

export async function resolveSummaryTarget(root: string, file: string): Promise<SummaryTarget> {
  const summaryPath = resolve(root, file || DEFAULT_FILE);
  if (summaryPath === resolve(root) || !isWithinRoot(summaryPath, resolve(root))) {
    throw new Error(t('The summary can only be written inside of the project.'));
  }
  return {
    summaryPath,
    isDefaultTarget: summaryPath === resolve(root, DEFAULT_FILE),
    realProjectRoot: await realpath(root),
    filePathForDisplay: relative(root, summaryPath),
  };
}

const DEFAULT_FILE = join('.tarn', 'PROJECT_SUMMARY.md');

/** A cloned project can bring a link in the place of the file, or of a folder above it. */
export async function assertSummaryTarget(target: SummaryTarget): Promise<void> {
  const { summaryPath, realProjectRoot, filePathForDisplay: path } = target;
  const folder = await realpathNearestExistingAsync(dirname(summaryPath));
  if (!isWithinRoot(folder, realProjectRoot)) throw createLinkError(path);
  try {
    const existing = await inspectSummary(summaryPath);
    // Writing into a pipe would wait for its reader for ever.
    if (existing === 'ours' || (existing === 'foreign' && target.isDefaultTarget)) return;
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return;
    throw hasErrorCode(error, 'ELOOP') ? createLinkError(path) : error;
  }
  throw new Error(
    t('Summary path already exists and is not a generated summary: {{path}}', { path }),
  );
}

function createLinkError(path: string): Error {
  return new Error(
    t('{{path}} is a link, or lies behind one, so no summary is written there.', { path }),
  );
}

/** An empty file counts as ours: nothing can be lost in it. */
async function inspectSummary(path: string): Promise<'ours' | 'foreign' | 'no file'> {
  const file = await openNoFollow(path);
  try {
    const stats = await file.stat();
    if (!stats.isFile()) return 'no file';
    const length = Math.min(stats.size, FOOTER_SEARCH_BYTES);
    const { buffer } = await file.read(Buffer.alloc(length), 0, length, stats.size - length);
    return stats.size === 0 || FOOTER.test(buffer.toString('utf8')) ? 'ours' : 'foreign';
  } finally {
    await file.close();
  }
}

const FOOTER_SEARCH_BYTES = 256 * 1024;
/** Not only at the very end: people add notes below. */
const FOOTER = /^<!-- tarn summary \S+ -->\s*$/m;

export async function writeProjectSummary(
  markdown: string,
  target: SummaryTarget,
): Promise<WrittenSummary> {
  const { summaryPath, isDefaultTarget, filePathForDisplay } = target;
  const folderMode = isDefaultTarget ? { mode: 0o700 } : {};
  await assertSummaryTarget(target);
  await mkdir(dirname(summaryPath), { recursive: true, ...folderMode });
  // The answer took its time, in which anything can have been put there.
  await assertSummaryTarget(target);
  const notes = await readNotes(summaryPath);
  const footer = `<!-- tarn summary ${new Date().toISOString()} -->\n`;
  const content = `${markdown}\n${footer}${notes && `\n${notes}\n`}`;
  await atomicWriteFile(summaryPath, content, { mode: 0o600, noFollow: true });
  return { filePathForDisplay, fullPath: summaryPath };
}

/** What people have written below the last summary, or before there was one. */
async function readNotes(path: string): Promise<string> {
  if (!existsSync(path)) return '';
  const { content } = await decodeBufferWithEncodingInfoAsync(readRegularFile(path));
  return (content.split(FOOTER).at(-1) ?? '').trim();
}

export interface FoundSummary {
  path: string;
  /** Tells one summary from another. */
  fingerprint: string;
}

/** What the last `/summary` left for the project; nothing when there is none. */
export async function findProjectSummary(root: string): Promise<FoundSummary | undefined> {
  const path = resolve(root, DEFAULT_FILE);
  try {
    if ((await inspectSummary(path)) !== 'ours') return undefined;
    const text = readRegularText(path);
    if (!text.trim()) return undefined;
    return { path: DEFAULT_FILE, fingerprint: createHash('sha256').update(text).digest('hex') };
  } catch {
    return undefined;
  }
}
