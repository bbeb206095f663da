/** What the scenarios with an agent behind a protocol have in common. */
import { type AcpClientOptions, AcpTestClient } from '@tarn-code/testkit/acp/acpClient';
import type { TestHome } from '@tarn-code/testkit/homes/createTestHome';
import type { ModelServer } from '@tarn-code/testkit/modelServer/startModelServer';
import { endAfterTest, home, server, useModelAndHome } from './scenario.ts';

export interface AcpScene {
  readonly server: ModelServer;
  readonly home: TestHome;
  connect: typeof connect;
}

/** A home, a model and clients for each test of a file. */
export function useAcpScene(): AcpScene {
  useModelAndHome({ signedIn: true });
  return {
    get server() {
      return server;
    },
    get home() {
      return home;
    },
    connect,
  };
}

/** Starts an agent in the home and talks to it until the test has ended. */
export async function connect(options: Partial<AcpClientOptions> = {}): Promise<AcpTestClient> {
  const client = await AcpTestClient.start({ home, ...options });
  endAfterTest(() => {
    client.child.kill('SIGTERM');
    return client.ended;
  });
  return client;
}
