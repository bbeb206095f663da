/** Puts the updates of a replay together again, as a client does. */
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import type { ReplayEmission } from '@tarn-code/core/sessions/replay/replayMachine';
import type {
  PlanEntry,
  ToolCallContent,
  ToolCallMetadata,
  ToolCallStatus,
} from '@tarn-code/core/sessions/updates/sessionUpdate';
import { readMember, readText } from '@tarn-code/core/utils/json/members';

/**
 * One object for each call id. Later updates are merged into it, so it may still change after its
 * message has been added.
 */
export interface ExportToolCall {
  callId: string;
  toolName: string;
  content: ToolCallContent[];
  status: ToolCallStatus;
  title?: string;
  kind?: string;
  locations?: ToolCallMetadata['locations'];
  rawInput?: unknown;
  /** The changes of a file, as the session has kept them. */
  diff?: { fileName: string; text: string };
  /** What the user has decided, for a call that never ran. */
  refusal?: string;
}

/**
 * In the order of the conversation. A tool call stands where it was first mentioned, however late
 * its result comes.
 */
export type ExportMessage = { timestamp?: string } & (
  | { type: 'user' | 'assistant' | 'thinking' | 'gap'; text: string }
  | { type: 'notice'; text: string; isNews?: boolean }
  | { type: 'attachment'; mimeType: string; size: number }
  | { type: 'picture'; mimeType: string; data: string }
  | { type: 'shell'; command: string; output: string }
  | { type: 'tool'; call: ExportToolCall }
  | { type: 'plan'; entries: PlanEntry[]; planId?: string }
);

export interface ExportContextOptions {
  /** Records of which what is said comes from the program and not from the model. */
  noticeRecordIds: ReadonlySet<string>;
  /** Those of them that tell of something that went on beside the conversation. */
  newsRecordIds: ReadonlySet<string>;
  /** Records in front of which something is lost. */
  gapRecordIds: ReadonlySet<string>;
  /** Results of calls that were not allowed to run, with what was decided. */
  refusals: ReadonlyMap<string, string>;
}

const TEXT_TYPES = {
  user_message_chunk: 'user',
  agent_message_chunk: 'assistant',
  agent_thought_chunk: 'thinking',
} as const;

/**
 * Emissions have to be added in the order of the replay, because joining texts and finding the
 * output of a command both look at the last message. `messages` is the result and can be read once
 * everything is added.
 */
export class ExportContext {
  readonly messages: ExportMessage[] = [];
  private readonly options: ExportContextOptions;
  /**
   * Holds the same objects as the messages, so a merge here shows up there.
   */
  private readonly calls = new Map<string, ExportToolCall>();
  /**
   * Segment of the text added last, or undefined if it had none.
   */
  private segment: string | undefined;
  /**
   * Record of the latest shell command. Its output is accepted only from the same record.
   */
  private shellRecordId: string | undefined;

  constructor(options: ExportContextOptions) {
    this.options = options;
  }

  add({ update, sourceRecordId, sourceTimestamp, emissionOrdinal }: ReplayEmission): void {
    // The member is left out altogether when there is no time, rather than set to undefined.
    const time = sourceTimestamp === undefined ? {} : { timestamp: sourceTimestamp };
    switch (update.sessionUpdate) {
      case 'user_message_chunk':
      case 'agent_message_chunk':
      case 'agent_thought_chunk': {
        const { content } = update;
        if (content.type !== 'text') {
          const { mimeType, size } = content;
          this.messages.push({ type: 'attachment', mimeType, size, ...time });
          return;
        }
        // The one that only tells what the answer has cost.
        if (content.text === '') return;
        // Only the first emission of the record can stand for the gap. What follows from the same
        // record is ordinary text.
        const isGap = emissionOrdinal === 0 && this.options.gapRecordIds.has(sourceRecordId);
        const isNotice = this.options.noticeRecordIds.has(sourceRecordId);
        const spoken = TEXT_TYPES[update.sessionUpdate];
        // Tried before anything else is decided, because a command and its output would otherwise
        // turn into a user text and a notice.
        if (isNotice && this.addShell(spoken, content.text, sourceRecordId, time)) return;
        // A gap comes before a notice. Of a notice record only what is spoken as the assistant
        // becomes a notice; user texts and thoughts keep their own type.
        const type = isGap ? 'gap' : isNotice && spoken === 'assistant' ? 'notice' : spoken;
        const isNews = type === 'notice' && this.options.newsRecordIds.has(sourceRecordId);
        const facts = { ...time, ...(isNews && { isNews }) };
        this.addText(type, content.text, readSegment(update._meta), facts);
        return;
      }
      case 'tool_call':
      case 'tool_call_update':
        // Refusals are kept by the id of the record that holds the result, not by the id of the
        // call.
        this.addCall(update, time, this.options.refusals.get(sourceRecordId));
        return;
      case 'plan': {
        const planId = readText(readMember(update._meta, 'tarnTodoPlan'), 'id');
        this.messages.push({
          type: 'plan',
          entries: update.entries,
          ...time,
          ...(planId !== undefined && { planId }),
        });
      }
    }
  }

  /** The pictures of a prompt, which no update carries. */
  addPictures({ message, timestamp }: Pick<ChatRecord, 'message' | 'timestamp'>): void {
    // Appended at the end of what is there, so the caller decides by the moment of the call where
    // the pictures stand. A record without a message or parts adds nothing.
    for (const { inlineData } of message?.parts ?? []) {
      const { mimeType = '', data = '' } = inlineData ?? {};
      // Parts without inline data have become empty strings by now and are skipped here as well.
      if (!mimeType.startsWith('image/') || data === '') continue;
      this.messages.push({ type: 'picture', mimeType, data, timestamp });
    }
  }

  /** A command that the user ran himself, and then what it printed. */
  private addShell(
    spoken: 'user' | 'assistant' | 'thinking',
    text: string,
    recordId: string,
    time: { timestamp?: string },
  ): boolean {
    const last = this.messages.at(-1);
    // The `!` is only the mark of a command and isn't part of it: `!ls` is kept as `ls`. The
    // output stays empty until it arrives.
    if (spoken === 'user' && text.startsWith('!')) {
      this.messages.push({ type: 'shell', command: text.slice(1), output: '', ...time });
      this.shellRecordId = recordId;
      return true;
    }
    // The output has to follow its command directly. With any other message between them, or from
    // another record, the text is handled as usual.
    if (spoken !== 'assistant' || last?.type !== 'shell' || this.shellRecordId !== recordId) {
      return false;
    }
    last.output = text;
    return true;
  }

  private addText(
    type: 'user' | 'assistant' | 'thinking' | 'notice' | 'gap',
    text: string,
    segment: string | undefined,
    facts: { timestamp?: string; isNews?: boolean },
  ): void {
    const last = this.messages.at(-1);
    // Pieces of one segment become one message: `Hel` and `lo` give `Hello`, with the time of the
    // first. A tool call in between starts a new message even if the segment goes on, and texts
    // without a segment are never joined.
    if (segment !== undefined && segment === this.segment && last?.type === type) last.text += text;
    else this.messages.push({ type, text, ...facts });
    this.segment = segment;
  }

  private addCall(
    update: {
      toolCallId: string;
      rawOutput?: unknown;
      _meta?: Record<string, unknown>;
    } & Partial<ExportToolCall>,
    time: { timestamp?: string },
    refusal: string | undefined,
  ): void {
    // `facts` is what remains once the id, the metadata and the raw output are taken out. The raw
    // output itself isn't kept; only a file diff is read from it.
    const { toolCallId: callId, _meta: meta, rawOutput, ...facts } = update;
    const text = readText(rawOutput, 'fileDiff');
    // Defaults fill what the message needs from the start, while optional members appear only if
    // the update has them.
    const incoming: ExportToolCall = {
      callId,
      toolName: readText(meta, 'toolName') ?? '',
      content: facts.content ?? [],
      status: facts.status ?? 'pending',
      ...(facts.title !== undefined && { title: facts.title }),
      ...(facts.kind !== undefined && { kind: facts.kind }),
      ...(facts.locations && { locations: facts.locations }),
      ...(facts.rawInput !== undefined && { rawInput: facts.rawInput }),
      ...(refusal !== undefined && { refusal }),
      ...(text !== undefined && {
        diff: { fileName: readText(rawOutput, 'fileName') ?? '', text },
      }),
    };
    const known = this.calls.get(callId);
    // Merged in place, so the message keeps its position and the time of the first update.
    if (known) {
      mergeToolCallData(known, incoming);
      return;
    }
    this.calls.set(callId, incoming);
    this.messages.push({ type: 'tool', call: incoming, ...time });
  }
}

/** What comes later only fills gaps. */
export function mergeToolCallData(existing: ExportToolCall, incoming: ExportToolCall): void {
  // Content is taken over whole or not at all; later content is not appended to what is there.
  if (existing.content.length === 0) existing.content = incoming.content;
  // Any other status is final, so a late update can't reopen a call that has ended.
  if (existing.status === 'pending' || existing.status === 'in_progress') {
    existing.status = incoming.status;
  }
  existing.rawInput ??= incoming.rawInput;
  if (incoming.diff) existing.diff ??= incoming.diff;
  if (incoming.refusal !== undefined) existing.refusal ??= incoming.refusal;
  // `other` says nothing about a call and counts as a gap, as an empty title does below.
  if ((!existing.kind || existing.kind === 'other') && incoming.kind) existing.kind = incoming.kind;
  if (!existing.title && incoming.title) existing.title = incoming.title;
  if (!existing.locations?.length && incoming.locations?.length) {
    existing.locations = incoming.locations;
  }
}

/**
 * Undefined when the metadata names no segment, which keeps the text a message of its own.
 */
function readSegment(meta: unknown): string | undefined {
  return readText(readMember(meta, 'tarnTranscript'), 'segmentId');
}
