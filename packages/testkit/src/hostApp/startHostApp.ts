import { type Service, startService } from './startService.ts';

/** The smallest picture there is. */
export const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';

/** The accessibility service of the host app, which reads the screen and acts on it. */
export function startScreenService(): Promise<Service> {
  return startService({
    '/screen': { body: { app: 'com.example.shop', elements: [{ id: 'n1', text: '支付' }] } },
    '/screenshot': { body: { image: PICTURE, mimeType: 'image/png' } },
    '/apps': { body: [{ package: 'com.example.shop', name: '商店' }] },
    '/tap': { body: { ok: true } },
    '/input': { body: { ok: true } },
    '/open': { body: { ok: true } },
  });
}

/** The service of the host app that installs builds and shows how they do. */
export function startDevLoopService(): Promise<Service> {
  return startService({
    '/status': { body: { version: 2 } },
    '/install': { body: { state: 'asked' } },
    '/screenshot': { body: Buffer.from(PICTURE, 'base64') },
    '/logs': { body: { lines: ['started'] } },
  });
}
