export interface QueuedUserMessage {
  /** What goes to the model. */
  text: string;
  /** As the user typed it, before any expansion. */
  submittedPrompt?: string;
  key: string;
}

export interface AggregatedUserTurn {
  kind: 'user';
  modelText: string;
  turnKey: string;
  submittedPrompt: string;
}

/** Several waiting prompts become one turn. */
export function aggregateUserMessages(messages: readonly QueuedUserMessage[]): AggregatedUserTurn {
  return {
    kind: 'user',
    modelText: messages.map(({ text }) => text).join('\n\n'),
    submittedPrompt: messages
      .map(({ text, submittedPrompt }) => submittedPrompt ?? text)
      .join('\n\n'),
    turnKey: messages[0]?.key ?? '',
  };
}
