/** The image of the container has to be on the machine before the program can run in it. */
import { spawn } from 'node:child_process';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';

/** Built by developers for themselves, and nowhere to be had. */
export const LOCAL_DEV_SANDBOX_IMAGE_NAME = 'tarn-code-sandbox';

export async function ensureSandboxImageIsPresent(
  command: string,
  image: string,
): Promise<boolean> {
  writeStderrLine(`Checking for sandbox image: ${image}`);
  if (await imageExists(command, image)) {
    writeStderrLine(`Sandbox image ${image} found locally.`);
    return true;
  }
  writeStderrLine(`Sandbox image ${image} not found locally.`);
  if (image === LOCAL_DEV_SANDBOX_IMAGE_NAME) return false;

  if (!(await pullImage(command, image))) {
    writeStderrLine(`Failed to obtain sandbox image ${image} after check and pull attempt.`);
    return false;
  }
  if (await imageExists(command, image)) {
    writeStderrLine(`Sandbox image ${image} is now available after pulling.`);
    return true;
  }
  writeStderrLine(
    `Sandbox image ${image} still not found after a pull attempt. This might indicate an issue with the image name or registry, or the pull command reported success but failed to make the image available.`,
  );
  return false;
}

export function imageExists(command: string, image: string): Promise<boolean> {
  return new Promise(resolve => {
    const args = ['image', 'inspect', '--format', '{{.Id}}', image];
    const child = spawn(command, args, { stdio: ['ignore', 'pipe', 'ignore'], windowsHide: true });
    let output = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
    child.once('error', error => {
      writeStderrLine(
        `Failed to start '${command}' command for image check: ${getErrorMessage(error)}`,
      );
      resolve(false);
    });
    child.once('close', () => resolve(output.trim() !== ''));
  });
}

/** Standard output belongs to the answer, so what the command tells goes to standard error. */
export function pullImage(command: string, image: string): Promise<boolean> {
  return new Promise(resolve => {
    const child = spawn(command, ['pull', image], { stdio: ['ignore', 2, 2], windowsHide: true });
    child.once('error', () => resolve(false));
    child.once('close', code => resolve(code === 0));
  });
}

/** The image's own name with its tag, for names of containers. */
export function parseSandboxImageName(image: string): string {
  const [reference = ''] = image.split('@', 1);
  const slash = reference.lastIndexOf('/');
  const colon = reference.lastIndexOf(':');
  // A colon before the last slash belongs to the port of a registry.
  const hasTag = colon > slash;
  const name = reference.slice(slash + 1, hasTag ? colon : undefined) || 'unknown-image';
  return hasTag ? `${name}-${reference.slice(colon + 1)}` : name;
}
