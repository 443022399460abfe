export interface VocalCapabilities {
  /** The lanes, and whether the voice follows them. */
  params: Record<string, boolean>;
  modes: string[];
  rap?: { f0Curve: boolean };
}

/** What our own voice can do, and every recorded one. */
export const VOCAL_CAPABILITIES: VocalCapabilities = {
  params: {
    pitch: true,
    pitch_abs: true,
    loudness: true,
    tension: true,
    breathiness: true,
    voicing: true,
    gender: true,
    intonation: true,
  },
  modes: ['normal', 'rap', 'growl', 'whisper'],
  rap: { f0Curve: true },
};
