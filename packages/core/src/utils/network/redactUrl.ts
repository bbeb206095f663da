/**
 * Takes user names and passwords out of every URL of a text, and masks the values of query
 * parameters that hold secrets.
 */
export function redactUrlCredentials(text: string): string {
  return text.replace(URLS, url =>
    url
      .replace(USER_INFORMATION, '$1')
      .replace(PARAMETERS, (parameter, name: string, value?: string) =>
        value !== undefined && holdsSecret(name) ? `${name}=[redacted]` : parameter,
      ),
  );
}

const URLS = /\b[a-z][a-z0-9+.-]{0,30}:\/\/[^\s"<>]+/gi;

/** Passwords are often written with a bare at sign, so the last one before the path counts. */
const USER_INFORMATION = /^([^:]+:\/\/)[^/?#\\]*@/;
/** With the sign in front of the name. What has no value is read as well, so that nothing is read twice. */
const PARAMETERS = /([?&#;][^=&#;]+)(=[^&#;]*)?/g;

/** Addresses are also put together with a question mark too many: `/x?a?key=1`. */
function holdsSecret(name: string): boolean {
  return name.split(/[?&#;]/).some(part => SECRET_NAMES.test(part));
}

const SECRET_NAMES =
  /token|secret|passw|pwd|credential|signature|api[-_]?key|access[-_]?key|private[-_]?key|^(?:key|sig|auth|authorization|code|session)$/i;
