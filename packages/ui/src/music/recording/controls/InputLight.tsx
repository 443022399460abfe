/*
 * Draws the input light in each track head. `InputLight` only renders an element and enters it in
 * a shared map; `update` then writes levels, clipping and played keys straight to the DOM on music
 * frames, without rendering React again. Reports of live recording wake the frames, and `update`
 * asks for another as long as a light is active.
 */
import type { TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useRef } from 'react';
import { musicFrames } from '../../canvas/index.ts';
import { inputOf, liveRecording, onLiveRecording } from '../live.ts';

interface Light {
  project: ProjectClient;
  trackId: string;
}

const FRESH_MS = 400;
const CLIP_MS = 1500;
const PLAYED_MS = 150;
const QUIETEST = -60;

const inputLights = new Map<HTMLElement, Light>();

/**
 * Maps a linear peak to 0..1 over 60 dB: 1 gives 1, 0.1 is -20 dB and gives 0.667, 0.001 and less
 * give 0. Silence is caught first, as its logarithm is -Infinity.
 */
const position = (peak: number) => (peak > 0 ? Math.min(1, Math.max(0, 1 - (20 * Math.log10(peak)) / QUIETEST)) : 0);

function update(): void {
  const now = performance.now();
  const { levels, levelsAt, clipAt, playedAt } = liveRecording;
  const fresh = levels !== null && now - levelsAt < FRESH_MS;
  let active = false;
  for (const [element, { project, trackId }] of inputLights) {
    const track = project.mirror.getRow('tracks', trackId);
    const bar = element.firstElementChild;
    if (!track || !(bar instanceof HTMLElement)) continue;
    if (track.kind === 'instrument') {
      // A track never played counts as infinitely long ago.
      const sounds = now - (playedAt.get(trackId) ?? -Infinity) < PLAYED_MS;
      const on = sounds ? '1' : '0';
      if (element.dataset.on !== on) element.dataset.on = on;
      active ||= sounds;
      continue;
    }
    const share = fresh ? position(inputOf(levels, track).peak) : 0;
    const v = share.toFixed(3);
    // The DOM is written only when the rounded value changes.
    if (bar.dataset.v !== v) {
      bar.dataset.v = v;
      bar.style.transform = `scaleX(${v})`;
    }
    const clipped = now - (clipAt.get(trackId) ?? -Infinity) < CLIP_MS;
    const clip = clipped ? '1' : '0';
    if (element.dataset.clip !== clip) element.dataset.clip = clip;
    active ||= fresh || clipped;
  }
  // Frames must go on until levels and marks grow old, or a light would stay lit after the last
  // report.
  if (active) musicFrames.request();
}

let started = false;
/** Moves the lights of all heads, and rests while none is lit. */
export function startInputLights(): void {
  // A second start would hook `update` into the frames twice.
  if (started) return;
  started = true;
  musicFrames.onFrame(update);
  onLiveRecording(musicFrames.request);
}

/** What comes in on an armed track: how loud its sound is, or that keys are played. */
export function InputLight({ project, track }: { project: ProjectClient; track: TrackRow }) {
  const element = useRef<HTMLSpanElement>(null);
  const shown = track.kind !== 'vocal' && track.record?.armed === true;
  useEffect(() => {
    const light = element.current;
    if (!light || !shown) return;
    inputLights.set(light, { project, trackId: track.id });
    return () => void inputLights.delete(light);
  }, [project, track.id, shown]);
  if (!shown) return null;
  return (
    <span ref={element} className={`mu-input ${track.kind}`} data-clip="0" aria-hidden>
      <i />
    </span>
  );
}
