import { OpenAI } from 'openai/client';
import { findErrorDetails } from '../providerError.ts';

/**
 * The library reads why a request was refused only where the official endpoint writes it. Many others
 * send the bare error, or a list with it, and the user would be told of a refusal without a reason.
 */
export class CompatibleClient extends OpenAI {
  protected override makeStatusError(
    status: number,
    answer: object | undefined,
    message: string | undefined,
    headers: Headers,
  ) {
    const body = Array.isArray(answer) ? answer[0] : answer;
    const details = findErrorDetails(body) ?? body;
    const error = typeof details === 'string' ? { message: details } : details;
    return super.makeStatusError(status, { error }, message, headers);
  }
}
