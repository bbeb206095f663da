/*
 * Turns a pairing result into the text of a chat reply: a refusal gives one of two sentences,
 * anything else the code and the command that approves it. `subject` changes the wording of the
 * second kind only.
 */
import type { PairingResult } from '../access/pairingStore.ts';

export function describePairing(
  channelName: string,
  subject: 'user' | 'group',
  result: PairingResult,
): string {
  const isGroup = subject === 'group';
  if ('rejected' in result) {
    return result.rejected === 'sender_pending'
      ? 'Your earlier request is still waiting for the operator of this bot.'
      : 'Too many people are waiting to be approved. Please try again in an hour.';
  }
  return [
    isGroup
      ? `This group requires approval. Its pairing code is: ${result.code}`
      : `Your pairing code is: ${result.code}`,
    '',
    `Ask the bot operator to approve ${isGroup ? 'the group' : 'you'} with:`,
    `  tarn channel pairing approve ${channelName} ${result.code}`,
  ].join('\n');
}
