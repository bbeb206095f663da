import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';

/** What a session has done last. */
export interface ToolMarker {
  id: string;
  /** The record with which its turn began. */
  turnId: string;
  type: 'fileChange' | 'commandExecution' | 'dynamicToolCall';
  name: string;
  status: 'declined' | 'failed' | 'completed';
}

export function latestToolMarker(records: readonly ChatRecord[]): ToolMarker | undefined {
  let turnId: string | undefined;
  let latest: ToolMarker | undefined;
  for (const record of records) {
    if (record.type === 'user') turnId = record.uuid;
    if (record.type !== 'tool_result' || turnId === undefined) continue;
    for (const [index, { functionResponse }] of (record.message?.parts ?? []).entries()) {
      if (!functionResponse) continue;
      const { callId } = record.toolCallResult ?? {};
      const id = functionResponse.id || callId || `${record.uuid}:${index}`;
      latest = { id, turnId, ...toolMarkerKind(record, functionResponse.name ?? 'tool') };
    }
  }
  return latest;
}

function toolMarkerKind(
  { toolCallResult }: ChatRecord,
  tool: string,
): Pick<ToolMarker, 'type' | 'name' | 'status'> {
  const isFileChange =
    readText(readMember(toolCallResult, 'resultDisplay'), 'fileDiff') !== undefined;
  const isCommand = tool === 'run_shell_command';
  const type = isFileChange ? 'fileChange' : isCommand ? 'commandExecution' : 'dynamicToolCall';
  const status = STATUSES[toolCallResult?.status ?? 'success'];
  if (type !== 'dynamicToolCall') return { type, name: type, status };
  return { type, name: tool, status: status === 'completed' ? status : 'failed' };
}

const STATUSES = { cancelled: 'declined', error: 'failed', success: 'completed' } as const;
