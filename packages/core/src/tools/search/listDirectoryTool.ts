/*
 * Lists the direct entries of one folder for the model, folders first and cut to a limit. The
 * constructor resolves the folder once, and the permission check, the reported location and the
 * listing all use that path, so what is judged is what is read. Execution reads the entries, drops
 * the names that match a pattern, marks folders with a slash and sorts by that mark. A failed read
 * becomes a result with an error type, while a signal that is already aborted at the start throws.
 */
import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage, isNodeError } from '../../utils/errors/errors.ts';
import { makeRelative, resolvePath, shortenPath } from '../../utils/paths/paths.ts';
import { defineTool } from '../base/defineTool.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import {
  Kind,
  type PermissionDecision,
  ToolErrorType,
  type ToolLocation,
  type ToolResult,
} from '../base/toolTypes.ts';
import { judgeLook, type SearchConfig } from './searchScope.ts';

export interface ListDirectoryParams {
  path: string;
  ignore?: string[];
}

/**
 * Counts entries after ignoring and sorting: of 130 names 100 are shown, and one more line says
 * that 30 were left out.
 */
const MAX_ENTRY_COUNT = 100;

const DESCRIPTION = `Lists what is directly in one folder, also what is hidden or ignored. To find files in a whole tree use ${ToolNames.GLOB}.`;

const SCHEMA = {
  type: 'object',
  properties: {
    path: {
      type: 'string',
      minLength: 1,
      description: 'The folder, absolute or relative to the working folder.',
    },
    ignore: {
      type: 'array',
      items: { type: 'string' },
      description: 'Names to leave out, such as "*.log".',
    },
  },
  required: ['path'],
  additionalProperties: false,
};

export const LSTool = defineTool<ListDirectoryParams, SearchConfig>({
  name: ToolNames.LIST_DIRECTORY,
  description: DESCRIPTION,
  kind: Kind.Read,
  schema: SCHEMA,
  isOutputMarkdown: false,
  invoke: (params, config) => new LSToolInvocation(config, params),
});

export class LSToolInvocation extends BaseToolInvocation<ListDirectoryParams> {
  private readonly config: SearchConfig;
  /** The folder that is judged and listed. */
  private readonly folder: string;

  constructor(config: SearchConfig, params: ListDirectoryParams) {
    super(params);
    this.config = config;
    this.folder = resolvePath(config.getTargetDir(), params.path);
  }

  override toolLocations(): ToolLocation[] {
    return [{ path: this.folder }];
  }

  getDescription(): string {
    return shortenPath(makeRelative(this.folder, this.config.getTargetDir()));
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    return judgeLook(this.config, this.folder);
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    // Stands outside the `try`, so that an abort rejects and isn't described as a failed listing.
    signal.throwIfAborted();
    try {
      // The `await` matters: without it a rejection of `list` would bypass the `catch`.
      return await this.list();
    } catch (error) {
      log.debug(`Failed to list ${this.folder}:`, error);
      return this.describeFailure(error);
    }
  }

  shouldIgnore(name: string, patterns: readonly string[] = []): boolean {
    return patterns.some(pattern => matchesName(name, pattern));
  }

  errorResult(llmContent: string, returnDisplay: string, type: ToolErrorType): ToolResult {
    return {
      llmContent,
      returnDisplay: `Error: ${returnDisplay}`,
      error: { message: llmContent, type },
    };
  }

  private async list(): Promise<ToolResult> {
    const all = await readdir(this.folder, { withFileTypes: true });
    const entries = all.filter(({ name }) => !this.shouldIgnore(name, this.params.ignore));
    const names = await Promise.all(entries.map(entry => this.writeName(entry)));
    // Taken before the cut, so it holds what the patterns removed and not what the limit left out.
    const hidden = all.length - entries.length;
    const ignored = hidden > 0 ? `, ${hidden} ignored` : '';
    if (names.length === 0) {
      const state = hidden > 0 ? `has no other entries than the ${hidden} ignored` : 'is empty';
      return { llmContent: `${this.folder} ${state}.`, returnDisplay: `No entries${ignored}.` };
    }
    // Sorting comes before the cut, so files are lost before folders are.
    const lines = names.sort(foldersFirst).slice(0, MAX_ENTRY_COUNT);
    const left = names.length - lines.length;
    if (left > 0) lines.push(`[${left} more entries were left out]`);
    return {
      llmContent: lines.join('\n'),
      returnDisplay: `${names.length} ${names.length === 1 ? 'entry' : 'entries'}${ignored}.`,
    };
  }

  private async writeName(entry: Dirent): Promise<string> {
    // The entry of a link says only that it is a link, so its target is looked up. A link to a
    // folder gets the slash, and one that leads nowhere is listed as a plain name.
    const isFolder = entry.isSymbolicLink()
      ? await isDirectory(path.join(this.folder, entry.name))
      : entry.isDirectory();
    return isFolder ? `${entry.name}/` : entry.name;
  }

  private describeFailure(error: unknown): ToolResult {
    const code = isNodeError(error) ? error.code : undefined;
    if (code === 'ENOENT') {
      const message = `${this.folder} does not exist.`;
      return this.errorResult(message, 'Folder not found.', ToolErrorType.FILE_NOT_FOUND);
    }
    // The code for a path that exists but is a file, which is why the message names the tool for
    // reading.
    if (code === 'ENOTDIR') {
      const message = `${this.folder} is no folder. Read it with ${ToolNames.READ_FILE}.`;
      return this.errorResult(message, 'Not a folder.', ToolErrorType.INVALID_TOOL_PARAMS);
    }
    const message = `Could not list ${this.folder}: ${getErrorMessage(error)}`;
    return this.errorResult(message, 'Could not list the folder.', ToolErrorType.EXECUTION_FAILED);
  }
}

/** Looks at each character a few times only, whatever the pattern: a regular expression may not. */
function matchesName(name: string, pattern: string): boolean {
  // Spread into code points, so that `?` takes a whole emoji and not half of a surrogate pair.
  const letters = [...name];
  const signs = [...pattern];
  let sign = 0;
  let letter = 0;
  /** Where to go on when the rest doesn't fit: the last `*` then takes one letter more. */
  let retry: { sign: number; letter: number } | undefined;
  // With the name `a.b.log` and the pattern `*.log`, the star first takes nothing. Each misfit
  // moves `retry.letter` on by one, from 0 to 3, until the star holds `a.b` and the rest fits.
  while (letter < letters.length) {
    // Comes before the comparison of characters, so a star in the pattern is a wildcard even where
    // the name has a star too.
    if (signs[sign] === '*') {
      sign++;
      // Replaces the place of an earlier star. That loses nothing, since this star can take
      // whatever the earlier one could still have taken.
      retry = { sign, letter };
    } else if (signs[sign] === '?' || signs[sign] === letters[letter]) {
      sign++;
      letter++;
    } else if (retry) {
      retry.letter++;
      // Copies the two numbers, so that going on from here leaves `retry` as it is for the next
      // misfit.
      ({ sign, letter } = retry);
    } else return false;
  }
  // The name is used up, so only stars may remain: `a*` fits the name `a`, but `a?` doesn't.
  return signs.slice(sign).every(it => it === '*');
}

async function isDirectory(target: string): Promise<boolean> {
  // `stat` follows links. An error counts as no folder, so that one broken link doesn't fail the
  // whole listing.
  return await stat(target).then(
    status => status.isDirectory(),
    () => false,
  );
}

function foldersFirst(one: string, other: string): number {
  // If only `one` is a folder this is 0 - 1, which puts it first. Two of a kind give 0 and are
  // compared by name, in the order of character codes, so `B` comes before `a`.
  const kinds = Number(other.endsWith('/')) - Number(one.endsWith('/'));
  return kinds || (one < other ? -1 : 1);
}

const log = createDebugLogger('LS');
