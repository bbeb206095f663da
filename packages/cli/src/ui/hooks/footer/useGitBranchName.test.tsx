/*
 * Draws the hook's result in a small component and changes a real repository beneath it, waiting
 * for each text before the next step.
 */
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { onTestFinished, test } from 'vitest';
import { Text } from '../../renderer/elements.ts';
import { showView } from '../../testView.tsx';
import { useGitBranchName } from './useGitBranchName.ts';

function Branch({ folder }: { folder: string }) {
  return <Text>on {useGitBranchName(folder) ?? 'nothing'}</Text>;
}

test('shows each branch that is checked out', async () => {
  const home = createTestHome({ git: false });
  onTestFinished(home.remove);
  home.git('init', '--quiet');
  const view = showView(<Branch folder={home.project} />);
  await view.see('on main');
  home.git('checkout', '--quiet', '-b', 'topic');
  await view.see('on topic');
  // Detaching needs a commit to point at, and a repository fresh from init has none.
  home.git('commit', '--quiet', '--allow-empty', '-m', 'first');
  home.git('checkout', '--quiet', '--detach');
  await view.see('on nothing');
  home.git('checkout', '--quiet', 'topic');
  await view.see('on topic');
  // Another folder for the same component must not leave the old branch standing.
  view.update(<Branch folder="/" />);
  await view.see('on nothing');
});
