/** Takes whole characters off the end of the stem. Nothing when the rest alone is too long. */
export function fitFilenameToByteCap(
  stem: string,
  suffix: string,
  extension: string,
  maxBytes: number,
): string | undefined {
  const room = maxBytes - Buffer.byteLength(suffix + extension);
  if (room < 0) return undefined;
  const characters = [...stem];
  let length = Buffer.byteLength(stem);
  while (length > room) length -= Buffer.byteLength(characters.pop() ?? '');
  return characters.join('') + suffix + extension;
}
