import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { joinPath } from '@lumivane/core/library';
import { type Cue, nameForMedia, parseCues, parseSubtitleName, subtitlesOf } from '@lumivane/core/media';
import { decodeText } from '@lumivane/core/text';
import { useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { preference } from '../../../kit/preferences/index.ts';
import { importSourceFile } from '../../cards/index.ts';

export interface Track {
  path: string;
  name: string;
  lang?: string;
  cues: Cue[];
}

export interface SubtitleTracks {
  tracks: Track[];
  chosen?: Track;
  off: boolean;
  /** Takes a track's path, or the empty text for no subtitles. */
  choose: (path: string) => void;
}

/** By the library path of the film or sound. */
const choices = preference<Record<string, unknown>>('subtitle-choices', {}, (stored) =>
  isRecord(stored) ? stored : undefined,
);

const sourcesOf = (set: string) => useAppStore.getState().vault?.sets.get(set)?.sources ?? [];

async function readTracks(set: string, media: string): Promise<Track[]> {
  const { vault } = useAppStore.getState();
  const tracks = subtitlesOf(media, sourcesOf(set)).map(async ({ path, name, lang }) => {
    const bytes = await vault?.readSource(set, path).catch(() => null);
    return { path, name, lang, cues: bytes ? parseCues(decodeText(bytes)) : [] };
  });
  return (await Promise.all(tracks)).filter(({ cues }) => cues.length > 0);
}

/** The subtitles in a set that are named after a film or sound, and which of them shows. */
export function useSubtitleTracks(set: string, path: string, name: string): SubtitleTracks {
  const versions = useAppStore(({ vault }) =>
    subtitlesOf(name, sourcesOf(set))
      .map((file) => `${file.path} ${vault?.sourceVersion(set, file.path)}`)
      .join('\n'),
  );
  const [tracks, setTracks] = useState<Track[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the files change behind their versions
  useEffect(() => {
    let wanted = true;
    void readTracks(set, name).then((read) => wanted && setTracks(read));
    return () => {
      wanted = false;
    };
  }, [set, name, versions]);

  const key = joinPath(set, path);
  const choice = choices.use()[key];
  const off = choice === '';
  return {
    tracks,
    off,
    chosen: off ? undefined : (tracks.find((track) => track.path === choice) ?? tracks[0]),
    choose: (track) => choices.set({ ...choices.get(), [key]: track }),
  };
}

/** Lets the user pick subtitles for a film or sound, and gives the path of the last that was taken in. */
export async function addSubtitleFiles(set: string, media: string, folder?: string): Promise<string | undefined> {
  const { platform, showToast } = useAppStore.getState();
  const say = (error: unknown) => void showToast(cleanErrorText(error));
  let last: string | undefined;
  for (const file of (await platform?.openFiles().catch(say)) ?? []) {
    const parsed = parseSubtitleName(file.name);
    if (!parsed) {
      showToast(tx('不是字幕文件：{name}', { name: file.name }));
      continue;
    }
    const taken = sourcesOf(set).map(({ name }) => name);
    const added = await importSourceFile(set, { ...file, name: nameForMedia(media, parsed, taken) }, folder).catch(say);
    last = added?.path ?? last;
  }
  return last;
}
