/** Whether a branch may have the name. Who gives it to git as an argument refuses a dash in front. */
export function isValidRefName(name: string): boolean {
  if (name === '' || name === 'HEAD') return false;
  if (/^[/.]|[/.]$|\.lock$/.test(name)) return false;
  if (/\.\.|\/\/|\/\.|\.\/|\.lock\/|@\{/.test(name)) return false;
  if (FORBIDDEN_CHARACTERS.test(name)) return false;
  return name.split('/').every(part => part.length <= MAX_REF_COMPONENT_LENGTH);
}

const FORBIDDEN_CHARACTERS = /[\x00-\x20\x7f~^:?*[\\]/;
const MAX_REF_COMPONENT_LENGTH = 255;

/** The branches that were checked out last, newest first, of the subjects that the reflog has for HEAD. */
export function parseRecentBranches(subjects: string, head: string | undefined): string[] {
  const found = new Set<string>();
  for (const line of subjects.split('\n')) {
    if (!line.startsWith(CHECKOUT)) continue;
    const to = line.indexOf(' to ', CHECKOUT.length);
    const name = to < 0 ? '' : line.slice(to + ' to '.length);
    if (name === '' || name === head || /^[\da-f]{7,40}$/.test(name)) continue;
    found.add(name);
    if (found.size === MAX_RECENT_BRANCHES) break;
  }
  return [...found];
}

const CHECKOUT = 'checkout: moving from ';
const MAX_RECENT_BRANCHES = 10;

/**
 * Whether a branch, tag or commit may be checked out under this name. `@{-1}` and the like would depend
 * on what others have done since, and a dash in front makes an option.
 */
export function isValidCheckoutRef(ref: string): boolean {
  return ref === 'HEAD' || (!ref.startsWith('-') && isValidRefName(ref));
}
