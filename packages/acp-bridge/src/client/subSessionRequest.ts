import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { AcpRequestError } from '../errors/acpRequestError.ts';
import type { AgentRequestRow } from './agentRequests.ts';

/** What the model wants of another session. */
export interface SubSessionRequest {
  prompt: string;
  name?: string;
  /** The caller waits until the first turn has ended. */
  wait: boolean;
  cwd?: string;
  approvalMode?: string;
  /** The call of the model, by which clients find the session. */
  toolUseId?: string;
}

export const SUB_SESSION_REQUEST: AgentRequestRow = {
  isOffered: ({ options }) => options.services?.createSubSession !== undefined,
  answer({ options }, { sessionId }, params) {
    const prompt = readText(params, 'prompt');
    if (!prompt?.trim()) throw new AcpRequestError(-32602, 'The new session needs a prompt.');
    const texts = ['name', 'cwd', 'approvalMode', 'toolUseId'].flatMap(name => {
      const text = readText(params, name);
      return text ? [[name, text]] : [];
    });
    const wait = readMember(params, 'wait') === true;
    const request = { ...Object.fromEntries(texts), prompt, wait };
    return options.services?.createSubSession?.(sessionId, request);
  },
};
