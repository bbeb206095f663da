/** The clipboard of Linux desktops, through their own small programs. */
import { spawnSync } from 'node:child_process';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { runProbe } from './clipboardProbe.ts';

export type LinuxClipboardTool = 'wl-paste' | 'xclip';

/**
 * The outer undefined means not looked yet. The object around the tool lets a search that found
 * nothing be remembered as well.
 */
let chosenTool: { tool: LinuxClipboardTool | undefined } | undefined;
/**
 * The last successful listing, kept until `forgetWlPasteTypes`, so that saving a picture after
 * checking for one need not ask again.
 */
let wlPasteTypes: readonly string[] | undefined;

/** Decided once for the process. */
export function getLinuxClipboardTool(): LinuxClipboardTool | undefined {
  chosenTool ??= { tool: findTool() };
  return chosenTool.tool;
}

function findTool(): LinuxClipboardTool | undefined {
  const { XDG_SESSION_TYPE, WAYLAND_DISPLAY, DISPLAY } = process.env;
  // Wayland is looked at first: with WAYLAND_DISPLAY and DISPLAY both set, the choice is wl-paste,
  // and xclip is not tried if that is missing.
  const isWayland = XDG_SESSION_TYPE === 'wayland' || Boolean(WAYLAND_DISPLAY);
  const tool = isWayland ? 'wl-paste' : XDG_SESSION_TYPE === 'x11' || DISPLAY ? 'xclip' : undefined;
  if (!tool) return undefined;
  // `command -v` is built into the shell, so it needs one. The call blocks, but happens once at
  // most.
  if (spawnSync(`command -v ${tool}`, { shell: true, stdio: 'ignore' }).status === 0) return tool;
  logger.debug(`${tool} not found`);
  return undefined;
}

export function forgetWlPasteTypes(): void {
  wlPasteTypes = undefined;
}

/** The kinds of picture in the clipboard. */
export async function getWlPasteImageTypes(): Promise<readonly string[]> {
  if (wlPasteTypes) return wlPasteTypes;
  const output = await runProbe('wl-paste', ['--list-types']);
  // A failed probe is not stored, so the next call tries again. A listing without pictures is
  // stored, since an empty array is truthy.
  if (!output) return [];
  wlPasteTypes = findImageTypes(output);
  return wlPasteTypes;
}

export async function checkClipboardForImage(
  command: LinuxClipboardTool,
  args: readonly string[],
): Promise<boolean> {
  // Goes through the stored list, which `readLinuxClipboardImage` then reuses; other calls run the
  // program each time.
  if (command === 'wl-paste' && args.length === 1 && args[0] === '--list-types') {
    return (await getWlPasteImageTypes()).length > 0;
  }
  const output = await runProbe(command, args);
  return output !== undefined && findImageTypes(output).length > 0;
}

export const XCLIP_TARGETS = ['-selection', 'clipboard', '-t', 'TARGETS', '-o'] as const;

export async function readLinuxClipboardImage(): Promise<
  { data: Buffer; type: string } | undefined
> {
  const tool = getLinuxClipboardTool();
  if (!tool) return undefined;
  const types =
    tool === 'wl-paste'
      ? await getWlPasteImageTypes()
      : findImageTypes((await runProbe(tool, XCLIP_TARGETS)) ?? Buffer.alloc(0));
  // The order of `IMAGE_TYPES` decides, not that of the clipboard: if it lists BMP before PNG, PNG
  // is still taken.
  const type = IMAGE_TYPES.find(each => types.includes(each));
  if (!type) return undefined;
  // Without `--no-newline`, wl-paste may add a byte that is not part of the data.
  const args =
    tool === 'wl-paste'
      ? ['--no-newline', '--type', type]
      : ['-selection', 'clipboard', '-t', type, '-o'];
  const data = await runProbe(tool, args);
  return data && data.length > 0 ? { data, type } : undefined;
}

/** The first one is the best to have. */
const IMAGE_TYPES: readonly string[] = ['image/png', 'image/bmp'];

/**
 * Compares whole lines, so text types and longer names that merely begin alike drop out.
 */
function findImageTypes(output: Buffer): readonly string[] {
  return output
    .toString()
    .split('\n')
    .filter(line => IMAGE_TYPES.includes(line));
}

const logger = createDebugLogger('CLIPBOARD');
