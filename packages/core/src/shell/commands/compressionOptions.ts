/**
 * Whether `gzip`, `xz` and their like keep the file that they are given. Of `-t`, `-l` and `-d` the last
 * one counts for some of them, so `xz -td` unpacks and deletes.
 */
export function leavesArchive(args: readonly string[]): boolean {
  const options = args.slice(0, args.indexOf('--') >>> 0);
  const has = (pattern: RegExp) => options.some(word => pattern.test(word));
  if (has(/^(?:-[a-z\d]*c|--(?:to-)?stdout$)/)) return true;
  return has(/^(?:-[a-z\d]*[lt]|--(?:list|test)$)/) && !has(/^(?:-[a-z\d]*d|--(?:de|un)comp)/);
}
