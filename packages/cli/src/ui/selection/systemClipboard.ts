/** Pictures in the clipboard of macOS and Windows, through the script programs they come with. */
import { runProbe } from './clipboardProbe.ts';

export interface SystemClipboard {
  hasImage(): Promise<boolean>;
  /** As PNG, whatever form the clipboard holds. */
  readImage(): Promise<Buffer | undefined>;
}

/**
 * Linux gets undefined here, as does every platform other than the two.
 */
export function getSystemClipboard(
  platform: NodeJS.Platform = process.platform,
): SystemClipboard | undefined {
  if (platform === 'darwin') return macClipboard;
  return platform === 'win32' ? windowsClipboard : undefined;
}

const macClipboard: SystemClipboard = {
  async hasImage() {
    const types = await runProbe('osascript', ['-e', 'clipboard info']);
    // Any of these forms counts, not just PNG, because `readImage` asks for a conversion to PNG.
    return types !== undefined && /PNGf|TIFF|GIF|JPEG/.test(types.toString());
  },
  async readImage() {
    const output = await runProbe('osascript', ['-e', 'the clipboard as «class PNGf»']);
    // AppleScript prints raw data as hex behind a four-letter type: «data PNGf8950» yields 8950. A
    // failed probe or other output gives no match and so no picture.
    const hex = output && /«data PNGf([0-9A-F]+)»/.exec(output.toString())?.[1];
    return hex ? Buffer.from(hex, 'hex') : undefined;
  },
};

const windowsClipboard: SystemClipboard = {
  async hasImage() {
    const answer = await runPowerShell('[Windows.Forms.Clipboard]::ContainsImage()');
    // PowerShell prints a boolean as a word. A failed probe gives undefined, which counts as no
    // picture.
    return answer === 'True';
  },
  async readImage() {
    // Base64 carries the bytes through text output unharmed. Without a picture the script prints
    // nothing, and the empty string becomes undefined below.
    const base64 = await runPowerShell(
      '$image = [Windows.Forms.Clipboard]::GetImage()',
      'if ($image) {',
      '  $stream = New-Object IO.MemoryStream',
      '  $image.Save($stream, [Drawing.Imaging.ImageFormat]::Png)',
      '  [Convert]::ToBase64String($stream.ToArray())',
      '}',
    );
    return base64 ? Buffer.from(base64, 'base64') : undefined;
  },
};

async function runPowerShell(...lines: string[]): Promise<string | undefined> {
  // The assemblies must be loaded before the lines that use their types. Line feeds keep the block
  // of `readImage` one script.
  const script = ['Add-Type -AssemblyName System.Windows.Forms, System.Drawing', ...lines];
  // The clipboard answers only threads of the single-threaded kind.
  const command = ['-NoProfile', '-NonInteractive', '-STA', '-Command', script.join('\n')];
  return (await runProbe('powershell.exe', command))?.toString().trim();
}
