/*
 * Turns the body of a setup request into a checked update, or throws an error with a code and an
 * HTTP status that the client can tell apart. `parseUpdate` checks the fields one after the other
 * and copies only those it knows, so the first wrong field decides the error. The same error class
 * serves the installer and the controller, which pass other statuses than the usual 400.
 */
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';

export class LiveSetupError extends ServeError {
  override readonly name = 'LiveSetupError';

  constructor(message: string, code: string, status = 400) {
    super(message, { status, code });
  }
}

export type ApiKeyMutation = { operation: 'replace'; value: string } | { operation: 'clear' };

export interface LiveSetupUpdate {
  enabled?: boolean;
  /** Empty for the usual one. */
  shortcut?: string;
  apiKey?: ApiKeyMutation;
}

export function parseUpdate(body: Readonly<Record<string, unknown>>): LiveSetupUpdate {
  const { enabled, shortcut, apiKey } = body;
  if (enabled !== undefined && typeof enabled !== 'boolean') {
    throw new LiveSetupError('enabled must be a boolean.', 'invalid_live_enabled');
  }
  // Also false when no shortcut is given, which is why absence is tested separately below. An
  // empty string passes and means the usual shortcut.
  const isShortcut = typeof shortcut === 'string' && shortcut.length <= MAX_SHORTCUT_LENGTH;
  if (shortcut !== undefined && !isShortcut) {
    throw new LiveSetupError(
      'shortcut must be an Electron accelerator or an empty string.',
      'invalid_live_shortcut',
    );
  }
  // Spreading `false` adds nothing, so a field that wasn't sent is absent from the update. `{
  // enabled: false }` still counts as one setting, while an object with unknown names alone ends
  // up empty and is refused.
  const update: LiveSetupUpdate = {
    ...(enabled !== undefined && { enabled }),
    ...(isShortcut && { shortcut }),
    ...(apiKey !== undefined && { apiKey: parseApiKeyMutation(apiKey) }),
  };
  if (Object.keys(update).length > 0) return update;
  const message = 'At least one Live Voice setting is required.';
  throw new LiveSetupError(message, 'empty_live_setup_update');
}

/** Said plainly, so that a form that was sent with an empty field takes no key away. */
function parseApiKeyMutation(given: unknown): ApiKeyMutation {
  if (isRecord(given)) {
    const { operation, value } = given;
    if (operation === 'clear') return { operation };
    // Blanks are trimmed only for this test. The value goes on as it was sent, and its length is
    // counted with them.
    const isKey =
      typeof value === 'string' && value.trim() !== '' && value.length <= MAX_KEY_LENGTH;
    if (operation === 'replace' && isKey) return { operation, value };
  }
  throw new LiveSetupError(
    'apiKey must be an explicit replace or clear operation.',
    'invalid_live_api_key',
  );
}

const MAX_SHORTCUT_LENGTH = 128;
const MAX_KEY_LENGTH = 4_096;
