// What a session is called, who made it and which model it uses are records like any other. The list
// of sessions looks for title and source in the last bytes of a transcript, so they are repeated.
import { createDebugLogger } from '../../log/debugLogger.ts';
import { readText } from '../../utils/json/members.ts';
import type { ChatRecord } from '../records/chatRecord.ts';
import type {
  CustomTitlePayload,
  RecordPayloads,
  RecordSubtype,
  SessionModelPayload,
  SessionSourcePayload,
  TitleSource,
} from '../records/recordKinds.ts';
import type { SessionTitleInfo } from '../store/titleTail.ts';
import type { AppendOptions } from './recordWriters.ts';
import { isSameSessionModel, normalizeSessionModelPayload } from './sessionTitle.ts';

/**
 * How many bytes may follow a title or source record before it is repeated: 32,768, and a counter
 * that reaches exactly this number already counts as far.
 */
export const METADATA_REANCHOR_BYTES = 32 * 1024;

/** What is known of a session that is opened again. */
export interface SessionMetadataState {
  customTitle?: string;
  titleSource?: TitleSource;
  parentSessionId?: string;
  sourceType?: string;
  sourceId?: string;
  sessionModel?: SessionModelPayload;
}

export interface MetadataHost {
  /**
   * Used for repeats and for the final title, where nothing waits for the write.
   */
  append(record: ChatRecord, options?: AppendOptions): void;
  /**
   * Awaited by save, which turns a rejection into false.
   */
  appendStrict(record: ChatRecord): Promise<void>;
  create<Subtype extends RecordSubtype>(
    subtype: Subtype,
    payload: RecordPayloads[Subtype],
  ): ChatRecord;
  /** Whether everybody knows of the failure already. */
  hasFailedWith(error: unknown): boolean;
  getSessionId(): string;
}

export type TitleRecordedCallback = (
  title: string,
  source: TitleSource | undefined,
  sessionId: string,
) => void;

/**
 * Holds the metadata of one session and decides when to write it again. Title, source and parent
 * change only once their record is saved, so that a repeat does not carry a value whose write
 * failed; the model is set early and put back on failure. The byte counters are right only if
 * noteAppended hears of the records written from here too.
 */
export class SessionMetadata {
  titleRecordedCallback: TitleRecordedCallback | undefined;
  private readonly host: MetadataHost;
  private title: CustomTitlePayload | undefined;
  private source: SessionSourcePayload | undefined;
  private parentSessionId: string | undefined;
  private model: SessionModelPayload | undefined;

  private bytesSinceTitle = 0;
  private bytesSinceSource = 0;
  /**
   * False until something is appended, and false again right after a title record, because the
   * title is then the last thing in the file.
   */
  private hasNewContent = false;
  /**
   * Counted and not just flagged, because two saves can overlap. Above zero, the title is not
   * repeated: the old one could land behind the one being saved.
   */
  private pendingTitleWrites = 0;
  private pendingSourceWrites = 0;

  constructor(host: MetadataHost) {
    this.host = host;
  }

  /**
   * Replaces everything known so far. A restored title or source starts with its counter at the
   * threshold, so the first record appended afterwards has it written again. An empty title or
   * source type counts as none.
   */
  restore(state: SessionMetadataState): void {
    const { customTitle, titleSource, sourceType, sourceId, sessionModel } = state;
    this.title = customTitle ? { customTitle, ...(titleSource && { titleSource }) } : undefined;
    this.source = sourceType ? { sourceType, ...(sourceId && { sourceId }) } : undefined;
    this.parentSessionId = state.parentSessionId;
    // Brought into the stored form, because recordSessionModel compares member by member with a
    // normalized payload.
    this.model = sessionModel && normalizeSessionModelPayload(sessionModel);
    // They may be any distance back.
    this.bytesSinceTitle = this.title ? METADATA_REANCHOR_BYTES : 0;
    this.bytesSinceSource = this.source ? METADATA_REANCHOR_BYTES : 0;
  }

  getTitle(): Readonly<CustomTitlePayload> | undefined {
    return this.title;
  }

  getSessionModel(): Readonly<SessionModelPayload> | undefined {
    return this.model;
  }

  /** Told of every record on its way to the file. */
  noteAppended({ subtype }: ChatRecord, bytes: number): void {
    // A record resets the counter of its own kind and adds to the other: a title record of 200
    // bytes sets bytesSinceTitle to 0 and raises bytesSinceSource by 200.
    if (subtype === 'custom_title') this.bytesSinceTitle = 0;
    else this.bytesSinceTitle += bytes;
    if (subtype === 'session_source') this.bytesSinceSource = 0;
    else this.bytesSinceSource += bytes;
    this.hasNewContent = subtype !== 'custom_title';
    this.reanchor();
  }

  async persistCustomTitle(title: string, source?: TitleSource): Promise<boolean> {
    const payload = { customTitle: title, ...(source && { titleSource: source }) };
    this.pendingTitleWrites++;
    const isSaved = await this.save('custom_title', payload, 'Error saving custom title record:');
    // Also reached after a failed write, since save answers false instead of passing the error on.
    this.pendingTitleWrites--;
    if (isSaved) {
      this.title = payload;
      // The title is saved by now, so a callback that throws must not make the call look failed.
      try {
        this.titleRecordedCallback?.(title, source, this.host.getSessionId());
      } catch (error) {
        logger.debug('A listener for titles threw:', error);
      }
    }
    // Repeats were held back while the save was pending, so the distance is checked again, after
    // the count has dropped and the new title is in place.
    this.reanchor();
    return isSaved;
  }

  async recordParentSession(parentSessionId: string): Promise<boolean> {
    // Nothing is written for the parent already known. A different one replaces it, unlike a
    // source.
    if (parentSessionId === this.parentSessionId) return true;
    const errorText = 'Error saving parent session record:';
    const isSaved = await this.save('parent_session', { parentSessionId }, errorText);
    if (isSaved) this.parentSessionId = parentSessionId;
    return isSaved;
  }

  /** The first source stays. */
  async recordSessionSource(sourceType: string, sourceId?: string): Promise<boolean> {
    if (this.source) {
      // Writes nothing and only tells whether the request agrees with what is kept. With type 'a'
      // and id '1' kept, the same pair gives true, and 'a' without an id gives false.
      return this.source.sourceType === sourceType && this.source.sourceId === sourceId;
    }
    const payload = { sourceType, ...(sourceId !== undefined && { sourceId }) };
    this.pendingSourceWrites++;
    const isSaved = await this.save('session_source', payload, 'Error saving session source:');
    this.pendingSourceWrites--;
    if (isSaved) this.source = payload;
    this.reanchor();
    return isSaved;
  }

  async recordSessionModel(payload: SessionModelPayload): Promise<boolean> {
    const model = normalizeSessionModelPayload(payload);
    // A payload without a model id or auth type is refused before the kept model is touched.
    if (!model) return false;
    const previous = this.model;
    if (isSameSessionModel(previous, model)) return true;
    // Kept at once, so that a second call for the same model does not write it again.
    this.model = model;
    const isSaved = await this.save('session_model', model, 'Error saving session model record:');
    // Otherwise a retry would match the model that was not saved and report success without
    // writing.
    if (!isSaved) this.model = previous;
    return isSaved;
  }

  /** Leaves the title at the end of a session that has grown. One that was only read stays as it is. */
  finalize(): void {
    // While a title is being saved, this.title is still the former one, and writing it now could
    // put it behind its successor.
    if (this.pendingTitleWrites > 0 || !this.title || !this.hasNewContent) return;
    try {
      this.host.append(this.host.create('custom_title', this.title));
    } catch (error) {
      logger.error('Error finalizing session metadata:', error);
    }
  }

  /** The title comes last, so that a session which ends here needs no further one. */
  private reanchor(): void {
    const isSourceFar = this.bytesSinceSource >= METADATA_REANCHOR_BYTES;
    if (this.source && !this.pendingSourceWrites && isSourceFar) {
      // Reset before the append: if that reports back through noteAppended while it runs, the same
      // repeat does not start over. After a failed append the next attempt waits for another 32
      // KiB.
      this.bytesSinceSource = 0;
      this.repeat('session_source', this.source, 'Error re-anchoring session source:');
    }
    const isTitleFar = this.bytesSinceTitle >= METADATA_REANCHOR_BYTES;
    if (this.title && !this.pendingTitleWrites && isTitleFar) {
      this.bytesSinceTitle = 0;
      this.repeat('custom_title', this.title, 'Error re-anchoring custom title:');
    }
  }

  private repeat<Subtype extends RecordSubtype>(
    subtype: Subtype,
    payload: RecordPayloads[Subtype],
    errorText: string,
  ): void {
    try {
      this.host.append(this.host.create(subtype, payload), { updateActiveTail: false });
    } catch (error) {
      logger.error(errorText, error);
    }
  }

  private async save<Subtype extends RecordSubtype>(
    subtype: Subtype,
    payload: RecordPayloads[Subtype],
    errorText: string,
  ): Promise<boolean> {
    try {
      await this.host.appendStrict(this.host.create(subtype, payload));
      return true;
    } catch (error) {
      // A failure the host knows already is not logged again, but the caller gets false either
      // way.
      if (!this.host.hasFailedWith(error)) logger.error(errorText, error);
      return false;
    }
  }
}

/** The same from the records of a conversation. */
export function readSessionMetadata(
  records: readonly ChatRecord[],
  { title, source }: SessionTitleInfo = {},
): SessionMetadataState {
  const find = (subtype: RecordSubtype) => (record: ChatRecord) => record.subtype === subtype;
  const titleRecord = records.findLast(find('custom_title'))?.systemPayload;
  // The first source record counts, in line with recordSessionSource, which keeps the first. For
  // title, model and parent the last one wins.
  const sourceRecord = records.find(find('session_source'))?.systemPayload;
  const model = records.findLast(find('session_model'))?.systemPayload;
  // A title handed in brings its own source, even an undefined one, so that the source of some
  // recorded title is not attached to it.
  return {
    customTitle: title ?? readText(titleRecord, 'customTitle'),
    titleSource: title ? source : readTitleSource(titleRecord),
    sourceType: readText(sourceRecord, 'sourceType'),
    sourceId: readText(sourceRecord, 'sourceId'),
    parentSessionId: readText(
      records.findLast(find('parent_session'))?.systemPayload,
      'parentSessionId',
    ),
    sessionModel: isSessionModel(model) ? model : undefined,
  };
}

function readTitleSource(payload: unknown): TitleSource | undefined {
  const source = readText(payload, 'titleSource');
  // Any other text is dropped and treated as an unknown source.
  return source === 'auto' || source === 'manual' ? source : undefined;
}

function isSessionModel(payload: unknown): payload is SessionModelPayload {
  return readText(payload, 'modelId') !== undefined && readText(payload, 'authType') !== undefined;
}

const logger = createDebugLogger('CHAT_RECORDING');
