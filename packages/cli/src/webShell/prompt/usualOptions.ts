import type { ConfigOption } from '../../daemonClient/session/sessionFacts.ts';

// A new conversation has no session yet that could tell which modes and models there are. So the page shows those
// with which the last one began.

export function readUsualOptions(): readonly ConfigOption[] {
  try {
    const options = JSON.parse(localStorage.getItem(KEY) ?? '[]');
    return Array.isArray(options) ? options : [];
  } catch {
    return [];
  }
}

export function rememberUsualOptions(options: readonly ConfigOption[]): void {
  try {
    localStorage.setItem(KEY, JSON.stringify(options));
  } catch {
    // Full, or switched off by the user. The next conversation begins without the choice.
  }
}

const KEY = 'tarn-usual-options';
