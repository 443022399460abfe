/** What can be done to sound files by themselves, and with how many at once. */
export const AUDIO_TOOLS = {
  manual_ensemble: { least: 2, most: 5 },
  time_stretch: { least: 1, most: 1 },
  change_pitch: { least: 1, most: 1 },
  align: { least: 2, most: 2 },
} as const;

export type AudioTool = keyof typeof AUDIO_TOOLS;

/** Which of several versions counts: at every moment, or at every pitch. */
export const ENSEMBLES = ['average', 'min', 'max'] as const;
export type Ensemble = (typeof ENSEMBLES)[number];

/** Whether the subtracted file is turned upside down first. */
export const PHASES = ['auto', 'keep', 'invert'] as const;
export type Phase = (typeof PHASES)[number];
