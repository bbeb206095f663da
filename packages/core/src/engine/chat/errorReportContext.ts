/** What an error report tells of a failed request: enough to see its shape, not its whole content. */
import { cutText } from '../../utils/text/formatters.ts';
import type { Content, Part } from '../content/contentTypes.ts';

export interface ApiErrorReportContext {
  /**
   * The two values come from separate reads, and only the tail is asked for with the curated flag,
   * so `rawLength` can exceed the number of entries shown for reasons other than the tail limit.
   */
  history: { rawLength: number; tail: Array<RequestSummary & { role: Content['role'] }> };
  request: RequestSummary;
}

export interface RequestSummary {
  partCount: number;
  functionCalls: string[];
  functionResponses: string[];
  textPreview: string;
}

interface ReportedChat {
  getHistoryLength(): number;
  getHistoryTailShallow(count: number, curated?: boolean): readonly Content[];
}

export function buildApiErrorReportContext(
  chat: ReportedChat,
  request: readonly Part[],
): ApiErrorReportContext {
  const tail = chat.getHistoryTailShallow(TAIL_LENGTH, true);
  return {
    history: {
      rawLength: chat.getHistoryLength(),
      tail: tail.map(({ role, parts = [] }) => ({ role, ...summarizeParts(parts) })),
    },
    request: summarizeParts(request),
  };
}

const TAIL_LENGTH = 5;

export function summarizeParts(parts: readonly Part[]): RequestSummary {
  // Thoughts add nothing to the preview but still count in `partCount`: a thought followed by a
  // call gives a count of 2 and an empty preview.
  const text = parts.map(part => (part.thought ? '' : (part.text ?? ''))).join('');
  // A call or answer without a name adds no list item, so the lists can be shorter than the number
  // of such parts.
  return {
    partCount: parts.length,
    functionCalls: parts.flatMap(part => part.functionCall?.name || []),
    functionResponses: parts.flatMap(part => part.functionResponse?.name || []),
    textPreview: cutText(text, PREVIEW_LENGTH),
  };
}

const PREVIEW_LENGTH = 500;
