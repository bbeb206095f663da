import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { startModelServer } from '@tarn-code/testkit/modelServer/startModelServer';
import { afterAll, onTestFailed } from 'vitest';
import { startDaemon, type TestDaemon } from './daemon.ts';
import { enterScene, type Scene, startLasting } from './scenario.ts';

export interface KeptDaemon {
  /** Gives the running daemon, with an empty script. What earlier tests have left in its home is still there. */
  take(): Promise<TestDaemon>;
  /** Ends it, and gives the next one in the same home, which the tests after this one go on with. */
  restart(signal?: NodeJS.Signals): Promise<TestDaemon>;
}

/**
 * A daemon that goes on from test to test, also when one of them ends it: the start that one test is about is all
 * that the next one needs. After a failure everything is new. Called beside `useModelAndHome`, which looks after
 * all else that a test begins.
 */
export function keepDaemon(daemonArguments: string[] = [], prepare = async () => {}): KeptDaemon {
  let scene: Scene | undefined;
  let daemon: TestDaemon | undefined;
  const endings: Array<() => Promise<void>> = [];

  async function start<Program>(work: () => Promise<Program>): Promise<Program> {
    const { program, end } = await startLasting(work);
    endings.push(end);
    return program;
  }

  async function endAll(): Promise<void> {
    for (const end of endings.splice(0).reverse()) await end();
    await scene?.server.close();
    scene?.home.remove();
    scene = undefined;
    daemon = undefined;
  }
  afterAll(endAll);

  return {
    async take() {
      onTestFailed(endAll);
      if (scene) {
        enterScene(scene);
        scene.server.reset();
      } else {
        scene = { server: await startModelServer(), home: createTestHome() };
        scene.home.trustProject();
        Object.assign(scene.home.env, scene.server.env);
        enterScene(scene);
        await start(prepare);
      }
      if (!daemon || hasEnded(daemon)) daemon = await start(() => startDaemon(daemonArguments));
      return daemon;
    },
    async restart(signal = 'SIGTERM') {
      daemon?.child.kill(signal);
      await daemon?.exited;
      daemon = await start(() => startDaemon(daemonArguments));
      return daemon;
    },
  };
}

const hasEnded = ({ child }: TestDaemon) => child.exitCode !== null || child.signalCode !== null;
