/**
 * Some characters have two halves in a text, and who cuts between them leaves one alone: a model in
 * the arguments of a call, a tool in its answer. Providers then refuse the whole request, and all
 * that follow, because the text stays in the history. Such halves go out as the sign for an unreadable
 * character instead.
 *
 * @param json as `JSON.stringify` writes it: only halves are escapes of that form
 */
export function replaceHalfCharacters(json: string): string {
  if (!json.includes('\\ud')) return json;
  // Every escape is taken whole, so that a backslash of the text itself begins none.
  return json.replace(/\\(?:ud[89a-f][0-9a-f]{2}|.)/g, sequence =>
    sequence.length > 2 ? '\\ufffd' : sequence,
  );
}
