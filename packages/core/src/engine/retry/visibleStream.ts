import { getToolCallPreparations } from '../content/toolCallPreparations.ts';
import type {
  ContentGenerator,
  GenerateContentResponse,
} from '../contentGenerator/contentGenerator.ts';

type Answer = Awaited<ReturnType<ContentGenerator['generateContentStream']>>;

/**
 * Opens a streamed answer and waits until it shows something. Up to there a failure leaves no trace,
 * so the retry loop may ask again; used as `retryModelCall(() => openVisibleStream(…), …)`.
 */
export async function openVisibleStream(open: () => Promise<Answer>): Promise<Answer> {
  const source = (await open())[Symbol.asyncIterator]();
  const held: Array<IteratorResult<GenerateContentResponse>> = [];
  for (;;) {
    const step = await source.next();
    held.push(step);
    if (step.done || showsSomething(step.value)) break;
  }
  return {
    [Symbol.asyncIterator]: () => ({
      next: async () => held.shift() ?? source.next(),
      return: async value => (await source.return?.(value)) ?? { done: true, value },
    }),
  };
}

function showsSomething(response: GenerateContentResponse): boolean {
  const parts = response.candidates?.[0]?.content?.parts ?? [];
  return (
    getToolCallPreparations(response).length > 0 ||
    parts.some(part => part.text !== '' && Object.keys(part).length > 0)
  );
}
