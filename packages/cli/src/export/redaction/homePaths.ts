/**
 * No text of an exported page may tell a home folder, also not inside of a link or hidden by
 * percent-encoding.
 */
import { homedir } from 'node:os';
import { normalizeNavigableUrl } from './navigableUrl.ts';

export const URL_HOME_PATH_OMITTED = '[link omitted: home folder]';
export const ENCODED_CONTENT_OMITTED = '[encoded text omitted]';
export const EXPORT_URL_PATTERN = /(?:https?:\/\/|data:image\/)[^\s"<>`]*/gi;

export type OmissionCode = 'url_home_path_omitted' | 'encoded_content_omitted';

export interface Redaction {
  text: string;
  omissions: OmissionCode[];
}

const SLASHES = '[/\\\\]+';
/** Of a longer row the last ones begin the path. Without a limit a text full of them takes minutes. */
const FIRST_SLASHES = '[/\\\\]{1,4}';
const NAME = `[^\\s/\\\\"'\`<>|:;,)\\]}]`;
/**
 * `src/home/index.ts` begins with no root; `-I/home/ann/lib` does, behind an option. What stands before
 * a path is looked at only where one begins: at each letter it would take most of the time.
 */
const ROOT =
  '(?=(?:[a-z]:)?[/\\\\])(?:(?<![\\w.~-])|(?<=(?:^|[\\s"\'=])--?[a-z][\\w-]{0,20}))(?:[a-z]:)?';
/** Up to and with the name of the user, also in `/mnt/c/Users/ann` and `/var/home/ann`. */
const USER_HOME = `${ROOT}${FIRST_SLASHES}(?:${NAME}{1,80}${SLASHES}){0,6}?(?:users|home)${SLASHES}${NAME}+`;

/** The home of this very user goes wherever it stands, whatever it is called. */
function createPattern(): RegExp {
  const own = homedir().replace(/(?<![/\\])[/\\]+$/, '');
  const homes = [...(own.length > 1 ? [escapeRegExp(own)] : []), `(?<![\\w.~/\\\\-])/root`].map(
    path => `${path}(?![\\w.-])`,
  );
  return new RegExp([...homes, USER_HOME].join('|'), 'gi');
}

function escapeRegExp(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
}

let cached: { home: string; pattern: RegExp } | undefined;

function getHomePattern(): RegExp {
  const home = homedir();
  if (cached?.home !== home) cached = { home, pattern: createPattern() };
  cached.pattern.lastIndex = 0;
  return cached.pattern;
}

export function redactHomePathStructures(text: string): Redaction {
  const omissions: OmissionCode[] = [];
  let shown = text;
  // What was taken out may leave two pieces that make up another one.
  for (let round = 0; round < MAX_ROUNDS; round++) {
    const redaction = redactOnce(shown);
    omissions.push(...redaction.omissions);
    const isStable = redaction.text === shown;
    shown = redaction.text;
    if (!containsUnredactedHomePath(shown, true)) return { text: shown, omissions };
    if (isStable) break;
  }
  return { text: ENCODED_CONTENT_OMITTED, omissions: [...omissions, 'encoded_content_omitted'] };
}

const MAX_ROUNDS = 5;

function redactOnce(text: string): Redaction {
  const omissions: OmissionCode[] = [];
  const pieces = splitAtLinks(text).map(({ text: piece, isLink }) => {
    const isImage = isLink && /^data:image\//i.test(piece);
    if (isLink && !(isImage && revealsHome(decode(piece) ?? piece))) {
      if (isImage || !shouldOmitHttpUrlToken(piece)) return piece;
      omissions.push('url_home_path_omitted');
      return URL_HOME_PATH_OMITTED;
    }
    const redaction = redactNonHttpHomePathStructures(piece);
    omissions.push(...redaction.omissions);
    return redaction.text;
  });
  return { text: pieces.join(''), omissions };
}

/** For what stands between links. */
export function redactNonHttpHomePathStructures(text: string): Redaction {
  const plain = replaceHomes(text);
  const omissions: OmissionCode[] = [];
  // Word by word: one that hides something takes no others with it.
  const shown = mapEncodedWords(plain, word => {
    const decoded = decode(word);
    if (decoded === undefined) {
      omissions.push('encoded_content_omitted');
      return ENCODED_CONTENT_OMITTED;
    }
    if (!revealsHome(decoded)) return word;
    return replaceHomes(decoded).replace(/(?:\[home\]){2,}/g, '[home]');
  });
  const files = shown.replace(
    /file:[/\\]*(?:[^\s/[\]]{1,255}\/)?(?:[a-z]:\/)?\[home\]/gi,
    'file://[home]',
  );
  return { text: files, omissions };
}

const ENCODED = /%[0-9a-f]{2}/i;

/** In one pass, however long a word is. */
function mapEncodedWords(text: string, change: (word: string) => string): string {
  if (!ENCODED.test(text)) return text;
  return text
    .split(/(\s+)/)
    .map(word => (ENCODED.test(word) ? change(word) : word))
    .join('');
}

function replaceHomes(text: string): string {
  return text.replace(getHomePattern(), '[home]');
}

function revealsHome(text: string): boolean {
  return getHomePattern().test(text);
}

/** A `%` without two digits behind it is a sign like any other. Nothing for what is no text. */
function decode(text: string): string | undefined {
  try {
    return decodeURIComponent(text.replace(/%(?![0-9a-f]{2})/gi, '%25'));
  } catch {
    return undefined;
  }
}

export function shouldOmitHttpUrlToken(link: string): boolean {
  const [, authority] = /^https?:\/\/([^/?#]*)/i.exec(link) ?? [];
  if (authority === undefined) return false;
  const decoded = decode(link);
  const host = decode(authority);
  if (decoded === undefined || host === undefined || revealsHome(host)) return true;
  if (hasAmbiguousUrlHomePath(decoded)) return true;
  const isOdd = authority === '' || /[(),;|'\\]/.test(authority);
  const reveals = revealsHome(decoded.slice(decoded.indexOf('//') + 2 + host.length));
  return reveals && (isOdd || normalizeNavigableUrl(link) === undefined);
}

/** A path that comes behind the end of the link's own path is one of a machine. */
export function hasAmbiguousUrlHomePath(text: string): boolean {
  let isDelimited = false;
  let depth = 0;
  for (let index = 0; index < text.length; index++) {
    const sign = text[index] ?? '';
    if (isDelimited && (sign === '/' || sign === '\\')) {
      if (/^(?:users|home)[/\\][^/\\\s]/i.test(text.slice(index + 1, index + 8))) return true;
    }
    if (sign === '(') depth++;
    else if (sign === ')' && depth > 0) depth--;
    else if (sign === ')' || /[?#&,;|'\\]/.test(sign)) isDelimited = true;
  }
  return false;
}

/** The last look at a finished document. */
export function containsUnredactedHomePath(text: string, isPercentDecoded: boolean): boolean {
  return splitAtLinks(text).some(({ text: piece, isLink }) => {
    if (isLink && !/^data:image\//i.test(piece)) return shouldOmitHttpUrlToken(piece);
    if (revealsHome(piece)) return true;
    let reveals = false;
    if (isPercentDecoded) {
      mapEncodedWords(piece, word => {
        reveals ||= revealsHome(decode(word) ?? '');
        return word;
      });
    }
    return reveals;
  });
}

function splitAtLinks(text: string): Array<{ text: string; isLink: boolean }> {
  const pieces: Array<{ text: string; isLink: boolean }> = [];
  let end = 0;
  for (const { index, 0: link } of text.matchAll(EXPORT_URL_PATTERN)) {
    pieces.push({ text: text.slice(end, index), isLink: false }, { text: link, isLink: true });
    end = index + link.length;
  }
  pieces.push({ text: text.slice(end), isLink: false });
  return pieces.filter(({ text: piece }) => piece !== '');
}
