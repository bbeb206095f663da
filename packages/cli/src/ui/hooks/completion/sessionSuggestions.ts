/*
 * Turns the stored sessions of a folder into mention rows and keeps those whose label or
 * description contains the typed text. The lists are shared by all callers through a cache per
 * folder, so typing on does not read the store for each key.
 */
import {
  escapeMentionTarget,
  SESSION_MENTION_PREFIX,
} from '@tarn-code/core/engine/mentions/mentionSyntax';
import { t } from '../../../i18n/translate.ts';
import type { Suggestion } from '../../../mentions/suggestion.ts';

/** What a row needs of a stored session. */
export interface ListedSession {
  sessionId: string;
  customTitle?: string | undefined;
  /** The first one. */
  prompt?: string | undefined;
}

/** Earlier conversations of a project, whose dialog can be mentioned. */
export async function getSessionSuggestions(
  cwd: string,
  pattern: string,
  nowMs = Date.now(),
): Promise<Suggestion[]> {
  const sessions = await listKnownSessions(cwd, nowMs);
  const needle = readNeedle(pattern);
  return sessions
    .map(toRow)
    .filter(({ label, description = '' }) =>
      `${label} ${description}`.toLowerCase().includes(needle),
    );
}

function readNeedle(pattern: string): string {
  const rest = pattern.startsWith(SESSION_MENTION_PREFIX)
    ? pattern.slice(SESSION_MENTION_PREFIX.length)
    : pattern;
  const needle = rest.trim().toLowerCase();
  // A prefix that lacks just its last character would match hardly a title, so it counts as no
  // filter and every listed session stays.
  return needle === SESSION_MENTION_PREFIX.slice(0, -1) ? '' : needle;
}

function toRow({ sessionId, customTitle, prompt }: ListedSession): Suggestion {
  // Trimmed first, so a blank title falls through to the prompt and then to the id. The prompt
  // becomes the description only when a title has taken the label.
  const title = customTitle?.trim();
  const firstPrompt = prompt?.trim();
  return {
    label: title || firstPrompt || sessionId,
    value: escapeMentionTarget(SESSION_MENTION_PREFIX + sessionId),
    ...(title && firstPrompt && { description: firstPrompt }),
    sourceBadge: t('Session'),
    category: 'session',
  };
}

const lists = new Map<string, { sessions: readonly ListedSession[]; expiresAt: number }>();

async function listKnownSessions(cwd: string, nowMs: number): Promise<readonly ListedSession[]> {
  const known = lists.get(cwd);
  if (known && known.expiresAt > nowMs) return known.sessions;
  // A failure gives no rows and is not cached, so the next call tries again.
  try {
    const { SessionService } = await import('@tarn-code/core/sessions/store/sessionService');
    const { items } = await new SessionService(cwd).listSessions({ size: MAX_SESSIONS });
    lists.set(cwd, { sessions: items, expiresAt: nowMs + TIME_TO_LIVE_MS });
    return items;
  } catch {
    return [];
  }
}

/**
 * The filter sees only these, so a session beyond them is not found by typing more.
 */
const MAX_SESSIONS = 20;
const TIME_TO_LIVE_MS = 30_000;
