/** What an agent is started with: its task, and the values for the placeholders of its instructions. */
export class ContextState {
  private readonly values = new Map<string, unknown>();

  constructor(values: Readonly<Record<string, unknown>> = {}) {
    for (const [key, value] of Object.entries(values)) this.values.set(key, value);
  }

  get(key: string): unknown {
    return this.values.get(key);
  }

  set(key: string, value: unknown): void {
    this.values.set(key, value);
  }

  get_keys(): string[] {
    return [...this.values.keys()];
  }
}

const PLACEHOLDER = /\$\{([A-Za-z_]\w*)\}/g;

/** Each name once, in the order in which they stand. */
export function findPlaceholders(template: string): string[] {
  return [...new Set([...template.matchAll(PLACEHOLDER)].flatMap(([, key]) => key ?? []))];
}

/** Fails when a placeholder has no value: the model would take it for a part of its instructions. */
export function templateString(template: string, context: ContextState): string {
  const known = new Set(context.get_keys());
  const missing = findPlaceholders(template).filter(key => !known.has(key));
  if (missing.length > 0) {
    throw new Error(`Missing context values for the following keys: ${missing.join(', ')}`);
  }
  return template.replace(PLACEHOLDER, (_, key: string) => String(context.get(key)));
}
