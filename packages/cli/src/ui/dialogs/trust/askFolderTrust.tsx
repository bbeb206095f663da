/*
 * Shows the folder trust question on the screen used before a session, and resolves to the answer
 * given there.
 */
import type { TrustLevel } from '../../../config/trust/trustRules.ts';
import { askBeforeStart } from './askBeforeStart.tsx';
import { FolderTrustDialog } from './FolderTrustDialog.tsx';

/** Nothing when the user leaves. */
export function askFolderTrust(folder: string): Promise<TrustLevel | undefined> {
  return askBeforeStart<TrustLevel>(props => <FolderTrustDialog folder={folder} {...props} />);
}
