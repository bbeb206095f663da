import type { InstallationInfo } from './installKind.ts';

/** Stands for the version in texts and commands. */
export const LATEST = '{latest}';
export const SUDO_PREFIX = 'Update requires sudo. Please run: ';

/** The lines to show for a new version that the user has to install. */
export function formatUpdateInstructions(
  { updateMessage, updateCommand }: InstallationInfo,
  latestVersion: string,
): string[] {
  if (updateCommand) {
    return ['Run the following to update:', `  ${fillLatestVersion(updateCommand, latestVersion)}`];
  }
  if (updateMessage) return formatUpdateMessage(updateMessage, latestVersion);
  return ['Manual update required. Please reinstall Tarn Code.'];
}

export function formatUpdateMessage(updateMessage: string, latestVersion: string): string[] {
  const text = fillLatestVersion(updateMessage, latestVersion);
  if (!text.startsWith(SUDO_PREFIX)) return [text];
  return [SUDO_PREFIX.trimEnd(), `  ${text.slice(SUDO_PREFIX.length)}`];
}

function fillLatestVersion(text: string, latestVersion: string): string {
  return text.replaceAll(LATEST, () => latestVersion);
}
