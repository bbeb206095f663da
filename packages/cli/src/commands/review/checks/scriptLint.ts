/** Runs the usual linters over the scripts that a change touches. What could not be checked is never clean. */
import { spawnSync } from 'node:child_process';
import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  mkdtempSync,
  openSync,
  readSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { parseAddedLines } from '../diff/hunks.ts';
import type { PlanReport } from '../diff/planTypes.ts';
import { readPlan } from '../lib/planFile.ts';
import {
  type LintFinding,
  type ScriptLintReport,
  writeReviewRecord,
} from '../lib/reviewRecords.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { assertWritableOutPath } from '../lib/stepFiles.ts';
import { readTreeOf } from '../trees/scratchTrees.ts';
import { type LinterName, pathTool } from './linters.ts';
import { findInjections } from './workflowScripts.ts';

const OPTIONS = { plan: { type: 'string' }, out: { type: 'string' } } as const;

/**
 * Takes the plan, lints its files, stores the whole report as a record and returns a short
 * extract. The extract has only findings on changed lines, at most `MAX_PRINTED` of them, so
 * `reportPath` is where the rest can be read.
 */
export function runScriptLint(stepArguments: string[]) {
  const { values } = readStepArguments(stepArguments, OPTIONS);
  const { plan: planPath, out } = values;
  if (!planPath) throw new ArgumentError('--plan must name the plan of the review');
  // Checked before the linters run, so that an unusable path doesn't cost their work.
  if (out !== undefined) assertWritableOutPath(out);
  const plan = readPlan(planPath);
  const report = lintScripts(plan);
  const reportPath = writeReviewRecord(planPath, plan, 'script-lint.json', report, out);
  const findings = report.checked.flatMap(({ path, findings: found }) =>
    found
      .filter(({ inDiff }) => inDiff)
      .map(({ line, code, level, message }) => `${path}:${line} ${level} ${code}: ${message}`),
  );
  return { note: report.note, findings: findings.slice(0, MAX_PRINTED), reportPath };
}

const MAX_PRINTED = 30;

/**
 * Sorts each file that has a linter into the lists of the report. The lists are not exclusive: a
 * workflow can be in `checked` for its injections and also in `skipped` or `errored` because
 * actionlint gave no result.
 */
function lintScripts(plan: PlanReport): ScriptLintReport {
  const tree = readTreeOf(plan);
  const added = parseAddedLines(readRegularText(plan.diffPathAbsolute));
  const report: ScriptLintReport = {
    checked: [],
    skipped: [],
    errored: [],
    deferred: [],
    blocking: 0,
    note: '',
  };
  for (const { path, binary } of plan.files) {
    const file = join(tree, path);
    const line = binary ? undefined : firstLineOf(file);
    // Binary files, deleted ones and links drop out here without an entry in the report.
    if (line?.kind !== 'line') continue;
    const shell = findShell(line.text);
    // The dot needs a character before it in the same name: `run.py` has an extension,
    // `bin/deploy` and `.profile` have none. The first line chooses shellcheck only for files
    // without one, and only when `pathTool` names no tool.
    const hasExtension = /[^/]\.[^/]*$/.test(path);
    const tool = pathTool(path) ?? (shell && !hasExtension ? 'shellcheck' : undefined);
    if (!tool) continue;
    // A script that starts with `#!/bin/zsh` is deferred and not run. Without a recognised shell
    // in the first line the file still goes to shellcheck.
    if (tool === 'shellcheck' && shell && !KNOWN_SHELLS.has(shell)) {
      report.deferred.push({ path, tool, reason: `it does not know ${shell}` });
      continue;
    }
    // A file without added lines gives an empty set, so its findings all get `inDiff: false`.
    const lines = new Set(added.get(path));
    const mark = (findings: ReadonlyArray<Omit<LintFinding, 'inDiff'>>) =>
      findings.map(finding => ({ ...finding, inDiff: lines.has(finding.line) }));
    // It needs no program, and its finding is the gravest that such a file can have.
    const own = tool === 'actionlint' ? findInjections(readRegularText(file)) : [];
    const result = runTool(tool, file);
    const findings = result.kind === 'ok' ? parseFindings(tool, result.output) : undefined;
    if (result.kind === 'missing') report.skipped.push({ path, tool });
    else if (result.kind === 'error') report.errored.push({ path, tool, reason: result.reason });
    else if (!findings || !own) {
      report.errored.push({ path, tool, reason: `the output of ${tool} can't be read` });
    }
    // An empty `own` is not enough to list a file as checked when the tool gave nothing, as it
    // only shows that one rule found nothing. With at least one injection the file is listed,
    // whatever became of actionlint.
    if (findings || (own && own.length > 0)) {
      report.checked.push({ path, tool, findings: mark([...(own ?? []), ...(findings ?? [])]) });
    }
  }
  // Counts errors and warnings on changed lines. Levels such as `info` and `style` stay in the
  // report without blocking.
  report.blocking = report.checked
    .flatMap(({ findings }) => findings)
    .filter(({ inDiff, level }) => inDiff && /^(?:error|warning)$/i.test(level)).length;
  const { checked, skipped, errored, deferred, blocking } = report;
  return { ...report, note: buildNote(checked, skipped, errored, deferred, blocking) };
}

/** Nothing for other programs than shells. */
function findShell(firstLine: string): string | undefined {
  // Skips the folder, and `env` with its options: `#!/usr/bin/env -S bash -e` gives `bash`.
  // `#!/usr/bin/python3` gives `python3`, which the list below turns into nothing.
  const program = /^#!\s*(?:\S*\/)?(?:env\s+(?:-\S+\s+)*(?:\S*\/)?)?([\w.-]+)/.exec(firstLine)?.[1];
  return program && /^(?:sh|bash|dash|ksh\d*|ash|busybox|zsh|fish|csh|tcsh)$/.test(program)
    ? program
    : undefined;
}

const KNOWN_SHELLS: ReadonlySet<string> = new Set(['sh', 'bash', 'dash', 'ksh', 'busybox']);

type FirstLine = { kind: 'missing' | 'irregular' } | { kind: 'line'; text: string };

/**
 * Reads the start of a file without following a link in its last part. An empty file gives a line
 * with empty text, and a first line of more than 4,096 bytes is cut.
 */
export function firstLineOf(path: string): FirstLine {
  let file: number;
  try {
    if (!lstatSync(path).isFile()) return { kind: 'irregular' };
    // Opening a named pipe for reading would otherwise wait for a writer. Where the platform lacks
    // the flag, 0 adds nothing.
    file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  } catch (error) {
    // `ENOTDIR` arises when a former folder of the path is now a file, so the path is gone as
    // well.
    const isMissing = hasErrorCode(error, 'ENOENT') || hasErrorCode(error, 'ENOTDIR');
    return { kind: isMissing ? 'missing' : 'irregular' };
  }
  try {
    // Asked again of the open file, since the path may have come to mean something else after
    // `lstatSync`.
    if (!fstatSync(file).isFile()) return { kind: 'irregular' };
    const bytes = Buffer.alloc(4_096);
    const [text = ''] = bytes.subarray(0, readSync(file, bytes)).toString('utf8').split('\n', 1);
    return { kind: 'line', text };
  } catch {
    return { kind: 'irregular' };
  } finally {
    closeSync(file);
  }
}

type ToolResult =
  { kind: 'missing' } | { kind: 'error'; reason: string } | { kind: 'ok'; output: string };

/** Settings of the reviewed repository could silence any rule, so each tool gets neutral ones. */
function buildToolInvocation(tool: LinterName, path: string): string[] | undefined {
  // Shellcheck can be told to ignore settings files, so it needs no neutral one.
  if (tool === 'shellcheck') return ['--norc', '--format=json1', '--severity=style', path];
  const config = neutralConfig(tool);
  if (config === undefined) return undefined;
  return tool === 'hadolint'
    ? ['--config', config, '--format', 'json', path]
    : ['-config-file', config, '-format', '{{json .}}', '-no-color', path];
}

const NEUTRAL_SETTINGS = {
  hadolint: 'ignored: []\n',
  actionlint: 'self-hosted-runner:\n  labels: []\n',
};
/**
 * One path for each tool, kept until the process ends. A failure isn't stored, so the next file
 * tries again.
 */
const neutralConfigs = new Map<string, string>();

function neutralConfig(tool: keyof typeof NEUTRAL_SETTINGS): string | undefined {
  const known = neutralConfigs.get(tool);
  if (known !== undefined) return known;
  try {
    const folder = mkdtempSync(join(tmpdir(), `tarn-review-${tool}-`));
    // The folder must outlive this call, because later runs of the tool use the same file.
    process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
    const path = join(folder, 'config.yaml');
    writeFileSync(path, NEUTRAL_SETTINGS[tool]);
    neutralConfigs.set(tool, path);
    return path;
  } catch {
    return undefined;
  }
}

/**
 * Runs one linter on one file and tells a missing program from a failed run, because the report
 * lists them apart. A tool without neutral settings isn't started.
 */
export function runTool(tool: LinterName, path: string): ToolResult {
  const args = buildToolInvocation(tool, path);
  if (!args) {
    return { kind: 'error', reason: `${tool} config isolation unavailable — failing closed` };
  }
  // These variables can change what the linters report, just as settings files can.
  const env = Object.fromEntries(
    Object.entries(process.env).filter(([name]) => !/^(?:SHELLCHECK_OPTS$|HADOLINT_)/.test(name)),
  );
  const { error, signal, status, stdout, stderr } = spawnSync(tool, args, {
    env,
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'pipe'],
    timeout: 120_000,
    maxBuffer: 32 * 1_024 * 1_024,
    windowsHide: true,
  });
  // The order matters: on a timeout `spawnSync` sets both `error` and `signal`, and the signal is
  // reported first. `ENOENT` means that the program isn't installed or not on the path.
  if (hasErrorCode(error, 'ENOENT')) return { kind: 'missing' };
  if (signal) return { kind: 'error', reason: `${tool} was killed by ${signal}` };
  if (error) return { kind: 'error', reason: `${tool} failed to run: ${error.message}` };
  // Status 1 is how these linters say that they have findings, so its output is read like that of
  // status 0.
  if (status === 0 || status === 1) return { kind: 'ok', output: stdout };
  const complaint = stderr.trim().split('\n')[0];
  return { kind: 'error', reason: `${tool} exited ${status}${complaint ? `: ${complaint}` : ''}` };
}

/** Nothing when the output can't be read. */
export function parseFindings(
  tool: LinterName,
  output: string,
): Array<Omit<LintFinding, 'inDiff'>> | undefined {
  if (output.trim() === '') return [];
  const parsed = parseJson(output);
  // The `json1` format of shellcheck wraps the list in an object, while the other two print the
  // list itself.
  const entries = tool === 'shellcheck' ? readMember(parsed, 'comments') : parsed;
  if (!Array.isArray(entries)) return undefined;
  return entries.flatMap((entry: unknown) => {
    const line = readMember(entry, 'line');
    if (!Number.isSafeInteger(line) || Number(line) < 1) return [];
    const message = readText(entry, 'message') ?? '';
    if (tool === 'actionlint') {
      // Actionlint gives no level, so each of its findings counts as an error and blocks when it
      // is on a changed line.
      const code = readText(entry, 'kind') ?? 'actionlint';
      return [{ line: Number(line), code, level: 'error', message }];
    }
    // Shellcheck gives a bare number, so 2086 becomes `SC2086`. Hadolint's code already has its
    // prefix.
    const code = readMember(entry, 'code');
    return [
      {
        line: Number(line),
        code: tool === 'shellcheck' ? `SC${code}` : `${code ?? 'DL'}`,
        level: readText(entry, 'level') ?? 'warning',
        message,
      },
    ];
  });
}

type Listed = ReadonlyArray<{ tool: string }>;

/**
 * Sums up the lists in one line of text. With three checked files, one blocking finding and one
 * file skipped for want of hadolint it has two sentences, as empty lists yield `false` and are
 * filtered out.
 */
export function buildNote(
  checked: Listed,
  skipped: Listed,
  errored: Listed,
  deferred: Listed,
  blocking: number,
): string {
  if ([checked, skipped, errored, deferred].every(({ length }) => length === 0)) {
    return 'No executable scripts changed — nothing to lint.';
  }
  // Names each tool once, however many files it concerns.
  const name = (files: Listed) => [...new Set(files.map(({ tool }) => tool))].join(', ');
  return [
    `Linted ${checked.length} file(s); ${blocking} finding(s) on changed lines.`,
    errored.length > 0 &&
      `${errored.length} file(s) failed to lint — ${name(errored)} errored (fail closed: not clean).`,
    skipped.length > 0 &&
      `${skipped.length} file(s) not checked (${name(skipped)}) — report as unreviewed, not clean.`,
    deferred.length > 0 &&
      `${deferred.length} file(s) deferred (${name(deferred)} — a tool limitation, disclosed but not blocking).`,
  ]
    .filter(Boolean)
    .join(' ');
}
