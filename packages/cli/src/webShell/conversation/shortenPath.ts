/** As seen from the folder of the session. */
export function shortenPath(path: string, folder: string): string {
  const start = folder.replace(/(?<![\\/])[\\/]+$/, '');
  const isInside = path.startsWith(start) && /^[\\/]/.test(path.slice(start.length));
  return isInside ? path.slice(start.length + 1) : path;
}
