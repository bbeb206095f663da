/** Refuses a name that could leave its folder or that some platform can't store. */
export function assertSafePathSegment(name: string): void {
  const fault = findFault(name);
  if (fault) throw new Error(`Unsafe file name ${JSON.stringify(name)}: ${fault}.`);
}

function findFault(name: string): string | undefined {
  if (!name) return 'it is empty';
  // Windows drops dots and blanks at the end, which makes ".. " the folder above.
  if (/^\.[. ]*$/.test(name)) return 'it stands for a folder';
  if (/[/\\]/.test(name)) return 'it contains a separator';
  if (/[\x00-\x1f\x7f-\x9f]/.test(name)) return 'it contains a control character';
  if (name.includes(':')) return 'it contains a colon';
  if (WINDOWS_DEVICE.test(name)) return 'Windows keeps it for a device';
  if (Buffer.byteLength(name) > 255) return 'it is longer than 255 bytes';
  return undefined;
}

/** With an extension, such a name still means the device. */
const WINDOWS_DEVICE =
  /^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[0-9\u00b9\u00b2\u00b3]) *(?:\.|$)/i;
