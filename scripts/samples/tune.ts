const RATE = 11_025;
/** Of a quarter note, in seconds. */
export const BEAT = 0.5;

/** The first four bars of the theme from the end of Beethoven's ninth symphony, as half tones above middle C and beats. */
const NOTES: [tone: number, beats: number][] = [
  [4, 1],
  [4, 1],
  [5, 1],
  [7, 1],
  [7, 1],
  [5, 1],
  [4, 1],
  [2, 1],
  [0, 1],
  [0, 1],
  [2, 1],
  [4, 1],
  [4, 1.5],
  [2, 0.5],
  [2, 2],
];

/** A plucked tone: its overtones fade sooner than its ground. */
function tone(frequency: number, time: number): number {
  const overtones = [1, 0.45, 0.22, 0.1, 0.05];
  return overtones.reduce(
    (sum, share, at) =>
      sum + share * Math.exp(-time * (2.2 + 1.6 * at)) * Math.sin(2 * Math.PI * frequency * (at + 1) * time),
    0,
  );
}

/** The tune as a WAV file. */
export function tune(): Uint8Array {
  const beats = NOTES.reduce((sum, [, length]) => sum + length, 0);
  const samples = new Float64Array(Math.ceil((beats * BEAT + 0.6) * RATE));
  let start = 0;
  for (const [half, length] of NOTES) {
    const frequency = 440 * 2 ** ((half - 9) / 12);
    const first = Math.round(start * BEAT * RATE);
    const sounding = (length * BEAT + 0.25) * RATE;
    for (let at = 0; at < sounding && first + at < samples.length; at++) {
      const edge = Math.min(1, at / 60, (sounding - at) / 1500);
      samples[first + at]! += edge * tone(frequency, at / RATE);
    }
    start += length;
  }
  const file = Buffer.alloc(44 + 2 * samples.length);
  file.write('RIFF', 0, 'latin1');
  file.writeUInt32LE(file.length - 8, 4);
  file.write('WAVEfmt ', 8, 'latin1');
  file.writeUInt32LE(16, 16);
  for (const [at, value] of [1, 1].entries()) file.writeUInt16LE(value, 20 + 2 * at);
  file.writeUInt32LE(RATE, 24);
  file.writeUInt32LE(2 * RATE, 28);
  file.writeUInt16LE(2, 32);
  file.writeUInt16LE(16, 34);
  file.write('data', 36, 'latin1');
  file.writeUInt32LE(2 * samples.length, 40);
  for (const [at, value] of samples.entries()) file.writeInt16LE(Math.round(11_000 * value), 44 + 2 * at);
  return file;
}
