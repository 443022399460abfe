import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { parseJson } from '@lumivane/core/formats';
import { getFolder, type Sender } from '@lumivane/runtime';
import { saveFile } from '../save/index.ts';

/** The windows of this computer share their message boxes. */
const HERE = 'here';
/** So many messages are remembered beyond the run. */
const MOST_REMEMBERED = 400;

const isPlace = (entry: unknown): entry is [id: string, device: string] =>
  Array.isArray(entry) && entry.length === 2 && entry.every((text) => typeof text === 'string');

/** Knows in which device's message box each unsent message stands, so that only one has it. */
export function createUnsentClaims() {
  /** By the message's id. A phone keeps what it has taken, whatever becomes of its page. */
  const unsentAt = new Map<string, string>();
  const file = join(getFolder('userData'), 'unsent.json');
  let recalled: Promise<void> | undefined;

  async function recall(): Promise<void> {
    const stored = parseJson(await readFile(file, 'utf8').catch(() => ''));
    if (!Array.isArray(stored)) return;
    // Earlier versions have remembered only the messages of this computer.
    for (const entry of stored)
      if (isPlace(entry)) unsentAt.set(...entry);
      else if (typeof entry === 'string') unsentAt.set(entry, HERE);
  }

  return async ({ page, window }: Sender, ids: string[]): Promise<string[]> => {
    const { virtualDevice } = await import('../remote/index.ts');
    const device = window?.role === 'phone' ? virtualDevice(page) : HERE;
    // Its page has gone before it could hear that a message is for it; the next one asks again.
    if (!device) return [];
    recalled ??= recall();
    await recalled;
    const own = ids.filter((id) => (unsentAt.get(id) ?? device) === device);
    const added = own.filter((id) => !unsentAt.has(id));
    for (const id of added) unsentAt.set(id, device);
    // The page may live only long enough for an answer at once.
    if (added.length > 0)
      void saveFile(file, JSON.stringify([...unsentAt].slice(-MOST_REMEMBERED))).catch(console.error);
    return own;
  };
}
