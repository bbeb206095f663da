import { createHash } from 'node:crypto';

/** What the server puts under a thought, and wants to see under it again, unchanged. */
export function sign(thought: string): string {
  return createHash('sha256').update(`signed:${thought}`).digest('base64');
}

/** Where a thought also has to stay in its place among the blocks of its answer. */
export function signInPlace(thought: string, place: number): string {
  return `${sign(thought)}.${place}`;
}
