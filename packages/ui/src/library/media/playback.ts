import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { toPageAddress } from '../../kit/platform/index.ts';
import { mediaPlaces } from '../reading/index.ts';

/**
 * Where a source can be played from: streamed where the platform can, so that only what plays is read. Null when there
 * is no such file. A new `attempt` asks again.
 */
export function useMediaAddress(set: string, path: string, attempt: number): string | null | undefined {
  const version = useAppStore(({ vault }) => vault?.sourceVersion(set, path));
  const [address, setAddress] = useState<string | null>();
  useEffect(() => {
    const { platform, vault } = useAppStore.getState();
    const find = async () => {
      if (platform?.mediaUrl) return `${toPageAddress(await platform.mediaUrl(set, path))}?v=${version}.${attempt}`;
      const bytes = await vault?.readSource(set, path);
      return bytes ? URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>])) : null;
    };
    let wanted = true;
    const found = find().catch(() => null);
    void found.then((url) => wanted && setAddress(url));
    return () => {
      wanted = false;
      void found.then((url) => url?.startsWith('blob:') && URL.revokeObjectURL(url));
    };
  }, [set, path, version, attempt]);
  return address;
}

export interface Playback {
  /** Its length and size are known. */
  ready: boolean;
  failed: boolean;
  playing: boolean;
  /** Height by width of the picture; 0 without one. */
  shape: number;
  time: number;
  duration: number;
  rate: number;
  volume: number;
  muted: boolean;
}

function playbackOf(media: HTMLMediaElement | null): Playback {
  const { buffered, duration = 0, error = null } = media ?? {};
  // A recording may not say how long it is.
  const known = buffered?.length ? buffered.end(buffered.length - 1) : 0;
  return {
    ready: media !== null && media.readyState > 0 && error === null,
    failed: error !== null,
    playing: media !== null && !media.paused && error === null,
    shape: media instanceof HTMLVideoElement && media.videoWidth > 0 ? media.videoHeight / media.videoWidth : 0,
    time: media?.currentTime ?? 0,
    duration: Number.isFinite(duration) ? duration : known,
    rate: media?.playbackRate ?? 1,
    volume: media?.volume ?? 1,
    muted: media?.muted ?? false,
  };
}

const EVENTS =
  'emptied loadedmetadata durationchange resize play pause seeking timeupdate ratechange volumechange error';
/** Milliseconds: the element tells its time too seldom for subtitles. */
const TICK = 80;

/** What a media element is doing. */
export function usePlayback(media: HTMLMediaElement | null): Playback {
  const [playback, setPlayback] = useState(() => playbackOf(media));
  useEffect(() => {
    if (!media) return;
    const look = () => setPlayback(playbackOf(media));
    const listening = new AbortController();
    for (const event of EVENTS.split(' ')) media.addEventListener(event, look, listening);
    look();
    const ticking = playback.playing ? setInterval(look, TICK) : undefined;
    return () => {
      listening.abort();
      clearInterval(ticking);
    };
  }, [media, playback.playing]);
  return playback;
}

export function seek(media: HTMLMediaElement | null, time: number): void {
  if (media && media.readyState > 0 && Number.isFinite(time)) media.currentTime = Math.max(0, time);
}

export function togglePlay(media: HTMLMediaElement | null): void {
  // What keeps it from playing arrives as the element's error.
  if (media?.paused) media.play().catch(() => {});
  else media?.pause();
}

/** Seconds of playing between two notes of the place. */
const NOTE_EVERY = 5;

/** Opens a source where it was left, unless it was played to its end. */
export function useResume(media: HTMLMediaElement | null, set: string, path: string): void {
  useEffect(() => {
    if (!media) return;
    let noted = 0;
    const note = () => {
      if (media.readyState === 0) return;
      noted = media.currentTime;
      mediaPlaces.remember(set, path, media.ended || media.error ? 0 : noted, 0);
    };
    const resume = () => {
      const [time = 0] = mediaPlaces.find(set, path) ?? [];
      if (time > 0 && time < media.duration) seek(media, time);
    };
    const listening = new AbortController();
    media.addEventListener('loadedmetadata', resume, listening);
    for (const event of ['pause', 'seeked', 'error']) media.addEventListener(event, note, listening);
    media.addEventListener('timeupdate', () => Math.abs(media.currentTime - noted) > NOTE_EVERY && note(), listening);
    return () => {
      listening.abort();
      if (!media.paused) note();
    };
  }, [media, set, path]);
}

/** The last target that was acted on: coming back to a source later goes to where it was left. */
let followed = 0;

/** Goes to the moments that cards and links ask for, as soon as the media is `ready`. */
export function useJumps(media: HTMLMediaElement | null, ready: boolean, set: string, path: string): void {
  const target = useAppStore((app) => app.navTarget);
  useEffect(() => {
    if (!ready || !target || target.nonce === followed) return;
    const { vault, set: open } = useAppStore.getState();
    const card = 'card' in target ? vault?.card(target.card) : undefined;
    const place =
      'card' in target
        ? { set: card?.set, source: card?.source, t: card?.anchor?.type === 'media' ? card.anchor.t : undefined }
        : { ...target, set: open };
    if (place.set !== set || place.source !== path || place.t === undefined) return;
    followed = target.nonce;
    seek(media, place.t);
  }, [media, ready, set, path, target]);
}
