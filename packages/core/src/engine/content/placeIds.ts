/**
 * Some providers send tool calls without an id. The one made up for them depends only on the place, so
 * that equal histories stay equal and the provider's cache serves them.
 */
export function placeId(turn: number, index: number): string {
  return `call_${turn}_${index}`;
}

/** After a compression the same places are counted again, so such an id says nothing of the call. */
export function isPlaceId(id: string): boolean {
  return /^call_\d+_\d+$/.test(id);
}
