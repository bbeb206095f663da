import type { FunctionCall } from '../content/contentTypes.ts';

/**
 * Some servers number the calls of an answer, and begin with the same number for each of them. Only a
 * call that is equal to the first one is a repetition, and keeps its id.
 */
export function separateSharedIds(calls: readonly FunctionCall[]): FunctionCall[] {
  const contents = new Map<string, string>();
  return calls.map(call => {
    const { id, name, args } = call;
    if (!id) return call;
    const content = JSON.stringify([name, args]);
    let ownId = id;
    for (let count = 2; (contents.get(ownId) ?? content) !== content; count++) {
      ownId = `${id}_${count}`;
    }
    contents.set(ownId, content);
    return ownId === id ? call : { ...call, id: ownId };
  });
}
