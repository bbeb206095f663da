/** The host of an address, without its port. Nothing when there is none, or none that can be read. */
export function getHostname(url: string | undefined): string | undefined {
  return url && URL.canParse(url) ? new URL(url).hostname.toLowerCase() : undefined;
}
