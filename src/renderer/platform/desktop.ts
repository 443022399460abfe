import type { Api } from '@lumivane/core/capabilities';
import { getLang, isFirstLaunch } from '@lumivane/core/i18n';
import { mergeableInk, spliceBetween } from '@lumivane/core/ink';
import { connectWindow } from '@lumivane/tessik-client/window';
import { download, type PhoneExtras, type Platform } from '@lumivane/ui/kit/platform';
import { desktopMusic } from './desktop-music.ts';
import { pickFiles } from './web.ts';

const systems: Record<string, Platform['os']> = { darwin: 'mac', win32: 'win' };

async function mediaUrl(set: string, path: string): Promise<string> {
  return `kq-media://vault/${[set, ...path.split('/')].map(encodeURIComponent).join('/')}`;
}

/** For members that give nothing back. */
function tell(sent: Promise<unknown>): void {
  sent.catch((error) => console.error(error));
}

const utf8 = new TextDecoder('utf-8', { ignoreBOM: true });

/** In characters: sending such a text whole, twice over, would hold the page up. */
const LARGE_TEXT = 200_000;

/** The folders of a large library in one answer would hold up both sides. */
const MOST_TOGETHER = 64;

/** Lets what is asked for at one moment share a request. */
function together<Result>(ask: (paths: string[]) => Promise<Result[]>): (path: string) => Promise<Result> {
  let asked: { paths: string[]; answer: Promise<Result[]> } | undefined;
  return async (path) => {
    if (!asked || asked.paths.length === MOST_TOGETHER) {
      const paths: string[] = [];
      const answer = Promise.resolve().then(() => {
        asked = undefined;
        return ask(paths);
      });
      asked = { paths, answer };
    }
    const at = asked.paths.push(path) - 1;
    return (await asked.answer)[at] as Result;
  };
}

/**
 * A page reads many texts as one array of bytes, which travels much faster than as many strings. Of a large text it
 * writes only what has changed.
 */
function libraryFiles({ readPacked, spliceText, listMany, linkTargets: _, ...fs }: Api['fs']): Platform['fs'] {
  const list = together(listMany);
  return {
    ...fs,
    list: (path, options) => (options ? fs.list(path, options) : list(path)),
    writeText(...args) {
      const [path, text, expected] = args;
      if (!expected || expected.length < LARGE_TEXT) return fs.writeText(...args);
      return spliceText(path, spliceBetween(expected, text));
    },
    textsPerRequest: 64,
    async readTexts(paths) {
      const { sizes, bytes } = await readPacked(paths);
      let end = 0;
      return sizes.map((size) => {
        if (size === null) return null;
        end += size;
        return utf8.decode(bytes.subarray(end - size, end));
      });
    },
  };
}

/**
 * A phone sends only what is new in a file of handwriting, which is saved after every stroke. The computer merges it
 * with what others have written meanwhile. To read a large file as strokes for that takes a second, so there it is first
 * tried as a change of the text, which holds as long as nobody else has written.
 */
function phoneFiles(fs: Platform['fs'], { pushInk }: PhoneExtras): Platform['fs'] {
  if (!pushInk) return fs;
  return {
    ...fs,
    async writeText(...args) {
      const [path, text, expected] = args;
      if (!expected || !mergeableInk(path)) return fs.writeText(...args);
      if (expected.length >= LARGE_TEXT && (await fs.writeText(...args))) return true;
      return (await pushInk(path, text, expected)) ?? fs.writeText(...args);
    },
  };
}

/** What windows and phones have alike. */
const shared = (kq: Api) => ({
  os: systems[kq.os] ?? 'linux',
  fs: libraryFiles(kq.fs),
  currentVault: () => kq.vault.current(),
  chooseVault: () => kq.vault.choose(),
  openFiles: () => kq.openFiles(),
  copyIn: kq.copyIn,
  closeWindow: kq.closeWindow,
  reportUnsaved: (unsaved: boolean | 'asking') => void kq.reportUnsaved?.(unsaved).catch(() => {}),
  onMenu: kq.onMenu,
  onVaultChanged: kq.onVaultChanged,
  onSourceMoved: kq.onSourceMoved,
  deviceHome: kq.deviceHome,
  fonts: kq.fonts,
  windowButtons: kq.windowButtons,
  setThemeSource: (source: Parameters<Api['setThemeSource']>[0]) => tell(kq.setThemeSource(source)),
  // A record of its own, whose members can be replaced; the bridge's are read-only.
  exporter: { save: kq.exporter.save, pdf: kq.exporter.pdf, cancel: kq.exporter.cancel },
  backup: kq.backup,
  sync: kq.sync,
  extensions: kq.extensions,
  coding: kq.coding,
  tex: kq.tex,
  kernel: kq.kernel,
  bookmarks: kq.bookmarks,
  ai: kq.ai,
  agent: kq.agent,
  schedules: kq.schedules,
  bots: kq.bots,
  semantic: kq.semantic,
});

/** The phone never acts on the computer itself: it gets no member that opens, installs or deletes something there. */
function phonePlatform(kq: Api, extras: PhoneExtras): Platform {
  const {
    delete: _d,
    chooseDir: _c,
    resetDir: _r,
    installEngine: _i,
    cancelInstall: _x,
    reveal: _v,
    ...local
  } = kq.local;
  const save = async (name: string, bytes: Uint8Array) => {
    download(name, bytes);
    return null;
  };
  const fs = phoneFiles(shared(kq).fs, extras);
  // Dialogs would open on the computer.
  const here = { fs, openFiles: pickFiles, exporter: { ...shared(kq).exporter, save } };
  const reportUnsaved = (unsaved: boolean | 'asking') => extras.reportUnsaved(unsaved !== false);
  return { ...shared(kq), ...here, reportUnsaved, shell: 'mobile', viaRemote: extras, local };
}

function windowPlatform(kq: Api): Platform {
  const pathOf = (file: File) => kq.guests?.pathFor(file) || undefined;
  return {
    ...shared(kq),
    shell: 'desktop',
    pathOf,
    async picturesBeside(file) {
      const path = pathOf(file);
      return path ? kq.picturesBeside(path) : [];
    },
    mediaUrl,
    local: kq.local,
    music: desktopMusic(kq.music, connectWindow),
    remoteHost: kq.remote,
    extAgents: kq.extAgents,
    updater: kq.updater,
    quickMd: kq.quickMd,
    guests: kq.guests,
    pageScript: kq.pageScript,
    guestKeys: kq.guestKeys,
    terminal: kq.terminal,
    botLinks: kq.botLinks,
    desktop: kq.desktop,
    keepAlive: kq.keepAlive,
    uihost: kq.uihost,
    downloads: kq.downloads,
    grab: kq.grab,
    features: kq.features,
    reveal: kq.vault.reveal,
    linkTargets: kq.fs.linkTargets,
    windowButtonsY: (y) => tell(kq.windowButtonsY(y)),
    newWindow: kq.newWindow,
    winCtl: kq.winCtl,
    winCommand: kq.winCommand,
    onConnection: kq.onConnection,
    winControls:
      kq.os === 'win32' ? { ctl: kq.winCtl, onMaxed: kq.onMaxed, onFull: kq.onFull ?? (() => () => {}) } : undefined,
    setLang: async (...args) => kq.setLang?.(...args),
    savePack: async (...args) => kq.savePack?.(...args),
    deletePack: async (...args) => kq.deletePack?.(...args),
  };
}

/** The platform of a page with the capability object: a window of the application, or the phone page. */
export function desktopPlatform(kq: Api): Platform {
  const { kqRemote } = globalThis as { kqRemote?: PhoneExtras };
  const platform = kqRemote ? phonePlatform(kq, kqRemote) : windowPlatform(kq);
  for (const [name, member] of Object.entries(platform))
    if (member === undefined) delete platform[name as keyof Platform];
  // A first launch shows a language that nobody chose yet: reported, it would count as a change.
  if (!kqRemote && !isFirstLaunch()) platform.setLang?.(getLang()).catch(() => {});
  return platform;
}
