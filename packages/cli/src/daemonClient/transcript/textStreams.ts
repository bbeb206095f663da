/*
 * Grows the texts of user, assistant and thought from deltas, ends them, and puts attachments with
 * the user's words. The state remembers the id of the open block for each kind; assistant and
 * thought also have a map with one open block per parent call. A delta first ends the streams that
 * it displaces, then joins the open block if the merge rules allow it, or else appends a new one
 * and stores its id. Assistant and thought streams end through finishStream, which forgets the id
 * and clears the streaming flag.
 */
import { readMember } from '@tarn-code/core/utils/json/members';
import type { TextDeltaEvent, UserAttachmentEvent } from '../events/uiEvents.ts';
import { type BlockOf, TranscriptDraft } from './copyOnWrite.ts';
import type {
  Attachment,
  DaemonTranscriptBlock,
  DaemonTranscriptState,
  UserBlock,
} from './transcriptState.ts';
import { trimTranscriptState } from './trimming.ts';

const KINDS = {
  'user.text.delta': 'user',
  'assistant.text.delta': 'assistant',
  'thought.text.delta': 'thought',
} as const;

/** Adds words to the text that they go on, or begins a new one. */
export function applyTextDelta(draft: TranscriptDraft, event: TextDeltaEvent): void {
  const kind = KINDS[event.type];
  const { parentToolCallId: parent, text } = event;
  // A thought ends an answer, an answer a thought, and what the user says ends both.
  if (kind === 'user') finishAssistant(draft, event);
  else finishStream(draft, kind === 'assistant' ? 'thought' : 'assistant', parent, event);

  const active = draft.findBlock(findActiveId(draft.state, kind, parent));
  if (active && 'text' in active && active.kind === kind && canMergeTextDelta(active, event)) {
    draft.appendText(active, text);
    return;
  }
  // A user block has no streaming flag and no map per parent, so remembering its id is all that is
  // needed.
  if (kind === 'user') {
    draft.state.activeUserBlockId = draft.append('user', event, { text }).id;
    return;
  }
  // The open text of this kind couldn't take the delta. It has to end before its id is
  // overwritten, or it would stay marked as streaming with nothing left to find it by.
  finishStream(draft, kind, parent, event);
  // Once the main conversation goes on, further user words begin a block below. Words inside a
  // subagent's call leave the user's block open.
  if (parent === undefined) draft.state.activeUserBlockId = undefined;
  const { id } = draft.append(kind, event, { text, streaming: true });
  if (parent !== undefined) draft.map(ACTIVE_MAPS[kind]).set(parent, id);
  else if (kind === 'assistant') draft.state.activeAssistantBlockId = id;
  else draft.state.activeThoughtBlockId = id;
}

/**
 * Prompt ids conflict only when both sides have one, while segments must be equal even if one is
 * missing. Record ids must match in full: ['a'] doesn't join ['a', 'b']. User texts that both
 * carry record ids skip the checks for discrete messages and segments, but not the other two.
 */
export function canMergeTextDelta(
  existing: DaemonTranscriptBlock,
  event: Omit<TextDeltaEvent, 'type' | 'text'>,
): boolean {
  if (existing.kind !== 'user' && existing.kind !== 'assistant' && existing.kind !== 'thought') {
    return false;
  }
  // The pieces of one recorded message belong together, whatever else is said of them.
  const isSameRecordedUser =
    existing.kind === 'user' &&
    !!existing.sourceRecordIds?.length &&
    !!event.sourceRecordIds?.length;
  if (!isSameRecordedUser && (isDiscrete(existing.meta) || isDiscrete(event.meta))) return false;
  if (existing.promptId && event.promptId && existing.promptId !== event.promptId) return false;
  if (!isSameRecordedUser && existing.segmentId !== event.segmentId) return false;
  return stringArraysEqual(existing.sourceRecordIds, event.sourceRecordIds);
}

/** Ends all texts that still grow. */
export function finishAssistant(draft: TranscriptDraft, event: StreamEnd = {}): void {
  const { state } = draft;
  finishStream(draft, 'assistant', undefined, event);
  for (const kind of ['assistant', 'thought'] as const) {
    // The keys are copied first, since finishStream removes each parent from the map while the
    // loop runs.
    for (const parent of [...state[ACTIVE_MAPS[kind]].keys()]) {
      finishStream(draft, kind, parent, event);
    }
  }
  finishStream(draft, 'thought', undefined, event);
}

/** What comes from now on stands below, in a text of its own. */
export function clearActiveText(draft: TranscriptDraft, parent?: string): void {
  // No event is passed, so the ended blocks keep their event id and timestamp. With a parent, only
  // the texts inside that call end.
  finishStream(draft, 'assistant', parent);
  finishStream(draft, 'thought', parent);
  if (parent === undefined) draft.state.activeUserBlockId = undefined;
}

interface StreamEnd {
  eventId?: number;
  serverTimestamp?: number;
}

function finishStream(
  draft: TranscriptDraft,
  kind: 'assistant' | 'thought',
  parent: string | undefined,
  { eventId, serverTimestamp }: StreamEnd = {},
): void {
  const { state } = draft;
  // Looked up before the id is cleared below, since the id is the way to the block.
  const block = draft.findBlock(findActiveId(state, kind, parent));
  if (parent !== undefined) {
    // The draft's map is asked for only when there is an entry to remove, so ending a stream that
    // isn't open leaves the map untouched.
    if (state[ACTIVE_MAPS[kind]].has(parent)) draft.map(ACTIVE_MAPS[kind]).delete(parent);
  } else if (kind === 'assistant') state.activeAssistantBlockId = undefined;
  else state.activeThoughtBlockId = undefined;
  // With no open block there is nothing to mark, but the id has been cleared all the same.
  if (block?.kind !== kind) return;
  // The event id moves on to the event that ended the text, while a timestamp is filled in only
  // where the block has none.
  draft.update<BlockOf<'assistant'> | BlockOf<'thought'>>(block, {
    streaming: false,
    ...(eventId !== undefined && { eventId }),
    ...(block.serverTimestamp === undefined &&
      serverTimestamp !== undefined && { serverTimestamp }),
  });
}

function findActiveId(
  state: DaemonTranscriptState,
  kind: 'user' | 'assistant' | 'thought',
  parent: string | undefined,
): string | undefined {
  if (kind === 'user') return state.activeUserBlockId;
  if (parent !== undefined) return state[ACTIVE_MAPS[kind]].get(parent);
  return kind === 'assistant' ? state.activeAssistantBlockId : state.activeThoughtBlockId;
}

const ACTIVE_MAPS = {
  assistant: 'activeAssistantBlockByParent',
  thought: 'activeThoughtBlockByParent',
} as const;

/** Pictures and files stand with the words that they came with. */
export function applyUserAttachment(draft: TranscriptDraft, event: UserAttachmentEvent): void {
  const block = userBlockForAttachment(draft, event);
  // Whatever isn't an image counts as a file.
  const name = event.attachment.type === 'image' ? 'images' : 'files';
  draft.update(block, { [name]: [...(block[name] ?? []), event.attachment] });
}

function userBlockForAttachment(draft: TranscriptDraft, event: UserAttachmentEvent): UserBlock {
  const active = draft.findBlock(draft.state.activeUserBlockId);
  // Stricter than for text: a prompt id on just one side is enough to begin a new block.
  const isSame =
    active?.kind === 'user' &&
    stringArraysEqual(active.sourceRecordIds, event.sourceRecordIds) &&
    active.promptId === event.promptId &&
    readMember(active.meta, 'messageId') === readMember(event.meta, 'messageId');
  if (isSame) return active;
  // An attachment can come before its words. The block starts with empty text and becomes the
  // active one, so a text delta that passes the merge rules fills it.
  const block = draft.append('user', event, { text: '' });
  draft.state.activeUserBlockId = block.id;
  return block;
}

export interface LocalMessageOptions {
  meta?: Readonly<Record<string, unknown>>;
  images?: readonly Attachment[];
  files?: readonly Attachment[];
  now?: number;
}

/** Shows what the user has just said, before the daemon tells it. */
export function appendLocalUserTranscriptMessage(
  state: DaemonTranscriptState,
  text: string,
  { meta, images = [], files = [], now }: LocalMessageOptions = {},
): DaemonTranscriptState {
  const draft = new TranscriptDraft(state, now === undefined ? {} : { now });
  finishAssistant(draft);
  const block = draft.append(
    'user',
    { ...(meta && { meta: { ...meta } }) },
    {
      text,
      ...(images.length > 0 && { images: [...images] }),
      ...(files.length > 0 && { files: [...files] }),
    },
  );
  // User deltas and attachments that follow can join this block if they pass the same checks as
  // for any other.
  draft.state.activeUserBlockId = block.id;
  // This path doesn't run through the reducer, so it trims for itself.
  trimTranscriptState(draft);
  return draft.state;
}

/** The answer to a prompt: the last words that aren't a subagent's. */
export function findFinalVisibleAssistantForPrompt(
  { blocks }: DaemonTranscriptState,
  promptId: string,
): string | undefined {
  // Blank texts are passed over, so an empty last answer gives way to an earlier one with words.
  // Without any, the result is undefined.
  return blocks.findLast(
    block =>
      block.kind === 'assistant' &&
      block.parentToolCallId === undefined &&
      block.promptId === promptId &&
      block.text.trim() !== '',
  )?.id;
}

/** Such a message stands by itself, and nothing is added to it. */
function isDiscrete(meta: unknown): boolean {
  return readMember(meta, 'tarnDiscreteMessage') === true;
}

/**
 * Order counts, and a missing list equals an empty one: undefined matches [], but ['a', 'b']
 * doesn't match ['b', 'a'].
 */
function stringArraysEqual(one: readonly string[] = [], other: readonly string[] = []): boolean {
  return one.length === other.length && one.every((text, index) => text === other[index]);
}
