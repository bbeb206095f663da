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

export interface ExportDiagnostic {
  code: string;
  severity: Severity;
  count: number;
}

export type ExportBlock = { time?: number } & (
  | { kind: 'user' | 'assistant' | 'thinking' | 'notice' | 'gap'; text: string }
  | { kind: 'image'; label: string }
  | ({ kind: 'tool' } & ToolBlock)
  | { kind: 'plan'; plan: TodoPreview }
);

export interface ToolBlock {
  title: string;
  toolKind: string;
  status: ToolCallStatus;
  command?: string;
  diffs?: Array<{ path: string; oldText: string; newText: string }>;
  result?: ResultPreview;
}

export type ResultPreview =
  { kind: 'text'; text: string } | { kind: 'generic'; summary: string } | TodoPreview;

export interface TodoPreview {
  kind: 'todo_list';
  entries: TodoEntry[];
  truncated?: true;
  planId?: string;
  revision?: number;
}

export interface TodoEntry {
  id: string;
  content: string;
  status: 'pending' | 'in_progress' | 'completed';
  priority?: string;
  blockedBy?: string[];
}
