/*
 * Turns the JSON text of the record service into plain objects for the tools to return. Both
 * parsers take their list from readList and map it entry by entry, so a malformed entry yields
 * defaults instead of spoiling the rest. Wrong types count as absent, which lets a chain of ??
 * move on to the next spelling of a field or to its default.
 */
import { isRecord } from '@tarn-code/mcp-shared/isRecord';

/** What a student's program has recorded, and what came of it. */
export function parseCollectionRecords(raw: string | null) {
  return readList(raw, 'records').map(value => {
    const record = isRecord(value) ? value : {};
    const homework = record['homework'] ?? record['homeworkData'] ?? record['homework_data'];
    return {
      id: readText(record['id']) ?? '',
      status: readText(record['status']) ?? '',
      aiResponse: readText(record['aiResponse']) ?? readText(record['ai_response']) ?? null,
      startedAt: readNumber(record['startedAt']) ?? readNumber(record['started_at']) ?? 0,
      completedAt: readNumber(record['completedAt']) ?? readNumber(record['completed_at']) ?? null,
      homeworkData: shapeHomeworkData(homework),
    };
  });
}

export function parseRecentPractices(raw: string | null) {
  return readList(raw, 'practices').map(value => {
    const practice = isRecord(value) ? value : {};
    const closedAt = practice['ClosedAt'];
    // Name and status use ||, so an empty string gets the default too. The score uses ??, which
    // replaces just null and undefined: 0 becomes '0' and 87.5 becomes '87.5'.
    return {
      homeworkName: practice['HomeworkName'] || '未命名练习',
      score: String(practice['EvaluationScore'] ?? 0),
      status: practice['Status'] || 'unknown',
      closedAt: closedAt ? formatDateCST(closedAt) : null,
    };
  });
}

export function shapeHomeworkData(raw: unknown) {
  if (!isRecord(raw)) return null;
  return {
    sessionId: readText(raw['sessionId']) ?? '',
    timestamp: readNumber(raw['timestamp']) ?? 0,
    source: readText(raw['source']) ?? '',
    data: isRecord(raw['data']) ? raw['data'] : {},
  };
}

/** In the time zone of the schools, whatever that of the phone is. */
export function formatDateCST(raw: unknown): string {
  if (!raw) return '-';
  const text = String(raw);
  // A number is taken as milliseconds since 1970, anything else as date text. Text that cannot be
  // parsed is given back unchanged by the next line.
  const date = new Date(typeof raw === 'number' ? raw : text);
  if (Number.isNaN(date.getTime())) return text;
  // The undefined locale leaves the order and separators of the parts to the host, so the result
  // is for display and not for parsing.
  return date.toLocaleString(undefined, {
    timeZone: 'Asia/Shanghai',
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
  });
}

/** An answer that reports no success, or holds no such list, has no entries. */
function readList(raw: string | null, name: string): unknown[] {
  if (!raw) return [];
  try {
    const answer = JSON.parse(raw);
    const list = isRecord(answer) && answer['success'] === true ? answer[name] : undefined;
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}

/**
 * An empty string is text and is kept, so it stops a ?? chain.
 */
function readText(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

function readNumber(value: unknown): number | undefined {
  return typeof value === 'number' ? value : undefined;
}
