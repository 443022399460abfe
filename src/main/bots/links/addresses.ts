import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { DefinitionStore } from '@lumivane/ai/bots/ports';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { onRemoteChanged, remoteAddrs } from '../../remote/index.ts';
import { syncSoon } from '../../sync/index.ts';
import { createDefinitions } from '../store/index.ts';

const HOST_ID = /^[\w.-]{1,64}$/;
const placeOf = (host: string) => `hosts/${host}.json`;

/** Where a computer that shares the library can be reached, as it has written there itself. */
export async function addressesOfHost(root: string, host: unknown): Promise<string[]> {
  if (typeof host !== 'string' || !HOST_ID.test(host)) return [];
  const text = await readFile(join(root, '.bots', placeOf(host)), 'utf8').catch(() => '');
  const said = parseJson(text);
  if (!isRecord(said)) return [];
  const all = [...(Array.isArray(said.lan) ? said.lan : []), said.ts, said.pub];
  return all.filter((address): address is string => typeof address === 'string' && /^https?:\/\//i.test(address));
}

/**
 * Writes this computer's addresses into the open library, for others that share its bots. Answers what does so at once. A
 * library in which none of this computer's bots live may be anybody's.
 */
export function publishAddresses(host: { id: string; name: string }, root: () => string): () => void {
  let written = '';
  async function publish(): Promise<void> {
    const { lan, ts, pub } = remoteAddrs();
    if (lan.length === 0 && !ts && !pub) return;
    const library = root();
    const text = JSON.stringify({ name: host.name, lan, ts, pub }, null, 2);
    const isWritten = () => written === library + text;
    const defs = createDefinitions(library, syncSoon);
    if (isWritten() || !(await livesHere(defs)) || isWritten()) return;
    written = library + text;
    await defs.write(placeOf(host.id), text);
  }
  async function livesHere(defs: DefinitionStore): Promise<boolean> {
    for (const bot of await defs.list()) {
      const claim = parseJson((await defs.read(`${bot}/host.json`)) ?? '');
      if (isRecord(claim) && claim.id === host.id) return true;
    }
    return false;
  }
  const tell = () => void publish().catch((error) => console.warn('[bot]', 'addrs', String(error).slice(0, 200)));
  onRemoteChanged(tell);
  return tell;
}
