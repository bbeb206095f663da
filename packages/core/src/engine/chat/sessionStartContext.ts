import type { Content, Part } from '../content/contentTypes.ts';
import type { SystemInstruction } from '../contentGenerator/contentGenerator.ts';

/** The piece at the end of the system instruction that carries what the start hooks returned. */

export function appendSessionStartContextBlock(instruction: string, context: string): string {
  return `${instruction}${OPENING}${context}${CLOSING}`;
}

/** A block that doesn't end is not ours and stays. */
export function stripTrailingSessionStartContextBlock(instruction: string): string {
  const start = instruction.lastIndexOf(OPENING);
  if (start < 0) return instruction;
  const isClosed = instruction.includes(CLOSING, start + OPENING.length);
  return isClosed ? instruction.slice(0, start) : instruction;
}

const OPENING = '\n\n<!-- session-start-context -->\nAdditional context from SessionStart hooks:\n';
const CLOSING = '\n<!-- /session-start-context -->';

export function flattenSystemInstruction(instruction: SystemInstruction | undefined): string {
  if (instruction === undefined || typeof instruction === 'string') return instruction ?? '';
  const items = Array.isArray(instruction) ? instruction : toItems(instruction);
  const texts = items.map(item => (typeof item === 'string' ? item : item.text));
  // Providers get the texts as separate lines, too.
  return texts.filter(Boolean).join('\n');
}

function toItems(instruction: Content | Part): Part[] {
  if ('role' in instruction) return instruction.parts ?? [];
  return [instruction];
}
