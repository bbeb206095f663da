import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { AcpClient } from '../../acpClient.ts';

/** For tools of the model: when the daemon refuses, it says what the model can do about it. */
export async function askDaemon(
  client: AcpClient,
  method: string,
  params: Record<string, unknown>,
): Promise<unknown> {
  return client.request(method, params).catch(error => {
    throw new Error(readText(readMember(error, 'data'), 'hint') ?? getErrorMessage(error));
  });
}
