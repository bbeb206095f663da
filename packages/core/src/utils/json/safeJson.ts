import { isRecord } from './isRecord.ts';

/** JSON of any value. What refers to an object that it lies in is written as "[Circular]". */
export function safeJsonStringify(value: unknown, indent?: string | number): string {
  const ancestors: unknown[] = [];
  const json: string | undefined = JSON.stringify(
    value,
    function (this: unknown, _key, member: unknown) {
      if (typeof member !== 'object' || member === null) return member;
      // `this` holds the member; what came after it on the way here is finished.
      while (ancestors.length > 0 && ancestors.at(-1) !== this) ancestors.pop();
      if (ancestors.includes(member)) return '[Circular]';
      ancestors.push(member);
      return member;
    },
    indent,
  );
  return json ?? String(value);
}

/** Equal values give equal texts, in whatever order the members of their objects were written. */
export function canonicalJsonStringify(value: unknown): string {
  return JSON.stringify(value, (_key, member: unknown) =>
    isRecord(member)
      ? Object.fromEntries(Object.entries(member).sort(([a], [b]) => (a < b ? -1 : 1)))
      : member,
  );
}

/** The same JSON value in a form that can neither open nor close a tag around it. */
export function escapeJsonTagCharacters(json: string): string {
  return json.replaceAll('<', '\\u003c').replaceAll('>', '\\u003e').replaceAll('&', '\\u0026');
}
