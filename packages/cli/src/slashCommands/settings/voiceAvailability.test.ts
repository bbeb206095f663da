import { expect, test } from 'vitest';
import { getVoiceUnavailableReason } from './voiceAvailability.ts';

test.each([
  ['linux', {}, false, undefined],
  ['linux', { WSL_DISTRO_NAME: 'x' }, false, /WSL session/],
  ['linux', { WSL_DISTRO_NAME: 'x' }, true, undefined],
  ['linux', { WSL_DISTRO_NAME: 'x', PULSE_SERVER: 'x' }, false, undefined],
  ['android', {}, false, /not supported on android/],
] as const)('%s with %j', (platform, env, hasSound, reason) => {
  const found = getVoiceUnavailableReason({ platform, env, fileExists: () => hasSound });
  if (reason) expect(found).toMatch(reason);
  else expect(found).toBeUndefined();
});
