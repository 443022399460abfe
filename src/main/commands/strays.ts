import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';

/** The system's newer versions hide the environment of some programs, which are then not found. */
function fromPs(group: number, mark: string): number[] {
  const args = ['axeww', '-o', 'pid=,pgid=,command='];
  const { stdout } = spawnSync('ps', args, { encoding: 'utf8', timeout: 2000, maxBuffer: 2 ** 26 });
  return (stdout ?? '').split('\n').flatMap((row) => {
    const [pid, owner] = row.trim().split(/ +/, 2);
    return row.includes(` ${mark}`) && Number(owner) !== group ? Number(pid) : [];
  });
}

function fromProc(group: number, mark: string): number[] {
  return readdirSync('/proc').flatMap((name) => {
    if (!/^\d+$/.test(name)) return [];
    try {
      if (!readFileSync(`/proc/${name}/environ`, 'latin1').split('\0').includes(mark)) return [];
      const [, owner] = /.*\) \w \d+ (\d+)/s.exec(readFileSync(`/proc/${name}/stat`, 'latin1')) ?? [];
      return Number(owner) === group ? [] : Number(name);
    } catch {
      return [];
    }
  });
}

/** The processes that inherited `mark`, a variable with its value, and have left the process group. */
export const findStrays = process.platform === 'linux' ? fromProc : fromPs;
