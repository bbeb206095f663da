/** The outcome of one attempt to compress a conversation. The numbers are stored in transcripts. */
export const CompressionStatus = {
  COMPRESSED: 1,
  COMPRESSION_FAILED_INFLATED_TOKEN_COUNT: 2,
  COMPRESSION_FAILED_TOKEN_COUNT_ERROR: 3,
  COMPRESSION_FAILED_EMPTY_SUMMARY: 4,
  NOOP: 5,
  COMPRESSION_FAILED_OUTPUT_TRUNCATED: 6,
  COMPRESSION_FAILED_API_ERROR: 7,
} as const;
export type CompressionStatus = (typeof CompressionStatus)[keyof typeof CompressionStatus];

/** `COMPRESSED` and `NOOP` are none. */
export function isCompressionFailureStatus(status: number): boolean {
  const { COMPRESSED, NOOP, ...failures } = CompressionStatus;
  return Object.values(failures).some(failure => failure === status);
}

export interface ChatCompressionInfo {
  /** Without `COMPRESSED` the current prompt size, which consumers carry forward; 0 says nothing. */
  originalTokenCount: number;
  /** Meaningful with `COMPRESSED` only. */
  newTokenCount: number;
  compressionStatus: CompressionStatus;
  originalTokenCountIsEstimated?: boolean;
  newTokenCountIsEstimated?: boolean;
}
