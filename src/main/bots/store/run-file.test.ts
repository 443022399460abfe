/*
 * Stores a changing run again and again on a simulated disk that gets killed or runs full, and
 * checks what can be read back. Each of 100 seeds goes through six lives, and a life starts from
 * the text that the one before has left, with a writer that remembers nothing. `last` is what was
 * surely stored, `given` what was handed over last, and `runIn` and `headIn` must agree with them.
 */
import type { RunFile } from '@lumivane/ai/bots/ports';
import type { Message } from '@lumivane/ai/messages';
import { describe, expect, it } from 'vitest';
import { createChance } from '../../../../tests/harness/chance.ts';
import type { Disk } from '../../save/disk.ts';
import { createSaving } from '../../save/saving.ts';
import { type Fate, PowerCut, simulatedDisk } from '../../save/simulated-disk.ts';
import { createRunFiles, headIn, runIn } from './run-file.ts';

const place = '/runs/r1.jsonl';
const lives = 6;
const putsInLife = 10;

/** Belongs to a process that is killed after so many operations. */
function mortal(disk: Disk, operations: number): Disk {
  let remaining = operations;
  const counted = Object.entries(disk).map(([name, operation]) => [
    name,
    (...given: unknown[]) => {
      remaining -= 1;
      if (remaining < 0) throw new PowerCut();
      return operation(...given);
    },
  ]);
  return Object.fromEntries(counted);
}

describe('a run’s file', () => {
  it('holds what was stored last, whatever changed in it and however often the process died or the disk was full', async () => {
    const seen = { killed: 0, full: 0, stored: 0 };
    for (let seed = 0; seed < 100; seed++) {
      const chance = createChance(seed);
      let told = 0;
      const message = (): Message => {
        told += 1;
        return { role: 'user', content: `${told} ${'文'.repeat(chance(12))}\n`, timestamp: told };
      };
      /** Mostly something is added, as a run at work does. */
      function goOn(messages: readonly Message[]): Message[] {
        const at = chance(messages.length + 1);
        // `at` may lie one past the last message, where `with` would throw. These are functions so
        // that only the chosen change makes messages and raises `told`.
        const changes = [
          () => messages.with(Math.min(at, messages.length - 1), message()),
          () => messages.slice(0, at),
          () => [message(), ...messages.slice(at)],
          () => [...messages],
        ];
        // Only 0 to 3 pick a change. From 4 on, or without messages, `change` is undefined and up
        // to two messages are added.
        const change = messages.length > 0 ? changes[chance(12)] : undefined;
        return change?.() ?? [...messages, ...Array.from({ length: chance(3) }, message)];
      }

      let last: RunFile | null = null;
      let left = '';
      for (let life = 0; life < lives; life++) {
        const simulated = simulatedDisk({ space: 300 + chance(2500) + left.length * 3 });
        simulated.put(place, left);
        const disk = mortal(simulated.disk, 20 + chance(900));
        const { inOrder } = createSaving(disk, disk);
        // With 400 instead of 1 MiB, a file first saved with 150 characters is added to until it
        // has 400, one with 300 until 600, and is then written whole. So both ways of writing
        // occur.
        const files = createRunFiles(400);
        const stored = (fate: Fate) => simulated.after(fate).get(place) ?? '';
        let messages = last?.checkpoint?.messages ?? [];
        let given: RunFile | null = null;
        try {
          for (let put = 0; put < putsInLife; put++) {
            messages = goOn(messages);
            const checkpoint = { v: 1, systemPrompt: `Bot ${chance(2)}`, messages, at: told };
            const run = { id: 'r1', status: chance(5) > 0 ? 'running' : 'paused', turns: put };
            const file = { run, ...(chance(9) > 0 && { checkpoint }) } as unknown as RunFile;
            given = file;
            try {
              await inOrder([place], (writing) => files.write(writing, place, file));
              last = file;
              seen.stored += 1;
            } catch (error) {
              if (!(error as Error).message.startsWith('ENOSPC')) throw error;
              seen.full += 1;
            }
            // Holds after a full disk too: what the failed write has left behind must not hide the
            // run stored before it.
            expect(runIn(stored('keeps'))).toEqual(last);
          }
        } catch (error) {
          if (!(error instanceof PowerCut)) throw error;
          seen.killed += 1;
        }
        left = stored((['drops', 'keeps', 'tears'] as const)[chance(3)]!);
        const found = left ? runIn(left) : null;
        // What was on its way may have arrived.
        expect([last, given]).toContainEqual(found);
        expect(left ? headIn(left)?.run : undefined).toEqual(found?.run);
        last = found;
      }
    }
    // Fails as well when the seeds no longer lead to enough kills, full disks and good writes,
    // since the checks above would then prove little.
    expect(Math.min(...Object.values(seen))).toBeGreaterThan(100);
  });
});
