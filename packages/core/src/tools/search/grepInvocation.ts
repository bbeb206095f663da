/** What both ways to search for text have in common: everything but the search itself. */
import type { FileFilteringOptions } from '../../files/fileDiscoveryService.ts';
import { noteGlimpsedFiles } from '../../files/glimpsedFiles.ts';
import { holdsHomeFolder } from '../../files/hiddenHomeFiles.ts';
import type { SearchedPlace } from '../../files/search/searchedFiles.ts';
import { createFoundFileTest } from '../../permissions/deniedReads.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { formatDisplayPath, makeRelative, resolvePath } from '../../utils/paths/paths.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import {
  Kind,
  type PermissionDecision,
  ToolErrorType,
  type ToolLocation,
  type ToolResult,
} from '../base/toolTypes.ts';
import { type FoundLine, groupByFile } from './foundLines.ts';
import { escapePattern } from './searchPattern.ts';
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

export interface GrepParams {
  pattern: string;
  path?: string;
  glob?: string;
  limit?: number;
}

/**
 * Lines and an error can come together: what was found before the search broke off is still shown,
 * with a remark.
 */
export interface SearchOutcome {
  lines: FoundLine[];
  /** Why the search ended before it had seen everything. */
  error?: Error;
  /** Files and folders that could not be looked into. */
  unreadable?: readonly string[];
}

/**
 * A larger `limit` is cut to this, and it holds as well when none is given.
 */
const MAX_MATCHES = 250;

const GREP_DESCRIPTION = `Searches the text of files for a regular expression. Gives the matching lines with their numbers, grouped by file.

- The pattern is case-sensitive, unless it begins with (?i), and matches within single lines. Put a backslash before characters with a special meaning, such as ( [ { . ? *: "main\\(".
- Binary and ignored files are not searched, unless \`path\` names them or the ignored folder they lie in.`;

const GREP_SCHEMA = {
  type: 'object',
  properties: {
    pattern: { type: 'string', minLength: 1, description: 'The regular expression.' },
    path: {
      type: 'string',
      minLength: 1,
      description: 'The folder or file to search. Without it, the whole workspace is searched.',
    },
    glob: {
      type: 'string',
      minLength: 1,
      description: 'Only files of such names: "*.{js,jsx}", "src/**/*.css", "!*.test.ts".',
    },
    limit: {
      type: 'integer',
      minimum: 1,
      description: `How many matching lines you get at most, up to ${MAX_MATCHES}.`,
    },
  },
  required: ['pattern'],
  additionalProperties: false,
};

/** Its declaration is the same whatever searches. */
export abstract class GrepTool<
  SessionConfig extends SearchConfig,
> extends BaseDeclarativeTool<GrepParams> {
  protected readonly config: SessionConfig;

  constructor(config: SessionConfig) {
    super({
      name: ToolNames.GREP_SEARCH,
      description: GREP_DESCRIPTION,
      kind: Kind.Search,
      schema: GREP_SCHEMA,
      isOutputMarkdown: false,
    });
    this.config = config;
  }

  protected override validateToolParamValues({ path }: GrepParams): string | null {
    return findPathProblem(this.config, path);
  }
}

/**
 * A subclass brings only `search`. `execute` calls it for each place, drops the files that must
 * not be shown, and words the rest within the room there is. It also repeats a search with a
 * faulty pattern as one for plain text.
 */
export abstract class GrepInvocation extends BaseToolInvocation<GrepParams> {
  protected readonly config: SearchConfig;
  private readonly target: string | undefined;
  /**
   * Without a call of `setTextRoom` only the threshold of the config bounds the text.
   */
  private textRoom = Number.POSITIVE_INFINITY;

  constructor(config: SearchConfig, params: GrepParams) {
    super(params);
    this.config = config;
    this.target = params.path && resolvePath(config.getTargetDir(), params.path);
  }

  /**
   * Searches one place and is called again for the next, and perhaps once more with an escaped
   * pattern. What stops it halfway belongs in `error`: a throw would end `execute` and lose the
   * lines found so far.
   */
  protected abstract search(
    place: SearchedPlace,
    pattern: string,
    signal: AbortSignal,
  ): Promise<SearchOutcome>;

  getDescription(): string {
    const { pattern, path, glob } = this.params;
    const place = path ? ` in ${formatDisplayPath(path, this.config.getTargetDir())}` : '';
    return `'${pattern}'${place}${glob ? ` (filter: '${glob}')` : ''}`;
  }

  override toolLocations(): ToolLocation[] {
    return this.target ? [{ path: this.target }] : [];
  }

  /**
   * Without a path the workspace is allowed, unless one of its folders holds the home folder. A
   * given path is judged by itself after the same test.
   */
  override async getDefaultPermission(): Promise<PermissionDecision> {
    const folders = this.target ? [this.target] : getWorkspaceFolders(this.config);
    // It would show lines of what is hidden there, too.
    if (folders.some(holdsHomeFolder)) return 'ask';
    return this.target ? judgeLook(this.config, this.target) : 'allow';
  }

  /**
   * Counts only when it is called before `execute` words the matches.
   */
  setTextRoom(chars: number): void {
    this.textRoom = chars;
  }

  getFileFilteringOptions(): Required<FileFilteringOptions> {
    return completeFilteringOptions(this.config);
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    const targets = this.target ? [this.target] : getWorkspaceFolders(this.config);
    const places = await Promise.all(targets.map(target => describePlace(this.config, target)));
    const { pattern } = this.params;
    let found = await this.searchPlaces(places, pattern, signal);
    // The decisions below go by the lines that may be shown. Matches that lie only in withheld
    // files lead to the same answer as no matches.
    let shown = await this.takeShownFiles(found.lines);
    const notes: string[] = [];
    // A second search needs both: a fault of the pattern and nothing to show. A timeout, for
    // example, would not get better by escaping the pattern.
    if (found.error && shown.length === 0 && isPatternFault(found.error)) {
      const text = escapePattern(pattern);
      const asText = await this.searchPlaces(places, text, signal);
      shown = await this.takeShownFiles(asText.lines);
      // Without a match the words may have been meant as a pattern, and the fault is what counts.
      if (shown.length > 0) {
        // From here on the error and the unreadable files of the second search count, so the fault
        // of the pattern is no longer reported as a failure, only in the note.
        found = asText;
        notes.push(
          `The pattern is no valid regular expression, so it was searched for as "${text}".`,
        );
      }
    }
    const { error, unreadable } = found;
    const result =
      shown.length > 0
        ? await this.describeMatches(shown, error)
        : this.describeNothing(error, error ? '' : await hintAtIgnored(this.config, targets));
    if (unreadable.length > 0) {
      // With five unreadable paths, three are named and "and 2 more" follows.
      const named = unreadable.slice(0, MAX_UNREADABLE).join(', ');
      const left = unreadable.length - MAX_UNREADABLE;
      notes.push(`Could not be read: ${named}${left > 0 ? ` and ${left} more` : ''}`);
    }
    const text = [result.llmContent, ...notes.map(note => `[${note}]`)].join('\n\n');
    // The spread keeps the display text and, after a failed search, the `error` of the result.
    return { ...result, llmContent: text };
  }

  /**
   * Goes through the places one after another and joins their outcomes. An error in one place
   * doesn't keep the next from being searched.
   */
  private async searchPlaces(
    places: readonly SearchedPlace[],
    pattern: string,
    signal: AbortSignal,
  ): Promise<Required<Omit<SearchOutcome, 'error'>> & Pick<SearchOutcome, 'error'>> {
    const lines: FoundLine[] = [];
    const unreadable: string[] = [];
    let error: Error | undefined;
    for (const place of places) {
      const outcome = await this.search(place, pattern, signal);
      // A search that was aborted may return its lines without an error, as the one on the thread
      // does. Without this check they would pass for a complete answer.
      signal.throwIfAborted();
      // One by one, since spreading a very long array into a single `push` can exceed the number
      // of arguments the engine takes.
      for (const line of outcome.lines) lines.push(line);
      // Only the first error is kept and reported.
      error ??= outcome.error;
      for (const file of outcome.unreadable ?? []) unreadable.push(file);
    }
    return { lines, unreadable, error };
  }

  /** The matches by file, without files that must not be shown. */
  private async takeShownFiles(lines: readonly FoundLine[]): Promise<FoundLine[][]> {
    const groups = groupByFile(lines);
    const { readable } = await takeReadableFiles(this.config, [...groups.keys()]);
    // A second test beside the readable one: it gets the name of the tool and a copy of the
    // parameters, and a file has to pass both.
    const mayShow = createFoundFileTest(this.config, ToolNames.GREP_SEARCH, { ...this.params });
    return readable.filter(mayShow).map(file => groups.get(file) ?? []);
  }

  buildIncompleteSearchMessage(location: string, filter: string, error?: unknown): string {
    const reason = error === undefined ? '' : ` Error: ${getErrorMessage(error)}`;
    return `Search did not complete for pattern "${this.params.pattern}" ${location}${filter}. No valid matches were returned; do not treat this as no matches.${reason}`;
  }

  private async describeMatches(
    files: readonly FoundLine[][],
    error: Error | undefined,
  ): Promise<ToolResult> {
    // Counted before the cut, so that the answer can tell how much is missing: of 300 matches
    // without a limit at most 250 are shown, and at least 50 are noted as left out.
    const count = files.reduce((sum, lines) => sum + lines.length, 0);
    const shown = this.takeShownLines(files);
    // Grouped again after the cut, which may have removed whole files. Only files with a line in
    // the answer are noted as glimpsed.
    const groups = groupByFile(shown);
    await noteGlimpsedFiles(this.config, [...groups.keys()]);
    const blocks = [...groups].map(([file, lines]) =>
      [
        makeRelative(file, this.config.getTargetDir()),
        ...lines.map(({ line, text }) => `${line}: ${text}`),
      ].join('\n'),
    );
    const left = count - shown.length;
    if (left > 0) blocks.push(`[${left} more matches were left out]`);
    if (error) {
      const reason = cutText(getErrorMessage(error), MAX_REASON_CHARS);
      blocks.push(`[The search did not complete, so there may be more matches. ${reason}]`);
    }
    const matches = `${count} ${count === 1 ? 'match' : 'matches'}`;
    // Names all matches and files that may be shown, also those for which the answer had no room.
    const display = `Found ${matches} in ${files.length} ${files.length === 1 ? 'file' : 'files'}`;
    return {
      llmContent: blocks.join('\n\n'),
      returnDisplay: error ? `${display}; the search did not complete.` : `${display}.`,
    };
  }

  /** Of a longer answer the model would only see the beginning. */
  private takeShownLines(files: readonly FoundLine[][]): FoundLine[] {
    const threshold = this.config.getTruncateToolOutputThreshold();
    // The smaller of both bounds counts. A threshold of 0 or less sets none.
    let room = Math.min(this.textRoom, threshold > 0 ? threshold : Number.POSITIVE_INFINITY);
    const lines = files.flat().slice(0, Math.min(this.params.limit ?? MAX_MATCHES, MAX_MATCHES));
    const end = lines.findIndex(({ text, filePath }, index) => {
      const isNewFile = lines[index - 1]?.filePath !== filePath;
      // Each line costs its text and a fixed overhead, and the first line of a file also the path
      // above it. With a room of 130, a path of 20 characters and texts of 50, the first line
      // takes 80 and leaves 50; the second needs 60, so the cut falls before it.
      room -= text.length + LINE_OVERHEAD + (isNewFile ? filePath.length : 0);
      return room < 0;
    });
    // The first line stays even when it alone is too long, as the answer would else hold no match
    // at all. An `end` of -1 means that everything fits.
    return end < 0 ? lines : lines.slice(0, Math.max(1, end));
  }

  private describeNothing(error: Error | undefined, hint: string): ToolResult {
    const { pattern, glob } = this.params;
    const location = `in ${this.target ?? 'the workspace'}`;
    const filter = glob ? ` (filter: "${glob}")` : '';
    if (!error) {
      // Else the model takes it that the text is not there.
      const advice = /\n|\\n/.test(pattern)
        ? ' A pattern can only match within a single line.'
        : '';
      const llmContent = `No matches for pattern "${pattern}" ${location}${filter}.${advice}${hint}`;
      return { llmContent, returnDisplay: 'No matches found.' };
    }
    // Reached with a faulty pattern when the search for the plain text found nothing to show
    // either. The model then gets the escaped form instead of the message of the engine, which
    // goes to the display.
    const reason = isPatternFault(error)
      ? `The pattern is no valid regular expression. To search for this text as it stands, write "${escapePattern(pattern)}".`
      : error;
    const message = this.buildIncompleteSearchMessage(location, filter, reason);
    return {
      llmContent: message,
      returnDisplay: `Error: ${getErrorMessage(error)}`,
      error: { message, type: ToolErrorType.EXECUTION_FAILED },
    };
  }
}

/**
 * Goes by the message, since the error of a search may have lost its original class on the way, as
 * in the search without ripgrep.
 */
function isPatternFault(error: Error): boolean {
  return PATTERN_FAULT.test(getErrorMessage(error));
}

/** For its number. */
const LINE_OVERHEAD = 10;
/**
 * The message of an error can be long, and here it stands below matches that matter more.
 */
const MAX_REASON_CHARS = 500;
const MAX_UNREADABLE = 3;
/**
 * The first two wordings are those of ripgrep, the last is that of the JavaScript engine. A
 * wording that is not listed here gets no second search as plain text.
 */
const PATTERN_FAULT = /regex (?:parse error|could not be compiled)|Invalid regular expression/;
