/** Old files are deleted while the user does something else. Loaded with the interface: keep it small. */

let lastInteractionAt = Date.now();

/** Called for each key and each prompt. */
export function noteInteraction(): void {
  lastInteractionAt = Date.now();
}

export function msSinceLastInteraction(): number {
  return Date.now() - lastInteractionAt;
}
