/**
 * The forms in which programs write a key by themselves: in JSON, in an address, in a page, in a line for the
 * shell, and in the header that signs in with it.
 *
 * The first letter may be missing: what stands in front of a key can make one character of both, as in `\x81s`.
 */
export function describeForms(key: string): RegExp {
  const [first = '', ...rest] = (key.match(/\\+|[^\\]/gu) ?? []).map(describeSign);
  const escaped = `${first}?${rest.join('')}`;
  return new RegExp([escaped, ...encodeInside(key), ...readInPairs(key)].join('|'), 'g');
}

/** `p%40ss` is `p@ss`. */
export function decodeAddressPart(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Each repetition has a limit: a text made for it would else cost minutes. */
function describeSign(sign: string): string {
  if (/^[A-Za-z\d]$/.test(sign)) return sign;
  const bytes = [...Buffer.from(sign)].map(
    byte => `%(?:25){0,2}${anyCase(byte.toString(16).padStart(2, '0'))}`,
  );
  // How many there are depends on how often a text was quoted.
  if (sign.startsWith('\\')) return `(?:\\\\{1,16}|${bytes.join('')})`;
  const code = anyCase(sign.codePointAt(0)!.toString(16).padStart(4, '0'));
  const forms = [
    `\\\\{0,3}${sign.replace(/[$^.*+?()[\]{}|/]/, '\\$&')}`,
    bytes.join(''),
    `\\\\{1,3}u${code}`,
  ];
  const name = ENTITIES.get(sign);
  if (name) forms.push(`&(?:amp;){0,2}${name};`);
  return `(?:${forms.join('|')})`;
}

function anyCase(digits: string): string {
  return digits.replace(/[a-f]/g, letter => `[${letter}${letter.toUpperCase()}]`);
}

const ENTITIES: ReadonlyMap<string, string> = new Map([
  ['&', 'amp'],
  ['<', 'lt'],
  ['>', 'gt'],
  ['"', '(?:quot|#34)'],
  ["'", '(?:apos|#0*39|#x27)'],
]);

/**
 * In base64, three bytes become four letters. So a key looks one of three ways, by the length of what stands
 * before it, such as the user's name. Letters that also depend on its neighbours are left out.
 */
function encodeInside(key: string): string[] {
  const bytes = Buffer.from(key);
  return [0, 1, 2].flatMap(before => {
    const rest = bytes.subarray((3 - before) % 3);
    const inner = rest.subarray(0, rest.length - (rest.length % 3)).toString('base64');
    // Fewer could be a part of anything.
    return inner.length >= 8
      ? inner.replace(/[+/]/g, sign => (sign === '+' ? '[+-]' : '[/_]'))
      : [];
  });
}

/**
 * Behind a byte-order mark each two letters are taken for one character, mostly a Chinese one. As above, it depends on
 * the place where the key begins.
 */
function readInPairs(key: string): string[] {
  const bytes = Buffer.from(key);
  return [0, 1].flatMap(start => {
    const pairs = bytes.subarray(start, bytes.length - ((bytes.length - start) % 2));
    return [pairs, Buffer.from(pairs).swap16()].map(it => it.toString('utf16le'));
  });
}
