import type { ServeRoutes } from '../../app/serveRoutes.ts';
import type { SessionHandler } from '../../sessions/sessionGuards.ts';

/** Mounts handlers below `/session/:id`, each behind the guard that fits what it does. */
export function onSession({ app, guards }: ServeRoutes) {
  const mount = (
    method: 'get' | 'post' | 'patch' | 'delete',
    path: string,
    guard: (typeof guards)['withOwnerReadSession'],
    handle: SessionHandler,
  ) => {
    const fullPath = `/session/:id${path}`;
    app[method](fullPath, guard(`${method.toUpperCase()} ${fullPath}`, handle));
  };
  return {
    read: (path: string, handle: SessionHandler) =>
      mount('get', path, guards.withOwnerReadSession, handle),
    change: (method: 'post' | 'patch' | 'delete', path: string, handle: SessionHandler) =>
      mount(method, path, guards.withOwnerMutableSession, handle),
    /** For what acts with all of the user's rights. */
    act: (path: string, handle: SessionHandler) =>
      mount('post', path, guards.withRestrictedMutableSession, handle),
  };
}
