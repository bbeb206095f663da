import type { Request } from 'express';
import { hostedService } from '../services/hostedService.ts';

/** Files on their way into the daemon, which has each of them in memory. */
export const uploads = hostedService('uploads', () => new Uploads());

export class Uploads {
  private running = 0;
  private readonly waiting: Array<() => void> = [];

  /** `store` gets the bytes as they were sent. `assertSize` throws when there are too many of them. */
  async take<Result>(
    request: Request,
    assertSize: (bytes: number) => void,
    store: (bytes: Buffer) => Promise<Result>,
  ): Promise<Result> {
    if (this.running >= MAX_AT_A_TIME) await new Promise<void>(go => this.waiting.push(go));
    else this.running++;
    try {
      return await store(await readRawBody(request, assertSize));
    } catch (error) {
      // Without this, a client that is still sending would never read the answer.
      request.resume();
      throw error;
    } finally {
      // The next one takes over the place.
      const next = this.waiting.shift();
      if (next) next();
      else this.running--;
    }
  }
}

async function readRawBody(request: Request, assertSize: (bytes: number) => void): Promise<Buffer> {
  const announced = Number(request.headers['content-length']);
  assertSize(announced || 0);
  // Written to its place at once, so that the file is never in memory twice.
  const whole = announced > 0 ? Buffer.allocUnsafe(announced) : undefined;
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    whole?.set(chunk, size);
    size += chunk.length;
    assertSize(size);
    if (!whole) chunks.push(chunk);
  }
  return whole ?? Buffer.concat(chunks);
}

const MAX_AT_A_TIME = 4;
