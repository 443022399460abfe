/*
 * Builds the menu of one instrument pack from a snapshot of its record: the install state, origin
 * and tags decide which items appear. Picking an item either starts work in the library, opens a
 * page or folder, or writes to the browser store, where `detail` and `removing` hold what was
 * asked for. Removing and unmounting therefore don't happen here; the menu only records the
 * request with an empty list of dependents.
 */
import { tx } from '@lumivane/core/i18n';
import type { LibraryPack } from '@lumivane/core/music';
import type { MenuItem } from '../../kit/controls/index.ts';
import { capability } from '../session/index.ts';
import { openMusicDialog } from '../state/index.ts';
import { useInstrumentBrowser } from './browser.ts';
import { showLibraryError } from './errors.ts';
import { installPack } from './install.ts';
import { loadList, loadPackDetails } from './library.ts';
import { callLibrary, isSecure, libraryBridge, openPage, revealLabel } from './port.ts';
import { verifyPack } from './verify.ts';

const { setState: set } = useInstrumentBrowser;

const VOICE_MODEL = 'voice-model';

/**
 * Whether a pack's files came from the catalogue, and can be checked, removed and had again. What comes with the engine
 * or was put into the library's folder by hand can't.
 */
export const isFromCatalog = ({ id, status, source, userSupplied }: LibraryPack): boolean =>
  status.installed && !userSupplied && !id.startsWith('builtin') && (source.available || source.verified);

/** Installed on a disk that is not connected now: nobody can read which version it is. */
export const isAway = (pack: LibraryPack): boolean => isFromCatalog(pack) && pack.status.installedVersion === null;

/**
 * The details and the list are loaded again even after a refusal, so the star shows what the
 * library holds and not what was clicked.
 */
async function setFavorite(pack: string, on: boolean): Promise<void> {
  const answer = await callLibrary('favorite', { pack, on });
  if (!answer.ok) showLibraryError(answer.error);
  await Promise.all([loadPackDetails(pack), loadList()]);
}

/** What can be done with a pack. */
export function packRowMenu(pack: LibraryPack): MenuItem[] {
  const { id, favorite, homepage, path, tags = [], status } = pack;
  const { state, installed } = status;
  // Mounted and user packs are unmounted, not removed. `canRemove` leaves them out, so the two
  // endings of the menu exclude each other.
  const isOwn = state === 'mounted' || state === 'user';
  const canRemove = isFromCatalog(pack) && !isOwn;
  const canConvert = installed && tags.includes(VOICE_MODEL) && capability('voiceConversion');
  const item = (key: string, label: string, run: () => unknown, danger = false): MenuItem => ({
    id: key,
    label,
    danger,
    run: () => void run(),
  });
  // Array order is menu order, and an empty spread leaves no gap. A catalogue pack in state
  // 'update' with a path and an https homepage gives favorite, details, update, verify, home,
  // reveal, separator, remove.
  return [
    item('favorite', favorite ? tx('取消收藏') : tx('收藏'), () => setFavorite(id, !favorite)),
    item('details', tx('详情'), () => set({ detail: { pack: id } })),
    ...(canConvert ? [item('convert', tx('用这个换声…'), () => openMusicDialog({ kind: 'convert', model: id }))] : []),
    ...(state === 'available' || state === 'partial'
      ? [item('install', tx('安装'), () => installPack({ pack: id }))]
      : []),
    ...(state === 'update' ? [item('update', tx('更新'), () => installPack({ pack: id }))] : []),
    ...(canRemove ? [item('verify', tx('校验'), () => verifyPack(id))] : []),
    ...(isSecure(homepage) ? [item('home', tx('原作者主页'), () => openPage(homepage))] : []),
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
