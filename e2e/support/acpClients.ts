/** What the scenarios with an agent behind a protocol have in common. */
import { type AcpClientOptions, AcpTestClient } from '@tarn-code/testkit/acp/acpClient';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { afterEach, beforeEach, expect } from 'vitest';

export interface AcpScene {
  server: ModelServer;
  home: TestHome;
  connect(options?: Partial<AcpClientOptions>): Promise<AcpTestClient>;
}

/** A home, a model and clients for each test of a file. */
export function useAcpScene(): AcpScene {
  let clients: AcpTestClient[] = [];
  const scene: Partial<AcpScene> = {
    async connect(options = {}) {
      const client = await AcpTestClient.start({ home: scene.home as TestHome, ...options });
      clients.push(client);
      return client;
    },
  };
  beforeEach(async () => {
    const server = await startModelServer();
    const home = createTestHome();
    home.trustProject();
    Object.assign(home.env, server.env);
    Object.assign(scene, { server, home });
  });
  afterEach(async () => {
    for (const client of clients) {
      client.child.kill('SIGTERM');
      await client.ended;
    }
    clients = [];
    const { server, home } = scene;
    await server?.close();
    home?.remove();
    expect(server?.requests.flatMap(request => request.refusal ?? [])).toEqual([]);
  });
  return scene as AcpScene;
}
