import type { SourceEntry } from '@lumivane/core/library';
import { type Cue, cueTextAt, cueTextBetween, formatClock, stemOf } from '@lumivane/core/media';
import { isolated } from '@lumivane/core/text';
import { useRef, useState } from 'react';
import { escapeMarkdown } from '../../text/markdown/index.ts';
import { addExcerptCard } from '../cards/index.ts';
import { seek } from './playback.ts';

const WIDEST = 1280;

const LOOK_MS = 20;
/** So long a picture may take on a busy computer. */
const PATIENCE_MS = 15_000;

const pause = () => new Promise((resolve) => setTimeout(resolve, LOOK_MS));

/** Until a jump has ended, the picture is the one of the place before. The browser does not always tell of its end. */
async function arrived(video: HTMLVideoElement, end: number): Promise<void> {
  while (video.seeking && !video.error && performance.now() < end) await pause();
}

/** None when the video had no picture to give. */
function drawFrame(video: HTMLVideoElement): OffscreenCanvas | undefined {
  const scale = Math.min(1, WIDEST / video.videoWidth);
  const [width, height] = [Math.round(video.videoWidth * scale), Math.round(video.videoHeight * scale)];
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d');
  context?.drawImage(video, 0, 0, width, height);
  return context?.getImageData(0, 0, width, height).data.some(Boolean) ? canvas : undefined;
}

/** The picture of a video at its present time as a PNG; none where it has no picture or may not be read. */
export async function captureFrame(video: HTMLMediaElement): Promise<Uint8Array | undefined> {
  if (!(video instanceof HTMLVideoElement) || !video.videoWidth) return undefined;
  const end = performance.now() + PATIENCE_MS;
  try {
    await arrived(video, end);
    let canvas = drawFrame(video);
    // A video that has neither played nor jumped may not have decoded its picture yet.
    if (!canvas) seek(video, video.currentTime);
    while (!canvas && performance.now() < end) {
      await pause();
      await arrived(video, end);
      canvas = drawFrame(video);
    }
    if (video.seeking) return undefined;
    return await (await canvas?.convertToBlob({ type: 'image/png' }))?.bytes();
  } catch {
    return undefined;
  }
}

interface Moment {
  time: number;
  frame: Promise<Uint8Array | undefined>;
}

const tenths = (seconds: number): number => Math.round(seconds * 10) / 10;

export interface Excerpting {
  busy: boolean;
  /** Where the stretch began that is being marked. */
  from?: number;
  moment(): void;
  /** Marks the start of a stretch, and the second time its end. Both at one place call it off. */
  stretch(): void;
}

/** Makes cards of the moments and stretches of what plays, one at a time, with the words that the subtitles give them. */
export function useExcerpts(
  set: string,
  source: SourceEntry,
  media: HTMLMediaElement | null,
  cues: readonly Cue[] = [],
): Excerpting {
  const making = useRef(false);
  const [busy, setBusy] = useState(false);
  const [start, setStart] = useState<Moment>();

  const excerptMoment = async ({ time, frame }: Moment, end?: number) => {
    making.current = true;
    setBusy(true);
    const image = await frame;
    const [t, t2] = [tenths(time), end === undefined ? undefined : tenths(end)];
    const times = t2 === undefined ? formatClock(t) : `${formatClock(t)} – ${formatClock(t2)}`;
    const words = t2 === undefined ? cueTextAt(cues, time) : cueTextBetween(cues, t, t2);
    const texts = [words, image ? '' : `${isolated(stemOf(source.name))} · ${times}`]
      .filter(Boolean)
      .map(escapeMarkdown);
    await addExcerptCard({
      set,
      source: source.path,
      color: 'blue',
      image,
      excerpt: texts.join('\n\n') || undefined,
      anchor: { type: 'media', t, ...(t2 !== undefined && { t2 }) },
    });
    making.current = false;
    setBusy(false);
  };
  const now = (): Moment | undefined =>
    media && !making.current ? { time: media.currentTime, frame: captureFrame(media) } : undefined;

  return {
    busy,
    from: start?.time,
    moment() {
      const here = now();
      if (here) void excerptMoment(here);
    },
    stretch() {
      const here = now();
      if (!here) return;
      setStart(start ? undefined : here);
      if (!start || tenths(start.time) === tenths(here.time)) return;
      const [first, last] = start.time < here.time ? [start, here] : [here, start];
      void excerptMoment(first, last.time);
    },
  };
}
