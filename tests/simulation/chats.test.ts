// Three windows and two phones talk into one conversation of the real main process, each page with its own modules and
// connection. Imitated are the browser, the sockets, the model and its tools, and time. The disk is real, but may be full.
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { loadPrograms } from './computer.ts';
import { KINDS, type Kind, play } from './play.ts';

const SEEDS = Number(process.env.SEEDS ?? 6);
const FROM = Number(process.env.FROM ?? 1);
const STEPS = Number(process.env.STEPS ?? 50);
/** Such as `lines,process`, or nothing for messages alone. Each seed has some of them unless this says which. */
const only = process.env.KINDS?.split(',').filter((kind): kind is Kind => KINDS.includes(kind as Kind));

it('says each message once and in one order everywhere, whatever breaks meanwhile', async () => {
  const programs = await loadPrograms();
  const faults: string[] = [];
  for (let seed = FROM; seed < FROM + SEEDS; seed++) {
    const played = await play(programs, seed, join(tmpdir(), 'simulated-computer'), {
      only,
      steps: STEPS,
      isLoud: process.env.LOG === 'all',
    });
    if (played.faults.length === 0) continue;
    faults.push(`seed ${seed} (${played.kinds})`, ...played.faults, ...(process.env.LOG ? played.log : []));
  }
  expect(faults).toEqual([]);
}, 3_000_000);
