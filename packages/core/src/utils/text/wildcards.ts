/**
 * Matches patterns with `*`. A regular expression would try every way to divide the text among the
 * stars, which for `*a*a*a*a*b` and a long text never ends. Here the work is at most the length of the
 * text for each piece of the pattern.
 */

/** Any text. */
export const ANY = Symbol('*');
/** Nothing, or a blank with any text behind it. */
export const ANY_WORDS = Symbol(' *');
export type WildcardPiece = string | typeof ANY | typeof ANY_WORDS;

/** Whether the pieces give the whole text. */
export function matchesPieces(pieces: readonly WildcardPiece[], text: string): boolean {
  let reached: Reached = { places: [0], from: Number.POSITIVE_INFINITY };
  for (const piece of pieces) {
    reached = advance(reached, piece, text);
    if (reached.places.length === 0 && reached.from > text.length) return false;
  }
  return reached.from <= text.length || reached.places.includes(text.length);
}

/** How far the pieces so far may have come: to one of the places, or anywhere from `from` on. */
interface Reached {
  places: number[];
  from: number;
}

function advance({ places, from }: Reached, piece: WildcardPiece, text: string): Reached {
  if (piece === ANY) return { places: [], from: Math.min(from, ...places.slice(0, 1)) };
  if (piece === ANY_WORDS) {
    const blanks = places.filter(place => text[place] === ' ');
    const later = from <= text.length ? text.indexOf(' ', from) : -1;
    const next = Math.min(...blanks.slice(0, 1), later < 0 ? Number.POSITIVE_INFINITY : later) + 1;
    return { places, from: Math.min(from, next) };
  }
  const ends = places
    .filter(place => place < from && text.startsWith(piece, place))
    .map(place => place + piece.length);
  const isOpen = from <= text.length;
  for (
    let at = isOpen ? text.indexOf(piece, from) : -1;
    at >= 0;
    at = text.indexOf(piece, at + 1)
  ) {
    ends.push(at + piece.length);
    if (at === text.length) break;
  }
  return { places: ends, from: Number.POSITIVE_INFINITY };
}
