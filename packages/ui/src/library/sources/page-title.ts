import { stemOf } from '@lumivane/core/media';
import { useAppStore } from '../../frame/app/index.ts';
import { webLinkName } from '../cards/index.ts';
import { followSource } from './follow-source.ts';

const LONGEST = 80;

/** Calls a web link by its page's title, unless someone has given it a name. */
export async function takePageTitle(set: string, path: string, address: string, title: string): Promise<void> {
  const { vault } = useAppStore.getState();
  const source = vault?.sets.get(set)?.sources.find((entry) => entry.path === path);
  // Of two addresses that begin alike, the second has a number.
  const given = source && stemOf(source.name).replace(/ \d+$/, '');
  const name = webLinkName(address, [...title.trim()].slice(0, LONGEST).join(''));
  if (!vault || given !== webLinkName(address) || given === name) return;
  const renamed = await vault.renameSource(set, path, name, false);
  followSource(set, path, renamed.path);
}
