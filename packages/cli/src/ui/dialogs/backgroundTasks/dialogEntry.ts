/** The rows of the list of background work, and what is known of each. Both interfaces use this. */
import { open } from 'node:fs/promises';
import {
  type BackgroundWorkItem,
  listBackgroundWork,
} from '@tarn-code/core/agents/background/backgroundWork';
import { buildBackgroundEntryLabel } from '@tarn-code/core/agents/background/entryLabel';
import { getStreamPath, readStreamText } from '@tarn-code/core/agents/records/agentStream';
import { readLastWords } from '@tarn-code/core/agents/records/agentTranscript';
import { getApprovalSource } from '@tarn-code/core/agents/runtime/approvalSource';
import type { Config } from '@tarn-code/core/config/config';
import { nextFireTime } from '@tarn-code/core/scheduling/cronExpression';
import type { ListedJob } from '@tarn-code/core/scheduling/cronScheduler';
import { describeRunProgress } from '@tarn-code/core/workflows/runEntry';
import { t } from '../../../i18n/translate.ts';
import { describeRunTree } from '../../../slashCommands/work/workflowRows.ts';
import { joinVisibleLines } from '../../../text/visibleText.ts';
import { countCalls, elapsedLabel, statusGlyph } from '../../components/messages/workStatus.ts';
import {
  computeAgentTreeInfo,
  formatParentBreadcrumb,
  reorderChildrenUnderParents,
} from './agentTree.ts';

export interface DialogEntry extends BackgroundWorkItem {
  /** With everything that marks the row. */
  rowLabel: string;
  /** Where it stands among the agents. */
  breadcrumb?: string | undefined;
}

/**
 * Orders the rows first, then looks up places and open approvals once for the whole list. Rows
 * without an agent get their label from `describeRow` and no breadcrumb.
 */
export function listDialogEntries(config: Config): DialogEntry[] {
  const items = reorderChildrenUnderParents(listBackgroundWork(config)).map(item => ({
    ...item,
    label: joinVisibleLines(item.label),
  }));
  // Rows without an agent give an empty array, which `flatMap` drops.
  const agents = items.flatMap(({ agent }) => agent ?? []);
  const places = computeAgentTreeInfo(agents);
  const questions = getApprovalSource(config).get();
  return items.map(item => {
    const { agent } = item;
    if (!agent) return { ...item, rowLabel: describeRow(item) };
    const place = places.get(agent.agentId);
    const label = buildBackgroundEntryLabel(agent, { includePrefix: false });
    // Two spaces for each level. An awaited agent at depth 1 that asks for approval reads `
    // [foreground] `, its label, then `⚠ needs approval`.
    const parts = [
      `${'  '.repeat(place?.visibleDepth ?? 0)}${place?.isUserBlocking ? '[foreground] ' : ''}${label}`,
      ...(questions.has(agent.agentId) ? [`⚠ ${t('needs approval')}`] : []),
    ];
    const breadcrumb = formatParentBreadcrumb(agent, agents);
    return { ...item, rowLabel: parts.join(' '), breadcrumb };
  });
}

function describeRow({ kind, label, run, status }: BackgroundWorkItem): string {
  switch (kind) {
    case 'monitor':
      return `[monitor] ${label}`;
    case 'workflow':
      // The progress is added only while the workflow runs.
      return `[workflow] ${label}${run && status === 'running' ? ` · ${describeRunProgress(run)}` : ''}`;
    case 'dream':
      return t('[dream] memory consolidation');
    default:
      return `[${kind}] ${label}`;
  }
}

/**
 * The order of the cases matters: a waiting agent is told apart from a running one first, then a
 * schedule shows its next time whatever its status, and the rest get a verb with the time taken.
 */
export function describeStatus(item: BackgroundWorkItem): string {
  const { status, startTime, endTime, schedule, agent } = item;
  const { glyph } = statusGlyph(status);
  if (status === 'running' && agent?.isWaiting) {
    return `${glyph} ${t('Waits until others have ended')}`;
  }
  if (schedule) return `${glyph} ${t('Next: {{time}}', { time: describeNextTime(schedule) })}`;
  // A status without a verb of its own is shown as it is.
  const verb = VERBS()[status] ?? status;
  const isRunning = status === 'running';
  // Without an end there is no duration to tell, as with something idle or paused, so the verb
  // stands alone.
  if (!isRunning && endTime === undefined) return `${glyph} ${verb}`;
  const duration = elapsedLabel({ status, startTime, ...(endTime && { endTime }) }, Date.now());
  return `${glyph} ${verb} · ${duration}`;
}

function describeNextTime({ fireAtMs, cronExpr }: ListedJob): string {
  try {
    // A fixed time goes before the cron expression, whose next time is reckoned from now.
    return new Date(fireAtMs ?? nextFireTime(cronExpr, new Date())).toLocaleString();
  } catch {
    // A schedule that was written into the file by hand may never come, such as 30 February.
    return cronExpr;
  }
}

/**
 * A function, so that `t` is asked when a status is shown and not when the module is loaded.
 */
const VERBS = (): Readonly<Record<string, string>> => ({
  running: t('Running'),
  idle: t('Waits for work'),
  pausing: t('Pausing'),
  paused: t('Paused'),
  completed: t('Completed'),
  failed: t('Failed'),
  cancelled: t('Stopped'),
});

/** All that can be said of one, with what it has written so far. */
export async function describeEntry(entry: DialogEntry): Promise<string> {
  const { agent, error, breadcrumb, outputFile, run, schedule, command, pid } = entry;
  // A workflow is described by its tree alone; nothing below applies to it.
  if (run) return describeRunTree(run, Date.now());
  // Output that can't be read becomes undefined and leaves out its section, while the rest is
  // still shown.
  const written = outputFile && (await readOutput(entry, outputFile).catch(() => undefined));
  const { stats, recentActivities = [], result, prompt } = agent ?? {};
  const figures = stats && [
    countCalls(stats.toolUses),
    t('{{count}} tokens', { count: String(stats.totalTokens) }),
  ];
  // Four sections: state, task, recent steps and outcome. Empty lines go first, then empty
  // sections, and a blank line parts the rest. A command with PID 42 and some output gives its
  // status, then the command above `PID 42`, then the output; the steps fall away. The result of
  // an agent goes before what was read from its file.
  return [
    [breadcrumb, describeStatus(entry), figures?.join(' · '), error],
    [prompt ?? schedule?.prompt, command, pid && `PID ${pid}`],
    recentActivities.map(({ name, description }) => `- ${name} ${description}`),
    [result ?? written],
  ]
    .map(lines => lines.filter(Boolean).join('\n'))
    .filter(Boolean)
    .join('\n\n');
}

/** Of an agent its beginning tells most, of a server its last lines. */
export function endsWithNews({ agent, run, outputFile }: DialogEntry): boolean {
  return !agent && !run && outputFile !== undefined;
}

async function readOutput(entry: DialogEntry, outputFile: string): Promise<string> {
  if (endsWithNews(entry)) return readLastLines(outputFile);
  if (!entry.agent) return readBeginning(outputFile);
  // The other file is there only while the agent works. One of an earlier run has just this one.
  return readBeginning(getStreamPath(outputFile), readStreamText).catch(() =>
    readLastWords(outputFile),
  );
}

/**
 * `readText` gets the raw chunk before it is trimmed, so a format other than plain text can be
 * unpacked here. The `…` on a line of its own tells that the file goes on.
 */
async function readBeginning(
  filePath: string,
  readText: (text: string) => string = text => text,
): Promise<string> {
  const { text, truncated } = await readPreviewChunk(filePath);
  return `${readText(text).trim()}${truncated ? '\n…' : ''}`;
}

async function readLastLines(filePath: string): Promise<string> {
  const file = await open(filePath, 'r');
  try {
    // A file of 100,000 bytes is read from 34,464 on, and one shorter than the limit from 0.
    const position = Math.max(0, (await file.stat()).size - PREVIEW_MAX_BYTES);
    const { buffer, bytesRead } = await file.read({
      buffer: Buffer.alloc(PREVIEW_MAX_BYTES),
      position,
    });
    // Only `bytesRead` bytes are decoded, since the rest of the buffer is zeros when the file is
    // shorter.
    const text = buffer.toString('utf8', 0, bytesRead).trimEnd();
    // The first line began before.
    return position > 0 ? text.replace(/^[^\n]*\n/, '…\n') : text;
  } finally {
    await file.close();
  }
}

/**
 * 65,536 bytes. Bounds the memory of a reading, which matters because the details are read again
 * and again while they are open.
 */
const PREVIEW_MAX_BYTES = 64 * 1024;

/** The beginning of a file, which may be of any length. */
export async function readPreviewChunk(
  filePath: string,
): Promise<{ text: string; truncated: boolean }> {
  const file = await open(filePath, 'r');
  try {
    // Asks for one byte more than is shown. If that byte comes, the file is longer, and no
    // separate look at its size is needed. A file of exactly 65,536 bytes is thus not marked as
    // cut.
    const { buffer, bytesRead } = await file.read({
      buffer: Buffer.alloc(PREVIEW_MAX_BYTES + 1),
      position: 0,
    });
    const length = Math.min(bytesRead, PREVIEW_MAX_BYTES);
    return {
      text: buffer.toString('utf8', 0, length),
      truncated: bytesRead > PREVIEW_MAX_BYTES,
    };
  } finally {
    // Closed after a failed read as well, or the handle would stay open.
    await file.close();
  }
}
