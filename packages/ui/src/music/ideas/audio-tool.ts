import { AUDIO_TOOLS, type AudioTool, type Ensemble, type Phase } from '@lumivane/core/music';

export interface AudioToolForm {
  tool: AudioTool;
  inputs: string[];
  out: string;
  outputFormat: 'wav';
  algorithm: Ensemble;
  /** Chooses by the waves instead of by the spectra. */
  wav: boolean;
  rate: number;
  semitones: number;
  timeCorrection: boolean;
  phaseOption: Phase;
  matchSilence: boolean;
  specMatch: boolean;
  saveAligned: boolean;
}

/** What the engine is asked for; without a path it names the file after the first input. Null with too few or many inputs. */
export function audioToolRequest(form: AudioToolForm): Record<string, unknown> | null {
  const { tool, inputs, outputFormat } = form;
  const { least, most } = AUDIO_TOOLS[tool];
  if (inputs.length < least || inputs.length > most) return null;
  const out = form.out.trim();
  const request = { tool, inputs, ...(out && { out }), outputFormat };
  switch (tool) {
    case 'manual_ensemble':
      return { ...request, algorithm: form.algorithm, wav: form.wav };
    case 'time_stretch':
      return { ...request, rate: form.rate };
    case 'change_pitch':
      return { ...request, semitones: form.semitones, timeCorrection: form.timeCorrection };
    default: {
      const { phaseOption, matchSilence, specMatch, saveAligned } = form;
      return { ...request, phaseOption, matchSilence, specMatch, saveAligned };
    }
  }
}
