/** Marks what hooks add to a prompt, so that views of the conversation can hide exactly that. */
export const USER_PROMPT_SUBMIT_CONTEXT_OPEN = '<user-prompt-submit-hook>';
export const USER_PROMPT_SUBMIT_CONTEXT_CLOSE = '</user-prompt-submit-hook>';

/** Tags inside the text are broken: they would end the block early. */
export function wrapUserPromptSubmitContext(text: string): string {
  const inner = text.replace(/<(?=\/?user-prompt-submit-hook>)/gi, '&lt;');
  return `${USER_PROMPT_SUBMIT_CONTEXT_OPEN}\n${inner}\n${USER_PROMPT_SUBMIT_CONTEXT_CLOSE}`;
}

/** What the user has typed of texts that `admitText` has given. */
export function hideUserPromptSubmitContext(text: string): string {
  return text.replace(ADDED_CONTEXT, '');
}

const ADDED_CONTEXT =
  /\n\n<user-prompt-submit-hook>\n(?:(?!<user-prompt-submit-hook>)[\s\S])*?\n<\/user-prompt-submit-hook>(?=\n\n|$)/g;
