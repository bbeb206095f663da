/** The least that one call of the read tool may give back, and what it gives by default. */
export const READ_FILE_CHAR_CAP = 60_000;
