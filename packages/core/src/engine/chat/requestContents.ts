import type { Content, Part } from '../content/contentTypes.ts';
import { appendCuratedContent, extractCuratedHistory } from './historyRepair.ts';

/**
 * The conversation as it is sent. Curating may have dropped a call whose answer is still there, or the
 * other way round; providers refuse both, so such pieces stay in the history but not in the request.
 */
export function buildRequestContents(history: readonly Content[]): Content[] {
  const curated = extractCuratedHistory(history);
  const contents: Content[] = [];
  for (let index = 0; index < curated.length; ) {
    const start = index;
    while (curated[index]?.role === 'model') index++;
    const answers = curated[index]?.role === 'user' ? curated[index++] : undefined;
    const calls = curated.slice(start, answers ? index - 1 : index);
    if (answers?.parts?.length && isTalk(answers) && calls.every(isTalk)) {
      for (const turn of calls) contents.push(turn);
      appendCuratedContent(contents, answers);
      continue;
    }
    contents.push(...matchCalls(calls, answers));
    if (answers) {
      const parts = matchAnswers(answers, calls);
      if (parts.length > 0) appendCuratedContent(contents, { ...answers, parts });
    }
  }
  return contents;
}

/** Whether nothing is to be matched. */
function isTalk({ parts = [] }: Content): boolean {
  return !parts.some(part => part.functionCall || part.functionResponse);
}

/** The turns with those calls only that are answered. */
function matchCalls(turns: readonly Content[], answers: Content | undefined): Content[] {
  const answered = new Set(answers?.parts?.map(part => keyOf(part.functionResponse)));
  return turns.flatMap(turn => {
    const parts = turn.parts ?? [];
    const kept = parts.filter(
      ({ functionCall }) => !functionCall || answered.has(keyOf(functionCall)),
    );
    if (kept.length === parts.length) return [turn];
    // Thoughts that led to nothing but the lost calls mean nothing without them.
    return kept.some(part => !part.thought) ? [{ ...turn, parts: kept }] : [];
  });
}

/** Answers first, once each and only to these calls, then everything else. */
function matchAnswers({ parts = [] }: Content, calls: readonly Content[]): Part[] {
  const asked = new Set(
    calls.flatMap(turn => turn.parts ?? []).map(({ functionCall }) => keyOf(functionCall)),
  );
  // Of two, the later one is the real result: the other says that there was none yet.
  const answers = new Map<string, Part>();
  for (const part of parts) {
    const key = keyOf(part.functionResponse);
    if (key !== undefined && asked.has(key)) answers.set(key, part);
  }
  return [...answers.values(), ...parts.filter(part => !part.functionResponse)];
}

/** Histories from elsewhere may lack ids; there the tool's name must do. */
function keyOf(item: { id?: string; name?: string } | undefined): string | undefined {
  return item && (item.id ? `id ${item.id}` : `name ${item.name}`);
}
