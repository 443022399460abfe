import { join, resolve } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { readOutline } from '@lumivane/core/library';
import { allWindows, getFolder, type Sender, showInFolder, showOpenDialog, windowOfPage } from '@lumivane/runtime';
import { broadcast, handle, sendTo, tellOthers } from '../channels/index.ts';
import { loadConfig, saveConfig } from '../config/index.ts';
import { fromDiskName, toDiskPath } from '../disk-names/index.ts';
import { noteDisk, requireFolder } from '../regular-files/index.ts';
import { inOrder, makeFolder, neverMakeAnew, setAside } from '../save/index.ts';
import { markOwn, watchSources } from '../watching/index.ts';
import { isUnseen } from '../window-list/index.ts';
import { reloadWhenSaved } from '../windows/index.ts';
import { createChanges } from './changes.ts';
import { askWhichLibrary } from './choice.ts';
import { createCopies, type NewMark } from './copies.ts';
import { type AfterWrite, libraryFiles, type WriteKind } from './files.ts';
import { standIn } from './missing.ts';
import { createNews, type LibraryChange } from './news.ts';
import { createRoots } from './roots.ts';
import { keepChatsApart } from './work.ts';

export { plainPathIn } from './roots.ts';
export { requireFolder };

/** A source or a folder of them, by its set and its path there. */
const SOURCE = /^([^/]+)\/(sources(?:\/[^./][^/]*)+)$/;

const roots = createRoots({
  chosen: () => loadConfig().vaultPath,
  hadDisk: () => loadConfig().vaultIsDisk === true,
  standard: () => join(getFolder('userData'), 'Library'),
  toDiskPath,
  // Paired devices have numbers below zero, also those without a page here.
  staysInside: (page) => page < 0 || ['phone', 'uihost'].includes(windowOfPage(page)?.role ?? ''),
});
const changes = createChanges({
  pages: () =>
    allWindows().map((window) => ({ id: window.id, tell: (paths) => sendTo(window, 'vault:changed', paths) })),
});
const changeNews = createNews<LibraryChange>();
const rootNews = createNews<string>();

export const { inLibraryOf, libraryOf, isLeft } = keepChatsApart(roots);

const markNews = createNews<NewMark>();
const copies = createCopies(() => join(getFolder('userData'), 'libraries.json'), markNews.tell);
/** Hears when a library turns out to be a copy: what `keyOnDevice` gives for its conversations ends otherwise from now on. */
export const onCopyFound = markNews.on;
/** By which the device remembers something of a conversation. One of a copied library has the same key as the first. */
export const keyOnDevice = (chat: string): string => chat + copies.markOf(libraryOf(chat));

/** Where the library is, also before any window has opened it. */
export const resolvedVaultRoot = roots.resolved;
/** The library in use, or null while no window has opened one. */
export const currentVaultRoot = roots.current;
/** For work that ends in the library in which it began, though another one is chosen meanwhile. */
export const stayInVault = roots.stay;
/** The place on disk of a library path; throws when it is outside the library. */
export const resolveInVault = roots.place;

/** The place of something in the open library that an outside program is to work on; never the library itself. */
export function resolveBelowVault(path: string, sender?: Sender): string {
  if (!roots.current()) throw new Error(tx('书库未打开'));
  try {
    return roots.placeBelow(path, sender);
  } catch {
    throw new Error(tx('路径不在书库内'));
  }
}

/** Hears of every change of library files, by any window, by the application itself or from outside. */
export const onLibraryChange = changeNews.on;
/** Hears when the user has chosen another library, with its root. */
export const onLibraryChosen = rootNews.on;

type BeforeWrite = (sender: Sender, paths: string[], kind: WriteKind) => Promise<AfterWrite | null>;
let beforeWrite: BeforeWrite = async () => null;

/**
 * Lets the bot host record what a write is about to replace; what it returns runs after the write. Later writes of
 * these paths wait meanwhile, so it must not start one itself.
 */
export function recordWrites(before: BeforeWrite): void {
  beforeWrite = before;
}

/** Notes what a window wrote, and tells the others shortly after. */
export function changed(sender: Sender, ...paths: string[]): void {
  if (roots.isBehind(sender)) return;
  markOwn(paths);
  changeNews.tell({ paths, by: 'application', page: sender.page });
  changes.record(sender.page, paths);
}

/** Tells every window now what the others have written, for one that is to work with it. */
export const tellChangesNow = changes.flush;

/** Tells every window at once of changes that none of them made. */
export function broadcastChanged(paths: string[]): void {
  if (paths.length === 0) return;
  markOwn(paths);
  changeNews.tell({ paths, by: 'application' });
  broadcast('vault:changed', paths);
}

/** For the next start, which may come before the disk. */
function rememberDisk(root: string, isDisk: boolean): void {
  const config = loadConfig();
  const isChosen = config.vaultPath !== undefined && resolve(config.vaultPath) === root;
  if (!isChosen || isDisk === (config.vaultIsDisk === true)) return;
  try {
    saveConfig({ ...config, vaultIsDisk: isDisk || undefined });
  } catch (error) {
    console.error(error);
  }
}

function follow(root: string): void {
  rememberDisk(root, noteDisk(root));
  neverMakeAnew(root, requireFolder);
  watchSources(root, (paths) => {
    broadcast('vault:changed', paths);
    changeNews.tell({ paths, by: 'outside' });
  });
}

export const missingLibrary = roots.missing;

/** Has all other windows open the library that this one has now. */
function leaveFormer(sender: Sender, root: string): void {
  for (const other of allWindows()) if (other.id !== sender.page && !isUnseen(other)) reloadWhenSaved(other);
  rootNews.tell(root);
}

async function openCurrent(sender: Sender): Promise<string> {
  const { page, window } = sender;
  if (!roots.knows(page)) window?.on('closed', () => roots.forget(page));
  const former = roots.current();
  const root = roots.open(sender);
  if (roots.isBehind(sender)) return root;
  await makeFolder(root);
  const missing = former === null && missingLibrary();
  if (missing) standIn(window, missing, roots, changeNews.on);
  follow(root);
  // Its disk is back, and another library stood in for it until now.
  if (former !== null && former !== root) {
    await copies.compare(root, former).catch(console.warn);
    leaveFormer(sender, root);
  }
  return root;
}

type BeforeChoice = (window: Sender['window'], folder: string) => Promise<boolean>;
const choiceAsks: BeforeChoice[] = [];

/** Lets a feature ask before another library is opened. False leaves the present one open. */
export const askBeforeChoosing = (ask: BeforeChoice): void => void choiceAsks.push(ask);

async function mayChoose(...choice: Parameters<BeforeChoice>): Promise<boolean> {
  for (const ask of choiceAsks) if (!(await ask(...choice))) return false;
  return true;
}

async function choose(sender: Sender): Promise<string | null> {
  const [picked] = await showOpenDialog(sender.window, {
    title: tx('选择书库位置'),
    button: tx('用作书库'),
    folders: true,
    create: true,
  });
  const folder = picked && (await askWhichLibrary(sender.window, picked));
  if (!folder || !(await mayChoose(sender.window, folder))) return null;
  // Another library may stand in for the one that the device knows best.
  const known = [roots.missing(), roots.current()].filter((root) => root != null);
  if (roots.current() !== folder) await copies.compare(...known, folder).catch(console.warn);
  saveConfig({ ...loadConfig(), vaultPath: folder });
  const root = roots.choose(sender, folder);
  follow(root);
  leaveFormer(sender, root);
  return root;
}

const files = libraryFiles<Sender>({
  roots,
  inOrder,
  makeFolder,
  fromDiskName,
  markOwn,
  setAside,
  before: (sender, paths, kind) => beforeWrite(sender, paths, kind),
  changed: (sender, paths) => changed(sender, ...paths),
});
/** For a page's file that only the main process can put together. */
export const writeInVault = files.write;
export const renameInVault = files.rename;

/** At once: what other windows still write to the old path must find its way. */
function tellOfMove(sender: Sender, from: string, to: string): void {
  const [, set, path] = SOURCE.exec(from) ?? [];
  const [, target, place] = SOURCE.exec(to) ?? [];
  if (set && path && target && place) tellOthers(sender, 'vault:sourceMoved', set, path, place, target);
}

export function registerLibrary(): void {
  handle('vault:current', openCurrent);
  handle('vault:outline', async (sender) => {
    const root = await openCurrent(sender);
    const outline = await readOutline(
      (folder) => files.list(sender, folder),
      (paths) => files.readPacked(sender, paths),
    );
    return { root, ...outline };
  });
  handle('vault:choose', choose);
  handle('chat:libraryMark', (sender) => copies.markOf(roots.of(sender)));
  handle('vault:reveal', (sender, path) => showInFolder(roots.place(path, sender)));

  handle('fs:linkTargets', (sender, paths) => paths.map((path) => roots.linkTarget(path, sender)));
  handle('fs:readText', files.readText);
  handle('fs:readTexts', files.readTexts);
  handle('fs:readPacked', files.readPacked);
  handle('fs:readHeads', files.readHeads);
  handle('fs:writeText', files.writeText);
  handle('fs:replaceText', files.replaceText);
  handle('fs:spliceText', files.spliceText);
  handle('fs:readBinary', files.readBinary);
  handle('fs:writeBinary', files.writeBinary);
  handle('fs:list', files.list);
  handle('fs:listMany', (sender, paths) => Promise.all(paths.map((path) => files.list(sender, path))));
  handle('fs:remove', files.remove);
  handle('fs:mkdir', files.makeFolder);
  handle('fs:rename', async (sender, from, to, anew) => {
    const isMoved = await files.rename(sender, from, to, anew);
    if (isMoved) tellOfMove(sender, from, to);
    return isMoved;
  });
}
