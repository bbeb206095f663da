/** One frame of speech. Nothing for what is none: half a sample is noise at full volume. */
export function parseAudioDelta(value: unknown): Buffer | undefined {
  const isText = typeof value === 'string' && value !== '' && value.length <= MAX_TEXT_LENGTH;
  if (!isText || !/^[A-Za-z\d+/]+={0,2}$/.test(value)) return undefined;
  const audio = Buffer.from(value, 'base64');
  const isFrame = audio.length > 0 && audio.length % 2 === 0 && audio.length <= MAX_FRAME_BYTES;
  return isFrame ? audio : undefined;
}

const MAX_FRAME_BYTES = 256 * 1024;
const MAX_TEXT_LENGTH = 4 * Math.ceil(MAX_FRAME_BYTES / 3) + 4;
