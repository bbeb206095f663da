import type { PendingToolCall, ReplaySnapshot } from './replayState.ts';

/** The tool calls of a session that is shown again, and which of them still wait for their result. */
export class ReplayedCalls {
  private readonly pending = new Map<string, PendingToolCall>();
  private readonly usedIds: Set<string>;

  constructor({ pendingToolCalls, usedToolCallIds }: ReplaySnapshot) {
    this.usedIds = new Set(usedToolCallIds);
    for (const call of pendingToolCalls) {
      this.pending.set(call.callId, call);
      this.usedIds.add(call.callId);
    }
  }

  open(call: PendingToolCall): void {
    this.pending.set(call.callId, call);
  }

  /** No two calls of a session share an id, also where the provider's do. */
  createId(candidate: string): string {
    let id = candidate;
    for (let count = 2; this.usedIds.has(id); count++) id = `${candidate}:${count}`;
    this.usedIds.add(id);
    return id;
  }

  /** The newest call under a recorded id: providers may use the same one again and again. */
  takeById(rawCallId: string): PendingToolCall | undefined {
    const isMeant = ({ rawCallId: raw, callId }: PendingToolCall) =>
      raw === rawCallId || callId === rawCallId;
    return this.take([...this.pending.values()].findLast(isMeant));
  }

  /** For a result without an id. Nothing when it could belong to several calls. */
  takeOnly(toolName: string): PendingToolCall | undefined {
    const candidates = [...this.pending.values()].filter(call => call.toolName === toolName);
    return this.take(candidates.length === 1 ? candidates[0] : undefined);
  }

  /** Those without a result, but for the ones that stay open. */
  takeUnanswered(openIds: ReadonlySet<string>): PendingToolCall[] {
    const unanswered = [...this.pending.values()].filter(
      ({ callId, rawCallId = callId }) => !openIds.has(callId) && !openIds.has(rawCallId),
    );
    for (const call of unanswered) this.take(call);
    return unanswered;
  }

  /** For the machine that shows the next page. */
  snapshot(): Pick<ReplaySnapshot, 'pendingToolCalls' | 'usedToolCallIds'> {
    return {
      pendingToolCalls: [...this.pending.values()].map(call => ({ ...call })),
      usedToolCallIds: [...this.usedIds].filter(canComeAgain).slice(0, MAX_KEPT_IDS),
    };
  }

  private take(call: PendingToolCall | undefined): PendingToolCall | undefined {
    if (call) this.pending.delete(call.callId);
    return call;
  }
}

// The snapshot travels in the address of a page, which has a limit.
const MAX_KEPT_IDS = 500;
const MAX_COUNTED_ID_CHARS = 12;

/** Providers that count their calls begin anew in each answer. Longer ids are made by chance. */
function canComeAgain(callId: string): boolean {
  return callId.length <= MAX_COUNTED_ID_CHARS;
}
