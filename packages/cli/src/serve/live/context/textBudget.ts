/** Fits texts into the little that a voice model reads at the start of a call. One token counts as 4 bytes. */
export function truncateRealtimeTextToTokenBudget(text: string, budget: number): string {
  const limit = budget * APPROX_BYTES_PER_TOKEN;
  const bytes = Buffer.from(text);
  if (bytes.length <= limit) return text;
  // The marker takes some of the room, and how much depends on what was left out.
  for (let size = limit; size > 0; size--) {
    const head = takeUtf8Prefix(bytes, Math.ceil(size / 2));
    const tail = takeUtf8Suffix(bytes, Math.floor(size / 2));
    const removed = Math.max(0, bytes.length - head.length - tail.length);
    const marker = `…${Math.ceil(removed / APPROX_BYTES_PER_TOKEN)} tokens truncated…`;
    if (head.length + Buffer.byteLength(marker) + tail.length <= limit) {
      return `${head}${marker}${tail}`;
    }
  }
  return '';
}

/** Nothing without a text, or where the heading leaves no room for it. */
export function formatSection(
  title: string,
  body: string | undefined,
  budget: number,
): string | undefined {
  const text = body?.trim();
  if (!text) return undefined;
  const heading = `## ${title}\n`;
  const room = budget - Math.ceil(Buffer.byteLength(heading) / APPROX_BYTES_PER_TOKEN);
  const fitted = room > 0 && truncateRealtimeTextToTokenBudget(text, room);
  return fitted ? heading + fitted : undefined;
}

/** Whole characters only. */
function takeUtf8Prefix(bytes: Buffer, limit: number): Buffer {
  let end = Math.min(limit, bytes.length);
  while (end > 0 && end < bytes.length && isInsideCharacter(bytes, end)) end--;
  return bytes.subarray(0, end);
}

function takeUtf8Suffix(bytes: Buffer, limit: number): Buffer {
  let start = Math.max(0, bytes.length - limit);
  while (start < bytes.length && isInsideCharacter(bytes, start)) start++;
  return bytes.subarray(start);
}

const isInsideCharacter = (bytes: Buffer, index: number) => ((bytes[index] ?? 0) & 0xc0) === 0x80;

const APPROX_BYTES_PER_TOKEN = 4;
