import { recordOf } from '@lumivane/core/formats';
import type { DeliveryReport, ReleaseMetadata } from '@lumivane/core/music';
import { create } from 'zustand';
import { FRESH_SAMPLES, type SampleView } from './sample-view.ts';
import { perProject } from './stored.ts';

export interface PresetOverrides {
  /** 0 stands for the preset's own, here and below. */
  sampleRate?: number;
  bitDepth?: 0 | 16 | 24 | '32f';
  targetLufs?: number | null;
  truePeak?: number | null;
}

export interface DeliverySettings extends PresetOverrides {
  preset: string;
  /** Those ticked out of the preset's. */
  formats: string[];
  dither: 'preset' | 'none' | 'tpdf' | 'shaped';
  normalize: 'off' | 'gain';
  lossyPeak: 'report' | 'reencode';
  tailSeconds: number | null;
  trim: { enabled: boolean; headMs: number; tailMs: number };
  naming: string;
}

export interface DeliverView extends SampleView {
  settings: DeliverySettings;
  metadata: ReleaseMetadata;
  exporting: boolean;
  progress: number;
  /** The reply of the last master export; null when it failed. */
  exported: DeliveryReport | null;
  /** The last report that came. */
  report: DeliveryReport | null;
  /** What the report was made from: the song's version and the arguments. */
  marker: string | null;
  creditsPath: string | null;
}

const FRESH: DeliverySettings = {
  preset: 'master',
  sampleRate: 0,
  bitDepth: 0,
  targetLufs: null,
  truePeak: null,
  formats: [],
  dither: 'preset',
  normalize: 'off',
  lossyPeak: 'report',
  tailSeconds: null,
  trim: { enabled: false, headMs: 0, tailMs: 500 },
  naming: '',
};

export const useDeliverView = create<DeliverView>()(() => ({
  settings: FRESH,
  metadata: {},
  exporting: false,
  progress: 0,
  exported: null,
  report: null,
  marker: null,
  creditsPath: null,
  ...FRESH_SAMPLES,
}));

/** Keeps what else the tempo of a clip's recording may be, as half or double. */
export const noteTempi = (clipId: string, tempi: { bpm: number }[]): void =>
  useDeliverView.setState(({ tempoCands }) => ({ tempoCands: { ...tempoCands, [clipId]: tempi } }));

/** Each song keeps how it was last delivered, and its tags. */
const deliveries = perProject<Pick<DeliverView, 'settings' | 'metadata'>>('music-deliveries', (stored) => {
  const given = recordOf(stored.settings);
  const alike = Object.entries(FRESH).filter(([key, value]) => {
    const kept = given[key];
    if (value === null) return kept === null || typeof kept === 'number';
    return key === 'bitDepth' || (typeof kept === typeof value && Array.isArray(kept) === Array.isArray(value));
  });
  const settings = { ...FRESH, ...Object.fromEntries(alike.map(([key]) => [key, given[key]])) } as DeliverySettings;
  const tags = Object.entries(recordOf(stored.metadata)).filter(([, value]) => typeof value === 'string');
  return { settings, metadata: Object.fromEntries(tags) };
});

let project: string | null = null;

/** Shows a song's own delivery; nothing of another song's stays. */
export function loadDelivery(path: string): void {
  if (path === project) return;
  project = path;
  const { settings, metadata } = deliveries.load(path) ?? { settings: FRESH, metadata: {} };
  useDeliverView.setState({ settings, metadata, exported: null, report: null, marker: null, creditsPath: null });
}

/** For another song: nothing that was cut, heard or compared belongs to it. */
export const forgetSamples = (): void => useDeliverView.setState(FRESH_SAMPLES);

function save(): void {
  const { settings, metadata } = useDeliverView.getState();
  if (project !== null) deliveries.save(project, { settings, metadata });
}

export function setDelivery(change: Partial<DeliverySettings>): void {
  useDeliverView.setState(({ settings }) => ({ settings: { ...settings, ...change } }));
  save();
}

export function setReleaseMetadata(change: ReleaseMetadata): void {
  useDeliverView.setState(({ metadata }) => ({ metadata: { ...metadata, ...change } }));
  save();
}
