/*
 * Runs a plugin search as a small terminal screen of its own and returns the chosen name as a
 * promise. PluginScreen reports the choice through a callback, then clears itself and exits the
 * renderer. pickPlugin keeps the name in a local variable meanwhile and returns it once the
 * question is over.
 */
import type { MarketplaceConfig } from '@tarn-code/core/extensions/sources/marketplace';
import { readText } from '@tarn-code/core/utils/json/members';
import { type ReactNode, useEffect, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { useApp } from '../../renderer/elements.ts';
import { showQuestion } from '../../renderer/showQuestion.tsx';
import { useTerminalSize } from '../../terminal/terminalSize.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import { describeKeys } from '../parts/keyHints.ts';
import { SearchList } from '../parts/SearchList.tsx';

/** Lets somebody at a terminal choose, outside of a session. Nothing when they leave without one. */
export async function pickPlugin(marketplace: MarketplaceConfig): Promise<string | undefined> {
  let picked: string | undefined;
  await showQuestion(
    <PluginScreen
      marketplace={marketplace}
      onPick={name => {
        picked = name;
      }}
    />,
  );
  // Read only after showQuestion has settled. Escape never calls onPick, so the variable is then
  // still undefined.
  return picked;
}

interface PluginScreenProps {
  marketplace: MarketplaceConfig;
  onPick: (name: string) => void;
}

function PluginScreen({ marketplace, onPick }: PluginScreenProps): ReactNode {
  const { exit } = useApp();
  const { columns, rows } = useTerminalSize();
  // Leaving takes two steps: this flag first renders an empty screen, and the effect that follows
  // the render exits. Calling exit straight from a key handler would leave the list standing in
  // the terminal.
  const [isLeaving, setIsLeaving] = useState(false);
  // Only then is the list gone from the screen, which stays as the last frame has left it.
  useEffect(() => {
    if (isLeaving) exit();
  }, [isLeaving, exit]);
  // Must come after the hooks, and the effect still runs for this empty render.
  if (isLeaving) return null;
  return (
    <DialogFrame
      title={t('Select a plugin to install from marketplace "{{name}}":', {
        name: marketplace.name,
      })}
      width={columns}
      height={rows - 1}
      hints={describeKeys({ move: true, choose: true, search: true, escape: 'close' })}
    >
      {room => (
        <SearchList
          width={room.width}
          height={room.rows}
          rows={marketplace.plugins.map(plugin => ({
            key: plugin.name,
            value: plugin.name,
            label: plugin.name,
            description: readText(plugin, 'description'),
          }))}
          onSelect={name => {
            // The name is handed over before leaving starts, so it is set by the time the caller
            // goes on.
            onPick(name);
            setIsLeaving(true);
          }}
          onEscape={() => setIsLeaving(true)}
        />
      )}
    </DialogFrame>
  );
}
