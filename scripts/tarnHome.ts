// Every later step and every child process must find the same per-user folder.
export {
  preResolveTarnHome,
  resolveTarnHome,
} from '../packages/core/src/config/storage/homeFolder.ts';
