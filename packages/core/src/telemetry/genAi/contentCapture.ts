export interface ContentCapture {
  /** Whether texts of prompts and answers may leave the machine. */
  isEnabled: boolean;
  maxLength: number;
}

/** What the user has allowed. */
export const contentCapture: ContentCapture = { isEnabled: false, maxLength: 0 };
