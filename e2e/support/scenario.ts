/** What most scenarios begin with: a model that answers by script, and a trusted project. */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { afterEach, beforeEach, expect } from 'vitest';

export let server: ModelServer;
export let home: TestHome;

/**
 * Makes both anew for each test of the file. Called before the file's own `beforeEach` and `afterEach`,
 * so that these find them.
 */
export function useModelAndHome(): void {
  beforeEach(async () => {
    server = await startModelServer();
    home = createTestHome();
    home.trustProject();
  });

  afterEach(async () => {
    await server.close();
    home.remove();
    // The server refuses, as providers do, a conversation that is not in order.
    expect(server.requests.flatMap(request => request.refusal ?? [])).toEqual([]);
  });
}

/** From now on the project is a new one, about which the user is asked. */
export function forgetTrust(): void {
  rmSync(join(home.tarnHome, 'trusted-folders.json'));
}
