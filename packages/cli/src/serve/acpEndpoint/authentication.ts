import { NOTIFY_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { signIn, tarnOAuth2Events } from '@tarn-code/core/engine/oauth/deviceFlow';
import { AuthType, isAuthType } from '@tarn-code/core/models/authType';
import { SettingScope } from '../../config/settings/settings.ts';
import { loadSettings } from '../../config/settings/settingsLoader.ts';
import { RequestError } from '../http/requestParsing.ts';
import type { AcpCall } from './acpCall.ts';
import { notificationFrame } from './jsonRpcFrames.ts';

/** The next session begins with it: agents look into the settings anew. */
export async function authenticate({
  runtime,
  connection,
  params,
  signal,
}: AcpCall): Promise<object> {
  const { methodId } = params;
  if (typeof methodId !== 'string' || !isAuthType(methodId)) {
    throw new RequestError(`Unknown authentication method: ${String(methodId)}`);
  }
  if (methodId === AuthType.TARN_OAUTH) {
    const showAddress = ({ verification_uri_complete: authUri }: SignInAddress) =>
      void connection.lane.send(
        notificationFrame(NOTIFY_METHODS.authUpdate, { _meta: { authUri } }),
      );
    tarnOAuth2Events.once('auth-uri', showAddress);
    try {
      await signIn(signal);
    } finally {
      tarnOAuth2Events.off('auth-uri', showAddress);
    }
  }
  loadSettings(runtime.workspaceCwd, { skipLoadEnvironment: true }).setValue(
    SettingScope.User,
    'security.auth.selectedType',
    methodId,
  );
  return {};
}

interface SignInAddress {
  verification_uri_complete: string;
}
