/** What every voice can do, ours and recorded ones. */
export const VOCAL_CAPABILITIES = {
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
