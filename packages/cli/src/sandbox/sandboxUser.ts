/** The program in the container has the user's own id, or he could not change what it has written. */
export function getUserArguments(command: string): string[] {
  const uid = process.getuid?.();
  const gid = process.getgid?.();
  if (uid === undefined) return [];
  // Without root, podman gives the user's own id to root of the container.
  const keepsIds = uid !== 0 && /podman[^/]*$/.test(command);
  return [...(keepsIds ? ['--userns=keep-id'] : []), '--user', `${uid}:${gid}`];
}
