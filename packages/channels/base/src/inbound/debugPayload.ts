import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';

/**
 * For people who look for a fault in an adapter: shows what a platform has sent, when
 * `TARN_CHANNEL_DEBUG_PAYLOAD` holds the name of the channel among others: "phone,work".
 */
export function logDebugPayload(platform: string, channelName: string, payload: unknown): void {
  const names = process.env['TARN_CHANNEL_DEBUG_PAYLOAD']?.split(',') ?? [];
  if (!names.some(name => name.trim() === channelName)) return;
  const source = `${sanitizeLogText(platform, 40)}:${sanitizeLogText(channelName, 80)}`;
  writeStderrLineSafe(`[${source}] debug payload ${describePayload(payload)}`);
}

function describePayload(payload: unknown): string {
  try {
    const text = JSON.stringify(payload, (key, value) =>
      SECRET_KEY.test(key) ? '[redacted]' : value,
    );
    return sanitizeLogText(text, DEBUG_PAYLOAD_LIMIT);
  } catch {
    return 'could not be serialized.';
  }
}

const SECRET_KEY = /token|secret|password|authorization|credential/i;
const DEBUG_PAYLOAD_LIMIT = 4_000;
