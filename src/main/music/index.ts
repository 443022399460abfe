/*
 * Answers the windows' requests about music by joining the engine, the list of projects, the
 * system's dialogs and the microphone to the `music:` channels. `registerMusic` sets this up: it
 * hands on the vault's lookup, makes the project list, and registers the handlers through
 * `answer`, which turns away phones and, but for the status, calls without an engine. Windows
 * reach the engine itself over a port, which they get by way of `forWindows`. Handlers that read
 * or reveal a file at a path sent by a window check that path first. At quit, an engine supervisor
 * that exists gets a limited time to stop.
 */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { basename } from 'node:path';
import type { Requests } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import {
  getFolder,
  listen,
  onApp,
  openOutside,
  type Sender,
  showInFolder,
  showMessage,
  showOpenDialog,
  showSaveDialog,
} from '@lumivane/runtime';
import { broadcast, handle } from '../channels/index.ts';
import { resolvedVaultRoot } from '../library/index.ts';
import { releaseSongsWith } from '../sync/index.ts';
import {
  exportRevealable,
  loopPreviewPath,
  needsReplaceAsk,
  pickOptions,
  readReferenceDir,
  savedPath,
  saveOptions,
} from './delivery-files/index.ts';
import {
  engineAvailable,
  libraryRoot,
  musicStatus,
  setMusicVault,
  stopEngine,
  supervisor,
  supervisorIfAny,
  withMainClient,
} from './engine.ts';
import { createLibraryDirs, httpsOnly, locationTarget, previewPath, revealable } from './library-places/index.ts';
import { createMicrophone, systemMicStatus } from './microphone/index.ts';
import { createProjects, isProjectName, PROJECT_EXT, type Projects } from './projects/index.ts';
import { CHANNELS, type EngineSupervisor } from './supervisor.ts';

export {
  engineAvailable,
  enginePaths,
  musicStatus,
  sepHome,
  supervisorIfAny,
  withMainClient,
} from './engine.ts';
export type { LibraryDirs } from './library-places/index.ts';

/**
 * Drawn from the request types, so a misspelt channel or a handler with the wrong arguments
 * doesn't compile.
 */
type MusicChannel = Extract<keyof Requests, `music:${string}`>;

/** So long a quit waits for the engine. What isn't saved then, its process saves without us. */
const LONGEST_QUIT = 3000;

let projects: Projects | null = null;

/** The list of projects, from the moment that music is registered. */
export const musicProjects = (): Projects | null => projects;

/**
 * Keeps the status listener single: without it each port request and each retry would add one
 * more, and every change would be broadcast that many times.
 */
let isTelling = false;

/** The engine's supervisor for windows, who hear of all that happens to it from then on. */
function forWindows(): EngineSupervisor {
  // This throws when no engine is installed, before the flag is set, so a failed call leaves
  // nothing half done.
  const engine = supervisor();
  if (!isTelling) engine.onStatus(() => broadcast('music:state', musicStatus()));
  isTelling = true;
  return engine;
}

/** A second barrier behind the rights of phones, and nothing but the status without an engine. */
function answer<C extends MusicChannel>(
  channel: C,
  handler: (
    sender: Sender,
    ...args: Parameters<Requests[C]>
  ) => ReturnType<Requests[C]> | Promise<ReturnType<Requests[C]>>,
): void {
  // Both checks run at each call, not at registration, and before the handler sees any argument.
  handle(channel, (sender, ...args) => {
    if (sender.window?.role === 'phone') throw new Error(tx('电脑上不能远程调用 {ch}', { ch: channel }));
    if (channel !== 'music:status' && !engineAvailable()) throw new Error('music engine is not installed');
    return handler(sender, ...args);
  });
}

async function pickFolder({ window }: Sender, title?: string, create = false): Promise<string | null> {
  // A dialog that yields no folder leaves `folder` undefined, which becomes null, the callers'
  // sign that nothing was picked.
  const [folder] = await showOpenDialog(window, { folders: true, create, ...(title && { title }) });
  return folder ?? null;
}

async function pickSave({ window }: Sender, kind: unknown, suggested: unknown): Promise<string | null> {
  // `kind` and `suggested` come from the window unchecked. When they yield no options, no dialog
  // opens and the answer is null, the same as for a cancelled one.
  const options = saveOptions(kind, suggested);
  const chosen = options && (await showSaveDialog(window, { title: tx('导出 MIDI'), ...options }));
  if (!chosen) return null;
  const path = savedPath(kind, chosen);
  // The path to be written can differ from the one chosen in the dialog, so both are looked at to
  // decide whether the user must still be asked about replacing a file.
  if (path === null || !needsReplaceAsk(chosen, path, existsSync)) return path;
  const message = tx('{name} 已存在，要替换吗？', { name: basename(path) });
  const buttons = [tx('替换'), tx('取消')];
  // Button 0 replaces. Button 1 is both the preferred and the cancelling one, so dismissing the
  // question keeps the existing file.
  return (await showMessage(window, { message, buttons, preferred: 1, cancel: 1 })) === 0 ? path : null;
}

function registerProjects(list: Projects): void {
  answer('music:list', () => list.list());
  answer('music:reserve', (_, title) => list.reserve(title));
  answer('music:resolve', (_, path) => list.open(path));
  answer('music:touch', (_, path, title) => list.touch(path, title));
  answer('music:forget', (_, path) => list.forget(path));
  // `void` drops the list's own result, so the window only learns that it is done, or the error.
  answer('music:trash', async (_, path) => void (await list.trash(path)));
  // A path that the list doesn't know is passed over without an error.
  answer('music:reveal', (_, path) => void (list.known(path) && showInFolder(path)));
  answer('music:pick', async ({ window }) => {
    const filters = [{ name: 'Tessik', extensions: ['json'] }];
    const [path] = await showOpenDialog(window, { title: tx('打开工程…'), filters });
    if (!path) return null;
    // The dialog's filter can only ask for json, which lets other json files through; the
    // project's name is therefore checked here.
    if (!isProjectName(path)) throw new Error(tx('这不是音乐工程文件（{ext}）', { ext: PROJECT_EXT }));
    const opening = list.picked(path);
    // The song opens meanwhile: the disk takes longer to store the list of recent ones than the engine to read a song.
    setImmediate(() => {
      // By now the request may have been answered, so nobody would catch an error; thrown from
      // `setImmediate` it would be an uncaught exception in the main process. The song opens even
      // if it can't be listed.
      try {
        list.adopt(path);
      } catch (error) {
        console.error('[music] recent songs:', error);
      }
    });
    return opening;
  });
}

/**
 * Creating this asks nothing. The first call runs the queries through `withMainClient`, which
 * starts the engine if need be, and calls within the next five seconds share that result.
 */
export const libraryDirs = createLibraryDirs({
  root: libraryRoot,
  query: (method, params) => withMainClient(async (client) => (await client.callRaw(method, params)).result),
});

function registerSounds(): void {
  // An address that isn't https is dropped silently; the window gets no error.
  answer('music:lib-open-url', (_, address) => {
    const url = httpsOnly(address);
    if (url) void openOutside(url);
  });
  // The dialog may create a folder here. Null means that nothing was picked, while a folder that
  // can't be used comes back as an object with `refused` and the reason.
  answer('music:lib-pick-folder', async (sender) => {
    const folder = await pickFolder(sender, undefined, true);
    return folder === null ? null : locationTarget(folder, homedir(), [resolvedVaultRoot()]);
  });
  answer('music:pick-dir', (sender, kind) => {
    // A kind without an entry gets the title for voice model folders.
    const titles: Record<string, string> = { vocoder: tx('选声码器文件夹'), loops: tx('选放素材的文件夹') };
    return pickFolder(sender, titles[kind] ?? tx('选音色模型文件夹'));
  });
  answer('music:lib-downloads', () => getFolder('downloads'));
  // The user's own mounted folders count here as well, whereas previews below are read from the
  // library's roots only.
  answer('music:lib-reveal', async (_, path) => {
    const { roots, mounts } = await libraryDirs();
    const place = revealable(path, [...roots, ...mounts]);
    if (place) showInFolder(place);
  });
  answer('music:lib-preview', async (_, path) => {
    // What is read is the returned place, with symbolic links resolved, and not the path that was
    // sent. Its size limit also bounds what `readFile` takes into memory.
    const place = await previewPath(path, (await libraryDirs()).roots);
    if (!place) throw new Error('not a preview file');
    return readFile(place);
  });
}

function registerMicrophone(): void {
  const { micStatus, micAsk, micSettings } = createMicrophone({
    platform: process.platform,
    env: process.env,
    query: systemMicStatus,
    // Where the system asks, it does so by itself at the first recording.
    request: async () => false,
    // `void` because nobody waits for the settings page to open.
    open: (address) => void openOutside(address),
  });
  answer('music:mic-status', micStatus);
  answer('music:mic-ask', micAsk);
  answer('music:mic-settings', micSettings);
}

function registerDelivery(list: Projects): void {
  answer('music:loop-preview', async (_, path) => {
    // The system's temporary folder is the only one offered to the check, so the loop previews
    // have to be written there.
    const place = await loopPreviewPath(path, tmpdir());
    if (!place) throw new Error('not a loop preview file');
    return readFile(place);
  });
  answer('music:pick-files', async ({ window }, kind) => {
    // A kind without options opens no dialog and gives an empty list.
    const options = pickOptions(kind);
    return options ? showOpenDialog(window, options) : [];
  });
  answer('music:pick-save', pickSave);
  answer('music:pick-reference', async (sender) => {
    const folder = await pickFolder(sender, tx('选参考曲分析文件夹'));
    return folder === null ? null : readReferenceDir(folder);
  });
  answer('music:export-reveal', async (_, path) => {
    // The project folders are gathered anew at each request, so a project added or forgotten since
    // the last one is taken into account.
    const folders = (await list.list()).map((entry) => list.dirOf(entry.path));
    const place = exportRevealable(path, folders);
    if (place) showInFolder(place);
  });
}

/** Music belongs to the computer's own library windows. Nothing here starts the engine. */
export function registerMusic(): void {
  // The function is passed, not its result, so the engine's options use the vault as it is when
  // they are built.
  setMusicVault(resolvedVaultRoot);
  // Uses `supervisorIfAny` because closing a song must not create a supervisor: without one, no
  // song is open in the engine. The sync and the project list share this function.
  const closeProject = async (path: string) => supervisorIfAny()?.closeProject(path);
  releaseSongsWith(closeProject);
  const list = createProjects({
    vaultRoot: resolvedVaultRoot,
    userData: () => getFolder('userData'),
    // A function, so the name follows the language at the time it is needed.
    untitled: () => tx('未命名工程'),
    closeProject,
  });
  projects = list;

  // This message doesn't pass through `answer`, so it makes its own checks. The engine is looked
  // for before `forWindows`, which would throw without one.
  listen(CHANNELS.requestPort, ({ window }) => {
    if (window?.role === 'library' && !window.isDestroyed() && engineAvailable()) forWindows().sendPort(window);
  });
  answer('music:status', musicStatus);
  answer('music:retry', async ({ window }) => {
    const engine = forWindows();
    // A failed start isn't thrown to the window; the status returned below tells how it went.
    await engine.start().catch(() => {});
    // Its page gave up a port that never answered.
    if (window?.role === 'library' && !engine.serves(window)) engine.sendPort(window);
    return musicStatus();
  });
  registerProjects(list);
  registerSounds();
  registerMicrophone();
  registerDelivery(list);

  // By then nobody can hold the quit any more: whoever chooses to stay keeps the music.
  onApp('willQuit', (waitFor) => {
    // Without a supervisor there is nothing to stop, and the quit isn't held up.
    if (supervisorIfAny()) waitFor(stopEngine(LONGEST_QUIT));
  });
}
