/*
 * Builds the next transcript state from the previous one and leaves that one as it was. The
 * constructor copies only the top level; `map` and `list` copy a map or the block list at its
 * first write and note it in `owned`, so later writes of the same draft go straight into the copy.
 * A block that is already in the list is replaced by a changed copy. Adding, updating and
 * lengthening blocks keeps `retainedBytes` up to date, while `replaceBlocks` leaves that to its
 * caller. The result is read from `state`.
 */
import type { UiEventBase } from '../events/baseFields.ts';
import { estimateDaemonTranscriptBlockBytes, MAX_TEXT_BLOCK_LENGTH } from './sizeBudget.ts';
import {
  type BlockBase,
  type DaemonTranscriptBlock,
  type DaemonTranscriptState,
  type TranscriptTruncationNotice,
  truncationListeners,
} from './transcriptState.ts';

/**
 * Only the fields of the top level become writable. The lists and maps in them keep their
 * read-only types, which is why `map` and `list` need a cast.
 */
type Writable<Given> = { -readonly [Name in keyof Given]: Given[Name] };

/**
 * The names of those fields that are maps with string keys. Any other field turns into `never`,
 * which vanishes from the union.
 */
type MapName = {
  [Name in keyof DaemonTranscriptState]-?: DaemonTranscriptState[Name] extends ReadonlyMap<
    string,
    unknown
  >
    ? Name
    : never;
}[keyof DaemonTranscriptState];
type ValueOf<Given> = Given extends ReadonlyMap<string, infer Value> ? Value : never;

type BlockKind = DaemonTranscriptBlock['kind'];
export type BlockOf<Kind extends BlockKind> = Extract<DaemonTranscriptBlock, { kind: Kind }>;
/** What a block has beside that which is the same for all. */
type OwnFields<Kind extends BlockKind> = Omit<BlockOf<Kind>, keyof BlockBase | 'kind'>;

/**
 * The next state while it is made. Lists and maps stay shared with the state before until something is written
 * into them, so a word costs the same in a long session as in a short one.
 */
export class TranscriptDraft {
  readonly state: Writable<DaemonTranscriptState>;
  /**
   * The fields this draft has already copied. A name that got in here without a fresh copy would
   * let the next write reach the previous state.
   */
  private readonly owned = new Set<keyof DaemonTranscriptState>();
  private readonly onTruncation: ((notice: TranscriptTruncationNotice) => void) | undefined;

  constructor(previous: DaemonTranscriptState, { now = Date.now() }: { now?: number } = {}) {
    this.state = { ...previous, now };
    this.onTruncation = truncationListeners.get(previous);
    // The listener is found by the state object itself, so it has to be handed on to the new one,
    // or the next draft would find none.
    if (this.onTruncation) truncationListeners.set(this.state, this.onTruncation);
  }

  get blocks(): readonly DaemonTranscriptBlock[] {
    return this.state.blocks;
  }

  map<Name extends MapName>(name: Name): Map<string, ValueOf<DaemonTranscriptState[Name]>> {
    if (!this.owned.has(name)) {
      this.owned.add(name);
      // From here on the state holds the copy. A reference to the map that was taken earlier still
      // shows the old entries.
      Object.assign(this.state, { [name]: new Map<string, unknown>(this.state[name]) });
    }
    // It was made right above, or the last time.
    return this.state[name] as Map<string, ValueOf<DaemonTranscriptState[Name]>>;
  }

  findBlock(id: string | undefined): DaemonTranscriptBlock | undefined {
    const position = id === undefined ? undefined : this.state.blockIndexById.get(id);
    const block = position === undefined ? undefined : this.state.blocks[position];
    // The id is compared again, so a position that has gone stale gives nothing instead of a wrong
    // block.
    return block?.id === id ? block : undefined;
  }

  /** Adds a block at the end. */
  append<Kind extends BlockKind>(
    kind: Kind,
    event: UiEventBase & { meta?: BlockBase['meta']; parentToolCallId?: string },
    fields: OwnFields<Kind>,
  ): BlockOf<Kind> {
    const { state } = this;
    const { eventId, serverTimestamp, segmentId, sourceRecordIds, promptId } = event;
    const { meta, parentToolCallId } = event;
    // With `nextOrdinal` at 7 an assistant block becomes `assistant:7`, and the next block of any
    // kind ends in 8. An `eventId` or `serverTimestamp` of 0 is kept, while the other optional
    // fields are left out when they are empty.
    const whole = {
      id: `${kind}:${state.nextOrdinal++}`,
      kind,
      clientReceivedAt: state.now,
      createdAt: state.now,
      updatedAt: state.now,
      ...(eventId !== undefined && { eventId }),
      ...(serverTimestamp !== undefined && { serverTimestamp }),
      ...(segmentId && { segmentId }),
      ...(sourceRecordIds && { sourceRecordIds }),
      ...(promptId && { promptId }),
      ...(meta && { meta }),
      ...(parentToolCallId && { parentToolCallId }),
      ...fields,
    } as unknown as BlockOf<Kind>;
    // Shortened before it is measured, so that only the text that is kept counts.
    const block = this.capText(whole);
    // The length before the push is the position of the new block, so the index has to be written
    // first.
    this.map('blockIndexById').set(block.id, state.blocks.length);
    this.list().push(block);
    state.retainedBytes += estimateDaemonTranscriptBlockBytes(block);
    return block;
  }

  /** Puts a changed copy in the place of the block. */
  update<Block extends DaemonTranscriptBlock>(block: Block, changes: Partial<Block>): Block {
    const position = this.state.blockIndexById.get(block.id);
    const changed = { ...block, ...changes, updatedAt: this.state.now };
    // A block that is no longer in the index is not put back: the caller gets the changed copy,
    // but the state stays as it is.
    if (position === undefined) return changed;
    this.list()[position] = changed;
    this.addBytes(
      estimateDaemonTranscriptBlockBytes(changed) - estimateDaemonTranscriptBlockBytes(block),
    );
    return changed;
  }

  /** Only the new characters are counted: this is done for each word of an answer. */
  appendText<Block extends BlockOf<'user' | 'assistant' | 'thought' | 'shell'>>(
    block: Block,
    text: string,
    changes: Partial<Block> = {},
  ): void {
    const position = this.state.blockIndexById.get(block.id);
    if (position === undefined) return;
    // With room for 10 characters and 25 coming, 10 are added and the loss is reported. A full
    // block takes no more text, but still gets `changes` and the new time.
    const room = Math.max(0, MAX_TEXT_BLOCK_LENGTH - block.text.length);
    const added = text.slice(0, room);
    if (added.length < text.length) this.reportTextTruncation(block);
    const { now } = this.state;
    this.list()[position] = { ...block, ...changes, text: block.text + added, updatedAt: now };
    // Two bytes for each UTF-16 unit, without measuring the block again.
    this.addBytes(2 * added.length);
  }

  /** Replaces all blocks. Who calls it sees to the indexes. */
  replaceBlocks(blocks: DaemonTranscriptBlock[]): void {
    this.state.blocks = blocks;
    // The draft now writes straight into this array, so the caller has to hand over one that no
    // other state uses.
    this.owned.add('blocks');
  }

  addBytes(bytes: number): void {
    this.state.retainedBytes = Math.max(0, this.state.retainedBytes + bytes);
  }

  reportBlocks(evictedOldest: boolean): void {
    const { blocks, retainedBytes, maxBlocks, maxRetainedBytes } = this.state;
    // Blocks without record ids are passed over, so this need not be the first block that is left.
    const oldest = blocks.find(({ sourceRecordIds }) => sourceRecordIds?.length);
    const [oldestRetainedRecordId] = oldest?.sourceRecordIds ?? [];
    this.onTruncation?.({
      kind: 'blocks',
      ...(oldestRetainedRecordId !== undefined && { oldestRetainedRecordId }),
      evictedOldest,
      blockCount: blocks.length,
      retainedBytes,
      maxBlocks,
      maxRetainedBytes,
    });
  }

  private list(): DaemonTranscriptBlock[] {
    if (!this.owned.has('blocks')) this.replaceBlocks([...this.state.blocks]);
    return this.state.blocks as DaemonTranscriptBlock[];
  }

  private capText<Block extends DaemonTranscriptBlock>(block: Block): Block {
    if (!('text' in block) || block.text.length <= MAX_TEXT_BLOCK_LENGTH) return block;
    this.reportTextTruncation(block);
    return { ...block, text: block.text.slice(0, MAX_TEXT_BLOCK_LENGTH) };
  }

  private reportTextTruncation({ id, sourceRecordIds }: BlockBase): void {
    this.onTruncation?.({
      kind: 'text',
      blockId: id,
      ...(sourceRecordIds && { sourceRecordIds }),
    });
  }
}
