import type { ServerResponse } from 'node:http';

/** "cut" does what was asked for, and drops the line before the answer. */
export type Trouble = 'cut' | { status: number; body?: object };

/** What becomes of the next calls of a platform, by their kind. */
export class Troubles {
  private readonly waiting = new Map<string, Trouble[]>();

  add(call: string, trouble: Trouble): void {
    this.waiting.set(call, [...(this.waiting.get(call) ?? []), trouble]);
  }

  meet(call: string, response: ServerResponse): 'cut' | 'answered' | undefined {
    const trouble = this.waiting.get(call)?.shift();
    if (trouble === undefined || trouble === 'cut') return trouble;
    answerJson(response, trouble.status, trouble.body ?? {});
    return 'answered';
  }
}

export function answerJson(response: ServerResponse, status: number, answer: object): void {
  response.writeHead(status, { 'Content-Type': 'application/json' });
  response.end(JSON.stringify(answer));
}
