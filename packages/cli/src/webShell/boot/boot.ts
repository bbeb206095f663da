/** Stands in the page itself, in front of all that has to be loaded. */
import { installBootGuard } from './bootGuard.ts';
import { installMeasureCleanup } from './measureCleanup.ts';

installBootGuard();
installMeasureCleanup();
