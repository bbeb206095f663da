/** What the agent answers, alone, when nothing should be published. */
export const NO_REPLY_SENTINEL = 'TARN_NO_REPLY';

const NO_REPLY_SENTINEL_PATTERN = /^tarn_no_reply[.!]?$/i;
const FENCED_BLOCK = /^```[^\n`]*\n([\s\S]*?)\n?```$/;
const FENCED_LINE = /^```([^`\r\n]+)```$/;
const WRAPPED = /^`{1,3}([^`]*)`{1,3}$/;

/** The line that tells the agent how to publish nothing. */
export const NO_REPLY_INSTRUCTION = `- If no response should be published, output exactly ${NO_REPLY_SENTINEL} and nothing else.`;

/** Whether an answer is only the marker, also when the agent wrapped it as code. */
export function isNoReply(text: string): boolean {
  const trimmed = text.trim();
  const candidate = (
    FENCED_BLOCK.exec(trimmed)?.[1] ??
    FENCED_LINE.exec(trimmed)?.[1] ??
    trimmed
  ).trim();
  const unwrapped = (WRAPPED.exec(candidate)?.[1] ?? candidate).trim();
  return NO_REPLY_SENTINEL_PATTERN.test(candidate) || NO_REPLY_SENTINEL_PATTERN.test(unwrapped);
}
