/** The id of a prompt is `<session id>########<number>`; all that it leads to carries it. */
export const PROMPT_MARK = '########';

export function createPromptId(sessionId: string, number: number): string {
  return `${sessionId}${PROMPT_MARK}${number}`;
}

/** The number of a prompt of this session; nothing for any other text. */
export function readPromptNumber(promptId: string, sessionId: string): number | undefined {
  const start = `${sessionId}${PROMPT_MARK}`;
  const number = promptId.startsWith(start) ? promptId.slice(start.length) : '';
  return /^\d{1,15}$/.test(number) ? Number(number) : undefined;
}
