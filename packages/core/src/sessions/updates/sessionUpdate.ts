/** What a client is told of a conversation, live or when it is shown again. */
export type ToolCallContent =
  | { type: 'content'; content: { type: 'text'; text: string } }
  | { type: 'diff'; path: string; oldText: string; newText: string };

export type ToolCallStatus = 'pending' | 'in_progress' | 'completed' | 'failed';

/** The kinds of tools that clients know. */
export type ClientToolKind =
  | ('read' | 'edit' | 'delete' | 'move' | 'search')
  | ('execute' | 'think' | 'fetch' | 'switch_mode' | 'other');

/**
 * Tool calls take these fields as Partial, so a reader must expect any of them to be missing
 * there.
 */
export interface ToolCallMetadata {
  title: string;
  /**
   * The line is null, not left out, where only the path is known.
   */
  locations: ReadonlyArray<{ path: string; line: number | null }>;
  kind: ClientToolKind;
}

export interface PlanEntry {
  content: string;
  priority: 'medium';
  status: 'pending' | 'in_progress' | 'completed';
  _meta?: Record<string, unknown>;
}

/**
 * The sessionUpdate field tells the members apart, with one exception: user_message_chunk may
 * carry a text or an attachment, and only content.type decides between them. An attachment is
 * described by its id, type and size, without its bytes.
 */
export type SessionUpdate = { _meta?: Record<string, unknown> } & (
  | { sessionUpdate: MessageUpdateKind; content: { type: 'text'; text: string } }
  | {
      sessionUpdate: 'user_message_chunk';
      content: {
        type: 'image' | 'resource';
        attachmentId: string;
        mimeType: string;
        size: number;
      };
    }
  | ({
      sessionUpdate: 'tool_call' | 'tool_call_update';
      toolCallId: string;
      status: ToolCallStatus;
      /**
       * Required even if there is nothing to show; a discarded call sends an empty list.
       */
      content: ToolCallContent[];
      rawInput?: unknown;
      rawOutput?: unknown;
    } & Partial<ToolCallMetadata>)
  | { sessionUpdate: 'plan'; entries: PlanEntry[] }
  | { sessionUpdate: 'shell_output' | 'tool_output'; stream?: unknown }
);

export type MessageUpdateKind =
  'user_message_chunk' | 'agent_message_chunk' | 'agent_thought_chunk';
