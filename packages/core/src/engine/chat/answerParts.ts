import type { Part } from '../content/contentTypes.ts';

/** Answers come in pieces of a few letters. Pieces of one kind in a row are stored as one part. */
export function appendAnswerPart(parts: Part[], piece: Part): void {
  const last = parts.at(-1);
  if (!last || !isSameRun(last, piece)) {
    parts.push({ ...piece });
    return;
  }
  last.text = (last.text ?? '') + (piece.text ?? '');
  if (piece.thoughtSignature) last.thoughtSignature = piece.thoughtSignature;
}

/** What a reader sees as the answer. */
export function joinAnswerText(parts: readonly Part[]): string {
  return parts.map(part => (part.thought ? '' : (part.text ?? ''))).join('');
}

/** A signature covers the run that it ends, so nothing may be added behind it. */
function isSameRun(last: Part, piece: Part): boolean {
  return (
    isTextOnly(last) &&
    isTextOnly(piece) &&
    !last.thoughtSignature &&
    Boolean(last.thought) === Boolean(piece.thought)
  );
}

function isTextOnly({ text, thought: _, thoughtSignature, ...others }: Part): boolean {
  const hasOthers = Object.values(others).some(value => value !== undefined);
  return !hasOthers && (text !== undefined || thoughtSignature !== undefined);
}
