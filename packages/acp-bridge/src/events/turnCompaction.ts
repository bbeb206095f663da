import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { CompactionEngine, SessionEvent } from './eventBus.ts';
import {
  type DaemonEventEnvelope,
  SESSION_EVENTS,
  STREAM_FRAMES,
  WORKSPACE_EVENTS,
} from './eventTypes.ts';
import { type JournalGrowthPolicy, journalGrowth } from './journalGrowth.ts';
import { LiveJournal } from './liveJournal.ts';
import { ReplayWindow } from './replayWindow.ts';
import {
  type Fields,
  mergeTranscriptUpdateMeta,
  readParentCall,
  readRecord,
  readUpdate,
  replayRecordId,
} from './sessionUpdateEvent.ts';
import { joinTextChunks, readTextChunk, type TextChunk } from './textChunks.ts';

/** "summary" leaves out what subagents do within their calls. */
export type LiveReplayMode = 'full' | 'summary';

export interface ReplaySnapshot {
  compactedTurns: DaemonEventEnvelope[];
  liveJournal: DaemonEventEnvelope[];
  lastEventId: number;
}

/** What the events of the turn in progress become when it ends. */
type Slot =
  | {
      kind: 'text';
      key: string;
      first: DaemonEventEnvelope;
      last: DaemonEventEnvelope;
      texts: string[];
    }
  | { kind: 'event'; event: DaemonEventEnvelope };

/**
 * The history of a session for clients that join late: a finished turn keeps one event for each message
 * and each call, however many pieces were streamed; the turn in progress is kept nearly as it was.
 */
export class TurnBoundaryCompactionEngine implements CompactionEngine {
  private lastEventId = 0;
  private activeRecordId: string | undefined;
  private summaryRecordId: string | undefined;
  private readonly window: ReplayWindow;
  private readonly growth: JournalGrowthPolicy;
  private readonly journals: Readonly<Record<LiveReplayMode, LiveJournal>>;
  private readonly pool: ReturnType<JournalGrowthPolicy['join']>;
  private slots: Slot[] = [];
  /** The newest slot of each agent: a message goes on only while nothing else has come from that agent. */
  private readonly newestSlots = new Map<string | undefined, Slot>();
  private readonly toolSlots = new Map<string, Slot & { kind: 'event' }>();
  private readonly latestSlots = new Map<string, Slot & { kind: 'event' }>();

  constructor({ maxReplayBytes = DEFAULT_REPLAY_BYTES, growth = journalGrowth } = {}) {
    this.window = new ReplayWindow(maxReplayBytes);
    this.growth = growth;
    this.pool = growth.join();
    const createJournal = () =>
      new LiveJournal(this.pool.limits, () => growth.grow(this.pool.limits));
    this.journals = { full: createJournal(), summary: createJournal() };
  }

  ingest(event: SessionEvent, bytes: number): void {
    this.lastEventId = event.id;
    if (TRANSIENT_TYPES.has(event.type)) return;
    const isInSummary = isSummaryEvent(event);
    const recordId = replayRecordId(event);
    this.activeRecordId = recordId ?? this.activeRecordId;
    if (isInSummary) this.summaryRecordId = recordId ?? this.summaryRecordId;
    const chunk = readTextChunk(event);
    this.journals.full.add(event, bytes, chunk);
    if (isInSummary) this.journals.summary.add(event, bytes, chunk);
    if (isTurnBoundary(event)) this.compactCurrentTurn(event);
    else this.classify(event, chunk);
  }

  snapshot(mode: LiveReplayMode = 'full'): ReplaySnapshot {
    return {
      compactedTurns: this.window.list(),
      liveJournal: this.journals[mode].list(
        mode === 'summary' ? this.summaryRecordId : this.activeRecordId,
      ),
      lastEventId: this.lastEventId,
    };
  }

  get isTruncated(): boolean {
    return this.window.isTruncated;
  }

  /** The transcript can be read from where the history begins. */
  get hasRecordIds(): boolean {
    return this.activeRecordId !== undefined;
  }

  /** Events of one record of the transcript are kept or dropped together. */
  seedReplayEvents(events: readonly SessionEvent[]): void {
    this.window.clear();
    this.endTurn();
    this.lastEventId = events.at(-1)?.id ?? this.lastEventId;
    let group: { recordId: string | undefined; events: SessionEvent[] } | undefined;
    for (const event of events) {
      if (TRANSIENT_TYPES.has(event.type)) continue;
      const recordId = replayRecordId(event);
      this.activeRecordId = recordId ?? this.activeRecordId;
      if (isSummaryEvent(event)) this.summaryRecordId = recordId ?? this.summaryRecordId;
      if (group && recordId !== undefined && group.recordId === recordId) group.events.push(event);
      else {
        this.window.add(group?.events ?? [], 0);
        group = { recordId, events: [event] };
      }
    }
    this.window.add(group?.events ?? [], 0);
  }

  close(): void {
    this.pool.leave();
  }

  private compactCurrentTurn(boundary: DaemonEventEnvelope): void {
    const events = this.slots.map(slot =>
      slot.kind === 'event' ? slot.event : joinTextChunks(slot.first, slot.last, slot.texts),
    );
    this.window.add([...events, boundary], 1);
    this.endTurn();
  }

  private endTurn(): void {
    this.slots = [];
    this.newestSlots.clear();
    this.toolSlots.clear();
    this.latestSlots.clear();
    for (const journal of Object.values(this.journals)) journal.clear();
    this.growth.shrink(this.pool.limits);
  }

  private classify(event: DaemonEventEnvelope, chunk: TextChunk | undefined): void {
    const update = readUpdate(event);
    const agent = update && readParentCall(update);
    if (chunk) {
      const newest = this.newestSlots.get(agent);
      if (newest?.kind === 'text' && newest.key === chunk.key) {
        newest.texts.push(chunk.text);
        newest.last = event;
      } else {
        const slot = {
          kind: 'text',
          key: chunk.key,
          first: event,
          last: event,
          texts: [chunk.text],
        };
        this.addSlot(agent, slot as Slot & { kind: 'text' });
      }
      return;
    }
    const kind = readText(update, 'sessionUpdate') ?? '';
    const toolCallId = TOOL_KINDS.has(kind) ? readText(update, 'toolCallId') : undefined;
    const known = toolCallId === undefined ? undefined : this.toolSlots.get(toolCallId);
    if (known) {
      known.event = mergeToolCallEvent(known.event, event);
      this.newestSlots.set(agent, known);
      return;
    }
    const latest = LATEST_WINS.has(kind) ? this.latestSlots.get(kind) : undefined;
    if (latest) {
      latest.event = event;
      return;
    }
    const slot = { kind: 'event' as const, event };
    if (toolCallId !== undefined) this.toolSlots.set(toolCallId, slot);
    if (LATEST_WINS.has(kind)) {
      this.latestSlots.set(kind, slot);
      this.slots.push(slot);
    } else this.addSlot(agent, slot);
  }

  private addSlot(agent: string | undefined, slot: Slot): void {
    this.slots.push(slot);
    this.newestSlots.set(agent, slot);
  }
}

/** All that was told of one call, as one call. */
function mergeToolCallEvent(
  existing: DaemonEventEnvelope,
  incoming: DaemonEventEnvelope,
): DaemonEventEnvelope {
  const [old = {}, fresh = {}] = [existing, incoming].map(readUpdate);
  const known = Object.fromEntries(
    Object.entries(fresh).filter(([, value]) => value !== null && value !== undefined),
  );
  const _meta = mergeTranscriptUpdateMeta(readRecord(old, '_meta'), readRecord(fresh, '_meta'));
  const update = { ...old, ...known, ...(_meta && { _meta }), sessionUpdate: 'tool_call' };
  return {
    ...existing,
    ...incoming,
    _meta: { ...existing._meta, ...incoming._meta },
    data: { ...(existing.data as Fields), ...(incoming.data as Fields), update },
  };
}

/** What a subagent does within its call stays out of the summary, but for the tokens that it has used. */
function isSummaryEvent(event: DaemonEventEnvelope): boolean {
  const update = readUpdate(event);
  const parent = update && readParentCall(update);
  if (!update || parent === undefined || parent === update['toolCallId']) return true;
  const usage = readRecord(readRecord(update, '_meta'), 'usage');
  return (
    update['sessionUpdate'] === 'agent_message_chunk' &&
    ['inputTokens', 'outputTokens'].some(name => typeof usage?.[name] === 'number')
  );
}

/** The end of a prompt that never ran lies within the turn of another one. */
function isTurnBoundary({ type, data }: DaemonEventEnvelope): boolean {
  return TURN_BOUNDARY_TYPES.has(type) && readMember(data, 'neverRan') !== true;
}

const TURN_BOUNDARY_TYPES: ReadonlySet<string> = new Set([
  SESSION_EVENTS.turnComplete,
  SESSION_EVENTS.turnError,
]);
/** What is of no use later, or can be asked for. */
const TRANSIENT_TYPES: ReadonlySet<string> = new Set([
  ...Object.values(STREAM_FRAMES),
  SESSION_EVENTS.pendingPromptCompleted,
  SESSION_EVENTS.permissionPartialVote,
  SESSION_EVENTS.terminalSequence,
  // A client that joins later gets what is left.
  SESSION_EVENTS.rewound,
  ...Object.values(WORKSPACE_EVENTS),
]);
const TOOL_KINDS: ReadonlySet<string> = new Set(['tool_call', 'tool_call_update']);
/** Only their newest state matters. */
const LATEST_WINS: ReadonlySet<string> = new Set([
  'plan',
  'available_commands_update',
  'current_mode_update',
  'config_option_update',
  'session_info_update',
]);
const DEFAULT_REPLAY_BYTES = 8 * 1024 * 1024;
