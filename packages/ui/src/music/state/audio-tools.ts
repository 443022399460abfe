import type { Issue } from '@lumivane/core/music';
import { create } from 'zustand';

export type SeparationTarget =
  | { kind: 'file'; path: string }
  | { kind: 'clip'; trackId: string; audioClipId: string; label: string }
  | { kind: 'track'; trackId: string; label: string };

export type SeparationMode = 'stems' | 'karaoke' | 'deverb' | 'denoise' | 'chain';
export type ModelRole = 'model' | 'main' | 'splitter' | 'deverber' | 'denoiser';

export interface ChainStep {
  /** A model's digest, or empty. */
  model: string;
  /** The stem that goes on to the next step; empty leaves the choice to the model. */
  keep: string;
}

export interface SeparationForm {
  mode: SeparationMode;
  /** By role, a model's digest or empty. */
  pick: Record<ModelRole, string>;
  chain: ChainStep[];
  /** Seconds of the source. */
  range: { on: boolean; start: number; end: number };
  outputFormat: 'wav' | 'flac';
  backend: 'auto' | 'gpu' | 'cpu';
  outDir: string;
  outExact: boolean;
  place: boolean;
  prefix: string;
  placeStems: string;
  source: 'own' | 'licensed' | 'unknown';
}

/** What the models ran on: a graphics card, or the processor. */
export interface BackendSummary {
  requested: string;
  effective: string;
  models: { name: string; effective: string; reason: string | null }[];
}

export interface SeparationJob {
  jobId: string;
  phase: string;
  fraction: number;
  /** The current stage, counted from 0, and how many there are. */
  stage: [index: number, count: number];
  /** Seconds left, as far as the engine can tell. */
  eta: number | null;
  state: string;
}

export type SeparationResult =
  | {
      ok: true;
      stems: { name: string; path: string }[];
      placed: string[];
      outputDir?: string;
      seconds?: number;
      issues: Issue[];
      backend: BackendSummary | null;
    }
  | { ok: false; code: string; message: string };

export interface SeparationEstimate {
  stages: { name: string; memMb: number | null; cache: boolean }[];
  issues: Issue[];
  backend: BackendSummary | null;
}

export interface SeparationModel {
  sha256: string;
  name: string;
  path: string;
  family: string;
  familyLabel?: string;
  stems: string[];
  primaryStem: string;
  /** The engine can run it now. */
  converted: boolean;
  notes: string[];
}

export interface SepRegistry {
  models: SeparationModel[];
  rejected: { path: string; why: string }[];
  attached: string[];
  registry?: string;
  discovered: {
    tableFiles: string[];
    uvrDir: string | null;
    conversionsDir: string | null;
    searched: string[];
  } | null;
  issues: { code: string; message: string; fixHint?: string; models: string[] }[];
}

/** Where the user keeps separation models. */
export interface SepDirs {
  uvrDir: string;
  conversionsDir: string;
  tableFiles: string[];
  modelsDirs: string[];
}

export interface AudioToolsState {
  sepForm: SeparationForm;
  sepInput: SeparationTarget | null;
  sepJob: SeparationJob | null;
  sepResult: SeparationResult | null;
  sepEstimate: SeparationEstimate | null;
  registry?: SepRegistry;
  regBusy: boolean;
  regError: string | null;
  sepDirs: SepDirs;
}

export const useAudioTools = create<AudioToolsState>()(() => ({
  sepForm: {
    mode: 'stems',
    pick: { model: '', main: '', splitter: '', deverber: '', denoiser: '' },
    chain: [{ model: '', keep: '' }],
    range: { on: false, start: 0, end: 30 },
    outputFormat: 'wav',
    backend: 'auto',
    outDir: '',
    outExact: false,
    place: true,
    prefix: '',
    placeStems: '',
    source: 'own',
  },
  sepInput: null,
  sepJob: null,
  sepResult: null,
  sepEstimate: null,
  regBusy: false,
  regError: null,
  sepDirs: { uvrDir: '', conversionsDir: '', tableFiles: [], modelsDirs: [] },
}));

export const setSeparation = (change: Partial<SeparationForm>): void =>
  useAudioTools.setState(({ sepForm }) => ({ sepForm: { ...sepForm, ...change } }));
