import { AcpRequestError } from '../errors/acpRequestError.ts';

/** The text reaches the agent, and with it the model. */
export function invalidParams(text: string): AcpRequestError {
  return new AcpRequestError(-32602, text, { hint: text });
}

export function internalError(text: string): AcpRequestError {
  return new AcpRequestError(-32603, text, { hint: text });
}

export function methodNotFound(method: string): AcpRequestError {
  return new AcpRequestError(-32601, `Method not found: ${method}`, { hint: method });
}
