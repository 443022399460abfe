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

/** What still happens, and loses no word. `ALL=1` reports it too. */
const KNOWN = [
  // The process ends before the disk has room for which device has taken a message back.
  'boxes of a full disk',
  'both of a full disk',
];

const isKnown = (text: string): boolean => KNOWN.some((fault) => text.startsWith(`${fault}:`));

it('says each message once and in one order everywhere, whatever breaks meanwhile', async () => {
  const programs = await loadPrograms();
  const faults: string[] = [];
  for (let seed = FROM; seed < FROM + SEEDS; seed++) {
    const played = await play(programs, seed, join(tmpdir(), 'simulated-computer'), {
      only,
      steps: STEPS,
      isLoud: process.env.LOG === 'all',
    });
    const found = played.faults.filter((fault) => process.env.ALL || !isKnown(fault));
    if (found.length === 0) continue;
    faults.push(`seed ${seed} (${played.kinds})`, ...found, ...(process.env.LOG ? played.log : []));
  }
  expect(faults).toEqual([]);
}, 3_000_000);
