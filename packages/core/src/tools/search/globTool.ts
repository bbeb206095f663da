/*
 * Finds files by a glob pattern and lists them, the recently changed ones first. The constructor
 * turns the pattern into pairs of a folder and the glob that remains below it; the permission
 * check and the search both use these pairs. `execute` collects the matches, reads their times,
 * sorts them and only then cuts the list. When nothing is left, it tries wider patterns to give
 * the model a hint, and after that looks for ignored files.
 */
import { type Stats, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import picomatch from 'picomatch';
import type { Config } from '../../config/config.ts';
import type {
  FileDiscoveryService,
  FileFilteringOptions,
} from '../../files/fileDiscoveryService.ts';
import { createIgnoreCheck, findFiles } from '../../files/search/searchedFiles.ts';
import { createPauses } from '../../utils/async/pauses.ts';
import { formatDisplayPath, makeRelative, resolvePath } from '../../utils/paths/paths.ts';
import { defineTool } from '../base/defineTool.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import {
  Kind,
  type PermissionDecision,
  type ToolLocation,
  type ToolResult,
} from '../base/toolTypes.ts';
import { type AnchoredGlob, anchorGlob, createGlobTest, splitPattern } from './globPattern.ts';
import {
  completeFilteringOptions,
  describePlace,
  findPathProblem,
  getWorkspaceFolders,
  hintAtIgnored,
  judgeLook,
  type SearchConfig,
  takeReadableFiles,
} from './searchScope.ts';

export interface GlobParams {
  pattern: string;
  path?: string;
}

export type GlobConfig = SearchConfig & Pick<Config, 'getFileService'>;

export interface GlobEntry {
  fullPath: string;
  /** 0 when unknown. */
  mtimeMs: number;
}

/**
 * Bounds the answer and also the files that are taken for the hint at deeper ones.
 */
const MAX_PATHS = 100;

const DESCRIPTION = `Finds files by name or path. Gives one path per line, beginning with the files that were changed within the last 24 hours.

- "*.ts" finds files directly in the folder, "**/*.ts" those in all folders below it too. Alternatives: "src/**/*.{ts,tsx}".
- Ignored files are not found, unless \`path\` or the beginning of the pattern names an ignored folder.`;

const SCHEMA = {
  type: 'object',
  properties: {
    pattern: { type: 'string', minLength: 1, description: 'What the path must look like.' },
    path: {
      type: 'string',
      minLength: 1,
      description: 'The folder to search. Without it, the whole workspace is searched.',
    },
  },
  required: ['pattern'],
  additionalProperties: false,
};

export const GlobTool = defineTool<GlobParams, GlobConfig>({
  name: ToolNames.GLOB,
  description: DESCRIPTION,
  kind: Kind.Search,
  schema: SCHEMA,
  isOutputMarkdown: false,
  validate({ path }, config) {
    return findPathProblem(config, path);
  },
  invoke: (params, config) => new GlobToolInvocation(config, params),
});

export class GlobToolInvocation extends BaseToolInvocation<GlobParams> {
  private readonly config: GlobConfig;
  private readonly fileService: FileDiscoveryService;
  /**
   * Undefined means that the pattern counts from each folder of the workspace.
   */
  private readonly folder: string | undefined;
  /** Found once: what is judged is what is searched, even if folders come and go in between. */
  private readonly globs: readonly AnchoredGlob[];

  constructor(config: GlobConfig, params: GlobParams) {
    super(params);
    this.config = config;
    this.fileService = config.getFileService();
    this.folder = params.path && resolvePath(config.getTargetDir(), params.path);
    const folders = this.folder ? [this.folder] : getWorkspaceFolders(config);
    const globs = folders.map(folder => anchorGlob(folder, params.pattern));
    // An absolute pattern leads to the same folder from everywhere.
    this.globs = globs.filter(
      ({ folder }, index) => globs.findIndex(other => other.folder === folder) === index,
    );
  }

  getDescription(): string {
    const { pattern, path: folder } = this.params;
    const place = folder ? ` in ${formatDisplayPath(folder, this.config.getTargetDir())}` : '';
    return `'${pattern}'${place}`;
  }

  override toolLocations(): ToolLocation[] {
    const workspace = getWorkspaceFolders(this.config);
    // Only a folder that is itself in the workspace list is dropped. One that lies deeper, such as
    // `src`, is still named.
    const folders = new Set(this.getFolders().filter(folder => !workspace.includes(folder)));
    return [...folders].map(path => ({ path }));
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    // One folder that is not plainly allowed is enough to ask for the whole call.
    const isOpen = this.getFolders().every(folder => judgeLook(this.config, folder) === 'allow');
    return isOpen ? 'allow' : 'ask';
  }

  private getFolders(): string[] {
    return [...(this.folder ? [this.folder] : []), ...this.globs.map(({ folder }) => folder)];
  }

  getFileFilteringOptions(): Required<FileFilteringOptions> {
    return completeFilteringOptions(this.config);
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    if (this.folder) await describePlace(this.config, this.folder);
    const found: string[][] = [];
    for (const glob of this.globs) found.push(await this.findMatches(glob, signal));
    // Sorting has to come before the cut to `MAX_PATHS`, which else would follow the order of the
    // search and could drop the newest files.
    const entries = sortFileEntries(await readTimes(found.flat(), signal), Date.now(), RECENT_MS);
    const paths = entries.map(({ fullPath }) => fullPath);
    const { readable, left } = await takeReadableFiles(this.config, paths, MAX_PATHS);
    if (readable.length === 0) return this.describeNothing(signal);
    const lines = readable.map(file => makeRelative(file, this.config.getTargetDir()));
    if (left > 0) lines.push(`[${left} more files were left out]`);
    // Counts what is shown and what was left out: 100 paths with 30 more give "Found 130 files."
    const count = readable.length + left;
    return {
      llmContent: lines.join('\n'),
      returnDisplay: `Found ${count} ${count === 1 ? 'file' : 'files'}.`,
    };
  }

  private async describeNothing(signal: AbortSignal): Promise<ToolResult> {
    const { pattern } = this.params;
    const nothing = `No files match "${pattern}" in ${this.folder ?? 'the workspace'}.`;
    const folders = this.folder ? [this.folder] : getWorkspaceFolders(this.config);
    // The ignored files are only looked for when the wider patterns gave an empty hint.
    const hint =
      (await this.hintAtDeeperFiles(signal)) || (await hintAtIgnored(this.config, folders));
    return { llmContent: nothing + hint, returnDisplay: 'No files found.' };
  }

  /** `*.ts` means one folder, and many mean the whole tree; or they know the name and not the folder. */
  private async hintAtDeeperFiles(signal: AbortSignal): Promise<string> {
    const folders = this.folder ? [this.folder] : getWorkspaceFolders(this.config);
    // The patterns come from the nearest to the widest, and the first one that matches a readable
    // file ends the loop.
    for (const pattern of listWiderPatterns(this.params.pattern)) {
      const wider = folders.map(folder => this.findMatches(anchorGlob(folder, pattern), signal));
      const found = (await Promise.all(wider)).flat();
      const { readable, left } = await takeReadableFiles(this.config, found, MAX_PATHS);
      const count = readable.length + left;
      if (count === 0) continue;
      const names = readable.map(file => makeRelative(file, this.config.getTargetDir()));
      // Up to ten files are named, more are only counted. `MAX_NAMES` is below `MAX_PATHS`, so a
      // list of names is never one that was cut.
      const matches = count > MAX_NAMES ? `${count} files` : names.join(', ');
      return ` Deeper in the tree "${pattern}" matches ${matches}.`;
    }
    return '';
  }

  private async findMatches(
    { folder, glob }: AnchoredGlob,
    signal: AbortSignal,
  ): Promise<string[]> {
    const status = await stat(folder).catch(() => undefined);
    // With a glob the place must be a folder, without one it must not be. So the pattern `src`
    // finds nothing when `src` is a folder, and a folder that is gone gives no matches instead of
    // an error.
    if (!status || status.isDirectory() === (glob === undefined)) return [];
    const place = await describePlace(this.config, folder);
    // The file service of the session is handed on only where its root is also the ignore root of
    // this place. Elsewhere the check is made from the place alone.
    const isSessionFolder = place.ignoreRoot === this.fileService.root;
    const isIgnored = createIgnoreCheck(place, isSessionFolder ? this.fileService : undefined);
    if (glob === undefined) return isIgnored(folder) ? [] : [folder];
    const matches = createGlobTest(glob);
    // The glob is matched against the path below the folder, so the separator has to go too: for
    // `/w/src` the cut is at 7, and `/w/src/a.ts` becomes `a.ts`. A root such as `/` ends with its
    // separator already.
    const start = folder.endsWith(path.sep) ? folder.length : folder.length + 1;
    const isWanted = (file: string) => matches(file.slice(start));
    return await findFiles(folder, { isIgnored, isWanted, withLinks: true, signal });
  }
}

/** Recent files come first, the newest at the top. The others follow by path. */
export function sortFileEntries(
  entries: readonly GlobEntry[],
  now: number,
  recencyThresholdMs: number,
): GlobEntry[] {
  // A file of exactly the threshold's age is old, and one with a time in the future counts as
  // recent. The unknown time 0 puts a file among the older ones.
  const isRecent = ({ mtimeMs }: GlobEntry) => now - mtimeMs < recencyThresholdMs;
  // `filter` makes a new array, so sorting it leaves the entries of the caller in their order.
  const recent = entries.filter(isRecent).sort((one, other) => other.mtimeMs - one.mtimeMs);
  const older = entries.filter(entry => !isRecent(entry));
  return [...recent, ...older.sort((one, other) => compare(one.fullPath, other.fullPath))];
}

function listWiderPatterns(pattern: string): string[] {
  const parts = splitPattern(pattern);
  // What was judged is the place that such a pattern names, and not what lies around it.
  if (path.isAbsolute(pattern) || pattern.startsWith('~') || parts.includes('..')) return [];
  const name = parts.pop() ?? '';
  const deeper = parts.at(-1) === '**' ? [] : [[...parts, '**', name].join('/')];
  return picomatch.scan(name).isGlob ? deeper : [...new Set([...deeper, `**/${name}`])];
}

async function readTimes(files: readonly string[], signal: AbortSignal): Promise<GlobEntry[]> {
  const entries: GlobEntry[] = [];
  const breathe = createPauses();
  for (const fullPath of files) {
    // Without a status the file is kept with the time 0: it was found, and only its age is
    // unknown.
    const status = readStatus(fullPath);
    // A link may lead to a folder.
    if (!status?.isDirectory()) entries.push({ fullPath, mtimeMs: status?.mtimeMs ?? 0 });
    // Reading the status blocks the thread, so the wait stands before the check of the signal: an
    // abort can arrive in between.
    await breathe();
    signal.throwIfAborted();
  }
  return entries;
}

/**
 * A missing file gives undefined through the option; other failures, such as a folder without
 * access, are thrown and end in the `catch`.
 */
function readStatus(file: string): Stats | undefined {
  try {
    return statSync(file, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

/**
 * Much faster than `localeCompare`, which looks the language up for every pair. Its tables take some
 * milliseconds to load, so the first search does it.
 */
function compare(one: string, other: string): number {
  collator ??= new Intl.Collator();
  return collator.compare(one, other);
}

let collator: Intl.Collator | undefined;
const MAX_NAMES = 10;
const RECENT_MS = 24 * 60 * 60 * 1000;
