import { randomUUID } from 'node:crypto';
import type { AcpSessionBridge } from '@tarn-code/acp-bridge/bridge/acpSessionBridge';

/** For what a model has written. Completes when the session has the prompt, and doesn't wait for the turn. */
export function dispatchPrompt(
  bridge: Pick<AcpSessionBridge, 'sendPrompt'>,
  sessionId: string,
  text: string,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const prompt = [{ type: 'text', text }];
    const options = { promptId: randomUUID(), onPromptAdmitted: resolve, isByAgent: true };
    // A turn that fails later on tells its clients.
    bridge.sendPrompt(sessionId, { prompt }, undefined, options).then(() => resolve(), reject);
  });
}
