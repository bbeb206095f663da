/*
 * Puts one question to the language servers and limits what the answer tells. The permission step
 * judges a file as if it were to be read, and asks the user when a server might run code from a
 * foreign tree. `execute` then picks the row in OPERATIONS and passes itself along as the
 * `LspCall`, so that operations can call back to filter what they found. The answer or error text
 * goes through `hideClosed` before it becomes a result. Permission, location and execution share
 * `getFile`, so they speak of the same file.
 */
import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import type { Config } from '../../config/config.ts';
import { getSessionConfig } from '../../config/derivedConfig.ts';
import { toFilePath } from '../../lsp/fileUris.ts';
import { normalizeCallHierarchyItem } from '../../lsp/lspResponseNormalizer.ts';
import type { LspCallHierarchyItem } from '../../lsp/lspTypes.ts';
import type { NativeLspService } from '../../lsp/nativeLspService.ts';
import { findReadDenial } from '../../permissions/deniedReads.ts';
import { leadsToForeignTree } from '../../permissions/foreignTrees.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createResult } from '../base/toolResults.ts';
import type { PermissionDecision, ToolLocation, ToolResult } from '../base/toolTypes.ts';
import { judgeLook } from '../search/searchScope.ts';
import { hasClosingRule, isClosed, listClosedFiles } from './closedFiles.ts';
import { createValueFilter } from './closedValues.ts';
import type { Answer, LspCall } from './lspCall.ts';
import { describeCallHierarchyItem } from './lspFormatting.ts';
import { CALL_OPERATIONS, OPERATIONS } from './lspOperations.ts';
import { resolveUri } from './lspTarget.ts';
import type { LspToolParams } from './lspTool.ts';

export class LspToolInvocation extends BaseToolInvocation<LspToolParams> implements LspCall {
  private readonly config: Config;

  constructor(config: Config, params: LspToolParams) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    const { operation, query = '', filePath, line, character = 1 } = this.params;
    const label = OPERATIONS[operation]?.label ?? operation;
    if (operation === 'workspaceSymbol') return `LSP ${label} for "${query}"`;
    const item = CALL_OPERATIONS.has(operation) && this.getItem();
    if (item) return `LSP ${label} for ${describeCallHierarchyItem(item, this.projectRoot)}`;
    const hasPosition = line !== undefined && operation !== 'documentSymbol';
    if (filePath && hasPosition) return `LSP ${label} at ${filePath}:${line}:${character}`;
    return filePath ? `LSP ${label} for ${filePath}` : `LSP ${label}`;
  }

  override toolLocations(): ToolLocation[] {
    const path = this.getFile();
    const { line } = this.params;
    return path ? [{ path, ...(line !== undefined && { line }) }] : [];
  }

  /** An agent that may not read a file learns nothing of it here either. */
  override async getDefaultPermission(): Promise<PermissionDecision> {
    const filePath = this.getFile();
    // Without a file there is nothing to judge beforehand. An operation on the whole project has
    // to filter its findings itself, as `listWorkspaceDiagnostics` does with `keepReadable`.
    if (!filePath) return 'allow';
    const verdict = await this.judgeRead(filePath);
    // Only an 'allow' can become stricter here. Any other verdict stands, and no server is
    // prepared for it.
    return verdict === 'allow' && (await this.mayRunForeignCode(filePath)) ? 'ask' : verdict;
  }

  /** Many servers take settings from beside the file, and those of linters are programs. */
  private async mayRunForeignCode(filePath: string): Promise<boolean> {
    // Agents that review a change work in its tree, and nobody has trusted that.
    const { targetDir } = getSessionConfig(this.config);
    // The path is tested first, so servers are not prepared for files outside foreign trees.
    if (!leadsToForeignTree(filePath, targetDir)) return false;
    const service = await this.config.getLspClient()?.getService();
    await service?.discoverAndPrepare();
    const servers = service?.getStatusSnapshot().servers ?? [];
    // One server that the pattern does not name is enough to ask, whatever kind of file it is for.
    // `/usr/bin/gopls` passes by its base name; a server without a command becomes an empty name,
    // which does not match and so counts as one that may run foreign code.
    return servers.some(({ command = '' }) => !WITHOUT_FOREIGN_CODE.test(basename(command)));
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    const operation = OPERATIONS[this.params.operation];
    const service = await this.config.getLspClient()?.getService();
    if (!operation || !service) return toResult('No language server is configured.');
    const file = this.getFile();
    // A server would say that there is nothing wrong in it.
    if (file && !existsSync(file)) return toResult(`There is no file ${file}.`);
    const notes: string[] = [];
    const options = { signal, addNote: (note: string) => void notes.push(note) };
    // Fractions are cut and the least is 1: a limit of 2.9 gives 2, and 0 gives 1. The operation's
    // own limit counts only when none was given.
    const limit = Math.max(1, Math.floor(this.params.limit ?? operation.limit));
    try {
      const answer = await operation.run(this, { service, limit, options });
      return toResult(await this.hideClosed(answer, service), notes);
    } catch (error) {
      // A cancelled call has to end as cancelled, not as an answer about a failed operation.
      if (signal.aborted) throw error;
      const text = `LSP ${operation.failure ?? operation.label} failed: ${getErrorMessage(error)}`;
      // Error texts take the same way as answers, since a server can quote code in them.
      return toResult(await this.hideClosed(text, service));
    }
  }

  /** Takes out the values that only stand in files which a rule closes. */
  private async hideClosed(answer: Answer, service: NativeLspService): Promise<Answer> {
    if (!hasClosingRule(this.config)) return answer;
    const files = await listClosedFiles(this.config, service.listFiles());
    // A function, so that the filter decides when the closed files are read. Those that can't be
    // read give an empty array, which `flatMap` drops.
    const readClosed = () => files.flatMap(file => readIfPossible(file) ?? []);
    const hide = createValueFilter(readClosed, readIfPossible(this.getFile()));
    if (typeof answer === 'string') return hide(answer);
    // The model has to give back an appendix as it is.
    return { ...answer, lines: answer.lines.map(hide) };
  }

  get projectRoot(): string {
    return this.config.getProjectRoot();
  }

  /**
   * The `serverName` parameter wins over the name in the item. That one comes from the model as
   * untyped data, so it counts only if it is a string. On null, callers fall back to the file or
   * position.
   */
  getItem(): LspCallHierarchyItem | null {
    const { callHierarchyItem, serverName } = this.params;
    const given = callHierarchyItem?.['serverName'];
    const server = serverName ?? (typeof given === 'string' ? given : undefined);
    return normalizeCallHierarchyItem(callHierarchyItem, server);
  }

  /**
   * Keeps the order of the items and judges each uri once: 40 references in 3 files take 3
   * judgements. With `??` a remembered `false` stands, where `||` would judge that uri again.
   * Items whose uri leads to no file path stay.
   */
  keepReadable<Item>(items: readonly Item[], getUri: (item: Item) => string): Item[] {
    const verdicts = new Map<string, boolean>();
    const isReadable = (uri: string) => {
      const filePath = toFilePath(uri);
      return !filePath || !findReadDenial(this.config, filePath);
    };
    return items.filter(item => {
      const uri = getUri(item);
      const verdict = verdicts.get(uri) ?? isReadable(uri);
      verdicts.set(uri, verdict);
      return verdict;
    });
  }

  /** For `const mine = KEY`, TypeScript shows the value of `KEY`, wherever that stands. */
  hideForeignValues(text: string): string {
    const own = hasClosingRule(this.config) ? readIfPossible(this.getFile()) : undefined;
    if (own === undefined) return text;
    // A value that also stands in the file asked about is kept. Any other loses its text but not
    // its quotes: `"abcdef123"` becomes `"…"`, so the model still sees that there is a string.
    return text.replace(QUOTED_VALUE, (found, quote: string, value: string) =>
      own.includes(value) ? found : `${quote}…${quote}`,
    );
  }

  mayTellOf(uri: string): boolean {
    const filePath = toFilePath(uri);
    return !filePath || !isClosed(this.config, filePath);
  }

  /**
   * A file counts as changed when commit attribution has a record of it. A uri without a file path
   * never does.
   */
  hasChanged(uri: string): boolean {
    const filePath = toFilePath(uri);
    return (
      filePath !== undefined &&
      this.config.getCommitAttributionService().getFile(filePath) !== undefined
    );
  }

  /**
   * Judged as a call of the tool that reads files, so rules written for reading hold for these
   * questions too. `judgeLook` decides only if no rule speaks, which is also the case without a
   * permission manager.
   */
  async judgeRead(filePath: string): Promise<PermissionDecision> {
    const cwd = this.config.getTargetDir();
    const call = { toolName: ToolNames.READ_FILE, filePath, cwd };
    const ruled = (await this.config.getPermissionManager()?.evaluate(call)) ?? 'default';
    return ruled === 'default' ? judgeLook(this.config, filePath) : ruled;
  }

  /**
   * For the call operations the item's uri wins over `filePath`; for all others an item is
   * ignored. Undefined means that the question is about no single file.
   */
  private getFile(): string | undefined {
    const { filePath } = this.params;
    const item = CALL_OPERATIONS.has(this.params.operation) ? this.getItem() : null;
    const uri = item?.uri ?? (filePath && resolveUri(filePath, this.projectRoot));
    return uri ? toFilePath(uri) : undefined;
  }
}

/** Shorter ones are mostly names of choices, such as `'asc' | 'desc'`. */
const QUOTED_VALUE = /(["'`])((?:(?!\1)[^\s\\]|\\.){6,}?)\1/g;

/**
 * Matches the whole name of the program with an optional extension: `gopls` and `gopls.exe` fit,
 * `my-gopls` does not. Adding a name here means that files in foreign trees no longer lead to a
 * question because of that server.
 */
const WITHOUT_FOREIGN_CODE =
  /^(?:clangd|gopls|lua-language-server|marksman|(?:based)?pyright(?:-langserver)?|taplo|typescript-language-server|vtsls|vscode-(?:css|html|json)-language-server|yaml-language-server|zls)(?:\.\w+)?$/;

function readIfPossible(filePath: string | undefined): string | undefined {
  try {
    return filePath && readRegularText(filePath);
  } catch {
    return undefined;
  }
}

/**
 * Empty, false and undefined parts vanish before the join, so they leave no blank lines. Heading
 * and appendix go to the model alone; the display has just the lines, the count of those left out
 * and the notes.
 */
function toResult(answer: Answer, notes: readonly string[] = []): ToolResult {
  const join = (...parts: Array<string | undefined | false>) => parts.filter(Boolean).join('\n');
  if (typeof answer === 'string') {
    return createResult(join(answer, ...notes));
  }
  const { heading, lines, left = 0, appendix } = answer;
  const more = left > 0 && `... and ${left} more. Set limit to see them.`;
  return {
    llmContent: join(heading, ...lines, more, ...notes, appendix),
    returnDisplay: join(...lines, more, ...notes),
  };
}
