import { existsSync } from 'node:fs';
import { rememberUsedKeys, rememberUsedPassword } from '@tarn-code/core/secrets/usedKeys';
import { MARKED_KEY } from '@tarn-code/core/utils/text/secretPatterns';
import { dotEnvSourcedKeys } from './environment.ts';

/**
 * `env` would show the model whatever the user's shell holds for other programs. What the project keeps
 * in a file stays as it is there, or the agent could not change that file.
 */
export function rememberEnvironmentKeys(): void {
  const own = Object.entries(process.env).filter(([name]) => !dotEnvSourcedKeys.has(name));
  for (const [name, value = ''] of own) {
    const password = /^\w+:\/\/[^/@:]*:([^/@]+)@/.exec(value)?.[1];
    if (password) rememberUsedPassword(password);
    else if (value.search(MARKED_KEY) === 0) rememberUsedKeys(value);
    else if (KEY_NAME.test(name) && KEY_VALUE.test(value) && !isPath(value)) {
      (/PASS/i.test(name) ? rememberUsedPassword : rememberUsedKeys)(value);
    }
  }
}

const KEY_NAME = /(?:TOKEN|SECRET|PASS(?:WORD|WD|PHRASE)?|CREDENTIALS?|KEY|PAT|AUTH)(?:_|$)/i;
/** No address and no sentence. */
const KEY_VALUE = /^(?=.*\d)(?!\w+:\/\/|[a-z]:\\)\S+$/i;

/** Keys may begin with a slash, too. */
function isPath(value: string): boolean {
  return /^(?:~|\.{1,2}\/)/.test(value) || (value.startsWith('/') && existsSync(value));
}
