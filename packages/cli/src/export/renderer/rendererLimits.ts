/** What the page can draw. */
export const EXPORT_TRANSCRIPT_RENDERER_LIMITS = {
  maxBlocks: 10_000,
  maxEnvelopeBytes: 32 * 1024 * 1024,
};
