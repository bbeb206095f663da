import type { ReactNode } from 'react';
import type { DialogName } from '../../slashCommands/model/dialogNames.ts';
import type { SlashCommand } from '../../slashCommands/model/slashCommand.ts';
import { Help } from '../components/help/Help.tsx';
import { CredentialsDialog } from './small/CredentialsDialog.tsx';

export interface DialogHostProps {
  dialog: DialogName;
  width: number;
  /** How many rows a dialog may take, all in all. */
  height: number;
  commands: readonly SlashCommand[];
  /** What keeps the session from reaching a model. */
  credentialsProblem: string;
  settingsPath: string;
  onClose: () => void;
}

/** Knows the screen of each dialog. A name without one does not compile. */
export function DialogHost(props: DialogHostProps): ReactNode {
  const { dialog, width, height, commands, onClose } = props;
  switch (dialog) {
    case 'help':
      return <Help commands={commands} width={width} height={height} onClose={onClose} />;
    case 'auth':
      return (
        <CredentialsDialog
          problem={props.credentialsProblem}
          settingsPath={props.settingsPath}
          width={width}
          onClose={onClose}
        />
      );
  }
}
