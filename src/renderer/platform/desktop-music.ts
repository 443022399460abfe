/*
 * Arranges the flat music calls of the desktop bridge into the nested groups that the interface
 * expects. Most functions are passed on as they are; the two previews are wrapped, so that bytes
 * read through the bridge become an address the page can play.
 */
import type { Api } from '@lumivane/core/capabilities';
import type { MusicBridge } from '@lumivane/ui/kit/platform';

/** A page-local address for the bytes of a sound; each new one releases the one before. */
function soundAddress(read: (path: string) => Promise<unknown>): (path: string) => Promise<string> {
  // Each wrapped reader has its own `last`, so a new loop preview does not end the address of a
  // library preview.
  let last: string | undefined;
  return async (path) => {
    const bytes = (await read(path)) as Uint8Array<ArrayBuffer>;
    // Released only once the new bytes have arrived: if reading fails, the former address still
    // works.
    if (last) URL.revokeObjectURL(last);
    last = URL.createObjectURL(new Blob([bytes], { type: 'audio/wav' }));
    return last;
  };
}

/** The page's music access over the bridge's flat group; `connect` comes from the engine's client. */
export function desktopMusic(music: Api['music'], connect: MusicBridge['connect']): MusicBridge {
  // `deliver` exists only if the bridge has all three of its required calls, since spreading
  // undefined adds nothing; `pickSave` and `pickReference` are then added one by one where
  // present.
  const members = {
    status: music.status,
    onStatus: music.onStatus,
    retry: music.retry,
    connect,
    projects: {
      list: music.list,
      reserve: music.reserve,
      pick: music.pick,
      resolve: music.resolve,
      touch: music.touch,
      forget: music.forget,
      trash: music.trash,
      reveal: music.reveal,
    },
    library: {
      pathFor: music.libPathFor,
      openUrl: music.libOpenUrl,
      pickFolder: music.libPickFolder,
      downloadsDir: music.libDownloads,
      reveal: music.libReveal,
      previewUrl: soundAddress(music.libPreview),
    },
    mic: { status: music.micStatus, ask: music.micAsk, openSettings: music.micSettings },
    pickDir: music.pickDir,
    ...(music.loopPreview &&
      music.pickFiles &&
      music.exportReveal && {
        deliver: {
          loopPreviewUrl: soundAddress(music.loopPreview),
          pickFiles: music.pickFiles,
          revealExport: music.exportReveal,
          ...(music.pickSave && { pickSave: music.pickSave }),
          ...(music.pickReference && { pickReference: music.pickReference }),
        },
      }),
  };
  return members as MusicBridge;
}
