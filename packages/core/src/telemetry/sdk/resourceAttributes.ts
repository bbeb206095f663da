/** What stands on everything that is exported, from the environment and from the settings. */

export function parseOtelResourceAttributes(
  text: string | undefined,
  warnings: string[] = [],
): Record<string, string> {
  // A later entry with the same key replaces the earlier one: a=1,a=3 gives 3.
  const attributes = new Map<string, string>();
  for (const piece of (text ?? '').split(',').map(each => each.trim())) {
    if (!piece) continue;
    // The first equals sign ends the key, so k=x=y has the value x=y.
    const end = piece.indexOf('=');
    if (end < 0) {
      warnings.push(
        `Skipping malformed OTEL_RESOURCE_ATTRIBUTES entry: "${piece}" (hint: percent-encode literal commas as %2C)`,
      );
      continue;
    }
    const rawKey = piece.slice(0, end).trim();
    const rawValue = piece.slice(end + 1).trim();
    // An entry such as =x is dropped without a warning.
    if (!rawKey) continue;
    const key = decode(rawKey, () =>
      warnings.push(
        `Invalid percent-encoding in OTEL_RESOURCE_ATTRIBUTES key "${rawKey}", using raw key`,
      ),
    );
    const value = decode(rawValue, () =>
      warnings.push(
        `Invalid percent-encoding in OTEL_RESOURCE_ATTRIBUTES for key "${key}", using raw value`,
      ),
    );
    attributes.set(key, value);
  }
  return Object.fromEntries(attributes);
}

/**
 * Runs after the text is split, so %2C can stand for a comma in a value. decodeURIComponent throws
 * on bytes that are no UTF-8, such as %FF; the raw text is kept then.
 */
function decode(text: string, warn: () => void): string {
  try {
    return decodeURIComponent(text);
  } catch {
    warn();
    return text;
  }
}

export function coerceStringResourceAttributes(
  value: unknown,
  warnings: string[] = [],
): Record<string, string> {
  if (value === undefined || value === null) return {};
  if (typeof value !== 'object' || Array.isArray(value)) {
    warnings.push('settings.telemetry.resourceAttributes must be an object; ignoring');
    return {};
  }
  const attributes = new Map<string, string>();
  // Bad entries are left out one by one and the rest stay. Keys are trimmed, values are kept as
  // they are, and null is reported as an object, since typeof says so.
  for (const [name, each] of Object.entries(value)) {
    const key = name.trim();
    if (!key) {
      warnings.push(
        'settings.telemetry.resourceAttributes has an empty or whitespace-only key; ignoring',
      );
    } else if (typeof each === 'string') attributes.set(key, each);
    else {
      warnings.push(
        `settings.telemetry.resourceAttributes value for "${key}" must be a string (got ${typeof each}); ignoring`,
      );
    }
  }
  return Object.fromEntries(attributes);
}
