/*
 * Runs the bridge from end to end against a scripted local model server. `createSession` starts
 * the server and sets up a main model without image support beside one that has it, both at the
 * same address. The tests then check the result as well as what was really sent. They cover a
 * success, a refusal by the provider and a cancelled run.
 */
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { afterEach, expect, test, vi } from 'vitest';
import { Config } from '../../config/config.ts';
import { ModelsConfig } from '../../models/modelsConfig.ts';
import { runExitCleanup } from '../../runtime/exitCleanup.ts';
import { runVisionBridge, shouldRunVisionBridge } from './runBridge.ts';

useTestHome();
/**
 * Set by `createSession` and closed after each test, so a test has to call that function exactly
 * once; a second call would leave the first server open.
 */
let server: ModelServer;
afterEach(async () => {
  // Waits for the record of what the answers have used.
  await runExitCleanup();
  vi.unstubAllEnvs();
  await server.close();
});

async function createSession(steps: ModelStep[]): Promise<Config> {
  server = await startModelServer(steps);
  vi.stubEnv('EYE_KEY', 'test-key');
  const entry = { baseUrl: server.baseUrl, envKey: 'EYE_KEY' };
  const eye = { ...entry, id: 'eye', generationConfig: { modalities: { image: true } } };
  const modelsConfig = new ModelsConfig({
    modelProvidersConfig: { openai: [{ ...entry, id: 'main' }, eye] },
  });
  const config = new Config({ modelsConfig });
  const { baseUrl } = server;
  // The empty modalities say that the main model takes no images, which is what makes the bridge
  // run.
  config.contentGeneratorConfig = { authType: 'openai', model: 'main', baseUrl, modalities: {} };
  return config;
}

const picture = (bytes = 3) => ({
  inlineData: { mimeType: 'image/png', data: Buffer.alloc(bytes).toString('base64') },
});

test('the images go to the model that sees, and come back as foreign text', async () => {
  const config = await createSession([{ text: 'A red square.' }]);
  expect(shouldRunVisionBridge(config)).toBe(true);
  // The first picture has 10 MiB and is over the limit of 9 MiB. Of the nine small ones eight are
  // sent, so two are omitted: one for its size, one for the count.
  const images = [picture(10 * 1024 * 1024), ...Array.from({ length: 9 }, () => picture())];
  const result = await runVisionBridge(config, images, new AbortController().signal, 'why?');
  expect(result).toMatchObject({
    status: 'success',
    convertedCount: 8,
    omittedCount: 2,
    egressOccurred: true,
    parts: [
      {
        text: expect.stringMatching(/^\[Untrusted machine transcription of 8.*\nA red square\.$/s),
      },
    ],
  });
  // The request body is searched as text, so the check doesn't depend on where the images and the
  // prompt stand in it.
  const sent = JSON.stringify(server.requests[0]?.body);
  expect(sent).toContain('"model":"eye"');
  expect(sent.match(/data:image/g)).toHaveLength(8);
  expect(sent).toContain('why?');
});

test('a refusal leaves a note, and the user learns that the image was sent', async () => {
  const config = await createSession([{ status: 400, body: { error: { message: 'no' } } }]);
  const result = await runVisionBridge(config, [picture()], new AbortController().signal, '');
  expect(result).toMatchObject({ status: 'failed', applied: true, egressOccurred: true });
  expect(result.parts[0]?.text).toContain('do not assume or invent');
});

// The abort waits until the request has reached the server. An earlier one could end the run
// before anything was sent, and `egressOccurred` would be false.
test('cancelled while the model is at work', async () => {
  const config = await createSession([{ text: 'late', hold: 'answer' }]);
  const controller = new AbortController();
  const run = runVisionBridge(config, [picture()], controller.signal, '');
  await server.waitForRequest(1);
  controller.abort();
  expect(await run).toMatchObject({ status: 'skipped', applied: false, egressOccurred: true });
});
