/** Whether the data of a picture, as Base64, is what its type says. Others could hold a program. */
export function hasRasterSignature(data: string, mimeType: string): boolean {
  const start = data.slice(0, 16);
  if (!/^[A-Za-z0-9+/]{16}$/.test(start)) return false;
  const bytes = Buffer.from(start, 'base64');
  const isText = (text: string, offset: number) =>
    bytes.toString('latin1', offset, offset + text.length) === text;
  switch (mimeType) {
    case 'image/png':
      return isText('\x89PNG\r\n\x1a\n', 0);
    case 'image/jpeg':
      return isText('\xff\xd8\xff', 0);
    case 'image/webp':
      return isText('RIFF', 0) && isText('WEBP', 8);
    case 'image/gif':
      return isText('GIF8', 0) && !isAnimated(Buffer.from(data, 'base64'));
    default:
      return false;
  }
}

/** Each picture of a film has a block of its own that says how long it is shown. */
function isAnimated(gif: Buffer): boolean {
  const first = gif.indexOf(FRAME);
  return first >= 0 && gif.indexOf(FRAME, first + FRAME.length) >= 0;
}

const FRAME = Buffer.from([0x21, 0xf9, 0x04]);
