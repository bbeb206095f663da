/*
 * Puts a client's wishes for names, gap notices and result prefixes before the built-in defaults.
 * `createToolPresentation` builds such wishes from a session's tools, and `SafePresentation` wraps
 * whatever the client gave, or nothing at all. Each of its methods asks the client through `ask`
 * and fills in a default when no answer comes back, so the replay goes on.
 */
import { isRecord } from '../../utils/json/isRecord.ts';
import type { HistoryGap } from '../records/chatRecord.ts';
import type { EmitterContext } from '../updates/baseEmitter.ts';
import type { ToolCallContent, ToolCallMetadata } from '../updates/sessionUpdate.ts';
import { fallbackToolMetadata, ToolCallEmitter } from '../updates/toolCallEmitter.ts';
import { defaultToolResultContentPrefix } from '../updates/toolResultContent.ts';

/** How a client wants things named. Whatever gives nothing leaves it to the machine. */
export interface ReplayPresentation {
  resolveToolMetadata(toolName: string, args: unknown): ToolCallMetadata | undefined;
  formatHistoryGap(gap: HistoryGap): string | undefined;
  buildToolResultContentPrefix?(resultDisplay: unknown): ToolCallContent[] | undefined;
}

/** Names calls as the session's own tools do. */
export function createToolPresentation(context: EmitterContext): ReplayPresentation {
  const emitter = new ToolCallEmitter(context);
  return {
    resolveToolMetadata: (name, args) =>
      emitter.resolveToolMetadata(name, isRecord(args) ? args : undefined),
    // Leaves the notice to `GAP_TEXT`.
    formatHistoryGap: () => undefined,
  };
}

/** A presentation with an answer for everything, also where the client has none or fails. */
export class SafePresentation {
  private readonly presentation: ReplayPresentation | undefined;
  /**
   * Called only when the client's code throws. A missing answer leads to the default without a
   * word.
   */
  private readonly onFallback: (message: string, recordId: string) => void;

  constructor(
    presentation: ReplayPresentation | undefined,
    onFallback: (message: string, recordId: string) => void,
  ) {
    this.presentation = presentation;
    this.onFallback = onFallback;
  }

  resolveToolMetadata(toolName: string, args: unknown, recordId: string): ToolCallMetadata {
    const message = 'Tool presentation metadata fell back to deterministic defaults.';
    const metadata = this.ask(message, recordId, () =>
      this.presentation?.resolveToolMetadata(toolName, args),
    );
    // Serves both cases, no answer and a failed one, as `ask` gives undefined for either.
    return metadata ?? fallbackToolMetadata(toolName, args);
  }

  formatGap(gap: HistoryGap): string {
    const message = 'History gap presentation fell back to deterministic defaults.';
    return (
      this.ask(message, gap.childUuid, () => this.presentation?.formatHistoryGap(gap)) ?? GAP_TEXT
    );
  }

  buildToolResultContentPrefix(display: unknown, recordId: string): ToolCallContent[] {
    const message = 'Tool result content presentation fell back to deterministic defaults.';
    const prefix = this.ask(message, recordId, () =>
      this.presentation?.buildToolResultContentPrefix?.(display),
    );
    // An empty list is an answer too, and keeps the default prefix away.
    return prefix ?? defaultToolResultContentPrefix(display);
  }

  /** Nothing when the client's own way of showing things fails. */
  private ask<Answer>(
    message: string,
    recordId: string,
    question: () => Answer,
  ): Answer | undefined {
    try {
      // The question comes as a function so that the client's code runs inside this `try`.
      // Evaluated by the caller, its error would end the replay.
      return question();
    } catch {
      this.onFallback(message, recordId);
      return undefined;
    }
  }
}

const GAP_TEXT = 'Some earlier messages are unavailable because the saved history is incomplete.';
