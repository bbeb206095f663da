/*
 * Builds the changes that add a server to the list of excluded ones or take it out. Each gets the
 * value present at the time of writing, and anything but an array counts as an empty list.
 */
import { isExcludedServer } from '@tarn-code/core/mcp/mcpServerConfig';

/** For `changeEntry` of `mcp.excluded`: other sessions write the list, too. */
export function excludeServer(name: string): (present: unknown) => unknown {
  return present => {
    const excluded = readList(present);
    return isExcludedServer(name, excluded) ? excluded : [...excluded, name];
  };
}

export function includeServer(name: string): (present: unknown) => unknown {
  return present => {
    const excluded = readList(present);
    // With nothing to remove, the value goes back untouched, even if it is no list.
    return excluded.includes(name) ? excluded.filter(entry => entry !== name) : present;
  };
}

function readList(present: unknown): string[] {
  return Array.isArray(present) ? present : [];
}
