/** Puts the updates of a replay together again, as a client does. */
import type { ReplayEmission } from '@tarn-code/core/sessions/replay/replayMachine';
import type {
  PlanEntry,
  ToolCallContent,
  ToolCallMetadata,
  ToolCallStatus,
} from '@tarn-code/core/sessions/updates/sessionUpdate';
import { readMember, readText } from '@tarn-code/core/utils/json/members';

export interface ExportToolCall {
  callId: string;
  toolName: string;
  content: ToolCallContent[];
  status: ToolCallStatus;
  title?: string;
  kind?: string;
  locations?: ToolCallMetadata['locations'];
  rawInput?: unknown;
}

export type ExportMessage = { timestamp?: string } & (
  | { type: 'user' | 'assistant' | 'thinking' | 'notice' | 'gap'; text: string }
  | { type: 'attachment'; mimeType: string; size: number }
  | { type: 'tool'; call: ExportToolCall }
  | { type: 'plan'; entries: PlanEntry[]; planId?: string }
);

export interface ExportContextOptions {
  /** Records of which what is said comes from the program and not from the model. */
  noticeRecordIds: ReadonlySet<string>;
  /** Records in front of which something is lost. */
  gapRecordIds: ReadonlySet<string>;
}

const TEXT_TYPES = {
  user_message_chunk: 'user',
  agent_message_chunk: 'assistant',
  agent_thought_chunk: 'thinking',
} as const;

export class ExportContext {
  readonly messages: ExportMessage[] = [];
  private readonly options: ExportContextOptions;
  private readonly calls = new Map<string, ExportToolCall>();
  private segment: string | undefined;

  constructor(options: ExportContextOptions) {
    this.options = options;
  }

  add({ update, sourceRecordId, sourceTimestamp, emissionOrdinal }: ReplayEmission): void {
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
        const isGap = emissionOrdinal === 0 && this.options.gapRecordIds.has(sourceRecordId);
        const isNotice = this.options.noticeRecordIds.has(sourceRecordId);
        const spoken = TEXT_TYPES[update.sessionUpdate];
        const type = isGap ? 'gap' : isNotice && spoken === 'assistant' ? 'notice' : spoken;
        this.addText(type, content.text, readSegment(update._meta), time);
        return;
      }
      case 'tool_call':
      case 'tool_call_update':
        this.addCall(update, time);
        return;
      case 'plan': {
        const planId = readText(readMember(update._meta, 'tarnTodoPlan'), 'id');
        this.messages.push({
          ...{ type: 'plan', entries: update.entries, ...time },
          ...(planId !== undefined && { planId }),
        });
      }
    }
  }

  private addText(
    type: 'user' | 'assistant' | 'thinking' | 'notice' | 'gap',
    text: string,
    segment: string | undefined,
    time: { timestamp?: string },
  ): void {
    const last = this.messages.at(-1);
    if (segment !== undefined && segment === this.segment && last?.type === type) last.text += text;
    else this.messages.push({ type, text, ...time });
    this.segment = segment;
  }

  private addCall(
    update: { toolCallId: string; _meta?: Record<string, unknown> } & Partial<ExportToolCall>,
    time: { timestamp?: string },
  ): void {
    const { toolCallId: callId, _meta: meta, ...facts } = update;
    const incoming: ExportToolCall = {
      ...{ callId, toolName: readText(meta, 'toolName') ?? '' },
      ...{ content: facts.content ?? [], status: facts.status ?? 'pending' },
      ...(facts.title !== undefined && { title: facts.title }),
      ...(facts.kind !== undefined && { kind: facts.kind }),
      ...(facts.locations && { locations: facts.locations }),
      ...(facts.rawInput !== undefined && { rawInput: facts.rawInput }),
    };
    const known = this.calls.get(callId);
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
  if (existing.content.length === 0) existing.content = incoming.content;
  if (existing.status === 'pending' || existing.status === 'in_progress') {
    existing.status = incoming.status;
  }
  existing.rawInput ??= incoming.rawInput;
  if ((!existing.kind || existing.kind === 'other') && incoming.kind) existing.kind = incoming.kind;
  if (!existing.title && incoming.title) existing.title = incoming.title;
  if (!existing.locations?.length && incoming.locations?.length) {
    existing.locations = incoming.locations;
  }
}

function readSegment(meta: unknown): string | undefined {
  return readText(readMember(meta, 'tarnTranscript'), 'segmentId');
}
