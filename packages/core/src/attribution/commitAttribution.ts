/** Remembers how much of each file the agent has written, until it is committed. */
import { relative, sep } from 'node:path';
import { isRecord } from '../utils/json/isRecord.ts';
import { realpathNearestExisting } from '../utils/paths/symlinks.ts';
import { countEqualEnd, countEqualStart } from '../utils/text/largeText.ts';

export interface FileAttribution {
  charactersAdded: number;
  charactersRemoved: number;
  /** The file did not exist before. */
  createdByAgent: boolean;
}

export interface AttributionSnapshot {
  type: 'attribution-snapshot';
  version: typeof SNAPSHOT_VERSION;
  surface: string;
  /** By the real path of each file. */
  fileStates: Record<string, FileAttribution>;
  promptCount: number;
  promptCountAtLastCommit: number;
}

const SNAPSHOT_VERSION = 1;

/** One for the whole process, which may serve several sessions: files have one author each. */
export class CommitAttributionService {
  private static instance: CommitAttributionService | undefined;

  private readonly files = new Map<string, FileAttribution>();
  private surface = 'cli';
  private promptCount = 0;
  private promptCountAtLastCommit = 0;
  /** What the last saved snapshot does not have. */
  private readonly unsavedFiles = new Set<string>();
  private hasUnsavedCommit = false;

  static getInstance(): CommitAttributionService {
    CommitAttributionService.instance ??= new CommitAttributionService();
    return CommitAttributionService.instance;
  }

  /** The text before is null for a new file. */
  recordEdit(path: string, before: string | null, after: string): void {
    const file = realpathNearestExisting(path);
    const known = this.files.get(file);
    const { added, removed } = countChangedCharacters(before ?? '', after);
    this.files.set(file, {
      charactersAdded: (known?.charactersAdded ?? 0) + added,
      charactersRemoved: (known?.charactersRemoved ?? 0) + removed,
      createdByAgent: known?.createdByAgent ?? before === null,
    });
    this.unsavedFiles.add(file);
  }

  getFile(path: string): FileAttribution | undefined {
    return this.files.get(path);
  }

  /**
   * Which of the known files a commit has changed. Goes by the known ones, so that those are found
   * that the commit has deleted.
   */
  matchCommittedFiles(relativeFiles: Iterable<string>, canonicalRepoRoot: string): string[] {
    const committed = new Set(relativeFiles);
    return [...this.files.keys()].filter(file =>
      committed.has(relative(canonicalRepoRoot, file).split(sep).join('/')),
    );
  }

  /** What is committed counts for no later commit. */
  forgetCommitted(files: readonly string[]): void {
    for (const file of files) this.files.delete(file);
    this.promptCountAtLastCommit = this.promptCount;
    this.hasUnsavedCommit = true;
  }

  /**
   * Gives what is to be saved when a prompt has ended. Each snapshot holds all files, so a few new ones
   * wait for more, or for the end of the session: its transcript would grow with their square.
   */
  endPrompt(): AttributionSnapshot | undefined {
    this.promptCount++;
    const isSmall = this.files.size < 4;
    const isNew = this.unsavedFiles.size * 4 >= this.files.size * 3;
    return this.hasUnsavedCommit || isSmall || isNew ? this.takeUnsaved() : undefined;
  }

  /** Nothing when the last snapshot still holds. */
  takeUnsaved(): AttributionSnapshot | undefined {
    if (!this.hasUnsavedCommit && this.unsavedFiles.size === 0) return undefined;
    this.hasUnsavedCommit = false;
    this.unsavedFiles.clear();
    return this.toSnapshot();
  }

  toSnapshot(): AttributionSnapshot {
    const states = [...this.files].map(([file, state]) => [file, { ...state }]);
    return {
      type: 'attribution-snapshot',
      version: SNAPSHOT_VERSION,
      surface: this.surface,
      fileStates: Object.fromEntries(states),
      promptCount: this.promptCount,
      promptCountAtLastCommit: this.promptCountAtLastCommit,
    };
  }

  /** For files in an earlier state again: only what was saved up to then still counts. */
  takeBack(files: readonly string[], snapshot: unknown): void {
    const saved = isRecord(snapshot) ? snapshot['fileStates'] : undefined;
    for (const file of files.map(realpathNearestExisting)) {
      const state = isRecord(saved) ? saved[file] : undefined;
      if (isFileAttribution(state)) this.files.set(file, { ...state });
      else this.files.delete(file);
      this.unsavedFiles.add(file);
    }
  }

  /** Adds to what is known: another session of this process may be at work on other files. */
  restoreFromSnapshot(snapshot: object): void {
    const { type, version, surface, fileStates, promptCount, promptCountAtLastCommit } =
      snapshot as Record<string, unknown>;
    if (type !== 'attribution-snapshot' || version !== SNAPSHOT_VERSION || !isRecord(fileStates)) {
      throw new Error('The attribution snapshot has an unknown form.');
    }
    for (const [file, state] of Object.entries(fileStates)) {
      if (isFileAttribution(state) && !this.files.has(file)) this.files.set(file, { ...state });
    }
    if (typeof surface === 'string') this.surface = surface;
    this.promptCount = Math.max(this.promptCount, Number(promptCount) || 0);
    this.promptCountAtLastCommit = Math.max(
      this.promptCountAtLastCommit,
      Number(promptCountAtLastCommit) || 0,
    );
  }
}

/** Nothing when the note would be too large. */
export function buildGitNotesCommand(
  note: object,
  targetCommit: string,
): { program: 'git'; arguments: string[] } | null {
  const text = JSON.stringify(note);
  if (Buffer.byteLength(text) > MAX_NOTE_BYTES) return null;
  return {
    program: 'git',
    arguments: ['notes', `--ref=${ATTRIBUTION_NOTES_REF}`, 'add', '-f', '-m', text, targetCommit],
  };
}

export const ATTRIBUTION_NOTES_REF = 'refs/notes/tarn-attribution';
const MAX_NOTE_BYTES = 30 * 1_024;

/** Most edits change one place, so equal text at both ends does not count. */
function countChangedCharacters(before: string, after: string): { added: number; removed: number } {
  const start = countEqualStart(before, after);
  const end = countEqualEnd(before, after, Math.min(before.length, after.length) - start);
  return { added: after.length - start - end, removed: before.length - start - end };
}

function isFileAttribution(value: unknown): value is FileAttribution {
  return (
    isRecord(value) &&
    Number.isFinite(value['charactersAdded']) &&
    Number.isFinite(value['charactersRemoved']) &&
    typeof value['createdByAgent'] === 'boolean'
  );
}
