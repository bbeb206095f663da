import { getCachedGitBranch, watchRepoBranch } from '@tarn-code/core/git/repository';
import { useEffect, useState } from 'react';

/** For repositories that appear later, and file systems that report no changes. */
const BRANCH_POLL_INTERVAL_MS = 5000;

/** The branch that is checked out in a folder, as it changes. Nothing while it is a mere commit. */
export function useGitBranchName(folder: string): string | undefined {
  const [branch, setBranch] = useState(() => ({ folder, name: getCachedGitBranch(folder) }));

  useEffect(() => {
    const refresh = () => {
      const name = getCachedGitBranch(folder);
      setBranch(shown =>
        shown.folder === folder && shown.name === name ? shown : { folder, name },
      );
    };
    refresh();
    const stopWatching = watchRepoBranch(folder, refresh);
    const timer = setInterval(refresh, BRANCH_POLL_INTERVAL_MS);
    timer.unref();
    return () => {
      stopWatching?.();
      clearInterval(timer);
    };
  }, [folder]);

  return branch.folder === folder ? branch.name : undefined;
}
