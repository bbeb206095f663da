/**
 * Whether a value is nested so deeply that copying, comparing or writing it would exceed the stack.
 * Goes through it level by level and so needs no stack itself.
 */
export function isNestedTooDeeply(value: unknown): boolean {
  let level = [value];
  for (let depth = 0; level.length > 0; depth++) {
    if (depth > MAX_DEPTH) return true;
    level = level.flatMap(item =>
      typeof item === 'object' && item !== null ? Object.values(item) : [],
    );
  }
  return false;
}

const MAX_DEPTH = 500;
