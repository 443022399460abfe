/*
 * Gives callers one shared ledger for the whole process, stored in the user data folder, and
 * connects it to the modules that save files and read chat heads.
 */
import { join } from 'node:path';
import { getFolder } from '@lumivane/runtime';
import { readChatHeads } from '../chat-list/index.ts';
import { saveFileNow, setAside } from '../save/index.ts';
import { createKvrLedger } from './ledger.ts';

export type { LedgerEntry } from './ledger.ts';

let ledger: ReturnType<typeof createKvrLedger> | undefined;

/** What phones may continue on the hub. */
export function kvrLedger(): ReturnType<typeof createKvrLedger> {
  const file = join(getFolder('userData'), 'remote-kvr-ledger.json');
  // Built on the first call only: two ledgers would each rewrite the whole file from their own
  // memory.
  ledger ??= createKvrLedger(file, {
    save: (text) => saveFileNow(file, text),
    setAside: () => setAside(file),
    heads: readChatHeads,
  });
  return ledger;
}
