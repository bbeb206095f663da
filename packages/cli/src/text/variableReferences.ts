/** `$NAME` and `${NAME}`. */
export const VARIABLE_REFERENCE = /\$(?:(\w+)|\{([^}]+)\})/g;

/** As they are written. */
export function findVariableReferences(text: string): string[] {
  return text.match(VARIABLE_REFERENCE) ?? [];
}
