/**
 * Names the reasons for which work on agent definitions fails; `SubagentError` carries one of them
 * beside its message, so callers can tell cases apart without reading text.
 */
export type SubagentErrorCode =
  | 'ALREADY_EXISTS'
  | 'NOT_FOUND'
  | 'INVALID_NAME'
  | 'INVALID_CONFIG'
  | 'TOOL_NOT_FOUND'
  | 'VALIDATION_ERROR'
  | 'FILE_ERROR';

/** Its code is what clients of the session go by. */
export class SubagentError extends Error {
  override readonly name = 'SubagentError';
  readonly code: SubagentErrorCode;
  readonly subagentName: string | undefined;

  constructor(message: string, code: SubagentErrorCode, subagentName?: string) {
    super(message);
    this.code = code;
    this.subagentName = subagentName;
  }
}
