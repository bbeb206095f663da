/** `$NAME` and `${NAME}`. Without a limit, many brackets that never end would keep us busy for minutes. */
export const VARIABLE_REFERENCE = /\$(?:(\w+)|\{([^}]{1,1000})\})/g;

/** As they are written. */
export function findVariableReferences(text: string): string[] {
  return text.match(VARIABLE_REFERENCE) ?? [];
}
