import { tx } from '@lumivane/core/i18n';
import type { MenuItem } from '../../kit/controls/index.ts';
import { isMac } from '../../kit/shortcuts/index.ts';
import { useInstrumentBrowser } from './browser.ts';
import { installPack } from './install.ts';
import { loadList, loadPackDetails, showLibraryError } from './library.ts';
import { callLibrary, libraryBridge } from './port.ts';
import type { PackRow } from './protocol.ts';
import { verifyPack } from './verify.ts';

const { setState: set } = useInstrumentBrowser;

export const isSecure = (address: string | null | undefined): address is string => /^https:/i.test(address ?? '');
export const revealLabel = (): string => (isMac() ? tx('在访达中显示') : tx('在文件夹中显示'));

/** What comes with the engine can't be checked, removed or installed anew. */
export const isBuiltIn = (pack: string): boolean => pack.startsWith('builtin');

async function setFavorite(pack: string, on: boolean): Promise<void> {
  const answer = await callLibrary('favorite', { pack, on });
  if (!answer.ok) showLibraryError(answer.error);
  await Promise.all([loadPackDetails(pack), loadList()]);
}

/** What can be done with a pack. */
export function packRowMenu({ id, favorite, homepage, path, status: { state } }: PackRow): MenuItem[] {
  const isOwn = state === 'mounted' || state === 'user';
  const isInstalled = state === 'installed' || state === 'partial' || state === 'update';
  // What was put into the library's folder by hand is no matter of a catalogue.
  const canRemove = isInstalled && !isBuiltIn(id) && useInstrumentBrowser.getState().hasCatalog;
  const item = (key: string, label: string, run: () => unknown, danger = false): MenuItem => ({
    id: key,
    label,
    danger,
    run: () => void run(),
  });
  return [
    item('favorite', favorite ? tx('取消收藏') : tx('收藏'), () => setFavorite(id, !favorite)),
    item('details', tx('详情'), () => set({ detail: { pack: id } })),
    ...(state === 'available' || state === 'partial'
      ? [item('install', tx('安装'), () => installPack({ pack: id }))]
      : []),
    ...(state === 'update' ? [item('update', tx('更新'), () => installPack({ pack: id }))] : []),
    ...(canRemove ? [item('verify', tx('校验'), () => verifyPack(id))] : []),
    ...(isSecure(homepage) ? [item('home', tx('原作者主页'), () => libraryBridge()?.openUrl(homepage))] : []),
    ...(path ? [item('reveal', revealLabel(), () => libraryBridge()?.reveal(path))] : []),
    ...(canRemove || isOwn ? [{ separator: true } as const] : []),
    ...(canRemove
      ? [item('remove', tx('卸载'), () => set({ removing: { pack: id, unmount: false, dependents: [] } }), true)]
      : []),
    ...(isOwn
      ? [item('unmount', tx('卸下'), () => set({ removing: { pack: id, unmount: true, dependents: [] } }))]
      : []),
  ];
}
