/** The fixed texts of outputs that were saved to a file. Loop detection and compression read them back. */

export const PERSISTED_OUTPUT_OPEN = '<persisted-output>';
export const PERSISTED_OUTPUT_CLOSE = '</persisted-output>';
export const OUTPUT_TOO_LARGE_PREFIX = 'Output too large (';

/** Begins an output of which only some lines are left. */
export const TOOL_OUTPUT_TRUNCATED_PREFIX = 'Tool output shortened.';

/** What every stand-in for a saved output begins with. */
export const STUB_PRODUCER_PREFIXES: readonly string[] = [
  `${PERSISTED_OUTPUT_OPEN}\n${OUTPUT_TOO_LARGE_PREFIX}`,
  OUTPUT_TOO_LARGE_PREFIX,
  TOOL_OUTPUT_TRUNCATED_PREFIX,
];

/** Stands at the start of a line, with 64 hexadecimal digits behind it. */
export const FULL_OUTPUT_DIGEST_LABEL = 'Full output SHA-256: ';

export const PREVIEW_SIZE_CHARS = 2_000;

/** Behind these markers nothing differs between two stand-ins for the same output. */
export const STUB_PREVIEW_MARKER = `Preview (up to ${PREVIEW_SIZE_CHARS} chars):`;
export const STUB_TRUNCATED_PART_MARKER = 'Shortened output:';
