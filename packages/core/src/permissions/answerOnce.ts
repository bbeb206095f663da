/** The verdict asks a program for the same thing as the text of the question does. */
export function answerOnce<Answer>(question: unknown, find: () => Promise<Answer>): Promise<Answer>;
export function answerOnce(question: unknown, find: () => Promise<unknown>): Promise<unknown> {
  const key = JSON.stringify(question);
  const known = answers.get(key);
  if (known) return known;
  const answer = find().finally(
    () => void setTimeout(() => answers.delete(key), REMEMBERED_MS).unref(),
  );
  answers.set(key, answer);
  return answer;
}

const answers = new Map<string, Promise<unknown>>();
const REMEMBERED_MS = 1_000;
