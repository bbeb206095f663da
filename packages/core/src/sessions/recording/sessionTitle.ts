import { stripRuntimeSnapshotPrefix } from '../../models/runtimeSnapshotId.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { stripAnsiAndControl } from '../../utils/text/sanitizeText.ts';
import type { SessionModelPayload } from '../records/recordKinds.ts';

export const SESSION_TITLE_MAX_LENGTH = 200;

/** One clean line. Models like to wrap titles in quotes, or to write them as headings. */
export function sanitizeTitle(text: string): string {
  const title = unwrap(stripAnsiAndControl(text).trim())
    .replace(/^(?:(?:#{1,6}|[-*+>•]|\d{1,3}[.)])\s+)+/, '')
    .replace(/^(\*{1,3}|_{1,3}|`{1,3})(.+)\1$/s, '$2')
    .replace(/(?<![\s#*_`])[\s#*_`]+$/, '')
    .replace(/(?<![\s.,;:、。，；：])[\s.,;:、。，；：]+$/, '')
    .replace(/\s+/g, ' ')
    .trim();
  return cutText(title, SESSION_TITLE_MAX_LENGTH).trim().replace(LONE_SURROGATES, '');
}

const LONE_SURROGATES = /[\uD800-\uDBFF](?![\uDC00-\uDFFF])|(?<![\uD800-\uDBFF])[\uDC00-\uDFFF]/g;

/** Takes off brackets or quotes when they hold the whole text, and not just a word of it. */
function unwrap(text: string): string {
  const close = PAIRS.get(text.charAt(0));
  const inner = text.slice(1, -1);
  const isWrapped = close !== undefined && text.length > 2 && text.endsWith(close);
  return isWrapped && !inner.includes(close) ? inner.trim() : text;
}

const PAIRS: ReadonlyMap<string, string> = new Map(
  [
    ...(['""', "''", '[]', '()', '{}', '<>'] as const),
    ...(['“”', '‘’', '«»', '「」', '『』', '【】', '《》'] as const),
  ].map(([open = '', close = '']) => [open, close]),
);

export interface TitleStore {
  findSessionTitlesByPrefix(prefix: string): Promise<readonly string[]>;
}

/** The title for a branch of a session: the same with the first number that is free. */
export async function computeUniqueBranchTitle(
  baseName: string,
  store: TitleStore,
): Promise<string> {
  const base = cutText(baseName.trim(), SESSION_TITLE_MAX_LENGTH - NUMBER_RESERVE).trim();
  const taken = await store.findSessionTitlesByPrefix(`${base}(`);
  const names = new Set(taken.map(title => title.toLowerCase().trim()));
  for (let number = 1; ; number++) {
    const title = `${base}(${number})`;
    if (!names.has(title.toLowerCase())) return title;
  }
}

const NUMBER_RESERVE = '(1234567890123)'.length;

/** The one form in which a session's model is stored; nothing when it names none. */
export function normalizeSessionModelPayload(
  payload: SessionModelPayload,
): SessionModelPayload | undefined {
  const { baseUrl, isRuntime } = payload;
  const modelId = stripRuntimeSnapshotPrefix(payload.modelId.trim());
  const authType = payload.authType.trim();
  if (!modelId || !authType) return undefined;
  return {
    modelId,
    authType,
    ...(baseUrl !== undefined && { baseUrl }),
    ...(isRuntime === true && { isRuntime }),
  };
}

export function isSameSessionModel(
  one: SessionModelPayload | undefined,
  other: SessionModelPayload | undefined,
): boolean {
  return (
    one?.modelId === other?.modelId &&
    one?.authType === other?.authType &&
    one?.baseUrl === other?.baseUrl &&
    one?.isRuntime === other?.isRuntime
  );
}
