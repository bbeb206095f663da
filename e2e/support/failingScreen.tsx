/** Opens the interface's screen and fails to draw it at the first key, as a fault of ours would. */
import { useKeypress } from '@tarn-code/cli/ui/input/useKeypress';
import { reportRenderError } from '@tarn-code/cli/ui/renderer/lastRenderError';
import { exitAfterCleanup, registerCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { Text } from 'ink';
import { useState } from 'react';
import { openScreen } from '../../packages/cli/src/ui/renderer/openScreen.tsx';

registerCleanup(reportRenderError);

const { closed } = openScreen(() => <Fragile />, { setTitle: () => {}, onReturn: () => {} });
const { hasFailed } = await closed;
await exitAfterCleanup(hasFailed ? 1 : 0);

function Fragile() {
  const [isBroken, setIsBroken] = useState(false);
  useKeypress(() => setIsBroken(true), { isActive: true });
  if (isBroken) throw new Error('Nothing can be drawn.');
  return <Text>ready</Text>;
}
