import type { LspCallHierarchyItem } from '../../lsp/lspTypes.ts';
import type { NativeLspService } from '../../lsp/nativeLspService.ts';
import type { LspQueryOptions } from '../../lsp/serverRequests.ts';
import type { PermissionDecision } from '../base/toolTypes.ts';
import type { LspToolParams } from './lspTool.ts';

/** What an operation knows of the call that wants it. */
export interface LspCall {
  readonly params: LspToolParams;
  readonly projectRoot: string;
  getItem(): LspCallHierarchyItem | null;
  /** Drops what lies in files that a rule closes. */
  keepReadable<Item>(items: readonly Item[], getUri: (item: Item) => string): Item[];
  /** Whether the text of a file may be told without a question. */
  mayTellOf(uri: string): boolean;
  /** Takes out texts in quotes that do not stand in the file of the call, where a rule closes others. */
  hideForeignValues(text: string): string;
  /** Whether the agent has changed the file in this session. */
  hasChanged(uri: string): boolean;
  judgeRead(filePath: string): Promise<PermissionDecision>;
}

/** What an operation has found; a plain text is the whole result. */
export type Answer = string | Findings;

export interface Findings {
  heading: string;
  lines: string[];
  /** What there is beyond the limit. */
  left?: number;
  /** For the model only. */
  appendix?: string;
}

export interface Query {
  service: NativeLspService;
  limit: number;
  options: LspQueryOptions;
}

/** Asks for all, because the number of those left out has to be known. */
export const ALL = 10_000;
