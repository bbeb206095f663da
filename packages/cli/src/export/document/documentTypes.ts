/*
 * Gives the shape of a document that is shared: metadata, a list of blocks in the order of the
 * conversation, and counted diagnostics. Blocks, inputs and results are unions told apart by
 * `kind`, so code that shows them can branch on that word. These types vanish at run time; what is
 * really enforced is the schema in `documentSchema.ts`, which has to change along with them.
 */
import type { ToolCallStatus } from '@tarn-code/core/sessions/updates/sessionUpdate';

/** What strangers may read of a session, version 1: reduced, bounded, without anything internal. */
export interface ExportDocument {
  version: 1;
  rendererVersion: string;
  blocks: ExportBlock[];
  diagnostics: ExportDiagnostic[];
  metadata: ExportMetadata;
}

export interface ExportMetadata {
  /** False once anything is missing. */
  complete: boolean;
  /** True once something was cut. */
  truncated: boolean;
  exportedAt: string;
  startedAt?: string;
  repository?: string;
  branch?: string;
  model?: string;
  promptCount?: number;
  totalTokens?: number;
  contextUsagePercent?: number;
  filesWritten?: number;
  linesAdded?: number;
  linesRemoved?: number;
}

export type Severity = 'info' | 'warning' | 'error';

/**
 * There is one entry for each code, with the worst severity that was reported for it.
 */
export interface ExportDiagnostic {
  code: string;
  severity: Severity;
  count: number;
}

/**
 * A permission shares the describing members of a tool call, but has an outcome in place of a
 * status.
 */
export type ExportBlock = { time?: number } & (
  | { kind: 'user' | 'assistant' | 'thinking' | 'gap'; text: string }
  | { kind: 'notice'; text: string; source?: 'background_notification' }
  | { kind: 'image'; label: string; mimeType?: string; data?: string }
  | { kind: 'shell'; command: string; output: string }
  | ({ kind: 'permission'; outcome: PermissionOutcome } & Pick<
      ToolBlock,
      'title' | 'input' | 'diffs' | 'result'
    >)
  | ({ kind: 'tool' } & ToolBlock)
  | { kind: 'plan'; plan: TodoPreview }
);

export interface ToolBlock {
  title: string;
  toolKind: string;
  status: ToolCallStatus;
  input?: ToolInput;
  diffs?: FileDiff[];
  result?: ResultPreview;
}

/**
 * `resolved` also stands for an answer whose meaning could not be told.
 */
export type PermissionOutcome = 'approved' | 'rejected' | 'cancelled' | 'expired' | 'resolved';

export type ToolInput =
  | { kind: 'command'; command: string; cwd?: string }
  | { kind: 'file_read'; path: string; range?: { offset?: number; limit?: number } }
  | { kind: 'web_fetch'; url: string }
  | { kind: 'subagent_delegation'; agentName: string; task: string }
  | { kind: 'ask_user_question'; questions: AskedQuestion[] };

export interface AskedQuestion {
  header?: string;
  question: string;
  options: Array<{ label: string; description?: string }>;
}

/** Only what has changed: the rest of the file is nobody else's business. */
export interface FileDiff {
  path: string;
  /**
   * Lines begin with a blank, `-` or `+`, and a patch that the session kept also has its `@@`
   * lines.
   */
  patch: string;
}

export type ResultPreview =
  { kind: 'text'; text: string } | { kind: 'generic'; summary: string } | TodoPreview;

export interface TodoPreview {
  kind: 'todo_list';
  entries: TodoEntry[];
  /**
   * Either true or absent, never false; the schema insists on it.
   */
  truncated?: true;
  planId?: string;
  revision?: number;
}

export interface TodoEntry {
  id: string;
  content: string;
  status: 'pending' | 'in_progress' | 'completed';
  priority?: string;
  /**
   * Ids of the same kind as `id`.
   */
  blockedBy?: string[];
}
