/** `tarn review run`: a whole review without a screen, in a session of its own, for build servers. */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { readdirSync, realpathSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { createInterface } from 'node:readline';
import { isDeepStrictEqual } from 'node:util';
import { findGitRoot } from '@tarn-code/core/git/gitFolders';
import { addExcludeRules } from '@tarn-code/core/git/worktrees/worktreeMarker';
import {
  endWithOwner,
  mayOutliveOwner,
  prepareEndWithOwner,
} from '@tarn-code/core/runtime/endWithOwner';
import { registerSignalHandler } from '@tarn-code/core/runtime/exitCleanup';
import { endProcessGroup, waitForGroupEnd } from '@tarn-code/core/shell/execution/runningProcesses';
import { isUnusableScriptEntry } from '@tarn-code/core/shell/execution/shellEnvironment';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { buildReport, type FindingsReport, type ReviewFinding } from './findings/findingsReport.ts';
import { asEffort } from './lib/effortMemory.ts';
import { readTarget } from './lib/reviewArguments.ts';
import { findReviewRoot, getRunFolder } from './lib/reviewPaths.ts';
import { operatorReviewSettings } from './lib/reviewSettings.ts';
import { ArgumentError, readStepArguments } from './lib/stepArguments.ts';
import { COMPOSED_FILE } from './posting/composeStep.ts';
import { REPORTS_FOLDER } from './posting/headlessReport.ts';
import { readReceipt } from './posting/submitReceipt.ts';

const OPTIONS = {
  effort: { type: 'string' },
  comment: { type: 'boolean' },
  resume: { type: 'boolean' },
} as const;

export async function runReview(stepArguments: string[]) {
  const { values, positionals } = readStepArguments(stepArguments, OPTIONS, 1);
  // Built before anything is looked up or written, so a bad target or effort ends here as an
  // ArgumentError, which runReviewStep turns into status 2.
  const prompt = buildReviewPrompt({ ...values, target: positionals[0] });
  // No model is asked for what can't come about. Only a diff in a file needs no repository.
  if (!findGitRoot(process.cwd()) && readTarget(positionals[0]).type !== 'file') {
    throw new Error(`${process.cwd()} is in no git repository`);
  }
  const root = findReviewRoot();
  await addExcludeRules(root, [`/${REPORTS_FOLDER}/`]);
  const runId = randomUUID();
  // Taken before the session starts, so that files of earlier runs can be told from its own by
  // their time.
  const start = Date.now();
  const end = await runSession(prompt, runId);
  const reviewPath = newestArtifactSince(getRunFolder(root), COMPOSED_NAME, start);
  const review = reviewPath === undefined ? undefined : parseJson(readRegularText(reviewPath));
  // A fresh file is not proof enough, since another session may write to the same folder. The
  // review must carry the id that childEnv gave to this session.
  if (!reviewPath || !isRecord(review) || review['headlessRun'] !== runId) {
    throw new Error(`no review has come about: ${end}`);
  }
  const planPath = reviewPath.replace(COMPOSED_NAME, '-plan.json');
  const { event, reportPath: report, notChecked } = review;
  // Compares the receipt with the review's own runId, not with the id of this session, so a
  // receipt for another review beside the same plan does not count.
  const posted = readReceipt(planPath).runId === review['runId'];
  if (values.comment && !posted) writeStderrLine('NOTE: the review was not posted.');
  return { event, posted, report, findings: readFindings(planPath, start), notChecked };
}

/**
 * The end anchor lets one pattern both find the file and swap its ending for -plan.json, so the
 * plan's path keeps the same beginning. The dot is escaped to match only itself.
 */
const COMPOSED_NAME = new RegExp(`-${COMPOSED_FILE.replace('.', '\\.')}$`);

interface RunArguments {
  target: string | undefined;
  effort?: string | undefined;
  comment?: boolean | undefined;
  resume?: boolean | undefined;
}

export function buildReviewPrompt({ target, effort, comment, resume }: RunArguments): string {
  // A target has to stay one plain word in the prompt: -x would read as an option, and a b as two
  // words. An empty target, or one of slashes alone, is refused as well. Undefined is allowed and
  // leaves the prompt without a target.
  const isName = target === undefined || (!/^-|[\s'"]/.test(target) && !/^[/\\]*$/.test(target));
  if (!isName) {
    throw new ArgumentError(
      `Invalid review target ${JSON.stringify(target)}: expected a single PR number, PR URL, or file path`,
    );
  }
  if (effort !== undefined && !asEffort(effort)) {
    throw new ArgumentError(`--effort must be low, medium or high, got ${JSON.stringify(effort)}`);
  }
  // Unset parts are undefined or false and fall out in filter(Boolean). Target 7 with comment
  // alone gives: /review 7 --comment.
  const flags = [effort && `--effort ${effort}`, comment && '--comment', resume && '--resume'];
  return ['/review', target, ...flags].filter(Boolean).join(' ');
}

/** Gives what can be said about its end. */
async function runSession(prompt: string, runId: string): Promise<string> {
  const [node, entry = ''] = [process.execPath, process.argv[1]];
  const rules = allowsForeignCode()
    ? FOREIGN_STEPS.flatMap(it => ['--allow-tools', ruleFor(it)])
    : [];
  const options = ['--output-format', 'stream-json', ...rules];
  prepareEndWithOwner();
  // The session gets no stdin, so it can't wait there for an answer. Its stdout is read below, one
  // JSON event per line, and its stderr goes straight to the caller's.
  const child = spawn(node, [entry, ...options, '-p', prompt], {
    stdio: ['ignore', 'pipe', 'inherit'],
    env: childEnv(runId),
    // In a group of its own all of it can be ended together.
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  const { pid } = child;
  const killDirectly = () => void child.kill('SIGKILL');
  // A negative pid means the whole process group on POSIX systems. A failed spawn leaves pid
  // undefined, and then there is nothing to register.
  if (pid !== undefined) endWithOwner(-pid);
  // Set by a signal or the time limit. It also marks that an end was already asked for, and it
  // wins over the session's own last words in the result.
  let why: string | undefined;
  const stopPassing = registerSignalHandler(signal => {
    // The session itself knows best what it has to put away. Asked twice, it goes at once.
    if (why !== undefined && pid !== undefined) endProcessGroup(pid, { graceMs: 0, killDirectly });
    else child.kill(signal);
    why = `it was ended by ${signal}`;
    return true;
  });
  const timer = setTimeout(() => {
    why = `it took more than ${RUN_LIMIT_MS / 60_000} minutes`;
    child.kill('SIGTERM');
  }, RUN_LIMIT_MS);
  let last = '';
  const lines = createInterface({ input: child.stdout });
  lines.on('line', line => {
    const event = parseJson(line);
    for (const step of describeProgress(event)) writeStderrLine(step);
    last = readText(event, 'result') ?? last;
  });
  // A spawn that fails emits error and may not emit exit, so either one settles the promise. 127
  // is the shell's usual status for a command that was not found.
  const code = await new Promise<number | null>(done => {
    child.once('error', () => done(127));
    child.once('exit', done);
  });
  // A timer left running would keep this process alive for the rest of the hour.
  clearTimeout(timer);
  if (pid !== undefined) {
    // The session's exit does not end what it has started, so its group is ended too and waited
    // for. Only then is it released from endWithOwner and the signal handler removed.
    endProcessGroup(pid, { graceMs: GRACE_MS, killDirectly });
    await waitForGroupEnd(pid);
    mayOutliveOwner(-pid);
  }
  stopPassing();
  return why ?? (sanitizeLogText(last, 500) || `the session has ended with status ${code}`);
}

const RUN_LIMIT_MS = 60 * 60_000;
const GRACE_MS = 2_000;

/** They run what the change brings. Nobody can be asked here, so the operator has to have decided it. */
const FOREIGN_STEPS = ['build-test', 'test-delta', 'test-efficacy', 'ab-drive'];

function allowsForeignCode(): boolean {
  return Boolean(process.env['TARN_REVIEW_SANDBOX']?.trim() || operatorReviewSettings().sandbox);
}

/**
 * The backslash keeps the variable as literal text in the rule instead of having the template fill
 * it in. For build-test the rule ends in: review build-test *.
 */
function ruleFor(step: string): string {
  return `Bash("\${TARN_CODE_CLI:-tarn}" review ${step} *)`;
}

/** Steps must be those of this program, and not of another one that is installed. */
export function childEnv(runId: string): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = { ...process.env, TARN_REVIEW_RUN_ID: runId };
  const [, entry] = process.argv;
  if (!entry) return env;
  const given = env['TARN_CODE_CLI'];
  if (given && isBeside(given, entry)) return env;
  // Made absolute, because a relative path would break for a step that runs in another working
  // folder.
  const path = resolve(entry);
  return { ...env, TARN_CODE_CLI: isUnusableScriptEntry(path) ? '' : path };
}

/**
 * Compares folders after links are resolved, so a link elsewhere that leads into the program's
 * folder still counts. A path that doesn't exist makes realpathSync throw and counts as elsewhere,
 * so childEnv sets its own.
 */
function isBeside(one: string, other: string): boolean {
  try {
    return dirname(realpathSync(one)) === dirname(realpathSync(other));
  } catch {
    return false;
  }
}

/** The steps and reviewers that the session starts. */
function describeProgress(event: unknown): string[] {
  const content = readMember(readMember(event, 'message'), 'content');
  if (readText(event, 'type') !== 'assistant' || !Array.isArray(content)) return [];
  return content.flatMap((part: unknown) => {
    const input = readMember(part, 'input');
    // The blank before review is part of the match. A command with review build-test --plan p
    // gives build-test, since the match stops at the next blank.
    const step = / review ([a-z-]+)/.exec(readText(input, 'command') ?? '')?.[1];
    if (step) return [`review: ${step}`];
    const isAgent = readText(part, 'name') === 'agent';
    return isAgent
      ? [`reviewer: ${sanitizeLogText(readText(input, 'description') ?? '', 80)}`]
      : [];
  });
}

export function newestArtifactSince(
  folder: string,
  pattern: RegExp,
  start: number,
): string | undefined {
  let newest: { path: string; at: number } | undefined;
  let names: string[] = [];
  try {
    names = readdirSync(folder);
  } catch {
    // Then there is nothing.
  }
  for (const name of names.filter(it => pattern.test(it))) {
    const path = join(folder, name);
    // A file that vanishes between listing and stat gets 0 and is passed over. A start of
    // 12,345,678 is rounded down to 12,345,000, so a file stamped with that whole second counts.
    // Of equal times the first one listed stays.
    const at = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
    // Some file systems know whole seconds only.
    if (at >= Math.floor(start / 1_000) * 1_000 && at > (newest?.at ?? 0)) newest = { path, at };
  }
  return newest?.path;
}

function readFindings(planPath: string, start: number): unknown[] {
  const path = planPath.replace(/plan\.json$/, 'findings.json');
  // An absent file gets 0 and so counts as old; the result then has an empty list rather than the
  // findings of an earlier run.
  const isNew = (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0) >= start - 1_000;
  return isNew ? validateFindingsReport(parseJson(readRegularText(path))).findings : [];
}

/** A report that somebody has changed by hand does not follow from its findings. */
export function validateFindingsReport(value: unknown): FindingsReport {
  if (!isRecord(value)) throw new Error('Canonical findings report must be an object.');
  const { findings, counts, outcomesRecorded } = value;
  if (typeof outcomesRecorded !== 'boolean') {
    throw new Error('Canonical findings report.outcomesRecorded must be a boolean.');
  }
  const isList = Array.isArray(findings) && findings.every(isFindingLike);
  // The report is built anew from the findings and compared: if counts says 3 where the findings
  // give 2, the next check throws. buildReport is only given entries that have an id and a list of
  // locations.
  const report = isList ? buildReport(findings) : undefined;
  if (!report || !isDeepStrictEqual({ findings, counts, outcomesRecorded }, report)) {
    throw new Error('Canonical findings report is malformed or inconsistent with its findings.');
  }
  return report;
}

function isFindingLike(value: unknown): value is ReviewFinding {
  return isRecord(value) && typeof value['id'] === 'string' && Array.isArray(value['locations']);
}
