import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';

/**
 * What the other device opens. The secret stands behind the "#", which browsers send to nobody. Of the target
 * only path and query count: a link must not lead elsewhere with the secret.
 */
export function buildPairedUrl(
  scheme: string,
  authority: string,
  secret: string,
  target?: string,
): string {
  const url = new URL(`${scheme}://${authority}`);
  if (target !== undefined) {
    let resolved: URL;
    try {
      resolved = new URL(target, url);
    } catch {
      throw new InvalidLocalControlTargetError(target);
    }
    url.pathname = resolved.pathname;
    url.search = resolved.search;
  }
  url.hash = `token=${encodeURIComponent(secret)}`;
  return url.href;
}

export class InvalidLocalControlTargetError extends ServeError {
  override readonly name = 'InvalidLocalControlTargetError';

  constructor(target: string) {
    super(`${JSON.stringify(target)} is no address of a page.`, {
      status: 400,
      code: 'invalid_local_control_target',
    });
  }
}
