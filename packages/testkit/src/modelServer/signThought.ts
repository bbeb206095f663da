import { createHash } from 'node:crypto';

/** What the server puts under a thought, and wants to see under it again, unchanged. */
export function sign(thought: string): string {
  return createHash('sha256').update(`signed:${thought}`).digest('base64');
}
