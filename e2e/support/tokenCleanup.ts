/** Registers the clean-up of the sign-in and ends in the way that is asked for. */
import { SharedTokenManager } from '@tarn-code/core/engine/oauth/sharedTokenManager';

SharedTokenManager.getInstance().registerCleanupHandlers();
if (process.argv[2] === 'throw') throw new Error('unforeseen');
process.stdout.write('ready\n');
setInterval(() => {}, 1_000);
