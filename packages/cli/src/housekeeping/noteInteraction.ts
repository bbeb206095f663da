/** Old files are deleted while the user does something else. Loaded with the interface: keep it small. */

/** The start counts as well, whenever this file is loaded. */
let lastInteractionAt = performance.timeOrigin;

/** Called for each key and each prompt. */
export function noteInteraction(): void {
  lastInteractionAt = Date.now();
}

export function msSinceLastInteraction(): number {
  return Date.now() - lastInteractionAt;
}
