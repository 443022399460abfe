/*
 * Keeps the spectrum view's settings, turns measured bins into picture columns, and has the engine
 * start or stop measuring. Frequencies are laid out on a logarithmic scale from 20 Hz to 20 kHz,
 * which `positionOfHz` and `hzOfPosition` convert both ways. `setSpectrumOn` reads the settings
 * from the store when called, so they must be set there first. Once measuring ends, the functions
 * given to `onSpectrumCleared` are called to empty the picture.
 */
import { MASTER } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { create } from 'zustand';
import { cleanErrorText } from '../../frame/app/index.ts';
import { currentProject, reportMusicError, startMusicAudio } from '../session/index.ts';

export interface SpectrumView {
  strip: string;
  fftSize: number;
  /** Pictures a second. */
  hz: number;
  on: boolean;
  error: string | null;
}

export const useSpectrumView = create<SpectrumView>()(() => ({
  strip: MASTER,
  fftSize: 4096,
  hz: 30,
  on: false,
  error: null,
}));

export const FLOOR_DB = -100;
const LOWEST_HZ = 20;
const HIGHEST_HZ = 20_000;

/** From 0 at the left to 1 at the right; octaves are equally wide. */
export const positionOfHz = (hz: number): number => Math.log(hz / LOWEST_HZ) / Math.log(HIGHEST_HZ / LOWEST_HZ);
/**
 * The inverse of `positionOfHz`: 0.5 gives 20 × √1000, about 632 Hz.
 */
export const hzOfPosition = (position: number): number => LOWEST_HZ * (HIGHEST_HZ / LOWEST_HZ) ** position;

/** One level for each column of the picture. */
export function spectrumColumns(
  bins: ArrayLike<number>,
  sampleRate: number,
  fftSize: number,
  columns: number,
): Float32Array {
  // Fractions are cut off and negative widths give an empty array.
  const count = Math.max(0, Math.floor(columns));
  const last = bins.length - 1;
  // Bins beyond the ends take the nearest one; NaN, infinite or absent values count as the floor.
  const levelAt = (bin: number) => {
    const level = bins[Math.min(Math.max(bin, 0), last)];
    return Number.isFinite(level) ? level : FLOOR_DB;
  };
  // Bins are sampleRate / fftSize apart, so 1000 Hz at 48000 and 4096 is bin 85.3.
  const binOf = (column: number) => (hzOfPosition(column / count) * fftSize) / sampleRate;
  return Float32Array.from({ length: count }, (_, column) => {
    const lower = binOf(column);
    const upper = binOf(column + 1);
    // Half of fftSize is the highest frequency the sample rate can hold; columns from there on
    // stay empty.
    if (lower >= fftSize / 2) return FLOOR_DB;
    // A column narrower than a bin may contain none, so its level is interpolated: a center of
    // 3.25 takes three quarters of bin 3 and one of bin 4.
    if (upper - lower < 1) {
      const center = (lower + upper) / 2;
      const below = Math.floor(center);
      return levelAt(below) + (levelAt(below + 1) - levelAt(below)) * (center - below);
    }
    let most = FLOOR_DB;
    for (let bin = Math.ceil(lower); bin <= Math.floor(upper); bin++) most = Math.max(most, levelAt(bin));
    return most;
  });
}

type Settings = Pick<SpectrumView, 'strip' | 'fftSize' | 'hz'>;

/**
 * The settings last asked for, null once measuring was ended or a request failed.
 */
let sent: Settings | null = null;
const clearing = new Set<() => void>();

/** Called when the shown picture no longer holds. */
export function onSpectrumCleared(clear: () => void): () => void {
  clearing.add(clear);
  return () => void clearing.delete(clear);
}
const clear = () => {
  for (const one of clearing) one();
};

/** Whether there is still somebody to tell. */
const canSwitchOff = (project: ProjectClient) => currentProject() === project && project.status === 'ready';

/** Has the engine measure a strip's frequencies, with the settings of the view; or end that. */
export async function setSpectrumOn(project: ProjectClient, on: boolean): Promise<void> {
  const { strip, fftSize, hz } = useSpectrumView.getState();
  // With the project closed or not ready no request is made; the state and picture are just
  // cleared.
  if (!on && sent && !canSwitchOff(project)) {
    sent = null;
    clear();
    return;
  }
  const settings = { strip, fftSize, hz };
  // Set before the first await, so that switching off in the meantime already finds it.
  if (on) sent = settings;
  try {
    if (on) await startMusicAudio();
    await project.setSpectrum(on ? settings : { strip: null });
    sent = on ? settings : null;
    if (useSpectrumView.getState().error !== null) useSpectrumView.setState({ error: null });
  } catch (error) {
    sent = null;
    // A failed start also turns the view off; a failed stop leaves `on` as it is.
    useSpectrumView.setState({ error: cleanErrorText(error), ...(on && { on: false }) });
    reportMusicError(error);
  }
  if (!on) clear();
}
