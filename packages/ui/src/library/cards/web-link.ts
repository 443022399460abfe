import { tx } from '@lumivane/core/i18n';
import { type SourceEntry, VaultError } from '@lumivane/core/library';
import { decodeAddress } from '@lumivane/core/text';
import { useAppStore } from '../../frame/app/index.ts';

/** The text as a file name. */
const fileName = (text: string): string => text.replace(/[\\/:*?"<>|]/g, '-').trim();

function nameOf(address: string): string {
  const url = URL.parse(address);
  if (!url) return '';
  const path = decodeAddress(url.pathname.replace(/\/$/, ''));
  return (url.hostname.replace(/^www\./, '') + path).slice(0, 60);
}

/** What a link is called: by its page's title where that is known, else by its address. */
export const webLinkName = (address: string, title = ''): string =>
  fileName(title.trim() || nameOf(address)) || tx('网页');

/** Keeps a web address as a source of the set and, unless told otherwise, opens it. */
export async function saveWebLink(set: string, address: string, title = '', open = true): Promise<SourceEntry> {
  const { vault } = useAppStore.getState();
  if (!vault) throw new VaultError(tx('书库还没有打开'));
  const text = JSON.stringify({ url: address, title }, null, 2);
  const entry = await vault.importSource(set, `${webLinkName(address, title)}.weblink`, new TextEncoder().encode(text));
  if (!open) return entry;
  const app = useAppStore.getState();
  if (app.set !== set || app.screen !== 'set') app.openSet(set);
  if (app.view === 'map' || app.view === 'note') app.patch({ view: 'read' });
  app.openSource(entry.path);
  return entry;
}
