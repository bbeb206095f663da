/**
 * Loaded before the program: it dies right after its n-th change of the disk, without a chance to clean
 * up. The variable DIE_AT says n, DIE_BELOW whose changes count, and DIE_FROM the path with which the
 * counting begins. With DISK_FULL it lives, and the disk takes nothing more. With STATES it lives, too, and
 * leaves there a copy of COPIED as each change has left it: one run shows all that dying could leave behind.
 */
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

const { DIE_AT = '0', DIE_BELOW = '', DIE_FROM = DIE_BELOW, DISK_FULL } = process.env;
const { COPIED = '', STATES } = process.env;
const { cpSync } = fs;
let changes = 0;
let isCopying = false;

/** @param {unknown[]} values */
function count(...values) {
  if (isCopying) return;
  const paths = values.filter(value => typeof value === 'string');
  const isMeant = paths.some(path => path.startsWith(changes > 0 ? DIE_BELOW : DIE_FROM));
  if (!isMeant) return;
  changes++;
  if (STATES) {
    isCopying = true;
    cpSync(COPIED, `${STATES}/${changes}`, { recursive: true });
    isCopying = false;
  } else if (changes === Number(DIE_AT) && !DISK_FULL) process.kill(process.pid, 'SIGKILL');
}

/** @param {unknown[]} values */
function assertSpace(...values) {
  const isFull = DISK_FULL && changes >= Number(DIE_AT);
  if (!isFull || !values.some(value => String(value).startsWith(DIE_BELOW))) return;
  throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' });
}

const TAKING_SPACE = ['mkdir', 'copyFile', 'writeFile', 'cp'];
const { open } = fs.promises;
fs.promises.open = async (path, flags, mode) => {
  if (/[wa]/.test(String(flags))) assertSpace(path);
  return open(path, flags, mode);
};
for (const name of [...TAKING_SPACE, 'rename', 'rm', 'rmdir', 'unlink']) {
  const change = Reflect.get(fs.promises, name);
  Reflect.set(fs.promises, name, async (/** @type {unknown[]} */ ...values) => {
    if (TAKING_SPACE.includes(name)) assertSpace(...values.slice(0, 2));
    const result = await change(...values);
    count(...values.slice(0, 2));
    return result;
  });
  const changeSync = Reflect.get(fs, `${name}Sync`);
  Reflect.set(fs, `${name}Sync`, (/** @type {unknown[]} */ ...values) => {
    const result = changeSync(...values);
    count(...values.slice(0, 2));
    return result;
  });
}
syncBuiltinESMExports();
