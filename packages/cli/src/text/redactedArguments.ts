import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';
import { findSecret } from '@tarn-code/core/utils/text/secretPatterns';

export const REDACTED_SECRET = '[redacted]';

/** Programs get their keys as arguments, too: `--token x`, `-e API_KEY=x`. */
export function redactArguments(given: readonly string[]): string[] {
  return given.map((argument, index) => {
    const isValue = SECRET_OPTION.test(given[index - 1] ?? '') && !argument.startsWith('-');
    if (isValue) return REDACTED_SECRET;
    const [, name = ''] = /^([\w.-]+=)/.exec(argument) ?? [];
    if (SECRET_NAME.test(name)) return `${name}${REDACTED_SECRET}`;
    const shown = redactUrlCredentials(argument);
    return findSecret(shown) ? REDACTED_SECRET : shown;
  });
}

const SECRET_NAME =
  /token|secret|passw|credential|(?:api|access|private)[-_]?key|auth(?!or)|header/i;
const SECRET_OPTION = new RegExp(`^(?:-H$|-(?=[\\w-]*$).*(?:${SECRET_NAME.source}))`, 'i');
