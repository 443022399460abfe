import { spawnSync } from 'node:child_process';

/** A process that has ended counts as ended, even where nobody has collected it yet. */
export const isRunning = (pid: number): boolean =>
  /^\s*[^\sZ]/.test(spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' }).stdout);
