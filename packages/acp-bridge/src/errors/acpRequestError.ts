/**
 * Thrown by handlers of what the agent asks for. The agent gets the code and, out of the data,
 * `errorKind`, `status` and `hint`; the message stays in this process.
 */
export class AcpRequestError extends Error {
  override readonly name = 'AcpRequestError';
  /** As in JSON-RPC. */
  readonly code: number;
  readonly data: unknown;

  constructor(code: number, message: string, data?: unknown) {
    super(message);
    this.code = code;
    this.data = data;
  }
}
