/**
 * Takes user names and passwords out of every URL of a text, and masks the values of query
 * parameters that hold secrets.
 */
export function redactUrlCredentials(text: string): string {
  return text.replace(URLS, url =>
    url
      .replace(USER_INFORMATION, '$1')
      .replace(PARAMETERS, (parameter, start, name) =>
        SECRET_NAMES.test(name) ? `${start}${name}=[redacted]` : parameter,
      ),
  );
}

const URLS = /\b[a-z][a-z0-9+.-]{0,30}:\/\/[^\s"<>]+/gi;

/** Passwords are often written with a bare at sign, so the last one before the path counts. */
const USER_INFORMATION = /^([^:]+:\/\/)[^/?#\\]*@/;
const PARAMETERS = /([?&#;])([^?=&#;]+)=[^&#;]*/g;
const SECRET_NAMES =
  /token|secret|passw|pwd|credential|signature|api[-_]?key|access[-_]?key|private[-_]?key|^(?:key|sig|auth|authorization|code|session)$/i;
