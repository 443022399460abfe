import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { parseJson } from '@lumivane/core/formats';
import { getFolder, type Sender } from '@lumivane/runtime';
import { saveFile } from '../save/index.ts';

/** The windows of this computer share their message boxes. */
const HERE = 'here';
/** So many messages are remembered beyond the run. */
const MOST_HERE = 200;

/** Knows in which device's message box each unsent message stands, so that only one has it. */
export function createUnsentClaims() {
  /** By the message's id. */
  const unsentAt = new Map<string, { device: string; isGone(): boolean }>();
  const fileOfThoseHere = join(getFolder('userData'), 'unsent.json');
  let recalled: Promise<void> | undefined;

  /** What stands in a message box of this computer does so after a crash too. */
  async function recallThoseHere(): Promise<void> {
    const ids = parseJson(await readFile(fileOfThoseHere, 'utf8').catch(() => ''));
    if (Array.isArray(ids)) for (const id of ids) unsentAt.set(id, { device: HERE, isGone: () => false });
  }

  async function rememberThoseHere(): Promise<void> {
    const ids = [...unsentAt].flatMap(([id, { device }]) => (device === HERE ? id : []));
    await saveFile(fileOfThoseHere, JSON.stringify(ids.slice(-MOST_HERE))).catch(console.error);
  }

  return async ({ page, window }: Sender, ids: string[]): Promise<string[]> => {
    const { virtualDevice } = await import('../remote/index.ts');
    // A phone's page may have gone before it hears that a message is for it, and then has no device any more.
    const device = virtualDevice(page) ?? (window?.role === 'phone' ? `page ${page}` : HERE);
    const isGone = () => device !== HERE && window?.isDestroyed() !== false;
    recalled ??= recallThoseHere();
    await recalled;
    const own = ids.filter((id) => {
      const holder = unsentAt.get(id);
      if (holder && holder.device !== device && !holder.isGone()) return false;
      unsentAt.set(id, { device, isGone });
      return true;
    });
    if (device === HERE && own.length > 0) await rememberThoseHere();
    return own;
  };
}
