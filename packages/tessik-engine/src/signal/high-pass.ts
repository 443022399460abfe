/** Lets pass what lies above a frequency, in place. */
export function highPass(sound: Float32Array, hz: number, sampleRate: number): void {
  const follow = 1 - Math.exp((-2 * Math.PI * hz) / sampleRate);
  let low = 0;
  for (let i = 0; i < sound.length; i++) {
    low += follow * (sound[i] - low);
    sound[i] -= low;
  }
}
