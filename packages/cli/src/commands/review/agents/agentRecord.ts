/** What a reviewer was told, what it has read and what it has answered, by its transcript. */
import { statSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { readRegularFile } from '@tarn-code/core/utils/files/regularFile';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { LineRange } from '../lib/reviewRecords.ts';
import { IDENTITY_START } from './agentRoles.ts';

/** One call of a model. */
export interface UsageEvent {
  input: number;
  cached: number;
  output: number;
  thoughts: number;
  timestamp: string;
  timestampMs: number;
}

export interface AgentRecord {
  agentId: string;
  mtimeMs: number;
  /** Empty when the transcript names none. */
  recordedSession: string;
  fromPriorSession?: true;
  /** From the line on by which reviewers are known; else all that it was told. */
  launchPrompt: string;
  returned: boolean;
  /** The last answer. */
  finalText: string;
  /** The lines of the diff that the read tool has given back. */
  readRanges: LineRange[];
  /** Calls that have read in the diff. */
  diffToolCalls: number;
  /** What it has opened. */
  openedFiles: ReadonlySet<string>;
  events: UsageEvent[];
}

/** Nothing for a file that can't be read or holds no conversation. */
export function parseTranscript(
  file: string,
  diffPath: string,
  /** What was read before belongs to an earlier diff of that name. */
  readSince = 0,
): AgentRecord | undefined {
  try {
    const { mtimeMs } = statSync(file);
    const bytes = readRegularFile(file, MAX_TRANSCRIPT_BYTES);
    const reader = new TranscriptReader(diffPath, readSince);
    for (let start = 0; start < bytes.length; ) {
      const end = bytes.indexOf(LF, start);
      const stop = end < 0 ? bytes.length : end;
      reader.take(bytes.subarray(start, stop));
      start = stop + 1;
    }
    const agentId = /^agent-(.*)\.jsonl$/.exec(basename(file))?.[1] ?? basename(file);
    return reader.hasBegun ? { agentId, mtimeMs, ...reader.result() } : undefined;
  } catch {
    return undefined;
  }
}

class TranscriptReader {
  hasBegun = false;
  private readonly diffPath: string;
  private launchPrompt = '';
  private recordedSession = '';
  private returned = false;
  private finalText = '';
  private readonly readRanges: LineRange[] = [];
  private diffToolCalls = 0;
  private readonly openedFiles = new Set<string>();
  private readonly events: UsageEvent[] = [];
  /** Reads without a result so far, by the ids of their calls. */
  private readonly pending = new Map<string, PendingRead>();

  private readonly readSince: number;

  constructor(diffPath: string, readSince: number) {
    this.diffPath = diffPath;
    this.readSince = readSince;
  }

  take(line: Buffer): void {
    // Results are nearly all of a transcript, and few of them say anything about the diff.
    const isResult = line.subarray(0, HEAD_BYTES).includes('"type":"tool_result"');
    if (isResult) {
      this.returned = false;
      if (![...this.pending.keys()].some(id => line.includes(id))) return;
    }
    const record = parseJson(line.toString('utf8'));
    const parts = readMember(readMember(record, 'message'), 'parts');
    if (!isRecord(record) || !Array.isArray(parts)) return;
    this.recordedSession ||= readText(record, 'sessionId') ?? '';
    if (record['type'] === 'user') this.takeMessage(parts);
    else if (record['type'] === 'assistant') this.takeAnswer(record, parts);
    else if (record['type'] === 'tool_result') for (const part of parts) this.takeResult(part);
  }

  result(): Omit<AgentRecord, 'agentId' | 'mtimeMs'> {
    const { launchPrompt, recordedSession, returned, finalText, events } = this;
    const { readRanges, diffToolCalls, openedFiles } = this;
    const read = { readRanges, diffToolCalls, openedFiles };
    return { launchPrompt, recordedSession, returned, finalText, ...read, events };
  }

  private takeMessage(parts: readonly unknown[]): void {
    this.returned = false;
    if (this.hasBegun) return;
    this.hasBegun = true;
    const text = parts.map(part => readText(part, 'text') ?? '').join('\n');
    // Notices about the worktree and texts of skills and hooks may stand in front.
    const start = text.startsWith(IDENTITY_START) ? 0 : text.indexOf(`\n${IDENTITY_START}`) + 1;
    this.launchPrompt = text.slice(start);
  }

  private takeAnswer(record: Readonly<Record<string, unknown>>, parts: readonly unknown[]): void {
    const calls = parts.flatMap(part => readMember(part, 'functionCall') ?? []);
    const isOld = Date.parse(readText(record, 'timestamp') ?? '') < this.readSince;
    for (const call of isOld ? [] : calls) this.takeCall(call, readText(record, 'cwd') ?? '');
    const text = parts
      .filter(part => readMember(part, 'thought') !== true)
      .map(part => readText(part, 'text') ?? '')
      .join('')
      .trim();
    this.returned = calls.length === 0 && text !== '';
    if (this.returned) this.finalText = text;
    const usage = record['usageMetadata'];
    if (isRecord(usage)) this.events.push(readUsage(usage, readText(record, 'timestamp') ?? ''));
  }

  private takeCall(call: unknown, cwd: string): void {
    const path = readText(readMember(call, 'args'), 'file_path');
    const id = readText(call, 'id');
    if (readText(call, 'name') !== ToolNames.READ_FILE || !path || !id) return;
    const offset = Number(readMember(readMember(call, 'args'), 'offset') ?? 0);
    this.pending.set(id, {
      path: resolve(cwd, path),
      offset: Number.isFinite(offset) ? offset : 0,
    });
  }

  private takeResult(part: unknown): void {
    const response = readMember(part, 'functionResponse');
    const id = readText(response, 'id') ?? '';
    const read = this.pending.get(id);
    const output = readText(readMember(response, 'response'), 'output');
    this.pending.delete(id);
    if (!read || output === undefined) return;
    this.openedFiles.add(read.path);
    if (read.path !== this.diffPath) return;
    const ranges = rangesOfResult(output, read.offset);
    if (ranges.length > 0) this.diffToolCalls++;
    this.readRanges.push(...ranges);
  }
}

interface PendingRead {
  path: string;
  offset: number;
}

/**
 * The lines that a result of the read tool really holds. The call may have asked for more: a model with
 * little room gets less.
 */
export function rangesOfResult(output: string, offset: number): LineRange[] {
  const [header = ''] = output.split('\n', 1);
  const named = /^\[Lines (\d+)-(\d+) of /.exec(header);
  if (!named && (header.startsWith('[') || header.startsWith('The file has not changed')))
    return [];
  const lines = output.split('\n');
  if (named) lines.shift();
  else if (lines.at(-1) === '') lines.pop();
  const first = named ? Number(named[1]) : offset + 1;
  const last = named ? Number(named[2]) : first + lines.length - 1;
  const ranges: LineRange[] = [];
  let start = first;
  for (let line = first; line <= last; line++) {
    if (!CUT_LINE.test(lines[line - first] ?? '')) continue;
    if (line > start) ranges.push([start, line - 1]);
    start = line + 1;
  }
  if (start <= last) ranges.push([start, last]);
  return ranges;
}

/** It could have been read whole, and was not. Of longer ones nobody can read more. */
const CUT_LINE =
  /\.\.\. \[line cut, it has \d+ characters; to see it whole, read with [^\]]{0,1000}\]$/;

function readUsage(usage: Readonly<Record<string, unknown>>, timestamp: string): UsageEvent {
  const count = (name: string) => (Number.isFinite(usage[name]) ? Number(usage[name]) : 0);
  return {
    input: count('promptTokenCount'),
    cached: count('cachedContentTokenCount'),
    output: count('candidatesTokenCount'),
    thoughts: count('thoughtsTokenCount'),
    timestamp,
    timestampMs: Date.parse(timestamp) || 0,
  };
}

const LF = 0x0a;
/** The type of a record stands in front of its message. */
const HEAD_BYTES = 1_024;
const MAX_TRANSCRIPT_BYTES = 512 * 1_024 * 1_024;
